#pragma once

#include "pipeline/xpsConsumer.h"

class cimModule;

// Describes a document's pages to the module, and rebuilds the queue from its answer: it may reorder, repeat and drop
// sides, change their media and add blank ones. In duplex, blank pages then bring each side onto the face that the
// module named; the queue's own blank backs are dropped first.
//
// False when the answer makes no sense or tickets cannot be merged; the queue then holds what had been rebuilt.
bool cimOrderSides(const cimModule& module, xpsPackage& package, ptTicket* documentTicket, xpsPageQueue& pages);
