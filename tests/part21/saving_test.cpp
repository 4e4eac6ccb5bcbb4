// What happens to the file that was there, and to others.
#include "exchange.h"

#if !defined(_WIN32)
#include <fcntl.h>
#include <grp.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>
#endif

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <fstream>
#include <iterator>

// Each test starts with a design of 999 points already written to part.stp, and with the bytes of
// that file in whole. Most then put other content there and compare what the writer leaves with
// whole, so writing the same design again must give the same bytes.
class Saving : public Exchange {
protected:
    void SetUp() override {
        Exchange::SetUp();
        path = (folder / "part.stp").string();
        std::string records;
        // About 35 bytes a record, far more than the 10000 bytes at which some tests stop the
        // writing.
        for (int i = 1; i < 1000; ++i) records += "#" + std::to_string(i) + "=CARTESIAN_POINT('',(1.,2.,3.));\n";
        read(file(records));
        ASSERT_TRUE(VeldP21Writer::write(design, path.c_str()));
        whole = text(path);
    }
    static std::string text(const std::string& path) {
        std::ifstream stream(path);
        return std::string{std::istreambuf_iterator<char>(stream), {}};
    }
    std::vector<std::string> names() const {
        std::vector<std::string> found;
        for (auto& entry : std::filesystem::directory_iterator(folder))
            found.push_back(entry.path().filename().string());
        std::sort(found.begin(), found.end());
        return found;
    }
#if !defined(_WIN32)
    // In a process of its own, whose status it answers.
    template <class Prepare> int write_elsewhere(Prepare prepare) {
        pid_t child = fork();
        if (child == 0) {
            prepare();
            // _exit leaves without the cleanup of the test program, which belongs to the parent.
            // Status 0 means written; a child that a signal ended is told by WIFSIGNALED.
            _exit(!VeldP21Writer::write(design, path.c_str()));
        }
        int status = -1;
        waitpid(child, &status, 0);
        return status;
    }
#endif

    std::string path, whole;
};

TEST_F(Saving, WhatCanNotBeWritten) {
    std::ofstream(path) << "old";
    // A folder that doesn't exist, a folder in place of a file, and an empty name.
    for (auto& name : {folder / "none" / "part.stp", folder, std::filesystem::path()})
        EXPECT_FALSE(VeldP21Writer::write(design, name.string().c_str()));
#if defined(_WIN32)
    std::ifstream reader(path);  // a file in use can't be replaced there
    EXPECT_FALSE(VeldP21Writer::write(design, path.c_str()));
    reader.close();
#endif
    EXPECT_EQ(text(path), "old");
    EXPECT_TRUE(VeldP21Writer::write(design, path.c_str()));
    EXPECT_EQ(text(path), whole);
    // The failed attempts have left no other files in the folder either.
    EXPECT_EQ(names().size(), 1u);
}

#if !defined(_WIN32)
TEST_F(Saving, AFailureLeavesTheFileThatWasThere) {
    const std::string link = folder / "link.stp";
    std::ofstream(path) << "old";
    std::filesystem::permissions(path, std::filesystem::perms::owner_all);
    std::filesystem::create_symlink("part.stp", link);

    rlimit before, small;
    getrlimit(RLIMIT_FSIZE, &before);
    // Lowers only the soft limit; a lowered hard one could not be raised again without special
    // rights.
    small = {10000, before.rlim_max};
    // By default this signal ends the process when a file grows past the limit. Ignored, it lets
    // the write fail with an error that the library can report.
    auto* handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    bool written = VeldP21Writer::write(design, path.c_str(), &report);
    setrlimit(RLIMIT_FSIZE, &before);
    std::signal(SIGXFSZ, handler);
    EXPECT_FALSE(written);
    EXPECT_EQ(report.errors, 1u);
    EXPECT_EQ(text(path), "old");

    // Writing through a link must change the file it leads to, keep that file's permissions and
    // leave the link a link.
    EXPECT_TRUE(VeldP21Writer::write(design, link.c_str(), &report));
    EXPECT_EQ(text(path), whole);
    EXPECT_TRUE(std::filesystem::is_symlink(link));
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms::owner_all);
    EXPECT_EQ(names().size(), 2u);

    // A link to a name that doesn't exist yet makes that file, while one that leads to itself
    // can't be written.
    std::filesystem::create_symlink("made.stp", folder / "to_nothing");
    EXPECT_TRUE(VeldP21Writer::write(design, (folder / "to_nothing").c_str()));
    EXPECT_TRUE(std::filesystem::is_regular_file(folder / "made.stp"));
    std::filesystem::create_symlink("circle", folder / "circle");
    EXPECT_FALSE(VeldP21Writer::write(design, (folder / "circle").c_str()));
    // 255 characters are the most that common file systems allow in a name, so nothing can be
    // appended to it for a file used on the way.
    EXPECT_TRUE(VeldP21Writer::write(design, (folder / std::string(255, 'x')).c_str()));
}

#if defined(__ELF__)  // elsewhere the library would not come here
static int disk_error = 0;
// Takes the place of the system's function for the library as well, and syncs nothing: it fails
// with disk_error, or succeeds when that is 0.
extern "C" __attribute__((visibility("default"))) int fsync(int) {
    errno = disk_error;
    return disk_error ? -1 : 0;
}

