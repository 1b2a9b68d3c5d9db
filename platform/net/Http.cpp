/*
 * Performs one HTTP request with a fresh libcurl handle. The blocking send checks the address,
 * lets setBody choose what is sent, sets the options and runs the transfer. Meanwhile libcurl
 * calls back to collect the answer, read the file and watch for cancelling or silence; these
 * callbacks share one Transfer on send's stack. A callback that ends the transfer leaves its
 * reason there, and that reason wins over libcurl's own error. The other send runs the blocking
 * one in the background and posts its result to the main queue.
 */
#include "platform/net/Http.h"

#include "core/base/OutputFile.h"
#include "platform/net/Address.h"
#include "platform/queues/BackgroundQueue.h"
#include "platform/queues/MainQueue.h"

#include <curl/curl.h>

#include <memory>
#include <optional>

namespace net {
namespace {
using Handle = std::unique_ptr<CURL, decltype(&curl_easy_cleanup)>;
using Form = std::unique_ptr<curl_mime, decltype(&curl_mime_free)>;
using Headers = std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)>;

/// What the callbacks of one request share.
struct Transfer {
    // Both are references into the caller's arguments, so a Transfer must not outlive the call of
    // send.
    const Request& request;
    const Job& job;
    Response response = {};
    std::string trouble = {};  ///< why we ended it ourselves
    std::optional<InputFile> file = {};
    // Where the next read of the file begins. Going back means just setting this number.
    uint64_t position = 0;
    // No real sum of bytes is negative, so the first call of watch counts as a move and starts the
    // silence from there.
    curl_off_t moved = -1;
    double lastMove = monotonicTime();
};

// Taking fewer bytes than offered makes libcurl end the transfer. The unnamed size is 1 by
// libcurl's rule, so `count` is the number of bytes.
size_t receive(char* bytes, size_t, size_t count, void* user) {
    auto& transfer = *static_cast<Transfer*>(user);
    // Checked before appending, so the body never grows past the limit: with a limit of 100 and 90
    // bytes held, a piece of 11 ends the request and one of 10 fits.
    if (transfer.response.body.size() + count > transfer.request.largestAnswer) {
        transfer.trouble = "The server's answer is too long";
        return 0;
    }
    transfer.response.body.append(bytes, count);
    return count;
}

size_t readFile(char* bytes, size_t, size_t count, void* user) {
    auto& transfer = *static_cast<Transfer*>(user);
    // libcurl takes 0 bytes as the end of the body.
    const size_t read = transfer.file->readAt(transfer.position, bytes, count);
    transfer.position += read;
    return read;
}

// libcurl asks for this when it has to send the body again from an earlier place.
int rewindFile(void* user, curl_off_t position, int) {
    static_cast<Transfer*>(user)->position = uint64_t(position);
    return CURL_SEEKFUNC_OK;
}

/// Called at least once a second.
int watch(void* user, curl_off_t, curl_off_t received, curl_off_t toSend, curl_off_t sent) {
    auto& transfer = *static_cast<Transfer*>(user);
    const double now = monotonicTime();
    // The exchange stores the new sum and returns the old one. If the sum stays at 500, `lastMove`
    // stays too, and the silence grows until it exceeds the limit.
    if (std::exchange(transfer.moved, received + sent) != received + sent) transfer.lastMove = now;
    // The total is 0 while there is nothing to send or its size isn't known. With 50 of 200 bytes
    // sent, the job hears 0.25.
    if (toSend > 0) transfer.job.report(float(double(sent) / double(toSend)));
    if (transfer.job.cancelled()) transfer.trouble = Failure::cancelled().reason;
    else if (now - transfer.lastMove > transfer.request.silence) transfer.trouble = "The server doesn't answer";
    // Anything but 0 makes libcurl stop the transfer.
    return !transfer.trouble.empty();
}

/// Tells the sentence when a file of the form can't be read.
std::optional<Failure> setBody(CURL* curl, Form& form, Transfer& transfer) {
    const Request& request = transfer.request;
    // If several bodies are set, the file goes before the form and the form before the text.
    if (!request.file.empty()) {
        auto file = InputFile::open(request.file);
        if (!file) return file.failure();
        curl_easy_setopt(curl, CURLOPT_UPLOAD, 1L);
        // The size must be asked before the file moves into the transfer in the next step.
        curl_easy_setopt(curl, CURLOPT_INFILESIZE_LARGE, curl_off_t(file->size()));
        transfer.file.emplace(std::move(*file));
        curl_easy_setopt(curl, CURLOPT_READFUNCTION, readFile);
        curl_easy_setopt(curl, CURLOPT_READDATA, &transfer);
        curl_easy_setopt(curl, CURLOPT_SEEKFUNCTION, rewindFile);
        curl_easy_setopt(curl, CURLOPT_SEEKDATA, &transfer);
    } else if (!request.form.empty()) {
        form.reset(curl_mime_init(curl));
        for (const FormPart& part : request.form) {
            curl_mimepart* field = curl_mime_addpart(form.get());
            curl_mime_name(field, part.name.c_str());
            if (part.file.empty()) {
                curl_mime_data(field, part.text.data(), part.text.size());
            } else {
                // Opened just to find out early whether it can be read, and closed again. libcurl
                // opens the file itself by its path while sending.
                if (auto readable = InputFile::open(part.file); !readable) return readable.failure();
                if (curl_mime_filedata(field, part.file.c_str()) != CURLE_OK) return Failure{"Can't read \"" + part.file.string() + "\""};
                // libcurl would send the last part of the local path as the file's name. This must
                // stay between setting the file and setting our own name, which it would erase.
                curl_mime_filename(field, nullptr);  // ours or none
            }
            if (!part.fileName.empty()) curl_mime_filename(field, part.fileName.c_str());
            if (!part.type.empty()) curl_mime_type(field, part.type.c_str());
        }
        curl_easy_setopt(curl, CURLOPT_MIMEPOST, form.get());
    } else if (request.method != "GET") {
        // With its size given, the text may hold zero bytes and may be empty. libcurl doesn't copy
        // it, so the request must live until the transfer ends. A GET gets no body from `text`.
        curl_easy_setopt(curl, CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.text.size()));
        curl_easy_setopt(curl, CURLOPT_POSTFIELDS, request.text.data());
    }
    return {};
}
}

