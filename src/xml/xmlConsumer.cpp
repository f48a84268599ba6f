/*
 * Default answers for a consumer: end tags, text and comments are accepted and dropped, while
 * instructions have their encoding checked.
 */
#include "xml/xmlConsumer.h"

#include "common/cmnErrorLog.h"

xmlResult xmlConsumer::endElement(const xmlName_t&, xmlReader&) { return xmlResult::Ok; }

xmlResult xmlConsumer::text(cmnStringView, xmlReader&) { return xmlResult::Ok; }

xmlResult xmlConsumer::comment(cmnStringView, xmlReader&) { return xmlResult::Ok; }

xmlResult xmlConsumer::instruction(const xmlName_t&, const xmlAttributes& attributes, xmlReader&) {
    const xmlAttribute_t* encoding = attributes.find(u"encoding");
    // A missing encoding passes and case is ignored, so "UTF-8" is accepted, whereas "iso-8859-1"
    // fails the parse.
    if (!encoding || palEqualsNoCase(encoding->value, u"utf-8") || palEqualsNoCase(encoding->value, u"utf-16")) {
        return xmlResult::Ok;
    }
    cmnErrorLog::Record(cmnErrorCategory::Markup, cmnErrorCode::Invalid, "xmlConsumer::instruction",
                        "Unrecognized encoding; enc: %ls", encoding->value);
    return xmlResult::Fail;
}
