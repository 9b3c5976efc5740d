/*
 * Checks that a FolderWatch for "video" tells of a new file although another file is written
 * before each wait of 10 ms, for at most 500 rounds.
 */
#include "platform/camera/folder_watch.h"

#include <gtest/gtest.h>

#include "support/temporary_folder.h"

// Among devices some file is always written to.
TEST(FolderWatch, TellsOfACameraWhileOtherFilesAreBusy) {
    const TemporaryFolder folder;
    Event changed(Event::Reset::Manual);
    const FolderWatch watch(folder.Path(), "video", [&] { changed.Set(); });
    folder.Write("video0", "");
    bool told = false;
    for (int i = 0; i < 500 && !told; ++i) {
        folder.Write("null", "");
        told = changed.Wait(10);
    }
    EXPECT_TRUE(told);
}
