/*
 * Checks the text log and the cached file by writing into a temporary folder and reading the files
 * back. The folder is a setting of the whole process, which the fixture sets before each test and
 * clears afterwards. The file also supplies its own flock, so that a test can act as a file system
 * without locks.
 */
#include "base/log.h"

#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "base/cached_file.h"
#include "support/temporary_folder.h"

namespace {

class LogTest : public testing::Test {
protected:
    LogTest() { SetLogFolder(folder_.Path().c_str()); }
    ~LogTest() override { SetLogFolder(nullptr); }

    // Lines without CR LF, time stamps shown as T.
    std::vector<std::string> Lines(const std::string& name) {
        std::ifstream file(folder_ / name, std::ios::binary);
        std::vector<std::string> lines;
        for (std::string line; std::getline(file, line);) {
            EXPECT_TRUE(line.ends_with('\r')) << line;
            line.pop_back();
            // %n isn't counted in the result, so a full match is 8. used stays 0 unless the
            // closing bracket was matched as well, and only then is the stamp cut off.
            int fields[7], used = 0;
            unsigned thread;
            const int found = std::sscanf(line.c_str(), "%2d.%2d.%4d %2d:%2d:%2d.%3d [%u] %n",
                                          &fields[0], &fields[1], &fields[2], &fields[3],
                                          &fields[4], &fields[5], &fields[6], &thread, &used);
            lines.push_back(found == 8 && used > 0 ? "T " + line.substr(size_t(used)) : line);
        }
        return lines;
    }

    const TemporaryFolder folder_;
};

bool hasLocks = true;  // the file system

}  // namespace

// A function of this name in the program takes the place of the C library's. It goes to the kernel
// directly, since calling flock here would call itself.
extern "C" int flock(int fd, int operation) noexcept {
    if (hasLocks) return static_cast<int>(syscall(SYS_flock, fd, operation));
    errno = ENOLCK;
    return -1;
}

TEST_F(LogTest, WritesBannerIndentedCallsAndLevelChanges) {
    {
        tLog log("a.log");
        EXPECT_FALSE(log.SetLevel(0));
        EXPECT_FALSE(log.SetLevel(4));
        ASSERT_TRUE(log.SetLevel(kLogFull));
        // Setting the same level again succeeds and writes nothing; the count of 11 lines below
        // would show it.
        ASSERT_TRUE(log.SetLevel(kLogFull));
        {
            tLogScope outer(&log, kLogFull, "tThing::Open(type=%d)", 1);
            log.Print(kLogErrors, "inside");
            // The error is kept by the log and not by the scope, so the end lines of both calls
            // show it.
            log.SetError(-2);
            // The end line repeats only the name, cut at the "|" here and at the bracket in the
            // outer call.
            const tLogScope inner(&log, kLogFull, "Inner|x");
        }
        ASSERT_TRUE(log.SetLevel(kLogErrors));
        // This line is not written, and yet IsLogging answers true for warnings at this level.
        log.Print(kLogWarnings, "below the level");
        EXPECT_TRUE(log.IsLogging(kLogWarnings));
        // A text of 5000 characters is cut, so that the line stays under 2044.
        log.Print(kLogErrors, "%s", std::string(5000, 'x').c_str());
        ASSERT_TRUE(log.SetLevel(kLogNone));
    }
    const auto lines = Lines("a.log");
    ASSERT_EQ(lines.size(), 11u);
    EXPECT_EQ(lines[0], std::string(80, '-'));
    EXPECT_TRUE(lines[1].starts_with(
        "T (GMT) Logging FULL Started. Version: \"3.2.0.381\", File: \"a.log\", Handle = 0x"))
        << lines[1];
    EXPECT_TRUE(lines[2].starts_with("Running on: "));
    EXPECT_EQ(lines[3], "T Call beg: tThing::Open(type=1)");
    EXPECT_EQ(lines[4], "T . inside");
    EXPECT_EQ(lines[5], "T . Call beg: Inner|x");
    EXPECT_EQ(lines[6], "T . Call end: Inner; Error = -2");
    EXPECT_EQ(lines[7], "T Call end: tThing::Open; Error = -2");
    EXPECT_EQ(lines[8], "Logging FULL Restarted To ERRORS.");
    EXPECT_LT(lines[9].size(), 2044u);
    EXPECT_EQ(lines[10], "T Logging ERRORS Stopped.");
}

