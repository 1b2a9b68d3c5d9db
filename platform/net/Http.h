#pragma once

#include "core/base/Job.h"
#include "core/base/Result.h"

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

namespace net {

/// One part of a form: a text, or a file that is read while it is sent.
struct FormPart {
    std::string name, text = {};
    std::filesystem::path file = {};
    std::string fileName = {}, type = {};  ///< left out when empty
};

/// With one body or none: a text, a file, or a form (multipart/form-data). Files are never held in memory as a whole.
struct Request {
    std::string method = "GET";
    std::string address;                    ///< https, or http to this machine
    std::vector<std::string> headers = {};  ///< "Accept: application/json"
    std::string text = {};
    std::filesystem::path file = {};
    std::vector<FormPart> form = {};
    int silence = 60;                       ///< seconds without a byte in either direction after which the request fails
    size_t largestAnswer = 16 << 20;        ///< bytes; a longer answer is a failure
};

struct Response {
    int status = 0;
    std::string body;
    /// A status of 400 and above is a refusal, whatever the body holds. So is a redirect: none is followed.
    bool ok() const { return status >= 200 && status < 300; }
};

/// Sends a request once and waits for the answer. `job` hears the fraction that was sent, and cancels.
/// A refusal is an answer too; the failure's sentence never holds what follows "?" in the address.
Result<Response> send(const Request& request, const Job& job = {});

/// The same in the background; `done` runs on the main queue.
void send(Request request, Job job, std::function<void(Result<Response>)> done);
}
