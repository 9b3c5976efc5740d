/*
 * Chooses the reader for a picture file by the ending of its name, without a look inside, and
 * hands it out only when it has at least one mode.
 */
#include "platform/camera/picture_file.h"

#include "platform/camera/mjpeg_file.h"
#include "platform/camera/pattern_file.h"
#include "platform/camera/y4m_file.h"

// Upper and lower case differ: `a.Y4M` is unknown.
bool PictureFile::IsKnown(const std::string& path) {
    return path.ends_with(".y4m") || path.ends_with(".mjpeg") || path.ends_with(".pattern");
}

std::unique_ptr<PictureFile> PictureFile::Open(const std::string& path) {
    std::unique_ptr<PictureFile> file;
    if (path.ends_with(".y4m")) file = std::make_unique<Y4mFile>(path);
    if (path.ends_with(".mjpeg")) file = std::make_unique<MjpegFile>(path);
    if (path.ends_with(".pattern")) file = std::make_unique<PatternFile>(path);
    return file && !file->Modes().empty() ? std::move(file) : nullptr;
}
