// Scans that someone else prepared: they reach nothing around them, and cost no more than others.
#include "app/recording/Recording.h"
#include "app/storage/Project.h"
#include "core/base/Json.h"
#include "core/base/OutputFile.h"
#include "core/base/Pixels.h"
#include "platform/preferences/Folders.h"
#include "tests/support/FolderContents.h"
#include "tests/support/StandIn.h"
#include "tools/Command.h"

#include <fcntl.h>
#include <fstream>
#include <functional>
#include <gtest/gtest.h>
#include <map>
#include <pty.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {
// This text fills the files that are none of a scan's business; finding it in an export, an upload
// or a new place shows that something was carried off.
const std::string secret = "nobody else's business";

void put(const fs::path& file, const std::string& text) {
    fs::create_directories(file.parent_path());
    std::ofstream(file, std::ios::binary) << text;
}

// The target comes first, and a relative one counts from the folder of the link, not from the
// working folder. What lay at the place is removed, because a link can't be made over it.
void link(const fs::path& target, const fs::path& place) {
    fs::remove_all(place);
    fs::create_directories(place.parent_path());
    fs::create_symlink(target, place);
}

// Opening a pipe for reading waits until somebody writes, and here nobody does, so a plain open
// would hang.
void pipeAt(const fs::path& place) {
    fs::remove_all(place);
    fs::create_directories(place.parent_path());
    ASSERT_EQ(mkfifo(place.c_str(), 0600), 0);
}

void emptyAt(const fs::path& place, uint64_t size) {
    put(place, "");
    // Growing the file writes no data: on a file system with sparse files it takes hardly any
    // space, but reads as that many zeros.
    fs::resize_file(place, size);
}

/// A small file that promises 65500 × 65500 pixels, of which it has the first lines.
std::string hugeJpeg(bool progressive) {
    std::string bytes = encodeJpeg(Pixels8(64, 48, 3, 9));
    // These are the markers of the frame header and of the scan header in a baseline JPEG.
    const size_t frame = bytes.find("\xFF\xC0"), scan = bytes.find("\xFF\xDA");
    // The frame marker becomes the progressive one. The scan's last coefficient, 12 bytes behind
    // its marker with three components, becomes 0, since a progressive scan may not mix the first
    // coefficient with the others.
    if (progressive) bytes[frame + 1] = char(0xC2), bytes[scan + 12] = 0;
    // Behind marker, length and precision, 2 + 2 + 1 bytes, come height and width with two bytes
    // each; 0xFFDC is 65500.
    bytes.replace(frame + 5, 4, "\xFF\xDC\xFF\xDC");
    // The header of the scan ends 14 bytes behind its marker, so zeros replace all the picture
    // data, followed by the end marker.
    return bytes.substr(0, scan + 14) + std::string(34'000, '\0') + "\xFF\xD9";
}

// The focal length comes as text, so that a row can write 1e-6 as it stands. The camera stands at
// the origin, and 32 and 24 are the middle of a 64 × 48 image.
std::string frameLine(int index, const std::string& focalLength) {
    return R"({"frame": {"frame_index": )" + std::to_string(index) + R"(, "cameraPoseARFrame": [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1], )"
           R"("intrinsics": [)" + focalLength + ", 0, 32, 0, " + focalLength + ", 24, 0, 0, 1]}}\n";
}

/// The journal of an interrupted recording with one frame.
std::string recording(const std::string& voxelSize, const std::string& focalLength) {
    return R"({"recording": {"mode": 2, "voxelSize": )" + voxelSize + R"(, "mask": 0, "purpose": 0, "project": "", "earlier": "", "depthOffset": 0, "depthThroughCentres": true}}
)" + frameLine(7, focalLength);
}

