/*
 * Lets a login in the browser end in this running program. A WebLogin listens on a Unix socket in
 * the user's sockets folder, while a detached thread registers the program for "orvalisapp:"
 * addresses and then opens the page. The browser's answer starts a second process, whose handOver
 * tries each login socket there until one says "taken". The random state in the page's address and
 * in the answer decides which login that is. Outcomes reach the caller on the main queue.
 */
#include "platform/net/WebLogin.h"

#include "core/base/OutputFile.h"
#include "platform/net/Address.h"
#include "platform/net/Browser.h"
#include "platform/preferences/Folders.h"
#include "platform/queues/MainQueue.h"

#include <atomic>
#include <cerrno>
#include <cstring>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/random.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace net {
namespace {
// start names its sockets with this and handOver looks for it, so both must agree.
constexpr const char* socketStart = "login-";
constexpr size_t longest = 64 << 10;

/// 32 letters and digits that nobody can guess.
std::string randomState() {
    unsigned char bytes[16];
    // getrandom may give fewer bytes than asked or be interrupted, so it is called until all 16
    // are there.
    for (size_t got = 0; got < sizeof bytes;)
        if (const ssize_t count = getrandom(bytes + got, sizeof bytes - got, 0); count > 0) got += size_t(count);
    std::string text;
    // Each byte gives two characters, its high half first: 167 becomes "a7".
    for (unsigned char byte : bytes) text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    return text;
}

/// Tells the desktop which program opens "orvalisapp:" addresses. Browsers ask it at each login, so the entry
/// always names the program that runs now.
void registerProgram() {
    std::error_code error;
    std::string program;
    // In the result a "$" stands behind two backslashes, a backslash becomes four, and "%" becomes
    // "%%", since a single one would begin a code such as the "%u" below.
    for (char c : fs::read_symlink("/proc/self/exe", error).string()) {
        if (std::strchr("\"`$\\", c)) program += c == '\\' ? "\\\\\\" : "\\\\";  // quoted once for the line, once for the argument
        program += c;
        if (c == '%') program += c;
    }
    const fs::path folder = applicationsFolder();
    const std::string name = "orvalis-login.desktop", type = "x-scheme-handler/orvalisapp";
    const std::string entry = "[Desktop Entry]\nType=Application\nName=Orvalis\nExec=\"" + program + "\" login-answer %u\nNoDisplay=true\nMimeType=" + type + ";\n";
    fs::create_directories(folder, error);
    auto before = readFile(folder / name);
    // With the same entry already in place, the slower desktop tools needn't run again.
    if (before && *before == entry) return;
    (void)writeFile(folder / name, entry);
    (void)runProgram({"update-desktop-database", folder.string()}, 10);
    (void)runProgram({"xdg-mime", "default", name, type}, 10);
}

bool fill(sockaddr_un& address, const std::string& path) {
    address = {};
    address.sun_family = AF_UNIX;
    // The path needs a zero byte behind it, so one that just fills the field is refused too.
    // Clearing the address above has put that zero there.
    if (path.size() >= sizeof address.sun_path) return false;
    std::memcpy(address.sun_path, path.c_str(), path.size());
    return true;
}

/// Neither side waits long for the other.
std::string readAll(int file) {
    const timeval patience{.tv_sec = 5, .tv_usec = 0};
    // The limit holds for each recv, not for the reading as a whole.
    setsockopt(file, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    std::string text(longest, '\0');
    size_t size = 0;
    // Ends when the other side has finished sending, on an error or timeout, or at 65536 bytes.
    // What came until then is returned in each case.
    for (ssize_t count = 1; size < longest && (count = ::recv(file, text.data() + size, longest - size, 0)) > 0;) size += size_t(count);
    text.resize(size);
    return text;
}

void sendAll(int file, std::string_view text) {
    while (!text.empty()) {
        // Without this flag, writing to a side that has already closed would raise SIGPIPE, which
        // by default ends the process.
        const ssize_t sent = ::send(file, text.data(), text.size(), MSG_NOSIGNAL);
        if (sent <= 0) return;
        text.remove_prefix(size_t(sent));
    }
    // Tells the other side's readAll that the text is complete; otherwise it would wait for its
    // timeout. This side can still read the answer.
    shutdown(file, SHUT_WR);
}
}

Result<std::unique_ptr<WebLogin>> WebLogin::start(const std::function<std::string(const std::string&)>& address,
                                                  std::function<void(const Result<std::string>&)> done) {
    auto folder = socketsFolder();
    if (!folder) return folder.failure();
    std::unique_ptr<WebLogin> login(new WebLogin);
    static std::atomic<int> count = 0;
    login->state_ = randomState();
    login->page_ = address(login->state_);
    // The process number keeps running programs apart and the counter the logins of one program,
    // as in "login-4711-2".
    login->path_ = *folder / (socketStart + std::to_string(getpid()) + "-" + std::to_string(++count));
    login->done_ = std::move(done);
    // Returning early is fine at each step: the destructor closes what was opened and joins the
    // thread if there is one.
    if (!isSafeAddress(login->page_)) return Failure{"\"" + withoutQuery(login->page_) + "\" isn't encrypted: it must begin with https"};

    sockaddr_un name;
    unlink(login->path_.c_str());  // left by a killed program of the same number
    login->socket_ = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    login->stop_ = eventfd(0, EFD_CLOEXEC);
    // The socket listens before the thread starts and opens the page, so even a very quick answer
    // finds it.
    if (!fill(name, login->path_) || ::bind(login->socket_, reinterpret_cast<sockaddr*>(&name), sizeof name) || ::listen(login->socket_, 4))
        return Failure{"Can't wait for the browser's answer in \"" + folder->string() + "\": " + std::strerror(errno)};
    // Comes last, because the thread uses the members set above. Its plain pointer stays valid, as
    // the destructor waits for the thread.
    login->thread_ = std::thread([login = login.get()] { login->listen(); });
    return login;
}

WebLogin::~WebLogin() {
    if (thread_.joinable()) {
        // Wakes the thread from its poll. The files may be closed only after the join, since the
        // thread uses them until then; a thread that has already ended is joined at once.
        eventfd_write(stop_, 1);
        thread_.join();
    }
    if (socket_ >= 0) ::close(socket_), unlink(path_.c_str());
    if (stop_ >= 0) ::close(stop_);
}

void WebLogin::tell(const Result<std::string>& callback) const {
    // The posted work has its own copy of `done` and doesn't reach into the login.
    MainQueue::shared().post(std::weak_ptr(alive_), [done = done_, callback] { done(callback); });
}

void WebLogin::listen() {
    // Nobody waits for the desktop's tools when the login is given up meanwhile.
    std::thread([page = page_, alive = std::weak_ptr(alive_), done = done_] {
        // Goes before the opening, so that the desktop knows whom to start when the browser has
        // its answer. The thread may outlive the login and therefore works on copies.
        registerProgram();
        openInBrowser(page, [=](const Result<void>& opened) { if (!opened && !alive.expired()) done(opened.failure()); });
    }).detach();
    for (;;) {
        pollfd files[] = {{socket_, POLLIN, 0}, {stop_, POLLIN, 0}};
        if (poll(files, 2, -1) < 0) continue;
        // Looked at before the socket, so a login that is being deleted takes no further answer.
        if (files[1].revents) return;
        const int caller = accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC);
        if (caller < 0) continue;
        // "?" asks whether the answer is ours; "!" says that it is nobody's.
        const std::string message = readAll(caller), callback = message.substr(std::min<size_t>(1, message.size()));
        // An answer without a state gives no value, which never equals ours.
        const bool ours = queryItem(callback, "state") == state_;
        // "other" sends the second process on to the next login's socket.
        sendAll(caller, ours ? "taken" : "other");
        ::close(caller);
        // The taken answer ends the listening. After a foreign one the loop goes on, so the right
        // answer can still come.
        if (ours) return tell(callback);
        if (message.starts_with('!')) tell(Failure{"The browser's answer belongs to another login"});
    }
}

Result<void> handOver(const std::string& callback) {
    auto folder = socketsFolder();
    if (!folder) return folder.failure();
    // Every login is asked in the first round. If none takes the answer, the second round lets the
    // waiting ones tell their users, and a login that matches can still take it then.
    for (const char* kind : {"?", "!"}) {
        std::error_code error;
        for (fs::directory_iterator entry(*folder, error), end; !error && entry != end; entry.increment(error)) {
            const std::string path = entry->path();
            sockaddr_un name;
            // Other files in the folder are passed over, and so are paths too long for a socket's
            // address.
            if (!entry->path().filename().string().starts_with(socketStart) || !fill(name, path)) continue;
            const int file = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
            std::string answer;
            if (connect(file, reinterpret_cast<sockaddr*>(&name), sizeof name) == 0) {
                sendAll(file, kind + callback);
                answer = readAll(file);
            } else if (errno == ECONNREFUSED) {
                unlink(path.c_str());  // its program was killed
            }
            ::close(file);
            if (answer == "taken") return {};
        }
    }
    return Failure{"No login waits for this answer"};
}
}
