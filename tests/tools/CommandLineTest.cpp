/*
 * Checks the exit status and the error text of command lines that are wrong or ask for help.
 */
#include "tools/Command.h"

#include <gtest/gtest.h>

namespace {
struct Outcome {
    int status;
    std::string error;
};

Outcome run(std::vector<std::string> words) {
    testing::internal::CaptureStderr();
    testing::internal::CaptureStdout();
    int status = runCommandLine(std::move(words));
    // Ends the capture and drops the text; a capture left open would break the next run.
    testing::internal::GetCapturedStdout();
    return {status, testing::internal::GetCapturedStderr()};
}
}

TEST(CommandLine, WrongArgumentsGiveOneSentenceAndStatus2) {
    for (std::vector<std::string> words : {std::vector<std::string>{"nonsense"}, {"--nonsense"}, {"--documents"}, {"--json=1"}, {"delete", "x", "--documents", ""},
                                           {"--documents="}, {"--", "scans"}, {"rename", "--", "x"}}) {
        Outcome outcome = run(words);
        EXPECT_EQ(outcome.status, 2) << words[0];
        // One line break means one line of error, without a usage text after it.
        EXPECT_EQ(std::count(outcome.error.begin(), outcome.error.end(), '\n'), 1) << outcome.error;
    }
    // Help succeeds even after a folder "/none" or where `rename` lacks its arguments.
    for (std::vector<std::string> words : {std::vector<std::string>{"--help"}, {"--documents", "/none", "--help"}, {"rename", "--help"},
                                           {"--documents", "/none", "rename", "x", "--help"}})
        EXPECT_EQ(run(words).status, 0) << words.back();
}