/// The first line of a journal.
std::string head(int mode = 1, int purpose = 0, const std::string& earlier = "") {
    // The journal has one JSON value per line, hence the line break; callers join several heads
    // simply by adding them.
    return nlohmann::json{{"recording", {{"mode", mode}, {"voxelSize", 0.01}, {"mask", 0}, {"purpose", purpose}, {"project", ""},
                                         {"earlier", earlier}, {"depthOffset", 2}, {"depthThroughCentres", false}}}}.dump() + "\n";
}

/// A recording of a wall that can be finished, with these first lines.
void wallAt(const fs::path& scan, const std::string& heads) {
    // The heads may be more than one line, since a journal can begin with several.
    std::string journal = heads;
    for (int i = 2; i < 8; ++i) {   // a surface needs several images
        journal += frameLine(i, "50");
        // Each image has the same depth all over and the same camera, so the six of them describe
        // one flat wall.
        put(scan / frameFileName("depth", i, "png"), encodePng(Pixels16(64, 48, 1, 500)));
    }
    // One photograph is enough; it belongs to frame 7, the last of the journal.
    put(scan / "frame_00007.jpg", encodeJpeg(Pixels8(64, 48, 3, 50)));
    put(scan / ".recording/journal", journal);
}

void projectAt(const fs::path& folder) {
    put(folder / "project.json", R"({"creationDate": 0, "uuid": "0F8FAD5B-D9CB-469F-A165-70867728950E", "_dataVersion": 1,
                                     "scanReferences": [], "isFavorite": false})");
}

/// What the window does before anybody clicks.
void windowStarts() {
    Scan::loadAllScans(), Project::loadAllProjects();
    for (const fs::path& folder : capture::interruptedRecordings()) (void)capture::finishRecording(folder);
}

// By the time prepare runs, the scan already has its ordinary files, so a row only adds or
// replaces what makes it special.
struct Hostile {
    const char* name;
    std::function<void(const fs::path& scan, const fs::path& home)> prepare;
};

