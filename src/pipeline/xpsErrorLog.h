#pragma once

class cmnErrorLog;
class xpsPackage;

// The page that tells the user why a job did not print.
class xpsErrorLog {
public:
    // Writes the log's messages into the first page of a template, in the place and the type of its Glyphs element
    // "ErrorReplaceSentinel", wrapped to its content box. Never throws; after a failure, which is recorded, the
    // template can still be printed.
    static bool attach(const cmnErrorLog& log, xpsPackage& errorPage);
};
