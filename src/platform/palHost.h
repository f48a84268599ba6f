// What the process that hosts the filter supplies in place of a machine's own configuration.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Told of each event that an error log records, on the thread that records it.
using palListener = void (*)(void* context, const char* function, uint32_t category, uint32_t code,
                             const char* message);

// Plain C data, since it crosses the library's boundary. Every member may be null; texts are UTF-8.
struct palHost_t {
    const char* tempFolder;          // stands for "C:\Temp"; by default the system's temporary folder
    const char* outputDir;           // the machine registry's value "OutputDir" under "SOFTWARE\Carvonel"
    const char* const* fontFolders;  // where installed fonts lie, ended by null; by default the system's folders
    palListener listener;
    void* listenerContext;
};

// The library's own copy of a palHost_t.
struct palHostSettings_t {
    std::string tempFolder;
    std::string outputDir;
    std::vector<std::string> fontFolders{"/usr/share/fonts", "/usr/local/share/fonts"};
    palListener listener = nullptr;
    void* listenerContext = nullptr;
};

// Process-wide, and safe to call from any thread.
void palHostSet(const palHost_t& host);
palHostSettings_t palHostGet();

void palEventReport(const char* function, uint32_t category, uint32_t code, const char* message);