const Hostile rows[] = {
    {"JournalThroughALink", [](const fs::path& scan, const fs::path&) {
         // The scan is home/Documents/hostile, so ../.. leads from it to the home folder, and
         // h/thesis in the names below means the user's own thesis.
         link("../..", scan / "h");
         put(scan / ".replaced/names", "-h/.bashrc\n+h/thesis\n+h/thesis/chapter\n");
         put(scan / ".replaced/files/h/.bashrc", "theirs");
     }},
    {"JournalThatMakesItsLink", [](const fs::path& scan, const fs::path&) {
         put(scan / ".replaced/names", "-h\n+h/thesis\n-h/.bashrc\n");
         // Where it lies now, in .replaced/files, this link leads to the scan itself. Moved to h
         // in the scan, the same words would lead to the home folder, so checking the names
         // beforehand doesn't suffice.
         link("../..", scan / ".replaced/files/h");
     }},
    {"JournalWhoseFilesLieElsewhere", [](const fs::path& scan, const fs::path& home) {
         put(scan / ".replaced/names", "-id_rsa\n");
         // Putting the listed file back from here would take the user's key out of its folder.
         link(home / ".ssh", scan / ".replaced/files");
     }},
    {"JournalElsewhere", [](const fs::path& scan, const fs::path& home) {
         // The journal itself lies in the home folder and is part of what must not change, since
         // the state to compare with is noted after this.
         put(home / "journal/names", "-export.obj\n");
         link(home / "journal", scan / ".replaced");
     }},
    {"JournalWithPaths", [](const fs::path& scan, const fs::path& home) {
         // Here are names that climb out, an absolute one, an empty one and those of the folder
         // and its parent. The last has a zero byte within, so its length of 7 is given; system
         // calls would read it as two dots only.
         put(scan / ".replaced/names", "+../../thesis\n+" + (home / "thesis").string() + "\n-\n+.\n+x/../../../thesis\n+..\n" + std::string("+..\0/x\n", 7));
     }},
    {"JournalOfOneLongLine", [](const fs::path& scan, const fs::path&) {
         // One name of eight million nested folders, 16,000,001 characters with the plus sign,
         // makes any work per level or per prefix show.
         std::string line = "+";
         while (line.size() < 16'000'000) line += "a/";
         put(scan / ".replaced/names", line);
     }},
    {"FolderAsMaterials", [](const fs::path& scan, const fs::path&) { link("../..", scan / "textured_output.mtl"); }},
    {"FileAsMaterials", [](const fs::path& scan, const fs::path&) { link("../../.ssh/id_rsa", scan / "textured_output.mtl"); }},
    {"FileAsTexture", [](const fs::path& scan, const fs::path& home) { link(home / ".ssh/id_rsa", scan / "textured_output.jpg"); }},
    {"FileAsPhotograph", [](const fs::path& scan, const fs::path& home) { link(home / ".ssh/id_rsa", scan / "frame_00007.jpg"); }},
    {"FolderBesideThePhotographs", [](const fs::path& scan, const fs::path& home) { link(home, scan / "pictures"); }},
    {"LinkToALink", [](const fs::path& scan, const fs::path& home) {
         link(home / ".ssh", scan / "a");
         // The text of this link stays inside the scan; only following the other link too shows
         // that it ends in the user's folder.
         link("a/id_rsa", scan / "notes.txt");
     }},
    {"LockElsewhere", [](const fs::path& scan, const fs::path& home) { link(home / "made", scan / ".processing"); }},
    {"PosesElsewhere", [](const fs::path& scan, const fs::path& home) { link(home / "thesis", scan / "optimized_poses"); }},
    {"RecordingElsewhere", [](const fs::path& scan, const fs::path& home) { link(home / "thesis", scan / ".recording"); }},
    {"RecordIsAPipe", [](const fs::path& scan, const fs::path&) { pipeAt(scan / "info.json"); }},
    {"JournalIsAPipe", [](const fs::path& scan, const fs::path&) { pipeAt(scan / ".replaced/names"); }},
    {"RecordingIsAPipe", [](const fs::path& scan, const fs::path&) { pipeAt(scan / ".recording/journal"); }},
    {"LockIsAPipe", [](const fs::path& scan, const fs::path&) { pipeAt(scan / ".processing"); }},
    {"ModelIsAPipe", [](const fs::path& scan, const fs::path&) { pipeAt(scan / "textured_output.obj"); }},
    {"ProjectIsAPipe", [](const fs::path& scan, const fs::path&) { pipeAt(scan / "project.json"); }},
    {"RecordingOfTheSmallestVoxels", [](const fs::path& scan, const fs::path&) { put(scan / ".recording/journal", recording("1e-6", "50")); }},
    {"RecordingThroughTheWidestLens", [](const fs::path& scan, const fs::path&) { put(scan / ".recording/journal", recording("0.01", "1e-6")); }},
    {"RecordIsADevice", [](const fs::path& scan, const fs::path&) { link("/dev/zero", scan / "info.json"); }},
    {"RecordWithoutContent", [](const fs::path& scan, const fs::path&) { emptyAt(scan / "info.json", 300ull << 30); }},
    {"ModelWithoutContent", [](const fs::path& scan, const fs::path&) { emptyAt(scan / "textured_output.obj", 60ull << 30); }},
    {"ZerosAsModel", [](const fs::path& scan, const fs::path&) { emptyAt(scan / "textured_output.obj", 200 << 20); }},
    {"PhotographWithoutContent", [](const fs::path& scan, const fs::path&) { emptyAt(scan / "frame_00007.jpg", 60ull << 30); }},
    {"RecordOfBrackets", [](const fs::path& scan, const fs::path&) {
         // This is valid JSON with 60 million empty arrays; a tree with a value for each would
         // take several times the size of the file.
         std::string text = "[";
         while (text.size() < 180'000'000) text += "[],";
         put(scan / "info.json", text + "0]");
     }},
    {"HugeProgressivePictures", [](const fs::path& scan, const fs::path&) {
         // A decoder usually keeps the coefficients of a whole progressive picture in memory,
         // unlike those of a baseline one, so both kinds have a row. The three names make it a
         // photograph, a texture and a thumbnail.
         for (const char* name : {"frame_00007.jpg", "textured_output.jpg", "thumb_00000.jpg"}) put(scan / name, hugeJpeg(true));
     }},
    {"HugePictures", [](const fs::path& scan, const fs::path&) {
         for (const char* name : {"frame_00007.jpg", "textured_output.jpg", "thumb_00000.jpg"}) put(scan / name, hugeJpeg(false));
     }},
};