TEST_F(Saving, WhatIsNotOnTheDiskReplacesNothing) {
    std::ofstream(path) << "old";
    disk_error = EIO;
    EXPECT_FALSE(VeldP21Writer::write(design, path.c_str()));
    disk_error = 0;
    EXPECT_EQ(text(path), "old");
    EXPECT_EQ(names().size(), 1u);
}
#endif

TEST_F(Saving, AbandonedTextsGoAndOthersStay) {
    auto killed_on_the_way = [] {
        // Sets the hard limit too, which is fine in a child about to end. SIGXFSZ keeps its
        // default here and kills it in the middle of the writing; without core files nothing else
        // is left behind.
        rlimit small{10000, 10000}, none{0, 0};
        setrlimit(RLIMIT_CORE, &none);
        setrlimit(RLIMIT_FSIZE, &small);
    };
    std::ofstream(path) << "old";
    EXPECT_TRUE(WIFSIGNALED(write_elsewhere(killed_on_the_way)));
    EXPECT_EQ(text(path), "old");
    ASSERT_EQ(names().size(), 2u);
    // Relies on the unfinished file sorting behind part.stp.
    const std::string unfinished = folder / names()[1];
    int other = open(unfinished.c_str(), O_RDWR);
    ASSERT_EQ(flock(other, LOCK_EX), 0);  // as one who writes it
    // The second child leaves a file of its own, which makes three. The next complete write
    // removes that one but not the first, which is locked here.
    EXPECT_TRUE(WIFSIGNALED(write_elsewhere(killed_on_the_way)));
    EXPECT_EQ(names().size(), 3u);
    EXPECT_TRUE(VeldP21Writer::write(design, path.c_str()));
    EXPECT_EQ(names().size(), 2u);
    // Still the first 10000 bytes, so nobody has written to the locked file or cut it. Closing it
    // gives up the lock, and the next write clears it away.
    EXPECT_EQ(text(unfinished), whole.substr(0, 10000));
    ::close(other);
    EXPECT_TRUE(VeldP21Writer::write(design, path.c_str()));
    EXPECT_EQ(names().size(), 1u);
    EXPECT_EQ(text(path), whole);
}

TEST_F(Saving, OpenFilesAreWrittenWhereTheyStand) {
    // "BE" goes over the start of "before" in the first mode and behind it in the second. The
    // design must follow where the descriptor stands and move it on, so that "after" comes right
    // behind.
    for (int mode : {0, O_APPEND}) {
        std::ofstream(path) << "before";
        int file = open(path.c_str(), O_WRONLY | mode);
        ASSERT_EQ(::write(file, "BE", 2), 2);
        std::filesystem::create_symlink("/dev/fd/" + std::to_string(file), folder / "link");
        EXPECT_TRUE(VeldP21Writer::write(design, (folder / "link").c_str()));
        ASSERT_EQ(::write(file, "after", 5), 5);
        ::close(file);
        EXPECT_EQ(text(path), (mode ? "beforeBE" : "BE") + whole + "after");
        // The descriptor is closed now, so the link leads nowhere.
        EXPECT_FALSE(VeldP21Writer::write(design, (folder / "link").c_str()));
        std::filesystem::remove(folder / "link");
        EXPECT_EQ(names().size(), 1u);
    }
}

TEST_F(Saving, FilesOfOthers) {
    constexpr uid_t nobody = 65534;
    constexpr gid_t group = 1;
    auto as_nobody = [] {
        if (geteuid() != 0) return;
        // The user comes last: once root is given up, the groups can no longer be changed.
        ASSERT_TRUE(setgroups(0, nullptr) == 0 && setgid(nobody) == 0 && setuid(nobody) == 0);
    };
    // In a folder that takes no new files; over shorter and longer ones.
    for (const std::string& old : {std::string("old"), whole + whole}) {
        std::ofstream(path) << old;
        chmod(path.c_str(), 0666);
        // With no new file possible in the folder, the text has to go into the old file itself,
        // which must be cut when it was longer. Root isn't held back by these permissions, hence
        // the child that runs as another user.
        chmod(folder.c_str(), 0555);
        EXPECT_EQ(write_elsewhere(as_nobody), 0);
        chmod(folder.c_str(), 0777);
        EXPECT_EQ(text(path), whole);
        EXPECT_EQ(names().size(), 1u);
    }

    // Only root can give files to others.
    if (geteuid() != 0) return;
    struct stat now;
    ASSERT_TRUE(chown(path.c_str(), nobody, group) == 0 && chmod(path.c_str(), 0640) == 0);
    EXPECT_TRUE(VeldP21Writer::write(design, path.c_str()));
    ASSERT_EQ(stat(path.c_str(), &now), 0);
    EXPECT_TRUE(now.st_uid == nobody && now.st_gid == group && (now.st_mode & 0777) == 0640);
    // This user can't give a file to that group, so it ends up in the user's own, and the group's
    // right to read goes: 0640 becomes 0600, or a different group could read it.
    EXPECT_EQ(write_elsewhere(as_nobody), 0);  // who is not in that group
    ASSERT_EQ(stat(path.c_str(), &now), 0);
    EXPECT_TRUE(now.st_uid == nobody && now.st_gid == nobody && (now.st_mode & 0777) == 0600);
}
#endif
