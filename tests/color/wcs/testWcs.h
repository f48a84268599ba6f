// WCS documents for tests.
#pragma once

#include "color/wcs/profile/cmmWcsProfile.h"
#include "color/wcs/profile/cmmWcsTag.h"
#include "common/cmnFormat.h"
#include "support/basic/testFolders.h"

// The parts are joined as they are, without escaping, so content can itself hold elements, and
// attributes must arrive with their quotes. The closing newline lets siblings simply be added
// together.
inline std::string testElement(const std::string& name, const std::string& content,
                               const std::string& attributes = "") {
    return '<' + name + ' ' + attributes + '>' + content + "</" + name + ">\n";
}

inline std::string testFunctor(const std::string& id, const std::string& attributes = "",
                               const std::string& operands = "") {
    // Further attributes follow the identifier, separated by a space.
    return testElement("Functor", operands, "FunctorID='" + id + "' " + attributes);
}

inline std::string testValue(const std::vector<float>& constants, const std::string& name = "") {
    // The quote of the last attribute stays open here; the loop adds the numbers and the return
    // closes it. Three zeros give YDim='3' and a list of three times 0.000000.
    std::string attributes = cmnFormat("InfoText='%s' YDim='%u' Parameter='of 2:", name, unsigned(constants.size()));
    for (const float constant : constants) {
        attributes += cmnFormat("  %f", constant);
    }
    return testFunctor("Value", attributes + "'");
}

// Takes `inputs` values and gives the first `outputs` of them.
inline std::string testSplit(unsigned inputs, unsigned outputs) {
    return testFunctor("Split", cmnFormat("XDim='%u' YDim='%u'", inputs, outputs));
}

inline std::string testProcedure(const std::string& mainList, const std::string& attributes = "") {
    return testElement("Procedure", testElement("ObjectList", mainList, "Type='1'"), attributes);
}

inline std::string testPlugIn(const std::string& name, const std::string& data) {
    // Takes the identifier from the constant of the code under test, so these documents follow it
    // if it changes.
    return testElement(name, testElement("zel:ZELPlugInData", data),
                       cmnFormat("GUID='%s'", std::string(kCmmWcsPlugInGuid)));
}

// Text in `more` lands beside the device element, inside the model, where a plug-in belongs.
inline std::string testDeviceModel(const std::string& device, const std::string& data, const std::string& more = "") {
    return "<?xml version='1.0'?>\n" +
           testElement("cdm:ColorDeviceModel", testElement(device, testElement("cdm:MeasurementData", data)) + more);
}

inline std::string testGamutMapModel(const std::string& baseline, const std::string& plugInData) {
    return testElement("gmm:GamutMapModel", testElement("gmm:DefaultBaselineGamutMapModel", baseline) +
                                                testPlugIn("gmm:PlugInGamutMapModel", plugInData));
}

// A program that answers every colour with one of its stimuli.
inline std::string testConstantMapping(const std::string& baseline, const std::string& stimulus) {
    // The stimulus name travels as the InfoText of a Value functor, next to three zero constants.
    return testGamutMapModel(baseline,
                             testElement("zel:GamutMappingConfiguration",
                                         testProcedure(testValue({0, 0, 0}, stimulus), "StimulusCodes='Lab'")));
}

inline cmmWcsProfile_t testWcsRead(const std::string& text) {
    // Kept in a variable so that the bytes outlive the stream that reads them.
    const std::vector<uint8_t> bytes = testBytes(text);
    cmmMemStream stream(bytes);
    return cmmWcsProfileRead(stream);
}

// One profile made of all the documents.
inline cmmProfile testWcsProfile(const std::vector<std::string>& documents) {
    cmmProfile profile;
    for (const std::string& text : documents) {
        const std::vector<uint8_t> bytes = testBytes(text);
        cmmMemStream stream(bytes);
        // Each load receives the profile so far and returns it with the new document added; the
        // first starts from a default one.
        profile = cmmWcsProfileLoad(stream, profile);
    }
    return profile;
}