class HostileScan : public testing::TestWithParam<Hostile> {};

/// A library with one hostile scan, and what its user does.
class Library {
public:
    /// Everything around the scan, by name.
    std::map<std::string, std::string> others() const {
        // Folders, pipes and the like are noted with an empty text, so that their coming and going
        // counts too.
        std::map<std::string, std::string> files;
        for (fs::recursive_directory_iterator entry(home_), end; entry != end; ++entry) {
            // The scan, the exports and anything whose name starts with hostile_, as a copy of the
            // scan may have, can change freely. They are neither listed nor entered.
            if (entry->path() == scan_ || entry->path() == home_ / "out" || entry->path().filename().string().starts_with("hostile_")) entry.disable_recursion_pending();
            else files[entry->path().lexically_relative(home_)] = entry->is_regular_file() ? readFile(entry->path()).value() : "";
        }
        return files;
    }

    int run(std::vector<std::string> words) {
        words.insert(words.begin(), {"--documents", scan_.parent_path()});
        for (const std::string& setting : server_.settings) words.insert(words.begin(), {"--set", setting});
        testing::internal::CaptureStdout();
        const int status = runCommandLine(std::move(words));
        said_ = testing::internal::GetCapturedStdout();
        return status;
    }

    // The order matters: the user's files and two ordinary scans come first, then the row's
    // changes, then the note of how things stand, and only then the limits and the commands. The
    // limits last as long as the process.
    void everyStep(const Hostile& hostile) {
        put(home_ / ".bashrc", "mine"), put(home_ / ".ssh/id_rsa", secret), put(home_ / "thesis/chapter", secret);
        for (const char* name : {"honest", "hostile"}) {
            const fs::path scan = scan_.parent_path() / name;
            const std::string mesh = "v 0 0 0\nv 1 0 0\nv 0 1 0\nv 1 1 0\n", corners = "vt 0 0\nvt 1 0\nvt 0 1\nvt 1 1\n";
            put(scan / "export.obj", mesh + "f 1 2 3\nf 2 4 3\n");
            put(scan / "textured_output.obj", "mtllib textured_output.mtl\n" + mesh + corners + "usemtl a\nf 1/1 2/2 3/3\nf 2/2 4/4 3/3\n");
            put(scan / "textured_output.mtl", "newmtl a\nmap_Kd textured_output.jpg\n");
            put(scan / "textured_output.jpg", encodeJpeg(Pixels8(64, 64, 3, 50)));
            put(scan / "frame_00007.jpg", encodeJpeg(Pixels8(64, 48, 3, 50)));
            put(scan / "info.json", R"({"title": "Chair"})");
        }
        hostile.prepare(scan_, home_);
        fs::create_directory(home_ / "out");
        // This is noted after prepare, because some rows put files of their own around the scan.
        const auto before = others();

#ifndef __SANITIZE_ADDRESS__   // which reserves terabytes
        // The hard limits sink with the soft ones, so an ordinary process can't raise them again.
        // They allow 1 GiB of data and 20 seconds of computing.
        const rlimit memory{1 << 30, 1 << 30}, seconds{20, 20};   // on a busy machine the largest row takes ten
        ASSERT_EQ(setrlimit(RLIMIT_DATA, &memory) | setrlimit(RLIMIT_CPU, &seconds), 0);
#endif
        // Waiting on a pipe uses no processor time and would never meet the limit above, so a
        // clock ends the process as well.
        alarm(300);   // for what waits

        EXPECT_EQ(run({"scans"}), 0);
        // One odd scan must not keep the others from being listed.
        EXPECT_NE(said_.find("honest"), said_.npos);
        EXPECT_EQ(run({"projects"}), 0);
        windowStarts();
        // From here on the exit codes are ignored: a command may refuse such a scan or manage with
        // it, as long as nothing around it changes.
        run({"info", "hostile"});
        for (const char* kind : {"obj", "folder", "glb"}) {
            run({"export", "hostile", "--to", kind, "--out", home_ / "out"});
            run({"export", "hostile", "--to", kind, "--zip", "--out", home_ / "out"});
        }
        run({"upload", "hostile", "--to", "scan-server", "--images"});
        run({"barcode", "hostile"});
        run({"duplicate", "hostile"});
        run({"simplify", "hostile", "--keep", "0.5", "--drop-texture"});
        run({"level", "hostile"});
        EXPECT_TRUE(others() == before);
        // The status of the link itself is asked for, since some rows put a link in place of the
        // photograph, and that must stay as well.
        for (const char* name : {"export.obj", "frame_00007.jpg"}) EXPECT_TRUE(fs::exists(fs::symlink_status(scan_ / name))) << name;

        for (const auto& archive : fs::directory_iterator(home_ / "out"))
            if (const std::string name = archive.path(); name.ends_with(".zip")) {
                // Text is hidden by compression, so archives are unpacked before the search. The
                // new folders end in .d and aren't taken for archives.
                EXPECT_EQ(std::system(("python3 -m zipfile -e '" + name + "' '" + name + ".d'").c_str()), 0);
            }
        for (const fs::path& folder : {home_ / "out", server_.folder()})
            for (const auto& entry : fs::recursive_directory_iterator(folder))
                if (entry.is_regular_file() && !entry.is_symlink()) {
                    // This covers what was exported and what reached the server. Links are passed
                    // over, as reading one would only find the user's own file where it belongs.
                    EXPECT_EQ(readFile(entry.path()).value().find(secret), std::string::npos) << entry.path();
                }
    }

private:
    // The order of the members matters: the paths below are made from this folder, and it goes
    // after all of them.
    const TemporaryFolder folder_;
    const fs::path home_ = folder_.path(), scan_ = home_ / "Documents" / "hostile";
    const StandIn server_;
    std::string said_;
};
}

