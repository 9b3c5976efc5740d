// Clients that do anything, in any order, from everywhere, on a network that alters packets.
// ZEL_SOAK_SECONDS says for how long, ZEL_SOAK_THREADS from how many threads.
#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <optional>
#include <random>
#include <thread>

#include "engine/client_kit.h"
#include "engine/l16_codec.h"
#include "engine/video_kit.h"
#include "engine/wire.h"
#include "support/watchdog.h"
#include "support/x11_client.h"

namespace {

constexpr uint32_t kChannels = 12;
// Places 0 to 7 are for sound and 8 to 11 for pictures. Both constants must stay even, since
// partners are found by flipping the lowest bit and a pair mustn't mix the two kinds or leave the
// array.
constexpr uint32_t kFirstVideo = 8;  // the channels from here on carry pictures
constexpr double kLoss = 0.05;

using Random = std::minstd_rand;

// Declared early because the callbacks below call it, while its definition needs the table of
// actions, which in turn names the functions that install these callbacks.
void CallFromCallback(Random& random);

uint32_t Pick(Random& random, uint32_t count) {
    return uint32_t(random() % count);
}

// Callbacks come on the library's threads.
Random& OwnRandom() {
    // A generator for each thread needs no lock. The first one gets seed 1001, away from the small
    // seeds of the test's own threads, so that callbacks don't repeat their choices.
    static std::atomic<uint32_t> seeds{1000};
    thread_local Random random(++seeds);
    return random;
}

// Current channel numbers by place. Threads swap them at any time, so a number that has been read
// may already be deleted when it is used; callers must put up with errors.
std::array<std::atomic<uint32_t>, kChannels> channels;
// The first four places are for players, the last four for recorders.
std::array<std::atomic<uint32_t>, 8> streams;
std::atomic<uint32_t> packets;
std::string folder;

// Mostly a channel that is there, sometimes one that was, or never.
uint32_t AnyChannel(Random& random) {
    // One time in twenty the number is simply one below 200, which may name nothing.
    return Pick(random, 20) == 0 ? Pick(random, 200) : channels[Pick(random, kChannels)].load();
}

uint32_t AnyParticipant(Random& random, uint32_t channel) {
    // The count says how much room there is and comes back as the number found. Without
    // participants a made-up number below 100 is used, so that the calls are also tried with ids
    // nobody has.
    uint32_t ids[4], count = 4;
    if (ZelaudioEnumParticipants(channel, &count, ids, 0) != 0 || count == 0)
        return Pick(random, 100);
    return ids[Pick(random, count)];
}

// ---- The network ----

// What is nearly right gets further than noise.
void SendAltered(Random& random, uint32_t channel, uint32_t kind, const void* data,
                 uint32_t length) {
    // Up to seven extra zero bytes follow the copy, so the length can be wrong as well as the
    // content.
    std::vector<uint8_t> altered(length + Pick(random, 8));
    std::memcpy(altered.data(), data, length);
    // Changes one to four bytes. About half of them fall into the first 12, the length of the
    // fixed RTP header, where they do most; the others may fall anywhere. The remainder keeps the
    // index inside: 25 in a packet of 23 bytes becomes 2. The check for emptiness prevents a
    // division by zero.
    for (uint32_t i = Pick(random, 4) + 1; i > 0 && !altered.empty(); --i)
        altered[Pick(random, Pick(random, 2) ? 12 : length + 8) % altered.size()] =
            uint8_t(random());
    // One in four is also cut to a random length between 0 and that of the original.
    if (Pick(random, 4) == 0) altered.resize(Pick(random, length + 1));
    ZelaudioPushMediaPacket(channel, kind, altered.data(), uint32_t(altered.size()));
}

// Channels 0 and 1 speak to each other, 2 and 3, and so on.
void Send(void* context, uint32_t kind, const void* data, uint32_t length, uint32_t channel) {
    // The context carries the place and not the channel number. The partner is looked up for each
    // packet, so a pair finds each other again after one of them has been recreated: place 4
    // always sends to 5 and 5 to 4.
    const auto place = uint32_t(reinterpret_cast<uintptr_t>(context));
    // A channel can't be stopped from within its own send function. The call has to be refused
    // with 17 instead of waiting for itself.
    EXPECT_EQ(ZelaudioStopChannel(channel), 17u);
    ++packets;
    if (std::generate_canonical<double, 20>(OwnRandom()) < kLoss) return;
    // The altered packet goes ahead of the intact one and doesn't replace it, so the call
    // continues while the receiver also deals with a damaged near-duplicate. Lost packets have
    // returned before this but are counted as sent.
    if (Pick(OwnRandom(), 10) == 0)
        SendAltered(OwnRandom(), channels[place ^ 1], kind, data, length);
    ZelaudioPushMediaPacket(channels[place ^ 1], kind, data, length);
}

// Copies without changing anything, so it serves for both directions and an end that doesn't
// encrypt can still talk to one that does. The room goes in as the space available and comes out
// as the length written; too little space gives 0.
uint32_t Cipher(void*, uint32_t channel, uint32_t, const void* input, uint32_t length, void* output,
                uint32_t* room) {
    EXPECT_EQ(ZelaudioDeleteChannel(channel), 17u);
    if (*room < length) return 0;
    std::memcpy(output, input, length);
    return *room = length;
}

void Start(Random& random) {
    const uint32_t place = Pick(random, kFirstVideo);
    tZelAudioStart start{};
    start.transport.to.application.send = Send;
    start.transport.to.application.context = reinterpret_cast<void*>(uintptr_t{place});
    start.secure_mode = Pick(random, 3);
    start.encrypt = start.decrypt = Cipher;
    start.keep_alive = Pick(random, 2);
    start.no_rtcp = Pick(random, 8) == 0;
    // The result is ignored here and in most actions: another thread may have started, stopped or
    // deleted the channel a moment ago. What counts is that no call crashes, hangs or gets stuck.
    ZelaudioStartChannel(channels[place], &start);
}

void StartUdp(Random& random) {
    const uint32_t channel = AnyChannel(random);
    ZelaudioAllocUDPReceiver(channel, "127.0.0.1", 0, 0, 0);
    uint16_t port = 0;
    ZelaudioGetUDPReceiver(channel, &port, nullptr);
    tZelAudioStart start{};
    start.transport.kind = Pick(random, 4);
    // This kind needs a send function, which the parameters here don't have. Start() and
    // StartVideo() cover it.
    if (start.transport.kind == ZEL_TRANSPORT_APPLICATION) return;
    start.transport.to.udp.remote_host = "127.0.0.1";
    start.transport.to.udp.remote_port = port;  // to itself
    start.transport.to.udp.local_port = port;
    ZelaudioStartChannel(channel, &start);
}

void StartVideo(Random& random) {
    // One of the places 8 to 11. The audio channel below is any channel, so it may also be a
    // deleted one or one that carries pictures.
    const uint32_t place = kFirstVideo + Pick(random, kChannels - kFirstVideo);
    tZelVideoStart start{};
    start.transport.to.application.send = Send;
    start.transport.to.application.context = reinterpret_cast<void*>(uintptr_t{place});
    start.secure_mode = Pick(random, 2);
    start.encrypt = start.decrypt = Cipher;
    start.exclusive = Pick(random, 4) == 0;
    start.audio_channel = AnyChannel(random);
    start.retransmit_delay = start.retransmit_window = Pick(random, 2) * 1000;
    ZelVideoStartChannel(channels[place], &start);
}

void RecreateAt(uint32_t place) {
    uint32_t channel = 0;
    place < kFirstVideo ? ZelaudioCreateChannel(&channel) : ZelVideoCreateChannel(&channel);
    // The new number is in place before the old channel is deleted, so other threads pick the new
    // one early. As the exchange hands each old number to one thread only, two threads at the same
    // place don't delete the same channel. If the creation failed, the place holds 0.
    ZelaudioDeleteChannel(channels[place].exchange(channel));
}

void Recreate(Random& random) {
    RecreateAt(Pick(random, kChannels));
}

// ---- Callbacks whose contexts go as soon as the library says that it needs them no more ----

struct Listener {
    // Callbacks write to this counter, so one that came after the listener was freed would touch
    // freed memory, which a memory checker can report.
    std::atomic<uint32_t> calls{0};
};

void ListenForAWhile(Random& random) {
    const uint32_t channel = AnyChannel(random);
    auto listener = std::make_unique<Listener>();
    const tZelParticipantCallback participants{[](void* context, uint32_t, uint32_t, uint8_t) {
                                                   ++static_cast<Listener*>(context)->calls;
                                                   CallFromCallback(OwnRandom());
                                               },
                                               listener.get()};
    ZelaudioSetChannelCallback(channel, &participants);
    ZelaudioSetDTMFDecoderCallback(listener.get(), channel,
                                   [](void* context, uint32_t, uint32_t, uint32_t) {
                                       ++static_cast<Listener*>(context)->calls;
                                       CallFromCallback(OwnRandom());
                                   });
    // One of seven hooks. Those from ZEL_HOOK_SENT on are registered for the channel, the ones
    // before for owner 0, and removal must name the same owner, hook, function and context.
    const uint32_t hook = ZEL_HOOK_CAPTURED + Pick(random, 7);
    const uint32_t owner = hook >= ZEL_HOOK_SENT ? channel : 0;
    const tZelAudioHookCallback onSound = [](const tAudioHookBlock* block) {
        ++static_cast<Listener*>(block->context)->calls;
    };
    ZelaudioAudioDataHook_Register(owner, hook, onSound, listener.get(),
                                   Pick(random, 2) * ZEL_HOOK_CLASS);
    Sleep(Pick(random, 100));
    ZelaudioAudioDataHook_Unregister(owner, hook, onSound, listener.get());
    ZelaudioSetDTMFDecoderCallback(nullptr, channel, nullptr);
    // Success means that no callback uses the listener any more, and it is freed on return. That
    // is why all three registrations are taken back before this point.
    if (ZelaudioSetChannelCallback(channel, nullptr) == 0) return;
    // Somebody else is deleting the channel, and only he learns when its last callback has
    // returned.
    static std::mutex mutex;
    static std::vector<std::unique_ptr<Listener>> kept;
    const std::lock_guard guard(mutex);
    // Kept until the process ends, as nothing here tells when it could be freed.
    kept.push_back(std::move(listener));
}

void OnNotification(void*, const tZelNotification*) {
    if (Pick(OwnRandom(), 4) == 0) CallFromCallback(OwnRandom());
}

// ---- Pictures ----

std::atomic<uint32_t> pictures;

void GivePicture(void*, tZelPicture* picture) {
    // 640 x 480 pixels with four bytes each, enough for a plane of the largest picture answered
    // here. All planes point to it, and being static it stays valid after the return. Larger
    // pictures are left without planes.
    static const std::vector<uint8_t> grey(640 * 480 * 4, 100);
    if (picture->width > 640 || picture->height > 480) return;
    for (const uint8_t*& plane : picture->planes) plane = grey.data();
    // The capture device can't be changed from the callback that delivers its pictures; 17 is the
    // refusal.
    EXPECT_EQ(ZelVideoSetCaptureDevice(nullptr), 17u);
}

void UseCamera(Random& random) {
    if (Pick(random, 4) == 0)
        ZelVideoSetCaptureInputCallback("soak", Pick(random, 4) ? GivePicture : nullptr, nullptr);
    // Two of four choices name the camera that exists, so pictures flow often enough. The others
    // are no name and an unknown one.
    static constexpr const char* kNames[] = {"soak", "soak", nullptr, "none"};
    ZelVideoSetCaptureDevice(kNames[Pick(random, 4)]);
    // Width and height are drawn apart, so shapes such as 640 x 120 occur, but nothing beyond the
    // 640 x 480 that GivePicture() can fill.
    const tZelSize size{160 * (1 + Pick(random, 4)), 120 * (1 + Pick(random, 4))};
    ZelVideoSetCaptureFrameSize(Pick(random, 2) ? &size : nullptr);
    ZelVideoSetCaptureFrameRate(float(Pick(random, 40)));
    ZelVideoSetCaptureState(Pick(random, 2));
    uint32_t count;
    ZelVideoGetFrameRateCount(&size, &count);
    ZelVideoGetCaptureState(&count);
}

void Watch(Random& random) {
    tVideoRenderParams target{};
    target.type = RENDER_TYPE_CALLBACK;
    target.width = target.height = Pick(random, 2) * 96;
    target.frame = [](void*, const tZelPicture*, uint32_t channel, uint32_t) {
        ++pictures;
        // Pictures of the own camera come with channel 0, where there is nothing to stop. For the
        // others the frame callback must not be able to stop the channel it is called for.
        if (channel != 0) {
            EXPECT_EQ(ZelVideoStopChannel(channel), 17u);
        }
    };
    target.close = [](void*, uint32_t, uint32_t) { CallFromCallback(OwnRandom()); };
    const tVideoRenderParams* const wanted = Pick(random, 4) ? &target : nullptr;
    const uint32_t channel = AnyChannel(random), participant = AnyParticipant(random, channel);
    ZelVideoSetRenderParams(channel, Pick(random, 2) * participant, wanted);
    // May overwrite target, to which wanted points. The preview set next can therefore get what
    // the channel held at this moment instead of the values chosen above.
    ZelVideoGetRenderParams(channel, participant, &target);
    if (Pick(random, 4) == 0) ZelVideoSetCaptureRender(wanted);
    tZelVideoStatistics statistics;
    ZelVideoGetIncomingStatistics(channel, participant, &statistics);
    const tZelDecodeSettings settings{Pick(random, 16), Pick(random, 16)};
    ZelVideoSetDecodeSettings(channel, Pick(random, 2) * participant, &settings);
    ZelVideoSetAudioSync(channel, AnyChannel(random));
}

void ChangeVideoCodec(Random& random) {
    const uint32_t channel = AnyChannel(random);
    // Static, because channels may go on using a registered codec long after this function has
    // returned.
    static PlainVideoCodec plain;
    const tZelVideoCodec codec = plain.Record();
    if (Pick(random, 4) == 0) ZelVideoRegisterCodec(channel, &codec, 0);
    if (Pick(random, 8) == 0) ZelVideoUnregisterCodec(channel, "plain", nullptr);
    tZelVideoEncoder encoder{};
    // Reads the current parameters first, so the fields not touched below keep values the engine
    // gave out. Sizes reach from 0 to 464 x 304, so impossible ones are tried as well.
    if (ZelVideoGetEncoderParams(channel, &encoder) != 0) return;
    encoder.codec = Pick(random, 4) ? "TAVREL H.264" : "plain";
    encoder.payload_type = Pick(random, 4) ? 0 : 100;
    encoder.width = 16 * Pick(random, 30);
    encoder.height = 16 * Pick(random, 20);
    encoder.fec_data = uint8_t(Pick(random, 6));
    encoder.fec_parity = uint8_t(Pick(random, 3));
    ZelVideoSetEncoderParams(channel, &encoder);
    tZelVideoArs rates{};
    if (ZelVideoGetArsParams(channel, &rates) != 0) return;
    rates.enable = uint8_t(Pick(random, 2));
    ZelVideoSetArsParams(channel, &rates);
}

// ---- Players and recorders ----

void ReleaseListener(void* context) {
    delete static_cast<Listener*>(context);
}

void Play(Random& random) {
    tZelPlayer player{};
    player.mask = ZEL_PLAYER_TARGET | ZEL_PLAYER_SOURCE | ZEL_PLAYER_FILE | ZEL_PLAYER_CALLBACKS |
                  ZEL_PLAYER_MUTE_MIC;
    player.target = Pick(random, 5);
    player.target_id = player.target == ZEL_TARGET_CHANNEL ? AnyChannel(random) : 5;
    player.mute_mic = Pick(random, 2);
    const std::string file = folder + "/tone.wav";
    player.source = Pick(random, 2) ? ZEL_STREAM_CALLBACK : ZEL_STREAM_WAVE_FILE;
    player.file_name = file.c_str();
    // Belongs to the engine once the start succeeds, which then frees it through release. After a
    // failed start it is deleted here, so exactly one side may free it.
    const auto listener = new Listener;
    player.context = listener;
    player.release = ReleaseListener;
    player.read = [](void* context, void* buffer, uint32_t bytes) {
        std::memset(buffer, 3, bytes);
        // Delivers 49 blocks and returns 0 on the fiftieth call, so that players also come to an
        // end by themselves.
        return ++static_cast<Listener*>(context)->calls < 50 ? bytes : 0;
    };
    uint32_t id = 0;
    if (ZelStreamPlayerStartEx(&id, &player) != 0) return delete listener;
    // Puts the new player into one of the first four places and stops the one that was there,
    // which limits how many stay around.
    ZelStreamPlayerStop(streams[Pick(random, 4)].exchange(id));
}

void Record(Random& random) {
    tZelRecorder recorder{};
    recorder.mask =
        ZEL_RECORDER_TARGET | ZEL_RECORDER_SINK | ZEL_RECORDER_FILE | ZEL_RECORDER_CALLBACKS;
    recorder.target = Pick(random, 5);
    recorder.target_id = recorder.target == ZEL_TARGET_CHANNEL ? AnyChannel(random) : 5;
    // Only three names, so several recorders may have the same file open at once.
    const std::string file = folder + "/recorded" + std::to_string(Pick(random, 3)) + ".wav";
    recorder.sink = Pick(random, 2) ? ZEL_STREAM_CALLBACK : ZEL_STREAM_WAVE_FILE;
    recorder.file_name = file.c_str();
    const auto listener = new Listener;
    recorder.context = listener;
    recorder.release = ReleaseListener;
    recorder.write = [](void* context, const void*, uint32_t bytes) {
        // Every tenth call reports that nothing was written, so that the recorder meets a sink
        // that fails.
        return ++static_cast<Listener*>(context)->calls % 10 ? bytes : 0;
    };
    uint32_t id = 0;
    if (ZelStreamRecorderStartEx(&id, &recorder) != 0) return delete listener;
    ZelStreamRecorderStop(streams[4 + Pick(random, 4)].exchange(id));
}

void UseStream(Random& random) {
    // The number may belong to a player or to a recorder and goes to the functions of both, so
    // each kind is also given numbers of the other. Parameters are read and written back, and the
    // stream may end in between.
    const uint32_t id = Pick(random, 10) == 0 ? Pick(random, 100) : streams[Pick(random, 8)].load();
    tZelPlayer player{};
    player.mask = Pick(random, 1024);
    player.gain = 0.5f;
    ZelStreamPlayerGetParams(id, &player);
    ZelStreamPlayerSetParams(id, &player);
    tZelRecorder recorder{};
    recorder.mask = Pick(random, 128);
    ZelStreamRecorderGetParams(id, &recorder);
    ZelStreamRecorderSetParams(id, &recorder);
    uint8_t active;
    ZelStreamPlayerIsActive(id, &active);
    ZelStreamRecorderIsActive(id, &active);
}

// ---- A running call ----

void Ask(Random& random) {
    const uint32_t channel = AnyChannel(random), participant = AnyParticipant(random, channel);
    tZelAudioStatistics statistics;
    ZelaudioGetIncomingStatistics(channel, participant, &statistics);
    tZelSdesInfo info{};
    info.mask = 0x3FFF;
    zelRTP_GetParticipantInfo(channel, participant, &info);
    tZelReceiverReport about, back;
    tZelSenderReport sent;
    zelRTCP_GetParticipantReports(channel, participant, &about, &sent, &back);
    zelRTCP_GetChannelReport(channel, &sent);
    uint32_t rtp, clock, seconds, fraction;
    ZelaudioGetPlayoutPosition(channel, participant, &rtp, &clock, &seconds, &fraction);
    // Comes after the statistics were read. Participants may vanish between any two of these
    // calls, so the results are not looked at and the structures stay as the calls leave them.
    ZelaudioResetIncomingStatistics(channel, participant);
    uint32_t count;
    ZelaudioGetParticipantCount(channel, &count);
}

void Press(Random& random) {
    const uint32_t channel = AnyChannel(random);
    ZelaudioPushDTMFString(channel, "1#P", 40);
    ZelaudioPushDTMFEvent(channel, Pick(random, 128), 30);
    ZelaudioStartDTMFEvent(channel, '5');
    if (Pick(random, 2)) ZelaudioStopDTMFEvent(channel);
    tZelDtmfParams params{};
    // The callback bit is taken out because params holds no callback here: setting it could remove
    // the one that ListenForAWhile() has installed.
    params.mask = Pick(random, 32) & ~uint32_t{ZEL_DTMF_CALLBACK};
    params.send_tones = params.suppress_tones = uint8_t(Pick(random, 2));
    params.detect_tones = params.redundant = uint8_t(Pick(random, 2));
    ZelaudioSetDTMFParams(channel, &params);
}

void MuteAndHold(Random& random) {
    const uint32_t channel = AnyChannel(random);
    // Only one time in four on, so that channels spend most of the time passing packets. The test
    // demands a minimum of them at the end.
    ZelaudioSetMute(channel, Pick(random, 4) == 0);
    ZelaudioSetHold(channel, Pick(random, 4) == 0);
    ZelaudioSetEncryption(channel, uint8_t(Pick(random, 2)));
    zelSetChannelTOS(channel, Pick(random, 256));
}

void ChangeCodec(Random& random) {
    const uint32_t channel = AnyChannel(random);
    if (Pick(random, 2)) ZelaudioRegisterCodec(channel, &l16::kCodec, nullptr);
    if (Pick(random, 4) == 0) ZelaudioUnregisterCodec(channel, &l16::kCodec, nullptr);
    static constexpr const char* kNames[] = {"L16", "G.729", "TAVREL ZANT Ver2.5", "none"};
    static constexpr uint32_t kPayloadTypes[] = {96, 18, 120, 300};
    // One index for both tables, so each name goes with its payload type. The last pair is wrong
    // in both: there is no such codec, and 300 doesn't fit into the seven bits that RTP has for
    // the type.
    const uint32_t which = Pick(random, 4);
    tZelAudioEncoder encoder{};
    encoder.mask = ZEL_ENCODER_CODEC | ZEL_ENCODER_PAYLOAD_TYPE |
                   (Pick(random, 2) ? ZEL_ENCODER_FEC : 0) |
                   (Pick(random, 2) ? ZEL_ENCODER_DURATION : 0);
    encoder.codec = kNames[which];
    encoder.payload_type = kPayloadTypes[which];
    encoder.duration = 160 * Pick(random, 4);
    encoder.fec_data = uint8_t(Pick(random, 6));
    encoder.fec_parity = uint8_t(Pick(random, 3));
    ZelaudioSetEncoderParams(channel, &encoder);
    ZelaudioGetEncoderParams(channel, &encoder);
    tZelPayloadType types[128];
    uint32_t count = 128;
    ZelaudioGetPayloadTypes(channel, types, &count, nullptr, nullptr);
    tZelAudioArs rates{};
    if (ZelaudioGetArsParams(channel, &rates) == 0) {
        rates.enable = uint8_t(Pick(random, 2));
        ZelaudioSetArsParams(channel, &rates);
    }
}

void Mix(Random& random) {
    tZelChannelAudio params{};
    params.mask = Pick(random, 1024);
    // Either 0 or 5, and 5 is also the number that Play() and Record() use when their target isn't
    // a channel. Gains are 0, 1 or 2, so silence and amplification both occur.
    params.mix_group = Pick(random, 2) * 5;
    params.hook = uint8_t(Pick(random, 2));
    params.output_gain = params.input_gain = params.mix_gain = float(Pick(random, 3));
    params.concealment = params.adaptive_playout = 1;
    params.minimum_delay = Pick(random, 100);
    const uint32_t channel = AnyChannel(random);
    ZelaudioSetChannelAudioParams(channel, &params);
    ZelaudioGetChannelAudioParams(channel, &params);
}

void SendData(Random& random) {
    const uint32_t channel = AnyChannel(random);
    const uint32_t type = 105 + Pick(random, 4);
    ZelApp_RTPAddPayloadHandler(
        channel, type,
        [](void*, uint32_t id, uint32_t, const tZelAppRtp*) {
            // A payload handler may not mute the channel that it is called for; the call returns
            // 17.
            EXPECT_EQ(ZelaudioSetMute(id, 1), 17u);
        },
        nullptr);
    const tZelAppRtp data{0, uint8_t(type), uint16_t(random()), 0, 9, "some data"};
    ZelApp_RTPSend(channel, &data);
    if (Pick(random, 4) == 0) ZelApp_RTPRemovePayloadHandler(channel, type);
    tZelAppRtcp report{};
    report.length = 4;
    report.data = "data";
    ZelApp_RTCPSend(channel, &report);
    uint8_t noise[64];
    for (uint8_t& byte : noise) byte = uint8_t(random());
    // Sets the two highest bits to 10, the version number 2 that RTP and RTCP packets begin with:
    // 0xFF becomes 0xBF. Without it most of the noise could be thrown away at the first check.
    noise[0] = 0x80 | (noise[0] & 0x3F);
    ZelaudioPushMediaPacket(channel, Pick(random, 3), noise, Pick(random, 65));
}

void UseDevices(Random& random) {
    char name[256];
    uint32_t length;
    if (ZelaudioEnumInputDevices(Pick(random, 3), name, sizeof name, &length) == 0)
        ZelaudioSetInputDevice(name);
    if (ZelaudioEnumOutputDevices(Pick(random, 3), name, sizeof name, &length) == 0)
        ZelaudioSetOutputDevice(name);
    tAudioParams params{};
    params.mask = Pick(random, 8192);
    ZelaudioGetAudioParams(&params);
    // The other values go back as they were read, but both mutes are cleared so that a random
    // restart of the settings doesn't leave the call silent.
    params.mic_mute = params.speaker_mute = 0;
    ZelaudioSetAudioParams(&params);
    tSolvaneSettings settings;
    if (ZelaudioGetSolvaneParams(&settings) == 0) {
        settings.mode = Pick(random, 5);
        settings.noise_suppression = uint8_t(Pick(random, 2));
        ZelaudioSetSolvaneParams(&settings);
    }
    uint16_t level;
    ZelaudioGetMicLevel(&level);
    ZelaudioGetSpeakerLevel(&level);
}

void UseAssistants(Random& random) {
    const auto listener = std::make_unique<Listener>();
    const tZelValueCallback onValue = [](void* context, uint32_t) {
        ++static_cast<Listener*>(context)->calls;
    };
    const tZelWizardCallbacks wizard{onValue, onValue, listener.get()};
    const tZelDetectCallbacks detection{onValue, onValue, listener.get()};
    // Whoever else starts one takes the callbacks over: one client at a time.
    static std::mutex mutex;
    // Who doesn't get the lock leaves at once instead of waiting, so the other threads stay busy.
    // The listener is declared first and so outlives the lock, and it is freed only after the
    // assistant has been stopped.
    const std::unique_lock guard(mutex, std::try_to_lock);
    if (!guard) return;
    const bool wizards = Pick(random, 2);
    if (wizards)
        ZelAudioWizardStart(&wizard);
    else
        ZelMicAutoDetectStart(&detection);
    Sleep(Pick(random, 200));
    if (wizards)
        ZelAudioWizardStop(Pick(random, 2));
    else
        ZelMicAutoDetectStop();
}

// ---- Whatever else there is ----

void ReadChannelSettings(Random& random) {
    // The channel may be of either kind, and the audio and video functions are both called with
    // it, so each also has to cope with a channel of the other kind.
    const uint32_t channel = AnyChannel(random), participant = AnyParticipant(random, channel);
    char text[256];
    // The counts tell how many entries the arrays below have room for, and must not be larger than
    // these.
    uint32_t number, count = 128, others = 128;
    uint16_t ports[2];
    uint8_t on;
    ZelaudioGetMute(channel, &on);
    ZelVideoGetMute(channel, &on);
    ZelaudioGetHold(channel, &on);
    ZelVideoGetHold(channel, &on);
    ZelaudioGetEncryption(channel, &on);
    ZelVideoGetEncryption(channel, &on);
    ZelaudioGetChannelHook(channel, &on);
    ZelaudioGetDecoderPayload(channel, "G.729", &on);
    ZelVideoGetDecoderPayload(channel, "TAVREL H.264", &on);
    ZelaudioGetLocalCNAME(channel, text);
    ZelVideoGetLocalCNAME(channel, text);
    ZelaudioGetParticipantCNAME(channel, participant, text);
    ZelVideoGetParticipantCNAME(channel, participant, text);
    ZelVideoGetParticipantCount(channel, &number);
    ZelVideoGetAudioSync(channel, &number);
    zelGetChannelTOS(channel, &number);
    ZelVideoGetUDPReceiver(channel, &ports[0], &ports[1]);
    tZelPayloadType received[128], sent[128];
    ZelVideoGetPayloadTypes(channel, received, &count, sent, &others);
    tZelAliveTimeouts timeouts{};
    timeouts.mask = 7;
    ZelaudioGetAliveTimeouts(channel, &timeouts);
    ZelVideoGetAliveTimeouts(channel, &timeouts);
    tZelBandwidthInfo bandwidth;
    ZelVideoGetBandwidthInfo(channel, &bandwidth);
    tZelParticipantCallback callback;
    ZelaudioGetChannelCallback(channel, &callback);
    ZelVideoGetChannelCallback(channel, &callback);
    tZelDecodeSettings decoding;
    ZelVideoGetDecodeSettings(channel, participant, &decoding);
    tZelDecoderOptions playing;
    ZelaudioGetDecoderOptions(channel, &playing);
    tZelDtmfParams keys{};
    keys.mask = 31;
    ZelaudioGetDTMFParams(channel, &keys);
}

void ChangeChannelSettings(Random& random) {
    const uint32_t channel = AnyChannel(random);
    ZelVideoSetMute(channel, Pick(random, 4) == 0);
    ZelVideoSetHold(channel, Pick(random, 4) == 0);
    ZelVideoSetEncryption(channel, uint8_t(Pick(random, 2)));
    ZelaudioSetChannelHook(channel, uint8_t(Pick(random, 2)));
    // Payload types go up to 129, two more than the seven bits of RTP can hold, so refusals are
    // tried too.
    ZelaudioSetDecoderPayload(channel, "G.729", uint8_t(Pick(random, 130)));
    ZelVideoSetDecoderPayload(channel, "TAVREL H.264", uint8_t(Pick(random, 130)));
    ZelaudioSetLocalCNAME(channel, "soak@here");
    ZelVideoSetLocalCNAME(channel, "soak@here");
    const tZelAliveTimeouts timeouts{Pick(random, 8), Pick(random, 5000), Pick(random, 1000),
                                     Pick(random, 1000)};
    ZelaudioSetAliveTimeouts(channel, &timeouts);
    ZelVideoSetAliveTimeouts(channel, &timeouts);
    const tZelBandwidthInfo bandwidth{Pick(random, 10), 0.5f};
    ZelVideoSetBandwidthInfo(channel, &bandwidth);
    const tZelDecoderOptions playing{Pick(random, 200), uint8_t(Pick(random, 2)), 1};
    ZelaudioSetDecoderOptions(channel, &playing);
    ZelaudioSetEncoderOption(channel, Pick(random, 2));
    tZelPayloadType types[128];
    uint32_t count = 128;
    if (ZelaudioGetPayloadTypes(channel, types, &count, nullptr, nullptr) == 0)
        ZelaudioSetPayloadTypes(channel, types, count, nullptr, 0, 1);
    // The audio call above has overwritten the count with what it found, so the room is stated
    // again.
    count = 128;
    if (ZelVideoGetPayloadTypes(channel, types, &count, nullptr, nullptr) == 0)
        ZelVideoSetPayloadTypes(channel, types, count, nullptr, 0, 1);
    ZelVideoResetIncomingStatistics(channel, AnyParticipant(random, channel));
    if (Pick(random, 8) == 0) ZelVideoSetDumpFile(channel, nullptr);
    ZelVideoAllocUDPReceiver(channel, "127.0.0.1", 0, uint8_t(Pick(random, 2)), 0);
    // Releases without asking who allocated, so receivers that StartUdp() has just set up on
    // another thread can vanish before or during their use.
    ZelaudioReleaseUDPReceiver(channel);
    ZelVideoReleaseUDPReceiver(channel);
}

void ReadEngineSettings(Random& random) {
    char text[256];
    uint32_t number, list[16], count = 16;
    uint16_t gain;
    uint8_t on;
    ZelaudioGetLvl(&number);
    ZelaudioGetMode(&number);
    ZelVideoGetMode(&number);
    ZelaudioEnumModes(&count, list, 0);
    // Each of these calls replaces the count by the number found. It is set back to the size of
    // the list each time, inside the argument.
    ZelVideoEnumModes(&(count = 16), list, 0);
    ZelaudioEnumAudioInterfaces(&(count = 16), list, 0);
    ZelaudioGetAudioInterfaceType(&number);
    ZelaudioGetInputDevice(text, sizeof text, &number);
    ZelaudioGetOutputDevice(text, sizeof text, &number);
    ZelaudioGetDeviceCaps(&number);
    ZelaudioGetRecordingLine(&number);
    ZelaudioGetMicGain(&gain);
    ZelaudioGetSpeakerGain(&gain);
    ZelaudioGetMicMute(&on);
    ZelaudioGetSpeakerMute(&on);
    ZelaudioGetCodecsCount(&number);
    tZelAudioEncoder codec{};
    codec.mask = ~0u;
    ZelaudioGetCodecParams(Pick(random, 4), &codec);
    ZelaudioQueryCodec(Pick(random, 4), &(count = 16), list, 0);
    for (uint32_t side = 0; side < 2; ++side) {
        ZelaudioGetAdvControlCount(side, &number);
        ZelaudioGetAdvControlInfo(side, Pick(random, 3), text, sizeof text);
        ZelaudioGetAdvControlValue(side, Pick(random, 3), &number);
    }
    ZelVideoGetDeviceCount(&number);
    ZelVideoEnumCaptureDevices(Pick(random, 3), text, sizeof text, &number);
    ZelVideoGetCaptureDevice(text, sizeof text, &number);
    tZelSize size;
    float rate;
    ZelVideoGetCaptureFrameSize(&size);
    ZelVideoGetCaptureFrameRate(&rate);
    ZelVideoGetFrameSizeCount(&number);
    if (ZelVideoEnumFrameSize(Pick(random, 3), &size) == 0)
        ZelVideoEnumFrameRate(&size, Pick(random, 3), &rate);
    ZelVideoGetCodecsCount(&number);
    tZelVideoCodecInfo pictures{};
    ZelVideoGetCodecParams(Pick(random, 3), &pictures);
    tVideoRenderParams preview{};
    ZelVideoGetCaptureRender(&preview);
    ZelVideoShowCaptureSettings(0);
    tCPUMonParams monitor{};
    zelCPUMonGetParams(&monitor);
    zelGetLogPath(text, sizeof text);
    zelGetVersion(text, sizeof text);
    zelGetSampleTrace(&on);
    ZelMicAutoDetectIsRunning(&on);
    tZelDetectResult found{};
    ZelMicAutoDetectGetResult(&found);
    ZelAudioWizardGetResultSize(&number);
    ZelAudioWizardGetResultData(text, sizeof text);
}

void ChangeVolumes(Random& random) {
    ZelaudioSetMicGain(uint16_t(random()));
    ZelaudioSetSpeakerGain(uint16_t(random()));
    ZelaudioSetMicMute(uint8_t(Pick(random, 2)));
    ZelaudioSetSpeakerMute(uint8_t(Pick(random, 2)));
    ZelaudioSetRecordingLine(Pick(random, 3));
    ZelaudioSetAdvControlValue(Pick(random, 2), Pick(random, 3), Pick(random, 2));
    std::array<uint8_t, 300> block;
    for (uint8_t& byte : block) byte = uint8_t(random());
    // Random bytes in place of a real configuration, half of the time in full length and otherwise
    // cut to between 0 and 299.
    ZelaudioSetSolvaneConfigBlock(block.data(), Pick(random, 2) ? 300 : Pick(random, 300));
    if (Pick(random, 2)) ZelaudioClearSolvaneConfigBlock();
    // The microphone is opened again at the end, or a random mute could last until this action is
    // drawn the next time.
    ZelaudioSetMicMute(0);
}

// Stays 0 when there is no X server. Creating a renderer then fails, and the calls after it run
// with id 0.
std::atomic<uintptr_t> window;

void UseRenderer(Random& random) {
    static std::atomic<uint32_t> last;
    tVideoRenderCaps caps;
    ZelRenderGetCaps(&caps);
    tVideoRenderCreateParams params{};
    params.window = window;
    params.frame_rate = 20;
    uint32_t id = 0;
    if (Pick(random, 4) == 0 && ZelRenderCreate(&params, &id) == 0)
        ZelRenderDelete(last.exchange(id));
    id = last;
    const uint32_t channel = AnyChannel(random);
    // The shift binds tighter than the bitwise or, so the layout is 0, 1, 0x8000 or 0x8001.
    ZelRenderSetLayout(id, channel, Pick(random, 2) | Pick(random, 2) << 15);
    tVideoRenderEntry entry{};
    entry.channel = channel;
    entry.participant = AnyParticipant(random, channel);
    entry.right = entry.bottom = int32_t(random()) % 1000;
    ZelRenderAddParticipant(id, &entry);
    ZelRenderSetParticipant(id, 1, &entry);
    if (Pick(random, 2)) ZelRenderRemoveParticipant(id, channel, entry.participant);
    const uint8_t red[] = {0, 0, 255};
    const tVideoRenderBackground background{1, 1, 3, red};
    ZelRenderSetBackground(id, 0, &background);
    tVideoRenderCallbacks callbacks{};
    ZelRenderGetCallbacks(id, &callbacks);
    ZelRenderSetCallbacks(id, &callbacks);
    uint8_t automatic;
    uint32_t count;
    ZelRenderGetLayout(id, &automatic);
    ZelRenderGetParticipantCount(id, &count);
    ZelRenderGetParticipant(id, &entry, &(count = 1));
    ZelRenderCheckEngine();
}

void ChangeEngine(Random& random) {
    // Usually called while the engine is already running, which has to be harmless to the calls in
    // progress.
    ZelInit();
    ZelaudioSetLvl(Pick(random, 4));
    zelSetNotificationHandler(Pick(random, 4) ? OnNotification : nullptr, nullptr);
    if (Pick(random, 4) == 0) zelSetSampleTrace(Pick(random, 2));
    const std::string dump = folder + "/dump";
    ZelaudioSetDumpFile(AnyChannel(random), Pick(random, 2) ? dump.c_str() : nullptr);
    tCPUMonParams monitor{uint8_t(Pick(random, 2)), 90, 90};
    zelCPUMonSetParams(&monitor);
    zelCPUMonGetState(&monitor);
}

void Restart(Random& random) {
    // On top of its weight of 1 in the table, only one call in ten goes through, as each restart
    // ends all calls for all threads.
    if (Pick(random, 10) != 0) return;
    ZelExit();
    ZelInit();
    // The old numbers mean nothing to the new engine, so each place gets a new channel. Until the
    // loop has come to a place, other threads still use its old number.
    for (uint32_t place = 0; place < kChannels; ++place) RecreateAt(place);
}

void Stop(Random& random) {
    ZelaudioStopChannel(AnyChannel(random));
}

struct Action {
    const char* name;
    void (*run)(Random&);
    uint32_t weight;
    // False for actions that must not run on a library thread: CallFromCallback() then leaves them
    // out. Four of the actions below say so.
    bool inCallbacks = true;
};
// The weights add up to 71, so starting is drawn 8 times in 71 and restarting once. Whoever adds
// an action changes the share of all the others.
constexpr Action kActions[] = {
    {"starting", Start, 8},
    {"starting with UDP", StartUdp, 1},
    {"starting video", StartVideo, 8},
    {"using the camera", UseCamera, 2},
    {"watching", Watch, 6},
    {"changing video codecs", ChangeVideoCodec, 2},
    {"stopping", Stop, 3},
    {"deleting and creating", Recreate, 1},
    {"listening", ListenForAWhile, 3, false},
    {"playing", Play, 2},
    {"recording", Record, 2},
    {"using a stream", UseStream, 2},
    {"asking", Ask, 6},
    {"pressing keys", Press, 2},
    {"mute and hold", MuteAndHold, 3},
    {"changing codecs", ChangeCodec, 3},
    {"mixing", Mix, 3},
    {"sending data", SendData, 3},
    {"using devices", UseDevices, 1},
    {"using assistants", UseAssistants, 1, false},
    {"changing the engine", ChangeEngine, 1},
    {"reading a channel's settings", ReadChannelSettings, 2},
    {"changing a channel's settings", ChangeChannelSettings, 2},
    {"reading the engine's settings", ReadEngineSettings, 1},
    {"changing volumes", ChangeVolumes, 1},
    {"using a renderer", UseRenderer, 1, false},
    {"restarting", Restart, 1, false},
};

const Action& AnyAction(Random& random) {
    uint32_t all = 0;
    for (const Action& action : kActions) all += action.weight;
    // Walks through the table and takes off each weight until the rest falls into one. A place of
    // 8 is past the first action, which has weight 8, and with 0 left it picks the second.
    uint32_t place = Pick(random, all);
    for (const Action& action : kActions) {
        if (place < action.weight) return action;
        place -= action.weight;
    }
    // Not reached, because the place is always below the sum of the weights.
    return kActions[0];
}

void CallFromCallback(Random& random) {
    const Action& action = AnyAction(random);
    // A forbidden action is dropped and no other is drawn. The permitted ones may cause further
    // callbacks, which come back here.
    if (action.inCallbacks) action.run(random);
}

TEST(Soak, SurvivesClientsThatDoAnything) {
    const char* const wanted = getenv("ZEL_SOAK_SECONDS");
    const std::chrono::seconds duration(wanted ? atoi(wanted) : 3);
    const char* const crowd = getenv("ZEL_SOAK_THREADS");
    std::optional<X11Client> client;
    if (X11Client::IsWanted()) window = client.emplace().Open(320, 240);
    const VirtualSound sound(Tone(1000, 16000, 10));
    folder = sound.Folder() / "";
    WriteWave(folder + "/tone.wav", Tone(500, 16000, 0.5), 16000);
    zelSetLogPath(folder.c_str());
    ASSERT_EQ(ZelInit(), 0u);
    // Gives the engine a working camera from the start, so that pictures don't depend on
    // UseCamera() being drawn.
    ZelVideoSetCaptureInputCallback("soak", GivePicture, nullptr);
    ZelVideoSetCaptureDevice("soak");
    // The places hold 0 until now, and the threads expect channels there from their first action
    // on.
    for (uint32_t place = 0; place < kChannels; ++place) RecreateAt(place);
    Watchdog watchdog;
    const auto end = std::chrono::steady_clock::now() + duration;
    std::atomic<uint32_t> actions{0};
    std::vector<std::thread> threads;
    for (int i = 0; i < (crowd ? atoi(crowd) : 4); ++i) {
        // The number is captured by value because the loop changes it while the thread already
        // runs. It also makes the seed, so each thread draws from the same sequence in every run,
        // though the order between threads differs.
        threads.emplace_back([&, i] {
            Watchdog::Watched& watched = watchdog.Watch();
            // The time is checked only between actions. One that never returns would keep its
            // thread from ending, and the join below with it; hence each action is announced to
            // the watchdog by name.
            for (Random random(i + 1); std::chrono::steady_clock::now() < end; ++actions) {
                const Action& action = AnyAction(random);
                watched.Begin(action.name);
                action.run(random);
                watched.End();
                Sleep(Pick(random, 10));
            }
        });
    }
    for (std::thread& thread : threads) thread.join();

    // With everything running.
    Watchdog::Watched& watched = watchdog.Watch();
    watched.Begin("ZelExit");
    EXPECT_EQ(ZelExit(), 0u);
    watched.End();
    RecordProperty("actions", int(actions));
    RecordProperty("packets", int(packets));
    RecordProperty("pictures", int(pictures));
    // Low bounds that show the run did something: with the usual 3 seconds more than 3 actions and
    // more than 30 packets.
    EXPECT_GT(actions, uint32_t(duration.count()));
    EXPECT_GT(packets, uint32_t(10 * duration.count()));
    // These settings belong to the process, not to the engine that has ended, so they are put back
    // for the tests that follow.
    ZelaudioSetLvl(0);
    zelSetLogPath(nullptr);
}

}  // namespace
