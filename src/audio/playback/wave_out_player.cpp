/*
 * Feeds a PcmStream from a Source through three buffers that take turns. The constructor marks
 * each block done, so the first Pump fills them all, and later calls refill the ones the stream
 * has given back. A short fill sets ended_, after which Pump only waits for the queued blocks.
 */
#include "audio/playback/wave_out_player.h"

#include <algorithm>

tWaveOutPlayer::tWaveOutPlayer(std::unique_ptr<PcmStream> stream, Source source)
    : stream_(std::move(stream)), source_(std::move(source)) {
    for (Buffer& buffer : buffers_) {
        buffer.block.data = buffer.samples.data();
        buffer.block.samples = static_cast<uint32_t>(buffer.samples.size());
        buffer.block.done = true;
    }
    if (stream_) stream_->Start();
}

tWaveOutPlayer::~tWaveOutPlayer() {
    // The queued blocks point into buffers_, which is destroyed before stream_, so playing has to
    // stop here.
    if (stream_) stream_->Stop();
}

bool tWaveOutPlayer::Pump() {
    uint32_t position;
    // The position itself isn't used; failing to get one ends the sound.
    if (!stream_ || !stream_->Position(position)) return false;
    bool playing = false;
    for (Buffer& buffer : buffers_) {
        if (buffer.block.done && !ended_) {
            const size_t count = source_(buffer.samples);
            // 4000 samples give 1600, 1600 and 800 padded with zeros. 3200 give two full buffers
            // and then a count of 0, which ends the sound and queues nothing.
            ended_ = count < buffer.samples.size();
            std::fill(buffer.samples.begin() + static_cast<ptrdiff_t>(count), buffer.samples.end(),
                      int16_t{0});
            if (count > 0 && !stream_->Queue(buffer.block)) return false;
        }
        playing = playing || !buffer.block.done;
    }
    return playing;
}