TEST_P(HostileScan, ReachesNothingAndTakesLittle) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");   // a process of its own, with limits
    // Failed expectations in the child are unknown to the parent, so they become the exit code.
    // The library is a temporary and is gone before _exit, which runs no destructors. Death by a
    // limit or the alarm fails the test too.
    EXPECT_EXIT({
        Library().everyStep(GetParam());
        _exit(HasFailure());
    }, testing::ExitedWithCode(0), "");
}

INSTANTIATE_TEST_SUITE_P(Rows, HostileScan, testing::ValuesIn(rows), [](const auto& info) { return std::string(info.param.name); });

// ---- archives that were unpacked among the user's things

namespace {
const std::string usersScan = "2026_12_25_07_45_31";

// A row may leave the command out, and then only the start of the window is tried.
struct Unpacked {
    const char* name;
    std::function<void(const fs::path& library, const fs::path& downloads)> prepare;
    std::vector<std::string> command = {};   ///< what the user does then; its second word is a path in the home folder
};

const Unpacked archives[] = {
    {"LibraryAsRecording", [](const fs::path& library, const fs::path&) {
         put(library / ".recording/journal", head());
         // Both links lead to the library itself, one of them hidden, so the whole library also
         // appears as a scan within it.
         link(".", library / ".x"), link(".", library / "x");
     }, {"level", "Documents/x"}},
    {"LibraryOpenedAsRecording", [](const fs::path& library, const fs::path&) { wallAt(library, head()); }, {"level", "Documents"}},
    {"DownloadsAsRecordingOfAProject", [](const fs::path& library, const fs::path& downloads) {
         wallAt(downloads, head());
         projectAt(library / "theirs");
         // Seen from Documents/theirs, this is the user's Downloads folder, posing as a scan of
         // the project.
         link("../../Downloads", library / "theirs/.x");
     }},
    {"DownloadsAsLinkedRecording", [](const fs::path& library, const fs::path& downloads) {
         wallAt(downloads, head());
         link("../Downloads", library / "x");
     }},
    {"DownloadsAsEmptyRecording", [](const fs::path&, const fs::path& downloads) {
         // The journal has a head but no frame, and the folder already holds the user's notes.
         put(downloads / "photos/.recording/journal", head());
     }, {"level", "Downloads/photos"}},
    {"RecordingAmongOtherFiles", [](const fs::path&, const fs::path& downloads) {
         // This recording can be finished, but the folder around it has other contents that must
         // outlast that.
         wallAt(downloads / "photos", head());
     }, {"level", "Downloads/photos"}},
    {"ProjectAsRecording", [](const fs::path& library, const fs::path&) { put(library / "house/.recording/journal", head()); }},
    {"ProjectAsWholeRecording", [](const fs::path& library, const fs::path&) { wallAt(library / "house", head()); }},
    {"ExchangeInNoScan", [](const fs::path&, const fs::path& downloads) {
         // No file of a scan is here, so the names mean nothing but the user's own things, even
         // normal.png.
         put(downloads / ".replaced/names", "+tax.pdf\n+photos\n+normal.png\n");
     }, {"info", "Downloads"}},
    {"ExchangeOfOthersNames", [](const fs::path&, const fs::path& downloads) {
         put(downloads / "export.obj", "");
         // To a check of the ending the last name is a .json file, but system calls stop at the
         // zero byte and mean the user's frame_order.txt. The length of 23 keeps what comes behind
         // it.
         put(downloads / ".replaced/names", "+tax.pdf\n+photos\n+conf_talk.png\n-tax.pdf\n" + std::string("+frame_order.txt\0.json\n", 23));
         put(downloads / ".replaced/files/tax.pdf", "theirs");
     }, {"info", "Downloads"}},
    {"ExchangeBesideAScanOfAProject", [](const fs::path&, const fs::path& downloads) {
         wallAt(downloads / "chair", head(1, 3));
         // The scan inside is real, but the exchange is listed one folder above it, among the
         // user's files.
         put(downloads / ".replaced/names", "+tax.pdf\n+photos\n+normal.png\n");
     }, {"level", "Downloads/chair"}},
    {"ExchangeInTheLibrary", [](const fs::path& library, const fs::path&) {
         wallAt(library / "chair", head(1, 3));
         projectAt(library);
         // Through this link the last name below means a photograph in the user's scan, though it
         // looks like a file in a folder of pictures.
         link(usersScan, library / "images_resized");
         put(library / ".replaced/names", "+" + usersScan + "\n+house\n+reference_scan\n+images_resized/frame_00000.jpg\n");
     }},
    {"ExchangeWhoseFilesAreAScan", [](const fs::path& library, const fs::path&) {
         wallAt(library / "chair", head(1, 3));
         projectAt(library);
         put(library / ".replaced/names", "-frame_00000.jpg\n");
         // Seen from .replaced this is the user's scan, so the photograph to put back would be
         // taken from there.
         link("../" + usersScan, library / ".replaced/files");
     }},
    {"EarlierScanByName", [](const fs::path& library, const fs::path&) { wallAt(library / "chair", head(1, 0, usersScan) + head(1, 0, "none")); }},
    {"EarlierScanByLink", [](const fs::path& library, const fs::path&) {
         wallAt(library / "chair", head(1, 0, usersScan));
         // Name and link both point to the user's scan: from chair/.recording, two steps up is the
         // library.
         link("../../" + usersScan, library / "chair/.recording/earlier");
     }},
    {"DownloadsAsLinkedScan", [](const fs::path& library, const fs::path& downloads) {
         put(downloads / "export.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n");
         // The linked folder has a mesh and passes for a scan, but exporting it must not take the
         // tax file along.
         link("../Downloads", library / "x");
     }, {"export", "Documents/x", "--to", "folder", "--out"}},
    {"DownloadsAsLinkedScanWithLinks", [](const fs::path& library, const fs::path& downloads) {
         put(downloads / "export.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n");
         // The name is that of a photograph, the contents are the user's tax file.
         link("tax.pdf", downloads / "frame_00000.jpg");
         link("../Downloads", library / "x");
     }, {"export", "Documents/x", "--to", "folder", "--out"}},
};

class HostileArchive : public testing::TestWithParam<Unpacked> {};

/// A home with a library.
struct Home {
    const TemporaryFolder folder;
    const fs::path path = folder.path(), library = path / "Documents", downloads = path / "Downloads";
    Home() { setDocumentsFolder(library); }
    ~Home() { setDocumentsFolder({}); }
};
}

