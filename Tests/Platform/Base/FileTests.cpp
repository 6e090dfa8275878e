/*
 * Checks that saving over an existing file changes its content and leaves the rest as it was: the
 * link that leads to it, its permissions, access list, tags, owner and group. The tests prepare a
 * file with system calls, save it through the file functions and read its state back from the
 * system. Some need the administrator's rights or a disk with access lists and are skipped without
 * them. Those that act as other users change the identity and the current folder of the whole
 * process and must restore both.
 */
#include "Platform/Base/Files.h"
#include "Platform/Base/OutputFile.h"
#include "Tests/Support/TestSupport.h"

#include <sys/stat.h>
#include <sys/xattr.h>

#include <csignal>
#include <fstream>

namespace {

namespace fs = std::filesystem;

TEST(Files, AReplacedFileStaysWhereItsLinkLeadsAndAsPrivateAsItWas) {
    const fs::path folder = Tests::newFolder(), file = folder / "Lamp.v3d", link = folder / "shortcut.v3d";
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "first").isOk());
    fs::create_symlink(file.filename(), link);
    // Some users let the system make all their new files private.
    for (const auto& [wanted, newFilesLack] :
         {std::pair(fs::perms(0600), 022), std::pair(fs::perms(0664), 022),
          std::pair(fs::perms(0664), 077)}) {
        fs::permissions(file, wanted);
        const std::string content = std::to_string(int(wanted));
        // The mask belongs to the whole process, so it is put back right after the write, before
        // an assertion can leave the test.
        const mode_t before = ::umask(mode_t(newFilesLack));
        const Ks::Status status = Ks::FileUtil::writeFile(link, content);
        ::umask(before);
        ASSERT_TRUE(status.isOk());
        EXPECT_TRUE(fs::is_symlink(link));
        EXPECT_EQ(Ks::FileUtil::readTextFile(file), content);
        // A file simply created with 0664 would end up as 0644 under the mask 022 and as 0600
        // under 077. The permissions must thus be set regardless of the mask.
        EXPECT_EQ(fs::status(file).permissions(), wanted);
    }
    // Now the link leads to nothing. Writing through it must create the file at its target, not
    // put a file in place of the link.
    fs::remove(file);
    ASSERT_TRUE(Ks::FileUtil::writeFile(link, "again").isOk());
    EXPECT_EQ(Ks::FileUtil::readTextFile(file), "again");
    const fs::path toRemovedDisk = folder / "drawing.v3d";
    // The folder "no disk" doesn't exist, so the check has to follow the link to notice that
    // nothing can be saved there.
    fs::create_symlink(folder / "no disk" / "drawing.v3d", toRemovedDisk);
    EXPECT_TRUE(Ks::FileUtil::checkFolder(toRemovedDisk).isError());
}

TEST(Files, AReplacedFileKeepsItsAccessListAndTags) {
    const fs::path folder = Tests::newFolder(), file = folder / "Lamp.v3d", open = folder / "Open.v3d";
    for (const fs::path& each : {file, open})
        ASSERT_TRUE(Ks::FileUtil::writeFile(each, "first").isOk());
    struct Entry {
        std::uint16_t tag, access;
        std::uint32_t id;
    };
    // The members lie in memory exactly as the system stores a list: 4 bytes of version, then five
    // entries of 8 bytes, 44 in all without gaps. That is why the struct can be passed as it is
    // and compared byte by byte.
    struct List {
        std::uint32_t version = 2;
        Entry owner{1, 6, ~0u}, colleague{2, 6, 1000}, group{4, 0, ~0u}, mask{16, 6, ~0u}, others{32, 0, ~0u};
    } const list;
    constexpr const char* name = "system.posix_acl_access";
    if (::setxattr(file.c_str(), name, &list, sizeof list, 0) != 0)
        GTEST_SKIP() << "this disk has no access lists";
    ASSERT_EQ(::setxattr(file.c_str(), "user.tags", "new", 3, 0), 0);
    // New files in this folder get a list, which the file without one doesn't take over.
    ASSERT_EQ(::setxattr(folder.c_str(), "system.posix_acl_default", &list, sizeof list, 0), 0);
    for (const fs::path& each : {file, open})
        ASSERT_TRUE(Ks::FileUtil::writeFile(each, "second").isOk());
    // The other members already have the expected values by default, so a version of 0 makes sure
    // that the comparison fails if nothing was read.
    List now{.version = 0};
    ASSERT_EQ(::getxattr(file.c_str(), name, &now, sizeof now), ssize_t(sizeof now));
    EXPECT_EQ(std::memcmp(&now, &list, sizeof list), 0);
    // With a size of 0 the system just returns the length of the value, here the 3 bytes of "new",
    // or -1 if there is none.
    EXPECT_EQ(::getxattr(file.c_str(), "user.tags", nullptr, 0), 3);
    EXPECT_EQ(::getxattr(open.c_str(), name, nullptr, 0), -1);
}

