#include "core/base/OutputFile.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <regex>
#include <string>

/// What qmllint says of these views about names that our own types lack. Of Qt's types it knows too little, but QML
/// itself stays silent about a misspelled call until somebody presses the button.
static std::string unknownNames(const std::string& views) {
    FILE* output = popen((QMLLINT " --unqualified disable -I '" MODULES "' " + views + " 2>&1").c_str(), "r");
    std::string found;
    static const std::regex fault("not found on type \"([^Q]|Q[^A-Z])|Failed to import Orvalis|no property .* exists");
    for (char line[4000]; std::fgets(line, sizeof line, output);)
        if (std::regex_search(line, fault)) found += line;
    pclose(output);
    return found;
}

TEST(ViewNames, ViewsUseOnlyWhatOurTypesHave) {
    EXPECT_EQ(unknownNames("'" MODULES "'/Orvalis/*.qml"), "");
    // Does the check still see such a fault?
    const TemporaryFolder folder;
    const std::string faulty = folder.path() / "Faulty.qml";
    ASSERT_TRUE(writeFile(faulty, "import QtQuick\nimport Orvalis\nItem {\n    property LibraryScreen screen\n"
                                  "    Component.onCompleted: { screen.reload(); screen.relaod() }\n}\n"));
    const std::string found = unknownNames("'" + faulty + "'");
    EXPECT_NE(found.find("\"relaod\""), found.npos) << found;
    EXPECT_EQ(found.find("\"reload\""), found.npos) << found;
}
