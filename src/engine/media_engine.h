#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>

#include "base/log.h"
#include "base/message_hub.h"
#include "base/notification_control.h"
#include "base/pool.h"
#include "engine/engine_audio.h"
#include "engine/engine_video.h"
#include "engine/media_channel.h"
#include "engine/object_registry.h"

// The one object behind the public interface: owns the log, the pool, the notification and message
// threads, the audio and the video part, the client's objects and the numbering of the channels.
// Called under the API lock unless a comment says otherwise.
class tMediaEngine {
public:
    // Make and end the one engine. Without the API lock: client handlers finish in between.
    static uint32_t Init();
    static uint32_t Exit();
    static tMediaEngine* Instance();                        // null without an engine
    static bool Exists() { return Instance() != nullptr; }  // any thread, any time

    tMediaEngine();
    ~tMediaEngine();
    tMediaEngine(const tMediaEngine&) = delete;
    tMediaEngine& operator=(const tMediaEngine&) = delete;

    uint32_t CreateChannel(tMediaKind kind, uint32_t& handle);
    uint32_t DeleteChannel(uint32_t handle);
    // Any thread, under any lock but leaves.
    std::shared_ptr<tMediaChannel> FindChannel(uint32_t handle) const;

    uint32_t SetLogLevel(uint32_t level);
    uint32_t SetSampleTrace(bool on);
    bool GetSampleTrace() const { return sampleTrace_; }
    static uint32_t GetVersionText(std::span<char> out);

    // These may be used from any thread.
    tLog& GetLog() { return log_; }
    tRawPool& GetRawPool() { return pool_; }
    tNotificationControl& GetNotifications() { return notifications_; }
    tMessageHub& GetMessages() { return messages_; }
    tObjectRegistry& GetObjects() { return objects_; }
    tEngineAudio& GetAudio() { return audio_; }
    tEngineVideo& GetVideo() { return video_; }
    std::atomic<uint32_t>& AdaptedVideos() { return adaptedVideos_; }  // how many channels

    // What the channels want of the camera, and what it gives them.
    tZelSize GetRequiredVideoSize();  // 0: no channel wants one
    void NotifyVideoSourceChanged(const tZelSize& size);
    void NotifyCameraOpened();
    bool HadCameraInCall();  // a call that still runs

    // The participants of a video channel have changed. Any thread, under any lock but leaves.
    void NotifyRenders();

    // Ends the players and recorders that are bound to a channel.
    void StopStreamsOf(uint32_t channel);

private:
    uint32_t Open(uint32_t kinds);
    void Close();
    static void Destroy(std::unique_ptr<tMediaEngine> engine);

    uint32_t lastHandle_ = 0;
    uint32_t logLevel_ = 0;
    tLog log_{"MediaEngine.log", "VoiceVideoEngine"};
    tRawPool pool_;
    tObjectRegistry objects_;
    tNotificationControl notifications_;
    tMessageHub messages_{&log_};
    std::atomic<uint32_t> adaptedVideos_{0};
    tEngineAudio audio_{*this};
    tEngineVideo video_{*this};
    std::atomic<bool> sampleTrace_{false};
    uint32_t open_ = 0;  // kinds that may have channels
};