TEST(Files, AReplacedFileStaysWithItsOwnerAndTheGroupThatMayReadIt) {
    if (::geteuid() != 0)
        GTEST_SKIP() << "only the administrator can give files to others";
    constexpr unsigned colleagues = 54321, user = 12345;
    const fs::path folder = Tests::newFolder(), file = "Lamp.v3d", before = fs::current_path();
    // The user must be able to create files in this folder, as he saves there under his own
    // identity.
    fs::permissions(folder, fs::perms(0777));
    // The user may not enter the folders above it.
    fs::current_path(folder);
    struct Case {
        unsigned owner, saver, group;
        int mode;
    };
    // A user who isn't in the group gives his own group no access to it.
    for (const auto& [owner, saver, group, mode] :
         {Case{user, 0, colleagues, 0660}, Case{0, user, 0, 0600}}) {
        ASSERT_TRUE(Ks::FileUtil::writeFile(file, "first").isOk());
        ASSERT_EQ(::chown(file.c_str(), owner, colleagues), 0);
        fs::permissions(file, fs::perms(0660));
        // This changes just the effective user. The real one stays the administrator, which is
        // what allows the way back two lines below.
        ASSERT_EQ(::seteuid(saver), 0);
        const Ks::Status status = Ks::FileUtil::writeFile(file, "second");
        ASSERT_EQ(::seteuid(0), 0);
        EXPECT_TRUE(status.isOk());
        struct stat now {};
        ASSERT_EQ(::stat(file.c_str(), &now), 0);
        EXPECT_EQ(now.st_uid, user);
        EXPECT_EQ(now.st_gid, group);
        EXPECT_EQ(int(now.st_mode & 0777), mode);
    }
    fs::current_path(before);
}

TEST(Files, AFileThatAColleagueSavesStaysOpenToAllOnItsAccessList) {
    if (::geteuid() != 0)
        GTEST_SKIP() << "only the administrator can act for several users";
    constexpr unsigned owner = 12345, saver = 12346, colleague = 12347, stranger = 12348, group = 54321;
    const fs::path folder = Tests::newFolder(), file = "Lamp.v3d", before = fs::current_path();
    fs::permissions(folder, fs::perms(0777));
    // The users may not enter the folders above it.
    fs::current_path(folder);
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "first").isOk());
    ASSERT_EQ(::chown(file.c_str(), owner, group), 0);
    struct Entry {
        std::uint16_t tag, access;
        std::uint32_t id = ~0u;
    };
    struct List {
        std::uint32_t version = 2;
        // The owner, the saver and the colleague may read and write, the group may read, and
        // others may do nothing.
        std::array<Entry, 6> entries{{{1, 6}, {2, 6, saver}, {2, 6, colleague}, {4, 4}, {16, 6}, {32, 0}}};
    } const list;
    if (::setxattr(file.c_str(), "system.posix_acl_access", &list, sizeof list, 0) != 0)
        GTEST_SKIP() << "this disk has no access lists";
    // The order matters: the group is changed while the process still has the administrator's
    // rights, and on the way back the user comes first, as an ordinary user couldn't set the group
    // back to 0.
    const auto as = [](unsigned user, unsigned itsGroup, const auto& act) {
        EXPECT_EQ(::setegid(itsGroup), 0);
        EXPECT_EQ(::seteuid(user), 0);
        const bool done = act();
        EXPECT_EQ(::seteuid(0), 0);
        EXPECT_EQ(::setegid(0), 0);
        return done;
    };
    // Opening for both reading and writing neither creates nor empties the file, so the check
    // leaves it as it is.
    const auto may = [&](unsigned user, unsigned itsGroup, std::ios::openmode mode) {
        return as(user, itsGroup, [&] { return std::fstream(file, mode).is_open(); });
    };
    // Each save starts from the file that the previous one left, so access lost in one round would
    // show in the next.
    for (const unsigned each : {saver, owner, colleague}) {
        SCOPED_TRACE(each);
        EXPECT_TRUE(as(each, each, [&] { return Ks::FileUtil::writeFile(file, "second").isOk(); }));
        for (const unsigned user : {owner, saver, colleague})
            EXPECT_TRUE(may(user, user, std::ios::in | std::ios::out)) << user;
        EXPECT_TRUE(may(stranger, group, std::ios::in));
        EXPECT_FALSE(may(stranger, group, std::ios::in | std::ios::out));
        // Here the stranger comes with the saver's own group, which must not gain the access meant
        // for the group of the file.
        EXPECT_FALSE(may(stranger, each, std::ios::in));
    }
    fs::current_path(before);
}

TEST(Files, ADeviceOrPipeIsNeverReplacedByAFile) {
    const fs::path pipe = Tests::newFolder() / "pipe";
    ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_TRUE(Ks::FileUtil::writeFile(pipe, "picture").isError());
    EXPECT_TRUE(fs::is_fifo(pipe));
}

TEST(Files, WhatAKilledProgramHasHalfWrittenGoesWithTheNextStart) {
    const fs::path folder = Tests::newFolder(), links = Tests::newFolder(), file = folder / "Lamp.stl";
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "first").isOk());
    const auto count = [&] { return std::distance(fs::directory_iterator(folder), {}); };
    Ks::UnfinishedFile::keepIn(links);
    // The statement runs in a child process, so the signal kills that one and the test goes on.
    // What the child wrote to the disk remains.
    EXPECT_EXIT(Ks::FileUtil::writeFile(file,
                                        [](const fs::path& beside) {
                                            std::ofstream(beside) << "half";
                                            ::raise(SIGKILL);
                                            return Ks::Status();
                                        }),
                testing::KilledBySignal(SIGKILL), "");
    // The folder holds the untouched file and the half-written one beside it.
    EXPECT_EQ(count(), 2);
    // Calling this again stands for the next start: it removes the leftover that the links folder
    // leads to.
    Ks::UnfinishedFile::keepIn(links);
    EXPECT_EQ(count(), 1);
    EXPECT_EQ(Ks::FileUtil::readTextFile(file), "first");
    ASSERT_TRUE(Ks::FileUtil::writeFile(file, "second").isOk());
    // A write that comes to its end leaves no link behind.
    EXPECT_TRUE(fs::is_empty(links));
}

}  // namespace
