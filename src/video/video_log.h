#pragma once

#include <cstdint>
#include <memory>

class tLog;

// The log that all video classes write together: VideoEngine.log. It exists while somebody holds
// it. Any thread.
std::shared_ptr<tLog> AcquireVideoLog();

// The level of the present log and of those to come. False above 3.
bool SetVideoLogLevel(uint32_t level);
uint32_t GetVideoLogLevel();
// After a change of the log folder: goes on in a new file there. False when it can't.
bool MoveVideoLog();
