/*
 * Resolves the path while the constructor impersonates the user; the destructor unlinks the place
 * found then, whatever rights its thread has by that time.
 */
#include "platform/palFileRemoval.h"

#include <unistd.h>

#include "platform/palPath.h"
#include "platform/palPrinter.h"
#include "platform/palText.h"

palFileRemoval::palFileRemoval(std::u16string_view name, const palToken* user) {
    const palImpersonation impersonation(user);
    place_ = std::make_unique<palFilePlace>(palToUtf8(name));
}

palFileRemoval::~palFileRemoval() {
    if (armed_ && !place_->error()) {
        ::unlinkat(place_->folder(), place_->name(), 0);
    }
}
