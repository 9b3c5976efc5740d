/*
 * Writes packets to disk in two independent ways. The log folder's files are written at once by
 * the caller, while the client's file is fed through a queue that a thread empties. Open, Close
 * and Enable all end in one rule: a log file is open only while dumping is enabled and the session
 * id is not 0.
 */
#include "rtp/session_dump.h"

#include <cstdio>

#include "base/big_endian.h"
#include "base/codec_types.h"
#include "base/log.h"
#include "platform/clock.h"
#include "platform/thread.h"

namespace {

constexpr size_t kLongest = 65535;

// Each with its time in 1/8 ms and its length before it.
void WritePacket(tWin32File& file, std::span<const uint8_t> packet, uint32_t tickMs) {
    std::array<uint8_t, 6> header;
    WriteBig32(header.data(), tickMs * 8);
    WriteBig16(header.data() + 4, static_cast<uint32_t>(packet.size()));
    file.Write(std::as_bytes(std::span(header)));
    file.Write(std::as_bytes(packet));
}

}  // namespace

// Has a thread of its own, so that no packet waits for the disk. Ends when all is written.
class tDumpWriter {
public:
    bool Open(const std::string& fileName) {
        // Only for its owner: it holds what was said.
        return file_.Open(fileName, tWin32File::Mode::Write, false, 0600) && thread_.Start();
    }

    void Push(std::span<const uint8_t> packet) {
        // The length field before each packet has 16 bits, so 65535 is the most it can tell.
        if (packet.empty() || packet.size() > kLongest) return;
        {
            tLockGuard guard(lock_);
            queue_.emplace_back(packet.begin(), packet.end());
        }
        data_.Set();
    }

private:
    void Run(Event& stop) {
        for (bool stopping = false; !stopping;) {
            // WaitAny gives 1 for the first event, stop. The queue is still taken once more after
            // that, so packets pushed before the stop are written.
            stopping = WaitAny({&stop, &data_}, Event::kForever) == 1;
            std::vector<std::vector<uint8_t>> packets;
            {
                tLockGuard guard(lock_);
                // Taking the whole queue at once keeps the lock short: Push never waits while the
                // disk is busy.
                packets.swap(queue_);
            }
            for (const auto& packet : packets) WritePacket(file_, packet, Clock::System().TickMs());
        }
    }

    tWin32File file_;
    Event data_{Event::Reset::Automatic};
    tLock lock_{LockRank::DumpWriter, "dump writer"};
    std::vector<std::vector<uint8_t>> queue_;
    // Declared last, so that it is made after the members that Run uses and destroyed before them.
    tFunctionThread thread_{"RTP dump", LockRank::DumpWriter, [this](Event& stop) { Run(stop); }};
};

tSessionDump::tSessionDump(uint32_t channelId) : channelId_(channelId) {}

// Defined here because unique_ptr needs the complete tDumpWriter to delete it.
tSessionDump::~tSessionDump() = default;

void tSessionDump::Open(uint32_t id) {
    id_ = id;
    Enable(enabled_);
}

void tSessionDump::Close() {
    // The id 0 closes both log files but leaves enabled_ as it was, so the next session is dumped
    // again.
    Open(0);
    SetFile(nullptr);
}

void tSessionDump::Enable(bool on) {
    enabled_ = on;
    const auto update = [&](tWin32File& file, const char* kind) {
        const bool wanted = enabled_ && id_ != 0;
        if (!wanted) file.Close();
        if (!wanted || file.IsOpen()) return;
        char name[64];
        std::snprintf(name, sizeof name, "%s-%u-%08X.brtp", kind, channelId_, id_);
        std::string path;
        // Only for their owner: they hold what was said.
        if (MakeLogFilePath(name, path)) file.Open(path, tWin32File::Mode::Write, false, 0600);
    };
    update(input_, "input");
    update(output_, "output");
}

bool tSessionDump::SetFile(const char* name) {
    auto writer = name ? std::make_unique<tDumpWriter>() : nullptr;
    // A file that can't be opened leaves the former writer at work.
    if (writer && !writer->Open(name)) return false;
    writer_ = std::move(writer);
    return true;
}

void tSessionDump::Write(tWin32File& file, std::span<uint8_t> packet, uint32_t codecType,
                         uint32_t now) {
    if (file.IsOpen() && !packet.empty() && packet.size() <= kLongest) {
        WritePacket(file, packet, now);
    }
    if (!writer_ || packet.size() < 2) return;
    // Whoever reads the file knows the static payload types, not this call's.
    const uint8_t real = packet[1];
    const uint8_t known = GetDefaultPayloadType(codecType);
    // The marker bit stays: 0xE0 (marker, type 96) with a known type of 8 becomes 0x88.
    if (known != 0xFF) packet[1] = static_cast<uint8_t>((real & 0x80) | known);
    writer_->Push(packet);
    // Push has copied the bytes by now, so the caller gets its packet back unchanged.
    packet[1] = real;
}

void tSessionDump::Rtcp(std::span<const uint8_t> compound) {
    if (writer_) writer_->Push(compound);
}