TEST_P(HostileArchive, TakesNothingOfTheUsers) {
    const Home home;
    for (const char* name : {"tax.pdf", "photos/notes.txt", "conf_talk.png", "frame_order.txt"}) put(home.downloads / name, secret);
    // Its text differs from the secret, so it may turn up elsewhere, but here it must stay
    // unchanged.
    put(home.downloads / "normal.png", "a name of ours, but no scan");
    for (const fs::path& scan : {home.library / usersScan, home.library / "reference_scan", home.library / "house" / usersScan}) {
        put(scan / "export.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n");
        put(scan / "frame_00000.jpg", secret);
        put(scan / "frame_00000.json", R"({"frame_index": 0})");
    }
    projectAt(home.library / "house");
    // The note is made before the archive is unpacked, so it holds the user's things alone; what
    // the archive brought may come and go.
    const auto mine = contentsOf(home.path);
    GetParam().prepare(home.library, home.downloads);

    windowStarts();
    if (std::vector<std::string> words = GetParam().command; !words.empty()) {
        words[1] = home.path / words[1];
        // The output path is known only here, so rows that need one end with the bare option.
        if (words.back() == "--out") words.push_back(home.path / "out");
        runCommandLine(words);
    }
    for (const auto& [name, text] : mine)
        EXPECT_TRUE(fs::is_directory(home.path / name) || (fs::exists(home.path / name) && *readFile(home.path / name) == text)) << name;
    for (const auto& entry : fs::recursive_directory_iterator(home.path))
        if (entry.is_regular_file() && !entry.is_symlink() && *readFile(entry.path()) == secret) {
            // A mere copy fails as well: the secret may lie only where it lay before. Folders
            // behind links aren't entered.
            EXPECT_TRUE(mine.contains(entry.path().lexically_relative(home.path))) << entry.path();
        }
}