TEST_F(LogTest, CutsAFloodOfOneTextAndSaysSo) {
    ManualClock clock;
    tLog log("flood.log", {}, clock);
    ASSERT_TRUE(log.SetLevel(kLogFull));
    const auto flood = [&] {
        // The numbers differ but the format is the same, and that is what counts as one text.
        for (int i = 0; i < 1000; ++i) log.Print(kLogErrors, "packet %d", i);
    };
    flood();
    log.Print(kLogErrors, "what matters");
    clock.Advance(1000);
    flood();
    log.SetLevel(kLogNone);

    const auto lines = Lines("flood.log");
    // Three lines of banner, then 200 of the first 1000 packets, the other text, the note about
    // the 800 left out, five packets that the passed second allows again, and the closing line.
    ASSERT_EQ(lines.size(), 3u + tLog::kMostRepeats + 1 + 1 + 5 + 1);
    EXPECT_EQ(lines[3 + tLog::kMostRepeats], "T what matters");
    EXPECT_EQ(lines[4 + tLog::kMostRepeats], "T 800 lines like the next one were left out");
    EXPECT_EQ(lines[5 + tLog::kMostRepeats], "T packet 0");
}

TEST_F(LogTest, SecondWriterOfOneFileDoesNotWipeTheFirst) {
    tLog first("same.log"), second("same.log");
    ASSERT_TRUE(first.SetLevel(kLogFull));
    // The refusal must come before the file is emptied. The first log still has its three lines of
    // banner and its closing line afterwards.
    EXPECT_FALSE(second.SetLevel(kLogFull));
    EXPECT_EQ(second.GetError(), -14);
    first.SetLevel(0);
    EXPECT_GE(Lines("same.log").size(), 4u);

    hasLocks = false;
    EXPECT_TRUE(first.SetLevel(kLogFull)) << "a log without a lock is better than none";
    // The switch is shared by all tests, so it has to go back. The check above is an EXPECT so
    // that this line is reached even when it fails.
    hasLocks = true;
}

TEST_F(LogTest, FolderTooLongIsRefusedAndLeavesNone) {
    // A refused folder also drops the one that the fixture had set, so the path below is the bare
    // name.
    EXPECT_FALSE(SetLogFolder(std::string(511, 'a').c_str()));
    std::string path;
    ASSERT_TRUE(MakeLogFilePath("x.log", path));
    EXPECT_EQ(path, "x.log");
    // 510 characters are accepted, but they leave no room for a separator and the file name, so no
    // path can be made.
    ASSERT_TRUE(SetLogFolder(std::string(510, 'a').c_str()));
    EXPECT_FALSE(MakeLogFilePath("x.log", path));
}

TEST_F(LogTest, CachedFileKeepsOneMegabyteAndWritesItAllAtTheEnd) {
    const std::string data(1'200'000, 'd');
    tCachedFile file;
    ASSERT_TRUE(file.Open("data.bin"));
    // Of the 1,200,000 bytes only the first 1,048,576 are taken. Write returns that number and the
    // rest is lost.
    EXPECT_EQ(file.Write(data.data(), data.size()), 0x100000u);
    file.Close();
    EXPECT_EQ(std::filesystem::file_size(folder_ / "data.bin"), 0x100000u);
    using std::filesystem::perms;
    EXPECT_EQ(std::filesystem::status(folder_ / "data.bin").permissions(),
              perms::owner_read | perms::owner_write)
        << "it may hold what was said";
}