Result<Response> send(const Request& request, const Job& job) {
    // A static is set up once, even when several threads send their first request together; each
    // later call sees the same result.
    static const CURLcode started = curl_global_init(CURL_GLOBAL_ALL);
    if (!isWebAddress(request.address)) return Failure{"\"" + withoutQuery(request.address) + "\" is not a web address"};
    if (!isSafeAddress(request.address)) return Failure{"\"" + withoutQuery(request.address) + "\" isn't encrypted: it must begin with https"};
    Form form(nullptr, curl_mime_free);  // outlives the handle
    Headers headers(nullptr, curl_slist_free_all);
    Transfer transfer{request, job};
    // Declared last and so destroyed first: the form, the headers and the transfer that it points
    // to are still there when it is cleaned up.
    Handle handle(started == CURLE_OK ? curl_easy_init() : nullptr, curl_easy_cleanup);
    CURL* curl = handle.get();
    if (!curl) return Failure{"The network can't be used"};

    if (auto failed = setBody(curl, form, transfer)) return *failed;
    // Appending returns the head of the same list. The release comes first, or reset would free
    // the list that it is about to keep.
    for (const std::string& header : request.headers) headers.reset(curl_slist_append(headers.release(), header.c_str()));
    curl_easy_setopt(curl, CURLOPT_URL, request.address.c_str());
    // Replaces just the word in the request line. Otherwise a file would go out as PUT and a text
    // or form as POST, whatever the method says.
    curl_easy_setopt(curl, CURLOPT_CUSTOMREQUEST, request.method.c_str());
    curl_easy_setopt(curl, CURLOPT_HTTPHEADER, headers.get());
    curl_easy_setopt(curl, CURLOPT_USERAGENT, "Orvalis");
    curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
    if (request.address.starts_with("http:")) curl_easy_setopt(curl, CURLOPT_NOPROXY, "*");  // stays on this machine
    curl_easy_setopt(curl, CURLOPT_HTTP_VERSION, long(CURL_HTTP_VERSION_1_1));
    curl_easy_setopt(curl, CURLOPT_FRESH_CONNECT, 1L);  // what goes over an old connection may be sent twice
    // Requests run on background threads, where libcurl's timeouts must not work through signals.
    curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
    curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, receive);
    curl_easy_setopt(curl, CURLOPT_WRITEDATA, &transfer);
    curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, watch);
    curl_easy_setopt(curl, CURLOPT_XFERINFODATA, &transfer);
    // Progress is off by default; without this line watch isn't called, and neither cancelling nor
    // the limit on silence works.
    curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
    curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, long(request.silence));

    const CURLcode ended = curl_easy_perform(curl);
    // Asked first, because after our own stop `ended` merely says that a callback broke off.
    if (!transfer.trouble.empty()) return Failure{transfer.trouble};
    if (ended != CURLE_OK) return Failure{std::string("The server can't be reached: ") + curl_easy_strerror(ended)};
    long status = 0;
    // Statuses such as 404 come here as well, since libcurl isn't told to treat them as errors.
    curl_easy_getinfo(curl, CURLINFO_RESPONSE_CODE, &status);
    transfer.response.status = int(status);
    return std::move(transfer.response);
}

void send(Request request, Job job, std::function<void(Result<Response>)> done) {
    // The lambda owns the request and the job, so the references in the Transfer stay valid while
    // it runs.
    runInBackground(Priority::Default, [request = std::move(request), job = std::move(job), done = std::move(done)] {
        MainQueue::shared().post([done, result = send(request, job)] { done(result); });
    });
}
}