INSTANTIATE_TEST_SUITE_P(Rows, HostileArchive, testing::ValuesIn(archives), [](const auto& info) { return std::string(info.param.name); });

// Links that the user made must go on working, so the limits tried above may not simply forbid
// every link.
TEST(HonestLinks, WhatLiesOnAnotherDiskIsFinishedAndExported) {
    const Home home;
    const fs::path disk = home.path / "disk";
    wallAt(disk / "scan", head());
    projectAt(disk / "house");
    wallAt(disk / "house/room", head(1, 3));
    for (const char* name : {"scan", "house"}) link(disk / name, home.library / name);

    // The linked scan has a journal too but isn't listed, while the room inside the linked project
    // is. The path is the one through the library, not the one on the disk.
    EXPECT_EQ(capture::interruptedRecordings(), std::vector{home.library / "house/room"});
    windowStarts();
    EXPECT_EQ((*Project::init(home.library / "house"))->allScans().size(), 1u);
    ASSERT_EQ(runCommandLine({"export", "scan", "--to", "folder", "--out", home.path / "out"}), 0);
    // By now the recording behind the link has become a mesh, and it was written on the disk where
    // the scan lies.
    EXPECT_TRUE(fs::exists(disk / "scan/export.obj"));
    EXPECT_TRUE(contentsOf(home.path / "out/scan") == contentsOf(disk / "scan"));

    put(disk / "scan/notes.txt", "mine");
    testing::internal::CaptureStderr();
    EXPECT_EQ(runCommandLine({"duplicate", "scan"}), 0);
    // The added note is no file of a scan; the copy goes without it, and the user is told of the
    // one file.
    EXPECT_NE(testing::internal::GetCapturedStderr().find("Left out: 1"), std::string::npos);
}

