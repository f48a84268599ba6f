#include "common/cmnException.h"

cmnException::cmnException(const char* context, const cmnStringA& message, Formatted)
    : std::runtime_error(context + (": " + message)) {}
