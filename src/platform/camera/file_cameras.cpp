/*
 * Turns the picture files of a folder into cameras. Opening one gives it a thread that sleeps
 * until the next period of the chosen interval, asks the file for the picture with that period's
 * number and passes it to the sink. The thread ends for good when the file disappears. Mode and
 * sink are set without a lock, so both must be in place before the thread starts.
 */
#include "platform/camera/file_cameras.h"

#include <algorithm>
#include <filesystem>

#include "platform/camera/folder_list.h"
#include "platform/camera/frame_pacer.h"
#include "platform/camera/picture_file.h"

namespace {

namespace fs = std::filesystem;

class FileCamera final : public Camera {
public:
    FileCamera(fs::path path, std::unique_ptr<PictureFile> file, const Clock& clock)
        : path_(std::move(path)), file_(std::move(file)), clock_(clock) {}

    const std::vector<CameraMode>& Modes() const override { return file_->Modes(); }

    CameraError SetMode(size_t mode, uint32_t& interval) override {
        // Kept as asked, since software can hold any interval; it may not be 0, because FramePacer
        // divides by it.
        interval_ = interval;
        file_->SetMode(mode);
        return CameraError::None;
    }

    CameraError Start(Sink sink) override {
        sink_ = std::move(sink);
        return thread_.Start() ? CameraError::None : CameraError::Failed;
    }
    void Stop() override { thread_.Stop(); }
    bool IsLost() const override { return lost_; }

private:
    // Periods count from the start of the machine, and a picture's number is that of its period: so
    // whoever reads the number elsewhere on the machine knows when the picture was made.
    void Run(Event& stop) {
        FramePacer pacer({10'000'000, interval_}, 0);
        // Begins with the running period, so the first picture comes when the next one begins. At
        // 400000 (40 ms) and tick 1000 this is 25, and picture 26 bears the time 1040.
        uint64_t current = pacer.CountEnded(clock_.TickMs());
        while (!stop.Wait(pacer.SleepMs(current, clock_.TickMs()))) {
            const uint64_t next = pacer.CountEnded(clock_.TickMs());
            // SleepMs returns after 100 ms at the latest, so a long period takes several rounds.
            // After a delay the number jumps, and the missed pictures are left out.
            if (next == current) continue;
            current = next;
            std::error_code error;
            lost_ = !fs::exists(path_, error);
            if (lost_) return;
            TryStep([&] {
                if (const auto picture = file_->Next(current))
                    sink_(*picture, pacer.BeginOf(current));
            });
        }
    }

    const fs::path path_;
    const std::unique_ptr<PictureFile> file_;
    const Clock& clock_;
    uint32_t interval_ = 0;
    Sink sink_;
    std::atomic<bool> lost_{false};
    // Stays the last member: it is built after all that Run uses, and destroyed before it.
    tFunctionThread thread_{"zel-camera", LockRank::CaptureFormat, [this](Event& s) { Run(s); }};
};

}  // namespace

std::vector<CameraInfo> FileCameras::Enumerate() {
    std::vector<CameraInfo> found;
    for (const fs::path path : ListFolder(folder_)) {
        if (PictureFile::IsKnown(path)) found.push_back({path.filename(), path.stem()});
    }
    // ListFolder promises no order.
    std::ranges::sort(found, {}, &CameraInfo::id);
    return found;
}

std::unique_ptr<Camera> FileCameras::Open(const std::string& id) {
    const fs::path path = fs::path(folder_) / id;
    std::unique_ptr<PictureFile> file = PictureFile::Open(path);
    if (!file) return nullptr;
    return std::make_unique<FileCamera>(path, std::move(file), clock_);
}

void FileCameras::Watch(std::function<void()> changed) {
    watch_ = std::make_unique<FolderWatch>(folder_, "", std::move(changed));
}
