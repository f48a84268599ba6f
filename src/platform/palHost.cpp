/*
 * Holds one process-wide copy of the host's settings under a mutex. Setting replaces it as a
 * whole, and readers get their own copy.
 */
#include "platform/palHost.h"

#include <mutex>

namespace {

std::mutex gLock;
palHostSettings_t gSettings;

}  // namespace

void palHostSet(const palHost_t& host) {
    // Built before the lock is taken, so running out of memory leaves the old settings intact.
    palHostSettings_t settings;
    settings.tempFolder = host.tempFolder ? host.tempFolder : "";
    settings.outputDir = host.outputDir ? host.outputDir : "";
    // Null keeps the default folders; an empty list means no folders.
    if (host.fontFolders) {
        settings.fontFolders.clear();
        for (const char* const* folder = host.fontFolders; *folder; ++folder) {
            settings.fontFolders.emplace_back(*folder);
        }
    }
    settings.listener = host.listener;
    settings.listenerContext = host.listenerContext;

    const std::lock_guard lock(gLock);
    gSettings = std::move(settings);
}

palHostSettings_t palHostGet() {
    const std::lock_guard lock(gLock);
    return gSettings;
}

void palEventReport(const char* function, uint32_t category, uint32_t code, const char* message) {
    std::unique_lock lock(gLock);
    const palListener listener = gSettings.listener;
    void* const context = gSettings.listenerContext;
    // Released first, so that the listener may itself call palHostGet() or report an event without
    // deadlock.
    lock.unlock();
    if (listener) {
        listener(context, function, category, code, message);
    }
}
