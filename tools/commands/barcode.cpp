#include "app/storage/ScanCode.h"
#include "core/barcode/BarcodeReader.h"
#include "tools/Command.h"
#include "tools/ScanArgument.h"

#include <nlohmann/json.hpp>

#include <cstdio>

namespace {
void readCode(const Arguments& arguments) {
    const auto scan = openRecord(arguments.words[0]);
    std::string code;
    if (arguments.has("image")) {
        const std::string file = arguments.text("image");
        const auto read = readBarcodeWell(orThrow(readImage(file, 1)));
        if (!read) throw CommandError("The picture \"" + file + "\" shows no code that can be read");
        code = *read;
    } else {
        code = orThrow(findBarcode(scan->frameImageURLs(), terminalJob("Looking for a code")));
    }
    const auto before = orThrow(storeCode(*scan, code));
    if (wantsJson()) {
        nlohmann::json told{{"code", code}};
        if (before) told["before"] = *before;
        return printJson(told);
    }
    std::printf("The scan's code is \"%s\"%s.\n", code.c_str(), before ? (", in place of \"" + oneLine(*before) + "\"").c_str() : "");
}
}

extern const Command barcodeCommand{
    "barcode", "SCAN", "reads the code in a scan's photographs and keeps it with the scan",
    {{"image", "FILE", "reads it in this JPEG or PNG picture instead"}},
    readCode};
