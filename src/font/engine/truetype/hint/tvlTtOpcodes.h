/*
 * Gives the opcode bytes of a TrueType program their names for the interpreter and the point
 * operations. A name without a value takes the one before it plus one, so a name put in between
 * shifts those that follow, up to the next explicit value.
 */
#pragma once

#include <cstdint>

// The TrueType instruction set. An instruction with flags takes the opcodes that follow its own as well.
enum tvlTtOpcode : uint8_t {
    // clang-format off
    kSVTCA = 0x00, kSPVTCA = 0x02, kSFVTCA = 0x04, kSPVTL = 0x06, kSFVTL = 0x08, kSPVFS = 0x0A, kSFVFS, kGPV, kGFV,
    kSFVTPV, kISECT,
    kSRP0 = 0x10, kSRP1, kSRP2, kSZP0, kSZP1, kSZP2, kSZPS, kSLOOP, kRTG, kRTHG, kSMD, kELSE, kJMPR, kSCVTCI, kSSWCI,
    kSSW,
    kDUP = 0x20, kPOP, kCLEAR, kSWAP, kDEPTH, kCINDEX, kMINDEX, kALIGNPTS, kGetAdvance, kUTP, kLOOPCALL, kCALL, kFDEF,
    kENDF, kMDAP,
    kIUP = 0x30, kSHP = 0x32, kSHC = 0x34, kSHZ = 0x36, kSHPIX = 0x38, kIP, kMSIRP, kALIGNRP = 0x3C, kRTDG, kMIAP,
    kNPUSHB = 0x40, kNPUSHW, kWS, kRS, kWCVTP, kRCVT, kGC, kSCFS = 0x48, kMD, kMPPEM = 0x4B, kMPS, kFLIPON, kFLIPOFF,
    kDEBUG,
    kLT = 0x50, kLTEQ, kGT, kGTEQ, kEQ, kNEQ, kODD, kEVEN, kIF, kEIF, kAND, kOR, kNOT, kDELTAP1, kSDB, kSDS,
    kADD = 0x60, kSUB, kDIV, kMUL, kABS, kNEG, kFLOOR, kCEILING, kROUND, kNROUND = 0x6C,
    // DELTAC1 to DELTAC3 run in a row and are folded into the first, while DELTAP1 at 0x5D stands
    // apart from DELTAP2 at 0x71, so the DELTAP opcodes have separate cases.
    kWCVTF = 0x70, kDELTAP2, kDELTAP3, kDELTAC1, kDELTAC2, kDELTAC3, kSROUND, kS45ROUND, kJROT, kJROF, kROFF,
    kReserved, kRUTG, kRDTG, kSANGW, kStrokeFit,
    kFLIPPT = 0x80, kFLIPRGON, kFLIPRGOFF, kSCANCTRL = 0x85, kSDPVTL, kGETINFO = 0x88, kIDEF, kROLL, kMAX, kMIN,
    kSCANTYPE, kINSTCTRL,
    kDeltaContour = 0xA7, kDeltaEdge = 0xAA, kDeltaAligned = 0xAD,
    kPUSHB = 0xB0, kPUSHW = 0xB8, kMDRP = 0xC0, kMIRP = 0xE0,
    // clang-format on
};
