#pragma once

#include "package/opc/opcPartType.h"
#include "pipeline/xpsMessage.h"

// All the data in which a sequence and a document differ.
struct xpsListKind_t {
    opcPartType_t type, childType;
    cmnStringView rootElement, childElement;
    cmnStringView nameFormat, extension;

    // Reading
    xpsMessage_t notFound, noNextPiece, empty, badTicket, queryFailed;
    xpsMessage_t badNamespace, noSource, badSource, noChildType, wrongChildType, listedTwice, notCreated, notAdded;

    // Writing
    xpsMessage_t resourceNotWritten, resourcesNotWritten, rootNotBegun, childNotWritten, notCompleted, notFlushed;
    xpsMessage_t elementNotWritten, addedNotWritten, addedNotFlushed, streamNotFinished;
};
