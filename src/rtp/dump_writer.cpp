#include "rtp/dump_writer.h"

#include <deque>
#include <vector>

#include "base/big_endian.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/per_process.h"
#include "platform/thread.h"

std::array<uint8_t, 6> MakeDumpHeader(uint32_t tickMs, size_t length) {
    std::array<uint8_t, 6> header;
    WriteBig32(header.data(), tickMs * 8);
    WriteBig16(header.data() + 4, static_cast<uint32_t>(length));
    return header;
}

class tDumpWriter final : private tThread {
public:
    tDumpWriter() : tThread("RTP dump", LockRank::DumpWriter) {}

    ~tDumpWriter() override {
        {
            tLockGuard guard(lock_);
            stopping_ = true;
        }
        data_.Set();
        Stop();
    }

    bool Open(const std::string& fileName) {
        // Only for its owner: it holds what was said.
        return file_.Open(fileName, tWin32File::Mode::Write, false, 0600) && Start();
    }

    void Push(std::span<const uint8_t> packet) {
        if (packet.empty() || packet.size() > kLongestDumped) return;
        {
            tLockGuard guard(lock_);
            if (stopping_) return;
            queue_.emplace_back(packet.begin(), packet.end());
        }
        data_.Set();
    }

private:
    void ThreadProc() override {
        for (;;) {
            data_.Wait();
            std::vector<uint8_t> packet;
            while (Pop(packet)) {
                const auto header = MakeDumpHeader(Clock::System().TickMs(), packet.size());
                file_.Write(std::as_bytes(std::span(header)));
                file_.Write(std::as_bytes(std::span(packet)));
            }
            tLockGuard guard(lock_);
            if (stopping_ && queue_.empty()) return;
        }
    }

    bool Pop(std::vector<uint8_t>& packet) {
        tLockGuard guard(lock_);
        if (queue_.empty()) return false;
        packet = std::move(queue_.front());
        queue_.pop_front();
        return true;
    }

    tWin32File file_;
    Event data_{Event::Reset::Automatic};
    tLock lock_{LockRank::DumpWriter, "dump writer"};
    std::deque<std::vector<uint8_t>> queue_;
    bool stopping_ = false;
};

tDumpWriterManager::tDumpWriterManager() = default;
tDumpWriterManager::~tDumpWriterManager() = default;

tDumpWriterManager& tDumpWriterManager::Instance() {
    return PerProcess([] { return new tDumpWriterManager; });
}

uint32_t tDumpWriterManager::Open(const std::string& fileName) {
    auto writer = std::make_unique<tDumpWriter>();
    if (!writer->Open(fileName)) return 0;
    tLockGuard guard(lock_);
    while (nextId_ == 0 || writers_.contains(nextId_)) ++nextId_;
    writers_.emplace(nextId_, std::move(writer));
    return nextId_++;
}

void tDumpWriterManager::Write(uint32_t id, std::span<const uint8_t> packet) {
    tLockGuard guard(lock_);
    const auto writer = writers_.find(id);
    if (writer != writers_.end()) writer->second->Push(packet);
}

void tDumpWriterManager::Close(uint32_t id) {
    std::unique_ptr<tDumpWriter> writer;
    {
        tLockGuard guard(lock_);
        const auto found = writers_.find(id);
        if (found == writers_.end()) return;
        writer = std::move(found->second);
        writers_.erase(found);
    }
}
