// Between PrintTicket markup and nodes.
#pragma once

#include <optional>

#include "printticket/ptNode.h"

class opcPackage;
class xmlReader;
class xmlWriter;

struct ptMarkup_t {
    std::vector<xmlNamespaceId_t> namespaces;  // that the PrintTicket element declares
    ptNode root;
};

// The reader must deliver text. None for anything but a whole ticket in the framework's grammar. Its memory
// is accounted to the package, if one is given.
std::optional<ptMarkup_t> ptXmlRead(xmlReader& reader, opcPackage* package = nullptr);

// Writes a whole document. It declares the given namespaces, then any others that the nodes use.
bool ptXmlWrite(xmlWriter& writer, std::span<const xmlNamespaceId_t> namespaces, std::span<const ptNode* const> nodes);