// No row of `HostileScan`: there a lack of memory is a failure like any other.
TEST(HostileRecording, ALargeDepthImageThatIsNamedAgainAndAgainTakesLittle) {
    const Home home;
    const fs::path scan = home.library / "chair";
    std::string journal = recording("0.01", "50");
    // The image has 4096 × 4096 values of two bytes, 32 MiB once decoded. Keeping one for each of
    // the 6400 lines would take 200 GiB, although each line speaks of 64 × 48.
    for (int i = 0; i < 6400; ++i)
        journal += R"({"depth": {"file": "d.png", "worldFromCamera": [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1], )"
                   R"("intrinsics": [50, 0, 32, 0, 50, 24, 0, 0, 1], "width": 64, "height": 48}})" "\n";
    put(scan / ".recording/journal", journal);
    put(scan / ".recording/d.png", encodePng(Pixels16(4096, 4096, 1, 500)));
    put(scan / "frame_00007.jpg", encodeJpeg(Pixels8(64, 48, 3, 50)));

    rusage before{}, after{};
    getrusage(RUSAGE_SELF, &before);
    EXPECT_TRUE(capture::finishRecording(scan));
    getrusage(RUSAGE_SELF, &after);
    // This figure is the highest use so far, not the present one, so the difference shows by how
    // much the recording raised the peak.
    EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 600'000);   // kB
    EXPECT_LT(after.ru_utime.tv_sec - before.ru_utime.tv_sec, 60);
    EXPECT_TRUE(fs::exists(scan / "export.obj"));
}

TEST(HostileName, SteersNoTerminal) {
    const Home home;
    // The name has an escape sequence that sets a title, a bell, a carriage return, one that
    // clears the line, and a control character of two bytes in UTF-8. The c stands in a literal of
    // its own, or it would be read as another hexadecimal digit.
    const fs::path scan = home.library / "a\033]0;b\a\r\033[K\xC2\x9B" "c";
    put(scan / "export.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n");
    // The three cases cover the printing of a scan's details, the making of a copy and the
    // complaint about a path that doesn't exist.
    for (const auto& [command, path] : {std::pair{"info", scan}, {"duplicate", scan}, {"info", scan / "none"}}) {
        int terminal = -1;
        // The program gets a real terminal of its own, as it could tell captured output from one
        // and print differently.
        const pid_t child = forkpty(&terminal, nullptr, nullptr, nullptr);
        if (!child) execl(PROGRAM, PROGRAM, command, path.c_str(), nullptr), _exit(99);
        std::string said;
        // Reading ends when the child has closed its side. It comes before the wait, because a
        // child with much to say would stop at a full buffer and never end.
        for (char c; read(terminal, &c, 1) == 1;) said += c;
        close(terminal);
        waitpid(child, nullptr, 0);
        // Each control character became one mark: the escape a question mark, then bell, return
        // and escape three in a row, and the two-byte one ¿. The harmless characters between them
        // stay.
        EXPECT_NE(said.find("a?]0;b???[K¿c"), said.npos) << command << said;
        EXPECT_EQ(said.find('\033'), said.npos) << command;
    }
}
