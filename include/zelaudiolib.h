/* zelaudiolib.h - the client interface of libzelaudiolib, a real-time voice and video engine.
 *
 * A FIRST CALL. Two machines that run this with each other's address talk:
 *
 *     #include <stdio.h>
 *     #include <string.h>
 *     #include <zelaudiolib.h>
 *
 *     int main(int count, char** arguments) {
 *         uint32_t channel, result;
 *         tZelAudioStart start;
 *         if (count < 2 || ZelInit() != ZEL_OK) return 1;
 *
 *         ZelaudioCreateChannel(&channel);
 *         memset(&start, 0, sizeof start);
 *         start.transport.kind = ZEL_TRANSPORT_UDP;
 *         start.transport.to.udp.remote_host = arguments[1];
 *         start.transport.to.udp.remote_port = 5004;
 *         start.transport.to.udp.local_port = 5004;
 *         result = ZelaudioStartChannel(channel, &start);
 *         printf(result == ZEL_OK ? "Speak. Enter ends the call.\n" : "No call: %u\n", result);
 *         if (result == ZEL_OK) getchar();
 *
 *         ZelaudioDeleteChannel(channel);
 *         return (int)ZelExit();
 *     }
 *
 * examples/call.c goes on from here: it answers calls, chooses codecs, plays, records and presses
 * keys.
 *
 * A CONFERENCE can be built in three ways:
 *
 * - One channel with an application transport, which sends its packets to all others and is given
 *   theirs. There is one encoder, the voices are mixed, and a renderer shows everybody by itself
 *   (ZelRenderSetLayout). examples/conference.c does it, without a server.
 * - A channel for each of the others: each has a volume, a codec and a rate of his own, and is
 *   encoded for alone.
 * - A host with a channel for each guest, who only calls him. The host mixes the voices for them
 *   (`mix_group`); pictures aren't passed on.
 *
 * RESULTS. Every function answers a result code, ZEL_OK (0) for success. Null checks come first
 * (ZEL_INVALID), then the engine (ZEL_NO_ENGINE), then the channel (ZEL_NO_CHANNEL). A refused call
 * changes nothing unless its comment says otherwise.
 *
 * RECORDS. Clear a record before you fill it, and set its mask also before you read: most getters
 * fill only what it asks for. Mind what 0 means in a start record: an application
 * transport, whose functions stand where a host's name would. Where a record has a mask, its bits
 * say which fields are meant; on return they say which were handled. Texts are UTF-8 and end with a
 * zero; the library copies what it is given unless a comment says that it keeps the pointer.
 *
 * THREADS. Any thread may call any function. The library calls the client in four ways:
 *
 * - A handler hears of notifications or changed devices. One thread of the library runs all
 *   handlers, one at a time and in order. A few notifications may still come after a channel was
 *   deleted; its handle is never used again.
 *
 * - An event callback belongs to something: to a channel (its participants, its keys, the end of
 *   its transport), to the wizard, to the microphone detection or to a render target. It comes on
 *   the handlers' thread, or inside the call that ends what it belongs to. When that call returns,
 *   the client has heard the last of it and may free its context.
 *
 *   Handlers and event callbacks may call every function except ZelExit. Return soon, and never
 *   wait in one for another.
 *
 * - A data callback runs on the way of sound, pictures or packets. Return at once. Functions called
 *   here answer ZEL_NOT_ALLOWED and do nothing; only stopping a player or recorder from its own
 *   callback answers 0 and takes effect right after it.
 *
 * - The send callback hands the packets of an application transport to the client. Only
 *   ZelaudioPushMediaPacket and ZelVideoPushMediaPacket work here.
 *
 * No callback may throw.
 *
 * YOUR LOCKS. Starting, stopping or deleting a channel, setting a callback, and stopping the wizard
 * or the microphone detection wait for event callbacks; setting a handler waits for handlers, and
 * ZelExit for both. Hold no lock meanwhile that these take. A lock that a data or send callback
 * takes is held over no call into the library; only the two PushMediaPacket functions may run under
 * a send callback's.
 *
 * YOUR PROCESS. Each of the library's threads takes the signals of the thread whose call starts it:
 * who waits for some (sigwait, signalfd) blocks them in all threads, before ZelInit. Fork before
 * that, too: a later child that goes on without exec keeps the engine's ports and files in use, and
 * has no sound devices. From Python, register ZelExit with atexit.
 *
 * A program that has another FFmpeg among its own global symbols loads the library by dlopen with
 * RTLD_DEEPBIND: else it gets no pictures, or crashes.
 */
#ifndef ZELAUDIOLIB_H
#define ZELAUDIOLIB_H

#include <stdint.h>

#if defined(__GNUC__)
#define ZEL_API __attribute__((visibility("default")))
#else
#define ZEL_API
#endif

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Result codes ---- */

enum {
    ZEL_OK = 0,
    ZEL_FAILED = 1,         /* the operation failed; the log tells more */
    ZEL_NO_ENGINE = 2,      /* ZelInit has not succeeded, or this part of the engine isn't open */
    ZEL_INVALID = 3,        /* a null pointer, a selector out of range, an unknown object id */
    ZEL_NO_CHANNEL = 4,     /* no channel has this handle, or it is of the wrong kind. But where the
                             * Zelaudio and the ZelVideo form take the same arguments, as for Delete,
                             * Stop and SetMute, either takes both kinds */
    ZEL_BAD_VALUE = 5,      /* an invalid value, or a duplicate */
    ZEL_NO_MEMORY = 6,      /* also: no transport of the kind asked for */
    ZEL_NOT_APPLICABLE = 7, /* not for this kind of channel or request */
    ZEL_NO_TRANSPORT = 8,   /* the sockets could not be opened, or the host is unreachable */
    ZEL_NO_CIPHER = 9,      /* encryption asked for without both callbacks */
    ZEL_NOT_STARTED = 10,   /* the channel isn't started */
    ZEL_NO_FILE = 11,       /* a sound file can't be opened, created or understood */
    ZEL_NOT_SUPPORTED = 12,
    ZEL_ON_HOLD = 13,     /* no keys can be sent while the channel is on hold */
    ZEL_BAD_PAYLOAD = 14, /* application payload type invalid, taken or not registered */
    ZEL_RTCP_DISABLED = 15,
    ZEL_NO_PARTICIPANT = 16, /* the channel has no such participant */
    ZEL_NOT_ALLOWED = 17,    /* not now: the channel runs, the camera is another's, or the call was
                              * made in a callback that it doesn't work in */
    ZEL_NO_CAPTURE = 18,     /* no camera is open, or another program has it */
    ZEL_NO_SETTINGS = 19,    /* the camera doesn't offer these settings */
    ZEL_NO_CAMERA = 22,      /* the camera isn't there, or gives nothing that can be used */
    ZEL_NO_AUDIO = 24,       /* the sound devices refused to start, or there are none */
    ZEL_INCOMPLETE = 25,     /* some fields asked for were not available (the mask tells which), or
                              * the channel holds no UDP receiver */
    ZEL_RUNNING = 27,        /* already started */
    ZEL_NO_PORTS = 28,       /* no ports were allocated before a start that uses them */
    ZEL_NO_HOST = 29         /* a host name can't be resolved */
};

/* ---- Values that several records share ---- */

/* Sample rates are given as codes. */
enum {
    ZEL_RATE_5512 = 1,
    ZEL_RATE_8000 = 2,
    ZEL_RATE_11025 = 3,
    ZEL_RATE_16000 = 4,
    ZEL_RATE_22050 = 5,
    ZEL_RATE_24000 = 6,
    ZEL_RATE_32000 = 7,
    ZEL_RATE_44100 = 8,
    ZEL_RATE_48000 = 9
};

enum { ZEL_PACKET_RTP = 0, ZEL_PACKET_RTCP = 1 };

enum { ZEL_PIXELS_I420 = 0, ZEL_PIXELS_RGB24 = 1, ZEL_PIXELS_RGB32 = 2 };

typedef struct tZelSize {
    uint32_t width;
    uint32_t height;
} tZelSize;

/* One picture, wherever pictures cross this interface. I420 uses three planes (Y, U, V), the RGB
 * forms only the first (bytes B, G, R and, in RGB32, one unused). */
typedef struct tZelPicture {
    uint32_t width;
    uint32_t height;
    uint32_t pixels; /* ZEL_PIXELS_... */
    const uint8_t* planes[3];
    uint32_t strides[3]; /* bytes from one row to the next */
    uint32_t time;       /* milliseconds of the system tick clock */
} tZelPicture;

/* ---- The engine ---- */

/* Starts the engine; 0 at once when it runs already. Without a camera the audio side still works.
 * In a callback without an engine: 17. A child that was forked has no engine until it calls this
 * itself: its parent's stays there. */
ZEL_API uint32_t ZelInit(void);

/* Ends every channel, player and recorder, and the engine; 0 when there is none. Waits for
 * callbacks and handlers. The log folder returns to the current directory. */
ZEL_API uint32_t ZelExit(void);

/* Writes "MediaEngine: <version>", cut to the buffer and always terminated. */
ZEL_API uint32_t zelGetVersion(char* buffer, uint32_t size);

/* Log level of the whole library: 0 off, 1 errors, 2 warnings, 3 all. Works without the engine, and
 * then holds for the next ZelInit. Full logs hold the keys (DTMF) that are sent and received. The
 * answer is 0 also where no log can be written: an installed program can't write its own folder, so
 * it calls zelSetLogPath first. */
ZEL_API uint32_t ZelaudioGetLvl(uint32_t* level);
ZEL_API uint32_t ZelaudioSetLvl(uint32_t level);

/* The folder of the log files, at first the program's own; works without the engine. NULL: the
 * current directory, also after ZelExit. A path of 511 characters or more: 1, and it is the current
 * directory too. Files that are open stay where they are; only VideoEngine.log goes on in the new
 * folder, or ends with 1 when it can't. New files can be read by their owner alone. */
ZEL_API uint32_t zelGetLogPath(char* buffer, uint32_t size);
ZEL_API uint32_t zelSetLogPath(const char* path);

/* Sample traces write the sound at several points of the engine into files beside the logs. */
ZEL_API uint32_t zelGetSampleTrace(uint8_t* on);
ZEL_API uint32_t zelSetSampleTrace(uint32_t on);

enum {
    ZEL_EVENT_AUDIO_DEVICES = 1,     /* the list of sound devices changed */
    ZEL_EVENT_AUDIO_DEFAULT = 2,     /* another sound device became the system's default */
    ZEL_EVENT_VIDEO_DEVICES = 3,     /* the list of cameras changed */
    ZEL_EVENT_VIDEO_LOST = 4,        /* the open camera has gone, or gives no more pictures */
    ZEL_EVENT_AUDIO_CONTROL = 10,    /* a volume or switch was moved: `channel` holds no
                                      * handle but which (1 recording line, 2 speaker mute, 3
                                      * speaker volume, 4 mic volume, 5 mic boost), `parameter` the
                                      * new value. It may come with the first sound that is played:
                                      * sound servers bring back what the last run left */
    ZEL_EVENT_CAPTURE_FAILS = 11,    /* the microphone keeps failing */
    ZEL_EVENT_PLAYBACK_FAILS = 12,   /* the speaker keeps failing */
    ZEL_EVENT_STARTED = 1000,        /* a channel has started */
    ZEL_EVENT_STOPPED = 1001,        /* a channel has stopped */
    ZEL_EVENT_JOINED = 1002,         /* a participant was heard first; `parameter` is its id */
    ZEL_EVENT_LEFT = 1003,           /* a participant said goodbye or timed out */
    ZEL_EVENT_FIRST_JOINED = 1004,   /* after 1002, for the first participant since the start */
    ZEL_EVENT_SEND_ERROR = 1005,     /* packets can't be sent; at most every 2 s */
    ZEL_EVENT_RECEIVE_ERROR = 1006,  /* packets can't be received; at most every 2 s */
    ZEL_EVENT_SILENT = 1007,         /* a participant passed its silence limit */
    ZEL_EVENT_HEARD_AGAIN = 1008,    /* and is heard again */
    ZEL_EVENT_LOSS = 1009,           /* a participant is over its loss limit */
    ZEL_EVENT_DELAY = 1010,          /* a participant is over its third limit */
    ZEL_EVENT_PICTURE_FORMAT = 2002, /* somebody's pictures have a new size; `parameter` is 0 */
    ZEL_EVENT_PLAYER_END = 5000,     /* a player's source has ended, and the player with it;
                                      * `channel` is its id */
    ZEL_EVENT_RECORDER_FAILED = 5001 /* a recorder can't write; `channel` is the recorder's id */
};

typedef struct tZelNotification {
    uint32_t size; /* 24, or 16: then the last two fields are not there */
    uint32_t code; /* ZEL_EVENT_...; ignore codes that you don't know */
    uint64_t time; /* microseconds since 1970-01-01 */
    uint32_t channel;
    uint32_t parameter;
} tZelNotification;

/* The record is valid during the call. */
typedef void (*tZelNotificationHandler)(void* context, const tZelNotification* notification);
typedef void (*tZelDeviceHandler)(void* context);

/* One handler for all notifications; NULL for none. Returns when the old handler is no longer
 * running, except when called in a callback. */
ZEL_API uint32_t zelSetNotificationHandler(tZelNotificationHandler handler, void* context);

/* Watches the processor load and makes video cheaper before the machine is overloaded. It runs from
 * the start only where a container allows less time than its processors have: there pictures take
 * what the voice leaves, down to about one in two seconds. */
typedef struct tCPUMonParams {
    uint8_t on;
    float system;  /* percent: load of the whole machine */
    float process; /* percent: load of this process */
} tCPUMonParams;

/* The thresholds (at first 85 and 85), and whether the monitor runs. */
ZEL_API uint32_t zelCPUMonGetParams(tCPUMonParams* params);
/* The loads last measured. */
ZEL_API uint32_t zelCPUMonGetState(tCPUMonParams* state);
/* Starts or stops the monitor; a running one takes the thresholds, 0 to 100 (else 1, and they stay
 * as they were). */
ZEL_API uint32_t zelCPUMonSetParams(const tCPUMonParams* params);

/* ---- Sound: processing ---- */

/* Settings of the duplex processor, which cancels echo and noise. */
typedef struct tSolvaneSettings {
    uint8_t echo_cancellation;
    /* What is done against the echo that the filter leaves. 3: little, so both ends are heard while
     * both speak; the usual one, and the answer when cancellation is off. 2: all that can be, so
     * only one end is heard at a time. 1: much, which cuts a tenth of a near voice then. 0: always
     * the strongest noise suppression, in place of such switching. 16: the engine chose it for a
     * telephone that needs its own. */
    uint32_t mode;
    uint32_t echo_path; /* 0 short, 1 long */
    uint32_t rate;      /* of the processor: ZEL_RATE_8000 or ZEL_RATE_16000, others are ignored */
    uint8_t automatic_mode;
    uint8_t nonlinear_processing;
    uint8_t comfort_noise;
    uint8_t noise_suppression;
    /* Moves the microphone's volume to a good level while a call has it, from where the user had
     * it; there it stays. The assistants move it too, and put it back. */
    uint8_t gain_control;
} tSolvaneSettings;

ZEL_API uint32_t ZelaudioGetSolvaneParams(tSolvaneSettings* settings);
/* 5: a value that doesn't exist, or mode 16 without being in it. */
ZEL_API uint32_t ZelaudioSetSolvaneParams(const tSolvaneSettings* settings);
/* A block of tuning data for one type of device, such as the set-up wizard's result, and back to
 * the built-in tuning, as after a change of device, or of the device list while no call runs.
 * Meanwhile the mode reads 3, and the gains in the block are the highest that can be set: set them
 * too. */
ZEL_API uint32_t ZelaudioSetSolvaneConfigBlock(const void* block, uint32_t size);
ZEL_API uint32_t ZelaudioClearSolvaneConfigBlock(void);

/* ---- Sound: devices ---- */

/* Types of sound interface. There is one, 1: the sound server, whichever it is. With `list` NULL or
 * *count 0, *count becomes their number; else up to *count types from index `start` are copied and
 * *count becomes how many. */
ZEL_API uint32_t ZelaudioEnumAudioInterfaces(uint32_t* count, uint32_t* list, uint32_t start);
ZEL_API uint32_t ZelaudioGetAudioInterfaceType(uint32_t* type);
ZEL_API uint32_t ZelaudioSetAudioInterfaceType(uint32_t type);

/* The name of device `index`; 1 behind the last one. Entry 0 stands for the system's default
 * device: show users a name of your own for it. Names have at most 255 bytes; a smaller buffer gets
 * a cut name and *length its length. */
ZEL_API uint32_t ZelaudioEnumInputDevices(uint32_t index, char* name, uint32_t size,
                                          uint32_t* length);
ZEL_API uint32_t ZelaudioEnumOutputDevices(uint32_t index, char* name, uint32_t size,
                                           uint32_t* length);
ZEL_API uint32_t ZelaudioGetInputDevice(char* name, uint32_t size, uint32_t* length);
ZEL_API uint32_t ZelaudioGetOutputDevice(char* name, uint32_t size, uint32_t* length);
/* Also during a call; "" stands for the default device. 1: the device can't be opened. With a name
 * that no device has, the answer is 0 and the default device is chosen. So it is when the chosen
 * device vanishes: choose it again when it is back. */
ZEL_API uint32_t ZelaudioSetInputDevice(const char* name);
ZEL_API uint32_t ZelaudioSetOutputDevice(const char* name);

/* Called after each change of the list of sound devices. */
ZEL_API uint32_t ZelaudioSetDeviceChangeNotification(tZelDeviceHandler handler, void* context);

enum {
    ZEL_CAPS_INPUT = 0x1,       /* there is an input device */
    ZEL_CAPS_OTHER_INPUT = 0x2, /* and another one that works */
    ZEL_CAPS_INPUT_VOLUME = 0x4,
    ZEL_CAPS_INPUT_FAILS = 0x8,  /* the chosen input device can't be opened */
    ZEL_CAPS_INPUT_TAKEN = 0x10, /* another process with this engine uses it */
    ZEL_CAPS_OUTPUT = 0x100,
    ZEL_CAPS_OTHER_OUTPUT = 0x200,
    ZEL_CAPS_OUTPUT_VOLUME = 0x400,
    ZEL_CAPS_MIC_AUDIBLE = 0x10000, /* the microphone is heard in the speaker directly */
    ZEL_CAPS_LINE_AUDIBLE = 0x20000,
    ZEL_CAPS_OUTSIDE_FILTER = 0x40000, /* the driver filters the microphone too */
    ZEL_CAPS_LINE_IN = 0x80000,
    ZEL_CAPS_STEREO_MIX = 0x100000,
    ZEL_CAPS_DUPLEX = 0x600000, /* input and output: both bits are set together */
    ZEL_CAPS_BOOST = 0x800000,
    ZEL_CAPS_BOOST_ON = 0x1000000
};

/* ZEL_CAPS_... of the chosen devices. */
ZEL_API uint32_t ZelaudioGetDeviceCaps(uint32_t* caps);

/* Further switches of the microphone, its boost among them, as the sound card's mixer names them.
 * There are none unless ZEL_MIXER=card stands in the environment at ZelInit. Values are the card's
 * steps, from 0 on. Side 2 is the microphone's, side 1 has none, any other: 5. */
ZEL_API uint32_t ZelaudioGetAdvControlCount(uint32_t side, uint32_t* count);
ZEL_API uint32_t ZelaudioGetAdvControlInfo(uint32_t side, uint32_t index, char* name,
                                           uint32_t size);
ZEL_API uint32_t ZelaudioGetAdvControlValue(uint32_t side, uint32_t index, uint32_t* value);
ZEL_API uint32_t ZelaudioSetAdvControlValue(uint32_t side, uint32_t index, uint32_t value);

/* ---- Sound: volumes and switches ---- */

enum {
    ZEL_AUDIO_SPEAKER_MUTE = 1,
    ZEL_AUDIO_SPEAKER_GAIN = 2,
    ZEL_AUDIO_MIC_MUTE = 4,
    ZEL_AUDIO_MIC_GAIN = 8,
    ZEL_AUDIO_MIX_SPEAKER_MUTE = 16,
    ZEL_AUDIO_MIX_SPEAKER_GAIN = 32,
    ZEL_AUDIO_MIX_MIC_MUTE = 64,
    ZEL_AUDIO_MIX_MIC_GAIN = 128,
    ZEL_AUDIO_LOOPBACK = 256,
    ZEL_AUDIO_LOOPBACK_GAIN = 512,
    ZEL_AUDIO_RECORDING_LINE = 1024,
    ZEL_AUDIO_STEREO_MIX = 2048,
    ZEL_AUDIO_MIC_BOOST = 4096
};

/* Device gains go from 0 to 65535; the gains of the engine's own mixer are factors. While gain
 * control is on, the microphone keeps a gain of at least 6553. */
typedef struct tAudioParams {
    uint32_t mask; /* ZEL_AUDIO_...; on return, what was handled */
    uint8_t speaker_mute;
    uint16_t speaker_gain;
    uint8_t mic_mute; /* closes the microphone, also for other channels and for recorders */
    uint16_t mic_gain;
    uint8_t mix_speaker_mute;
    float mix_speaker_gain;
    uint8_t mix_mic_mute; /* the microphone stays open but is sent as silence */
    float mix_mic_gain;
    uint8_t loopback; /* the microphone is heard in the own speaker */
    float loopback_gain;
    uint32_t recording_line; /* 0 other, 1 microphone, 2 line in; the card's with ZEL_MIXER=card */
    uint32_t stereo_mix;     /* records what the speaker plays; only with ZEL_MIXER=card */
    uint32_t mic_boost;      /* during calls: 0 as it is, 1 on, 2 off; where there is one */
} tAudioParams;

/* 25 when some field asked for was not handled; the others were. */
ZEL_API uint32_t ZelaudioGetAudioParams(tAudioParams* params);
ZEL_API uint32_t ZelaudioSetAudioParams(tAudioParams* params);

/* The same fields one by one. A getter that doesn't answer 0 leaves its output alone. */
ZEL_API uint32_t ZelaudioGetMicMute(uint8_t* mute);
ZEL_API uint32_t ZelaudioSetMicMute(uint8_t mute);
ZEL_API uint32_t ZelaudioGetSpeakerMute(uint8_t* mute);
ZEL_API uint32_t ZelaudioSetSpeakerMute(uint8_t mute);
ZEL_API uint32_t ZelaudioGetMicGain(uint16_t* gain);
ZEL_API uint32_t ZelaudioSetMicGain(uint16_t gain);
ZEL_API uint32_t ZelaudioGetSpeakerGain(uint16_t* gain);
ZEL_API uint32_t ZelaudioSetSpeakerGain(uint16_t gain);
ZEL_API uint32_t ZelaudioGetRecordingLine(uint32_t* line);
ZEL_API uint32_t ZelaudioSetRecordingLine(uint32_t line);

/* How loud the microphone (after processing) and the speaker are right now: the peak of the
 * samples, 0 to 32767. The microphone has a level only while a channel runs: for a settings page,
 * start one with a cleared tZelAudioStart, which sends to nobody. */
ZEL_API uint32_t ZelaudioGetMicLevel(uint16_t* level);
ZEL_API uint32_t ZelaudioGetSpeakerLevel(uint16_t* level);

/* ---- Sound: codecs ---- */

enum {
    ZEL_ENCODER_CODEC = 1,
    ZEL_ENCODER_PAYLOAD_TYPE = 2,
    ZEL_ENCODER_RATE = 4,
    ZEL_ENCODER_DURATION = 8,
    ZEL_ENCODER_VALUE = 16,
    ZEL_ENCODER_FEC = 32,
    ZEL_ENCODER_OPTIONS = 0x200
};

/* How a channel encodes sound; also the description of a built-in codec. */
typedef struct tZelAudioEncoder {
    uint32_t mask;     /* ZEL_ENCODER_... */
    const char* codec; /* its name, in any case. Read back: valid while the codec is registered */
    /* Of `codec`: who changes that in a record that he read sets this along with it, or clears its
     * bit in `mask`. 0xFFFFFFFF read back: the codec has none. */
    uint32_t payload_type;
    uint32_t rate;     /* ZEL_RATE_... of the codec, read only */
    uint32_t duration; /* of one packet, in 1/8 ms: 160 is 20 ms. Another codec begins with its
                        * own, if this isn't set along with it */
    uint32_t value;    /* the codec's mode; for a codec with several bit rates its index */
    /* Repair packets: for each `fec_data` packets (below 16) `fec_parity` more (below 9). */
    uint8_t fec_data;
    uint8_t fec_parity;
    uint8_t fec_interleave;
    uint32_t options; /* bits 0 to 2: the codec's options; bit 3: mark the packets with speech. 2
                       * for G.729 and 1 for the engine's own codec: less is sent in pauses */
    uint32_t option_mask; /* the bits of `options` that are meant: the others stay as they are */
    uint8_t reserved;
} tZelAudioEncoder;

/* The built-in codecs, by index; 1 behind the last one. */
ZEL_API uint32_t ZelaudioGetCodecsCount(uint32_t* count);
ZEL_API uint32_t ZelaudioGetCodecParams(uint32_t index, tZelAudioEncoder* description);
/* The bit rates of a built-in codec, from rate `first` on: *count is the room in `rates`, then the
 * number written; with `rates` NULL the number that there are. */
ZEL_API uint32_t ZelaudioQueryCodec(uint32_t index, uint32_t* count, uint32_t* rates,
                                    uint32_t first);

/* ---- Channels: one leg of a call ---- */

/* A new channel; handles count up from 1 and are not used twice before ZelExit. 1 when this part of
 * the engine isn't open: *channel then is 0. */
ZEL_API uint32_t ZelaudioCreateChannel(uint32_t* channel);
ZEL_API uint32_t ZelVideoCreateChannel(uint32_t* channel);

/* Stops and deletes the channel, with the players and recorders that are bound to it. */
ZEL_API uint32_t ZelaudioDeleteChannel(uint32_t channel);
ZEL_API uint32_t ZelVideoDeleteChannel(uint32_t channel);

/* Send callback of an application transport: one packet to take to the other end. */
typedef void (*tZelSendCallback)(void* context, uint32_t kind, const void* data, uint32_t length,
                                 uint32_t channel);
/* Event callback: the transport needs its callbacks no more; the last call that it makes. */
typedef void (*tZelReleaseCallback)(void* context, uint32_t channel);

enum {
    ZEL_TRANSPORT_APPLICATION = 0, /* the client is the network */
    ZEL_TRANSPORT_UDP = 1,
    ZEL_TRANSPORT_UDP_RECEIVER = 3 /* UDP on the ports of ZelaudioAllocUDPReceiver */
};

typedef struct tZelTransport {
    uint32_t kind; /* ZEL_TRANSPORT_...: which member of `to` counts */
    union {
        struct {
            const char* remote_host; /* name or address */
            uint16_t remote_port;    /* of RTP; RTCP goes to the next one, and to that from which
                                      * the other end's comes. 0: only receive */
            const char* local_host;  /* NULL: all addresses of this machine */
            uint16_t local_port;     /* 0: only send. With allocated ports: any other value */
            uint8_t ipv6;
        } udp;
        struct {
            tZelSendCallback send; /* incoming packets go to ZelaudioPushMediaPacket */
            tZelReleaseCallback release;
            void* context;
        } application;
    } to;
} tZelTransport;

/* Data callback: enciphers or deciphers one packet of `kind`. 0 refuses the packet, which is then
 * dropped: mind that libsrtp's functions answer 0 for success. *output_length is the room in
 * `output` and becomes the length written; left as it was, it refuses the packet too. There is room
 * for twice the packet's length, and for 64 bytes more when enciphering; but most networks carry no
 * more than 1472 bytes at once.
 *
 * - Packets of one source may share an RTP number. A nonce comes from a counter of your own, which
 *   travels with the packet.
 * - SRTP takes each number once. So with SRTP, set no fec_data and no automatic_fec, and send no
 *   application packets over RTP, whose numbers are yours.
 * - Take a new key for each start.
 * - What is sent again, when asked for or as a keep-alive, goes out as it was enciphered. After a
 *   change of keys, accept the old one for some seconds more.
 * - Refuse packets that are played back, as SRTP does. Copies of those of the last seconds don't
 *   reach you.
 * - Calls come on the channel's threads and on those that push or send its packets, one at a time
 *   for each channel. The context is free when the channel has stopped. */
typedef uint32_t (*tZelCipherCallback)(void* context, uint32_t channel, uint32_t kind,
                                       const void* input, uint32_t length, void* output,
                                       uint32_t* output_length);

enum { ZEL_SECURE_NONE = 0, ZEL_SECURE_CALLBACKS = 1 };

typedef struct tZelAudioStart {
    tZelTransport transport;
    uint8_t no_rate_feedback; /* take no part in adapting the rate */
    uint8_t no_rtcp;
    uint8_t rate_feedback_in_rtcp; /* else in RTP packets */
    uint32_t keep_alive;           /* seconds between packets while nothing is sent; 0 none. Routers
                                    * forget a way that was silent for 30 s, and nobody is heard any
                                    * more: 15 keeps it open for who is muted */
    tZelCipherCallback encrypt;
    tZelCipherCallback decrypt;
    void* cipher_context;
    uint32_t secure_mode; /* ZEL_SECURE_... */
} tZelAudioStart;

/* Set both retransmission fields: only whole pictures are shown, and without them one lost packet
 * may cost seconds of pictures, the more the larger these are. */
typedef struct tZelVideoStart {
    tZelTransport transport;
    uint8_t no_rate_feedback;
    uint8_t no_rtcp;
    uint8_t rate_feedback_in_rtcp;
    uint32_t keep_alive;
    uint32_t audio_channel; /* keep lips and voice together with this channel; 0: as it is, see
                             * ZelVideoSetAudioSync */
    tZelCipherCallback encrypt;
    tZelCipherCallback decrypt;
    void* cipher_context;
    uint32_t secure_mode;
    uint8_t exclusive;          /* this channel alone controls the camera; 1 when another one does,
                                 * or without a destination */
    uint32_t retransmit_delay;  /* longest wait for a packet sent again, ms, at most 2000; 0: lost
                                 * packets aren't asked for. It must be more than the round trip:
                                 * 500 suits most lines, 1000 one by satellite */
    uint32_t retransmit_window; /* how long sent packets are kept to be sent again, ms, at most
                                 * 3000; 0: not at all. Both need RTCP */
} tZelVideoStart;

/* When this end's network changes during a call (Wi-Fi, cable, a VPN), the client has nothing to
 * do, unless it named a `local_host` that is gone: the channel sends from the address that leads to
 * the other end. When the other end's address changes, or its router gives it new ports, the
 * channel follows:
 *
 * - Who speaks is heard, and hears, after a gap of about a second.
 * - Who is muted hears again at his next keep-alive, and with `keep_alive` 0 only when he speaks;
 *   with a cipher, when he speaks again.
 * - Not followed are relays and mixers, who changes his SSRC, without a cipher who hasn't yet
 *   reported on what he hears, by RTCP or for the rate, and with a cipher who joined muted and
 *   moves before his first keep-alive. Other makers' ends may follow nobody. Then stop the channel,
 *   and start it with the new address.
 *
 * Without a cipher, whoever has seen a call's packets can draw it to himself while the partner is
 * silent; while he has been muted since he joined, his SSRC is enough. And a relay's only member
 * looks like a partner: the call follows him when he goes on from an address of his own. */

/* Connects the channel to the network, the devices and its threads. 27 when it is started already.
 * After a failure the channel can be started again. Sound needs a microphone (else 24), unless
 * ZelaudioSetMicMute has muted it before: so one listens without any. Video needs an open camera
 * (else 18), unless the channel only receives: mute it before the start, or give it no destination.
 */
ZEL_API uint32_t ZelaudioStartChannel(uint32_t channel, const tZelAudioStart* start);
ZEL_API uint32_t ZelVideoStartChannel(uint32_t channel, const tZelVideoStart* start);
/* Says goodbye to the participants and ends the call. Mute and hold end with it, as do a video
 * channel's render targets. For a second after the goodbye the participants ignore what this
 * channel sends: a call that starts again sooner begins late for them. When the next call names
 * another address, what still comes from this one isn't heard, unless its partner goes back there.
 * Always 0. */
ZEL_API uint32_t ZelaudioStopChannel(uint32_t channel);
ZEL_API uint32_t ZelVideoStopChannel(uint32_t channel);

/* A packet that the client's own transport has received (ZEL_PACKET_...). 1: it was refused, or the
 * channel isn't started. */
ZEL_API uint32_t ZelaudioPushMediaPacket(uint32_t channel, uint32_t kind, const void* packet,
                                         uint32_t length);
ZEL_API uint32_t ZelVideoPushMediaPacket(uint32_t channel, uint32_t kind, const void* packet,
                                         uint32_t length);

/* Writes the channel's packets, deciphered, into a file; NULL ends it. What is sent again stands
 * there enciphered, as it went out. */
ZEL_API uint32_t ZelaudioSetDumpFile(uint32_t channel, const char* file_name);
ZEL_API uint32_t ZelVideoSetDumpFile(uint32_t channel, const char* file_name);

/* A muted channel sends nothing but keys; one on hold neither sends nor receives. Application
 * packets (ZelApp_...) pass all the same, both ways. A video channel that would send again needs an
 * open camera: else 18, and it stays muted or on hold.
 *
 * ZelaudioSetMute belongs behind the mute button of an ordinary call. The others are for more than
 * that: ZelaudioSetMicMute closes the microphone for the whole program, and lets people listen who
 * have none; mix_mic_mute (tAudioParams) silences a conference's host; mic_mute (tZelChannelAudio)
 * keeps the microphone from one channel that goes on with music; mute_mic (tZelPlayer) does so
 * as long as the player is there. */
ZEL_API uint32_t ZelaudioSetMute(uint32_t channel, uint32_t on);
ZEL_API uint32_t ZelVideoSetMute(uint32_t channel, uint32_t on);
ZEL_API uint32_t ZelaudioGetMute(uint32_t channel, uint8_t* on);
ZEL_API uint32_t ZelVideoGetMute(uint32_t channel, uint8_t* on);
ZEL_API uint32_t ZelaudioSetHold(uint32_t channel, uint32_t on);
ZEL_API uint32_t ZelVideoSetHold(uint32_t channel, uint32_t on);
ZEL_API uint32_t ZelaudioGetHold(uint32_t channel, uint8_t* on);
ZEL_API uint32_t ZelVideoGetHold(uint32_t channel, uint8_t* on);

/* Always 1. */
ZEL_API uint32_t ZelaudioGetMode(uint32_t* mode);
ZEL_API uint32_t ZelVideoGetMode(uint32_t* mode);
/* The one mode of each kind of channel: 0 for audio, 3 for video. *count is the room in `list` and
 * must not be 0, `start` must be 0 (else 5). Work without the engine. */
ZEL_API uint32_t ZelaudioEnumModes(uint32_t* count, uint32_t* list, uint32_t start);
ZEL_API uint32_t ZelVideoEnumModes(uint32_t* count, uint32_t* list, uint32_t start);

/* ---- Channels: addresses, ports and encryption ---- */

/* Reserves the local UDP ports before the start, so that the client can tell the other end; port 0
 * lets the system choose. They survive stops until they are released; but better reserve new ones
 * for each call, as the last partner may still send to the old ones. `no_rtcp`: reserve the RTP
 * port alone, as the start record then must say too. 17 while the channel runs. */
ZEL_API uint32_t ZelaudioAllocUDPReceiver(uint32_t channel, const char* local_address,
                                          uint32_t port, uint8_t no_rtcp, uint32_t ipv6);
ZEL_API uint32_t ZelVideoAllocUDPReceiver(uint32_t channel, const char* local_address,
                                          uint32_t port, uint8_t no_rtcp, uint32_t ipv6);
ZEL_API uint32_t ZelaudioReleaseUDPReceiver(uint32_t channel);
ZEL_API uint32_t ZelVideoReleaseUDPReceiver(uint32_t channel);
/* The reserved ports; either pointer may be NULL. The RTCP port is 0 when there is none. */
ZEL_API uint32_t ZelaudioGetUDPReceiver(uint32_t channel, uint16_t* rtp_port, uint16_t* rtcp_port);
ZEL_API uint32_t ZelVideoGetUDPReceiver(uint32_t channel, uint16_t* rtp_port, uint16_t* rtcp_port);

/* The type-of-service byte of the channel's packets; kept for later starts. */
ZEL_API uint32_t zelSetChannelTOS(uint32_t channel, uint32_t tos);
ZEL_API uint32_t zelGetChannelTOS(uint32_t channel, uint32_t* tos);

/* Switches the cipher of a running channel. 9: the channel was started without one. */
ZEL_API uint32_t ZelaudioSetEncryption(uint32_t channel, uint8_t on);
ZEL_API uint32_t ZelVideoSetEncryption(uint32_t channel, uint8_t on);
ZEL_API uint32_t ZelaudioGetEncryption(uint32_t channel, uint8_t* on);
ZEL_API uint32_t ZelVideoGetEncryption(uint32_t channel, uint8_t* on);

/* Limits for each participant; notifications 1007 to 1010 tell when they are passed. */
typedef struct tZelAliveTimeouts {
    uint32_t mask;    /* 1, 2, 4: which of the three limits count; the others are off */
    uint32_t silence; /* ms without any packet */
    uint32_t loss;    /* lost packets per 1000 */
    uint32_t delay;   /* ms of received media that wait to be played */
} tZelAliveTimeouts;

ZEL_API uint32_t ZelaudioGetAliveTimeouts(uint32_t channel, tZelAliveTimeouts* timeouts);
ZEL_API uint32_t ZelVideoGetAliveTimeouts(uint32_t channel, tZelAliveTimeouts* timeouts);
ZEL_API uint32_t ZelaudioSetAliveTimeouts(uint32_t channel, const tZelAliveTimeouts* timeouts);
ZEL_API uint32_t ZelVideoSetAliveTimeouts(uint32_t channel, const tZelAliveTimeouts* timeouts);

/* ---- Channels: participants ---- */

/* Event callback: a participant has come (added 1) or gone (0). It is called before notification
 * 1002 or 1003. */
typedef void (*tZelParticipantFunction)(void* context, uint32_t channel, uint32_t participant,
                                        uint8_t added);

typedef struct tZelParticipantCallback {
    tZelParticipantFunction function;
    void* context;
} tZelParticipantCallback;

ZEL_API uint32_t ZelaudioGetChannelCallback(uint32_t channel, tZelParticipantCallback* callback);
ZEL_API uint32_t ZelVideoGetChannelCallback(uint32_t channel, tZelParticipantCallback* callback);
/* NULL clears it. */
ZEL_API uint32_t ZelaudioSetChannelCallback(uint32_t channel,
                                            const tZelParticipantCallback* callback);
ZEL_API uint32_t ZelVideoSetChannelCallback(uint32_t channel,
                                            const tZelParticipantCallback* callback);

ZEL_API uint32_t ZelaudioGetParticipantCount(uint32_t channel, uint32_t* count);
ZEL_API uint32_t ZelVideoGetParticipantCount(uint32_t channel, uint32_t* count);
/* Participant ids in order of arrival, from index `start`: *count is the room in `ids` and becomes
 * the number written. */
ZEL_API uint32_t ZelaudioEnumParticipants(uint32_t channel, uint32_t* count, uint32_t* ids,
                                          uint32_t start);
ZEL_API uint32_t ZelVideoEnumParticipants(uint32_t channel, uint32_t* count, uint32_t* ids,
                                          uint32_t start);

/* What has come in from one participant. */
typedef struct tZelAudioStatistics {
    const char* codec;    /* valid until the channel is deleted; NULL: no sound yet */
    uint8_t payload_type; /* 255: no sound yet */
    uint32_t media_rate;  /* bytes per second of sound data */
    uint32_t total_rate;  /* the same with 40 bytes of headers a packet; both 0xFFFFFFFF at first */
    uint32_t time;        /* ms since the participant came, whatever is reset */
    uint32_t received;    /* packets */
    uint32_t lost;        /* packets that stayed lost */
    uint32_t rebuilt;     /* packets rebuilt from repair packets, or from copies in later ones */
    float target_delay;   /* ms that packets wait, from the next start of playing on */
    float maximum_delay;  /* ms */
    uint32_t collapses;   /* late packets came after all */
    uint32_t collapsed;   /* and brought so many frames too many */
    uint32_t round_trip;  /* ms, smoothed; 0 before the first sound. 0xFFFFFFFF: unknown, as long
                           * as the rate doesn't adapt: zelRTCP_GetParticipantReports has one then */
    uint32_t report_trip; /* the same with the other end's own delay */
    uint32_t silence;     /* ms without a packet before the first sound, then 0; tZelAliveTimeouts
                           * tells when a participant falls silent */
    /* Bursts of lost packets, times in ms; the last two of each three are distances to the mean. */
    uint32_t bursts;
    uint32_t burst_interval;
    uint32_t burst_interval_min;
    uint32_t burst_interval_max;
    uint32_t burst_length;
    uint32_t burst_length_min;
    uint32_t burst_length_max;
    float burst_loss;       /* percent lost within bursts */
    float gap_loss;         /* percent lost between them */
    uint32_t loss_episodes; /* as this end's rate control counts them */
    uint32_t rate_problems;
    uint32_t buffered; /* ms of sound that wait to be played */
    uint32_t reserved[4];
} tZelAudioStatistics;

typedef struct tZelVideoStatistics {
    const char* codec;
    uint8_t payload_type;
    uint32_t width;
    uint32_t height;
    uint32_t received; /* packets, repair packets included */
    uint32_t lost;
    uint32_t rebuilt;
    uint32_t retransmitted; /* packets that came when asked for again */
    uint32_t media_bytes;
    uint32_t total_bytes;
    uint32_t pictures;
    uint32_t key_pictures;
    uint32_t media_rate; /* bytes per second, as all rates over the last 2 s */
    uint32_t total_rate;
    uint32_t picture_rate; /* pictures per 1000 s */
    uint32_t packet_rate;  /* packets per 1000 s */
    uint32_t reserved[2];
    uint32_t jitter;   /* ms */
    uint32_t hold;     /* ms that missing packets are waited for */
    uint32_t buffered; /* ms of pictures that wait to be decoded */
    uint32_t restarts; /* of the receive buffer */
    uint32_t reserved2[4];
} tZelVideoStatistics;

/* 16 for an unknown participant. With `statistics` NULL the audio form only answers whether the
 * participant is there. The video form answers 1 while the participant has sent no pictures. */
ZEL_API uint32_t ZelaudioGetIncomingStatistics(uint32_t channel, uint32_t participant,
                                               tZelAudioStatistics* statistics);
ZEL_API uint32_t ZelVideoGetIncomingStatistics(uint32_t channel, uint32_t participant,
                                               tZelVideoStatistics* statistics);
ZEL_API uint32_t ZelaudioResetIncomingStatistics(uint32_t channel, uint32_t participant);
ZEL_API uint32_t ZelVideoResetIncomingStatistics(uint32_t channel, uint32_t participant);

/* The RTP time that is heard right now and its clock rate, and the same moment in the sender's
 * wall-clock time (NTP). The last two are given both or neither (else 3). */
ZEL_API uint32_t ZelaudioGetPlayoutPosition(uint32_t channel, uint32_t participant,
                                            uint32_t* rtp_time, uint32_t* clock_rate,
                                            uint32_t* ntp_seconds, uint32_t* ntp_fraction);

enum {
    ZEL_INFO_SSRC = 0x1,
    ZEL_INFO_RTP_TIME = 0x2,
    ZEL_INFO_MIXER = 0x4,
    ZEL_INFO_CNAME = 0x10,
    ZEL_INFO_NAME = 0x20,
    ZEL_INFO_EMAIL = 0x40,
    ZEL_INFO_PHONE = 0x80,
    ZEL_INFO_LOCATION = 0x100,
    ZEL_INFO_TOOL = 0x200,
    ZEL_INFO_NOTE = 0x400,
    ZEL_INFO_PRIVATE = 0x800,
    ZEL_INFO_ADDRESS = 0x1000,
    ZEL_INFO_PORT = 0x2000
};

/* Who one end of the session is. Unless you set them, all others are told the user's login name as
 * `name`, and the host's name in `cname`. */
typedef struct tZelSdesInfo {
    uint32_t mask;     /* ZEL_INFO_...: on return, the fields that are known */
    uint32_t address;  /* IPv4, host order; participants only */
    uint16_t port;     /* participants only */
    uint32_t ssrc;     /* can be set only while the channel isn't started */
    uint32_t rtp_time; /* last timestamp sent, or heard from the participant; read only. Of sound it
                        * counts 1/8000 s, also where the packets count 1/16000 */
    uint32_t mixer;    /* the participant that this one is heard through */
    char cname[255];
    char name[255];
    char email[255];
    char phone[255];
    char location[255];
    char tool[255];
    char note[255];
    char private_prefix[255];
    char private_value[255];
} tZelSdesInfo;

ZEL_API uint32_t zelRTP_GetChannelInfo(uint32_t channel, tZelSdesInfo* info);
ZEL_API uint32_t zelRTP_SetChannelInfo(uint32_t channel, tZelSdesInfo* info);
ZEL_API uint32_t zelRTP_GetParticipantInfo(uint32_t channel, uint32_t participant,
                                           tZelSdesInfo* info);

/* The unique name alone. Buffers must hold 255 bytes. */
ZEL_API uint32_t ZelaudioGetLocalCNAME(uint32_t channel, char* cname);
ZEL_API uint32_t ZelVideoGetLocalCNAME(uint32_t channel, char* cname);
ZEL_API uint32_t ZelaudioSetLocalCNAME(uint32_t channel, const char* cname);
ZEL_API uint32_t ZelVideoSetLocalCNAME(uint32_t channel, const char* cname);
ZEL_API uint32_t ZelaudioGetParticipantCNAME(uint32_t channel, uint32_t participant, char* cname);
ZEL_API uint32_t ZelVideoGetParticipantCNAME(uint32_t channel, uint32_t participant, char* cname);

/* A sender report: how much its sender has sent. All zero when there was none yet. */
typedef struct tZelSenderReport {
    uint32_t age; /* ms */
    uint32_t ntp_seconds;
    uint32_t ntp_fraction;
    uint32_t rtp_time;
    uint32_t packets;
    uint32_t bytes;
} tZelSenderReport;

/* A receiver report: how the packets of one end arrive at the other. */
typedef struct tZelReceiverReport {
    uint32_t age;              /* ms */
    uint32_t fraction_lost;    /* of 256, since the report before */
    int32_t lost;              /* packets in all; below 0 when more came than were sent */
    uint32_t highest_sequence; /* with the number of wraps in its upper half */
    uint32_t jitter;           /* in units of the RTP clock */
    uint32_t last_report;      /* middle 32 bits of the NTP time of the sender report answered */
    uint32_t delay;            /* since that report, in 1/65536 s */
    uint32_t round_trip;       /* in 1/65536 s, 0 unknown; only in what a participant reports */
} tZelReceiverReport;

/* The last sender report of this end. */
ZEL_API uint32_t zelRTCP_GetChannelReport(uint32_t channel, tZelSenderReport* report);
/* What this end last reported about the participant, what the participant last sent about its own
 * sending, and what it reported about this end. Pointers may be NULL, but not all three. */
ZEL_API uint32_t zelRTCP_GetParticipantReports(uint32_t channel, uint32_t participant,
                                               tZelReceiverReport* about_participant,
                                               tZelSenderReport* sent,
                                               tZelReceiverReport* about_channel);

/* ---- Channels: codecs and payload types ---- */

/* 3: unknown codec, a duration shorter than one frame, or wrong FEC. A duration that is too long is
 * cut, and an unknown mode ignored, both with the answer 0. A payload type that is refused gives 1
 * with the other settings already made.
 *
 * A payload type is for both directions; but the one by which the codec is already sent changes
 * neither. So it is for video.
 *
 * By default the voice takes 53 kbit/s with its headers. On a thinner line it comes late, or can't
 * be understood. Where the line is known to be thin, take the lowest rate and packets of 40 ms,
 * which make 16 kbit/s:
 *
 *     tZelAudioEncoder thin = {.mask = ZEL_ENCODER_VALUE | ZEL_ENCODER_DURATION, .duration = 320};
 *     ZelaudioSetEncoderParams(channel, &thin);
 *
 * Where it isn't known, let the rate adapt (ZelaudioSetArsParams).
 *
 * When the other end reports losses, packets of the engine's own codec carry copies of those before
 * them, for 8 kbit/s more at most. */
ZEL_API uint32_t ZelaudioGetEncoderParams(uint32_t channel, tZelAudioEncoder* encoder);
ZEL_API uint32_t ZelaudioSetEncoderParams(uint32_t channel, const tZelAudioEncoder* encoder);

/* The payload type by which a codec's packets are recognised. One that is set here comes beside
 * those that the codec has: all are accepted, and Get answers the lowest. A codec of your own for
 * sound gets its payload type by ZelaudioSetEncoderParams where it encodes, and here where it only
 * decodes. */
ZEL_API uint32_t ZelaudioGetDecoderPayload(uint32_t channel, const char* codec,
                                           uint8_t* payload_type);
ZEL_API uint32_t ZelVideoGetDecoderPayload(uint32_t channel, const char* codec,
                                           uint8_t* payload_type);
ZEL_API uint32_t ZelaudioSetDecoderPayload(uint32_t channel, const char* codec,
                                           uint8_t payload_type);
ZEL_API uint32_t ZelVideoSetDecoderPayload(uint32_t channel, const char* codec,
                                           uint8_t payload_type);

typedef struct tZelPayloadType {
    const char* name; /* a codec's, or "telephone-event", "cn", "red", "parityfec", "tavrel-ars",
                       * "tavrel-app-data" */
    uint8_t payload_type; /* 128 or more: remove the codec from the map */
    uint32_t clock_rate;  /* 0: the codec's own */
} tZelPayloadType;

enum { ZEL_KEEP_RECEIVE = 1, ZEL_KEEP_SEND = 2 };

/* Replaces the payload types that received packets are read by and those that packets are sent
 * with. `keep` (ZEL_KEEP_...): change that map instead of starting it empty. To send with, a codec
 * has one payload type, the last that was set. NULL: no items; at most 128.
 *
 * "tavrel-ars" is for rate control's reports, which go through RTCP where it is missing: with
 * no_rtcp, name it at both ends. Without "parityfec" no repair packets are sent. "tavrel-app-data"
 * is for ZelApp_RTPAddPayloadHandler: a handler ends when either list leaves out its type. */
ZEL_API uint32_t ZelaudioSetPayloadTypes(uint32_t channel, const tZelPayloadType* receive,
                                         uint32_t receive_count, const tZelPayloadType* send,
                                         uint32_t send_count, uint32_t keep);
ZEL_API uint32_t ZelVideoSetPayloadTypes(uint32_t channel, const tZelPayloadType* receive,
                                         uint32_t receive_count, const tZelPayloadType* send,
                                         uint32_t send_count, uint32_t keep);
/* Each count is the room in its list and becomes the number written; with the list NULL, the number
 * that there are. The names stay valid until the channel is deleted. */
ZEL_API uint32_t ZelaudioGetPayloadTypes(uint32_t channel, tZelPayloadType* receive,
                                         uint32_t* receive_count, tZelPayloadType* send,
                                         uint32_t* send_count);
ZEL_API uint32_t ZelVideoGetPayloadTypes(uint32_t channel, tZelPayloadType* receive,
                                         uint32_t* receive_count, tZelPayloadType* send,
                                         uint32_t* send_count);

/* Sets the RTP timestamp of the next packet, in the clock of the codec's payload type, rounded down
 * to 1/8000 s. 7 on a video channel. */
ZEL_API uint32_t ZelaudioSetEncoderOption(uint32_t channel, uint32_t rtp_time);

enum {
    ZEL_CHANNEL_SPEAKER_MUTE = 1,
    ZEL_CHANNEL_OUTPUT_GAIN = 2,
    ZEL_CHANNEL_MIC_MUTE = 4,
    ZEL_CHANNEL_INPUT_GAIN = 8,
    ZEL_CHANNEL_HOOK = 16,
    ZEL_CHANNEL_MIX_GROUP = 32,
    ZEL_CHANNEL_MIX_GAIN = 64,
    ZEL_CHANNEL_CONCEALMENT = 128,
    ZEL_CHANNEL_ADAPTIVE_PLAYOUT = 256,
    ZEL_CHANNEL_MINIMUM_DELAY = 512
};

/* How a channel takes part in the engine's mixing. Gains are factors.
 *
 * A conference: `hook` 1 and the same mix_group for all its channels. Who goes from a group to 0 is
 * alone with us, until he gets a group again or his `hook` is switched off and on. The host mutes
 * himself with ZelaudioSetMicMute or mix_mic_mute: ZelaudioSetMute on all channels would cut the
 * partners off from each other.
 *
 * Hold with music: mic_mute and speaker_mute 1, out of the conference, and a player with `loop` for
 * the channel. ZelaudioSetHold gives silence. */
typedef struct tZelChannelAudio {
    uint32_t mask; /* ZEL_CHANNEL_...; on return, what was handled */
    uint8_t speaker_mute;
    float output_gain; /* its participants in the speaker */
    uint8_t mic_mute;
    float input_gain;
    uint8_t hook; /* its own participants are left out of what it sends. Needed in a conference */
    uint32_t mix_group; /* channels of one group hear each other. 0: none; but channels with `hook`
                         * that never had a group hear each other too */
    float mix_gain;     /* its participants in the other channels of the group */
    uint8_t concealment;
    uint8_t adaptive_playout;
    uint32_t minimum_delay; /* ms; raised in a call, it holds from the next start of playing on */
} tZelChannelAudio;

ZEL_API uint32_t ZelaudioGetChannelAudioParams(uint32_t channel, tZelChannelAudio* params);
ZEL_API uint32_t ZelaudioSetChannelAudioParams(uint32_t channel, tZelChannelAudio* params);

/* Some of the same fields alone. */
typedef struct tZelDecoderOptions {
    uint32_t minimum_delay; /* ms */
    uint8_t adaptive_playout;
    uint8_t concealment;
} tZelDecoderOptions;

ZEL_API uint32_t ZelaudioGetDecoderOptions(uint32_t channel, tZelDecoderOptions* options);
ZEL_API uint32_t ZelaudioSetDecoderOptions(uint32_t channel, const tZelDecoderOptions* options);
ZEL_API uint32_t ZelaudioGetChannelHook(uint32_t channel, uint8_t* on);
ZEL_API uint32_t ZelaudioSetChannelHook(uint32_t channel, uint8_t on);

/* The rate adapts itself to what arrives at the other end. Rates in bit/s. Only ends of this
 * library tell what arrives: towards others set the rate yourself, for pictures too. Speech goes
 * out in the engine's own codec, also where another one was chosen. Where the payload types to send
 * with leave that codec out, speech doesn't adapt: set them first, then choose another one. */
typedef struct tZelAudioArs {
    uint8_t enable;
    uint32_t profile; /* 0 (else 5) */
    uint32_t maximum_rate;
    uint32_t minimum_rate;
    uint32_t start_rate;
} tZelAudioArs;

ZEL_API uint32_t ZelaudioGetArsParams(uint32_t channel, tZelAudioArs* params);
ZEL_API uint32_t ZelaudioSetArsParams(uint32_t channel, const tZelAudioArs* params);

/* ---- Channels: keys (DTMF) ---- */

/* Characters: '0' to '9', '*', '#', 'A' to 'D', 'F' (flash; not as a tone), 'P' (pause). */

/* Sends keys one after the other, each for `duration` ms, in place of the voice. With 0 a key lasts
 * until the next one or ZelaudioStopDTMFEvent, and so does the silence. A text with an invalid
 * character sends nothing and gives 3; on hold 13. 1: there is no payload type for
 * "telephone-event" to send them with; set send_tones. */
ZEL_API uint32_t ZelaudioPushDTMFString(uint32_t channel, const char* keys, uint32_t duration);
ZEL_API uint32_t ZelaudioPushDTMFEvent(uint32_t channel, uint32_t key, uint32_t duration);
/* Holds a key down until it is stopped. */
ZEL_API uint32_t ZelaudioStartDTMFEvent(uint32_t channel, uint32_t key);
ZEL_API uint32_t ZelaudioStopDTMFEvent(uint32_t channel);

enum {
    ZEL_KEY_DOWN = 1,
    ZEL_KEY_UP = 2,
    ZEL_KEY_PRESSED = 3,    /* down and up in one */
    ZEL_KEY_TONE_DOWN = 17, /* heard as a tone in the sound */
    ZEL_KEY_TONE_UP = 18
};

/* Event callback: a participant pressed a key; 0xFFFF for a key without a character. */
typedef void (*tZelKeyCallback)(void* context, uint32_t participant, uint32_t key, uint32_t state);

enum {
    ZEL_DTMF_CALLBACK = 1,
    ZEL_DTMF_REDUNDANT = 2,
    ZEL_DTMF_SEND_TONES = 4,
    ZEL_DTMF_DETECT_TONES = 8,
    ZEL_DTMF_SUPPRESS_TONES = 16
};

typedef struct tZelDtmfParams {
    uint32_t mask; /* ZEL_DTMF_... */
    void* context;
    tZelKeyCallback callback;
    uint8_t redundant;
    /* Keys go out as tones in the sound, not as events. The modes 0 to 2 of the engine's own codec
     * make wrong keys of them, and so does a rate that adapts. */
    uint8_t send_tones;
    uint8_t detect_tones;
    uint8_t suppress_tones; /* detected tones aren't played */
} tZelDtmfParams;

ZEL_API uint32_t ZelaudioGetDTMFParams(uint32_t channel, tZelDtmfParams* params);
ZEL_API uint32_t ZelaudioSetDTMFParams(uint32_t channel, const tZelDtmfParams* params);
/* The callback alone. Mind the order: the context comes first. */
ZEL_API uint32_t ZelaudioSetDTMFDecoderCallback(void* context, uint32_t channel,
                                                tZelKeyCallback callback);

/* ---- Channels: data of your own in the session ---- */

typedef struct tZelAppRtp {
    uint8_t marker;
    uint8_t payload_type;
    uint16_t sequence;
    uint32_t rtp_time;
    uint32_t length; /* at most 1400 to send */
    const void* payload;
} tZelAppRtp;

typedef struct tZelAppRtcp {
    uint8_t subtype; /* below 32 */
    char name[4];    /* not terminated */
    uint8_t reserved[3];
    uint32_t length; /* at most 1400 to send, and a multiple of 4 */
    const void* data;
} tZelAppRtcp;

/* Data callbacks; the record and its data are valid during the call. */
typedef void (*tZelAppRtpCallback)(void* context, uint32_t channel, uint32_t participant,
                                   const tZelAppRtp* packet);
typedef void (*tZelAppRtcpCallback)(void* context, uint32_t channel, uint32_t participant,
                                    const tZelAppRtcp* packet);

/* Takes over a payload type (0 to 127): its packets go to the callback. At most 16 (then 1). */
ZEL_API uint32_t ZelApp_RTPAddPayloadHandler(uint32_t channel, uint32_t payload_type,
                                             tZelAppRtpCallback callback, void* context);
ZEL_API uint32_t ZelApp_RTPRemovePayloadHandler(uint32_t channel, uint32_t payload_type);
/* The payload type must be registered. An application transport's send callback has run when this
 * returns. */
ZEL_API uint32_t ZelApp_RTPSend(uint32_t channel, const tZelAppRtp* packet);
/* The callback for RTCP APP packets; NULL for none. */
ZEL_API uint32_t ZelApp_RTCPSetHandler(uint32_t channel, tZelAppRtcpCallback callback,
                                       void* context);
ZEL_API uint32_t ZelApp_RTCPSend(uint32_t channel, const tZelAppRtcp* packet);

/* ---- Sound codecs of your own ---- */

/* One question to a codec. The command tells which fields are asked for; the codec reads and writes
 * no others. Durations are in 1/8 ms.
 *
 *   1    info      name
 *   2    info      flags: bit 0, the decoder conceals lost packets itself
 *   4    info      value: duration of a frame; packet_duration: the longest packet
 *   8    info      mode: number of modes; bit_rates: one for each, in bit/s
 *   4    format    value: sample rate code of the encoder; also asked of each encoder
 *   12   format    value: sample rate code of the decoder; packet_duration: the usual one
 *   528  format    mode and options as they are; also asked of each encoder. Set 0x10 and 0x200 in
 *                  `command` for those that the codec has
 *   528  set       given to an encoder: 0x10 in `command` sets the mode, 0x200 the options, all
 *                  three of them
 */
typedef struct tExtCodecQuery {
    uint32_t command;
    const char* name; /* must stay valid while the codec is registered */
    uint32_t flags;
    uint32_t value;
    uint32_t packet_duration;
    uint32_t mode;
    const uint32_t* bit_rates;
    uint32_t options;     /* bits 0 to 2 */
    uint32_t option_mask; /* the options that the engine knows */
} tExtCodecQuery;

typedef struct tExtDecodeRec {
    const uint8_t* input; /* NULL with length 0: the packet was lost */
    uint32_t input_length;
    const int16_t* output;  /* the codec points at its samples; valid until the next call */
    uint32_t output_length; /* in samples. More than the longest packet holds is cut */
    uint32_t rate;          /* ZEL_RATE_...; the codec may change it */
} tExtDecodeRec;

typedef struct tExtEncodeRec {
    const int16_t* input;
    uint32_t input_length; /* in samples */
    const uint8_t* output; /* the codec points at its bytes; valid until the next call */
    uint32_t output_length;
} tExtEncodeRec;

/* The functions of one decoder and one encoder. They return 0 for success. Release and Reset may be
 * NULL. All are data callbacks, called by one thread at a time. */
typedef struct tExtAudioDecoderFns {
    uint32_t (*Release)(void* instance);
    uint32_t (*Reset)(void* instance);
    uint32_t (*Decode)(void* instance, tExtDecodeRec* record);
} tExtAudioDecoderFns;

typedef struct tExtAudioEncoderFns {
    uint32_t (*Release)(void* instance);
    uint32_t (*Reset)(void* instance);
    uint32_t (*Query)(void* instance, tExtCodecQuery* query);
    uint32_t (*Set)(void* instance, const tExtCodecQuery* query);
    uint32_t (*Encode)(void* instance, tExtEncodeRec* record);
} tExtAudioEncoderFns;

/* A codec: makes decoders and encoders, and describes itself. Data callbacks, perhaps of several
 * threads at once. One of the two Create functions may be NULL, and Release. Release is called when
 * the channel is deleted with the codec still registered. */
typedef struct tExtAudioCodecDesc {
    uint32_t (*Release)(void* context);
    uint32_t (*CreateEncoder)(void* context, const tExtAudioEncoderFns** functions,
                              void** instance);
    uint32_t (*CreateDecoder)(void* context, const tExtAudioDecoderFns** functions,
                              void** instance);
    uint32_t (*GetInfo)(void* context, tExtCodecQuery* query);
    uint32_t (*GetFormatInfo)(void* context, tExtCodecQuery* query);
} tExtAudioCodecDesc;

/* Adds a codec to a channel that isn't started. The library keeps the pointer: the descriptor must
 * live until the codec is unregistered with the same pair or the channel is deleted. 5: the name is
 * taken by another one of yours. No built-in codec may have it either: that one would be used.
 * Choose yours for sending with ZelaudioSetEncoderParams, and give it a payload type there; one
 * that only decodes gets it by ZelaudioSetDecoderPayload. */
ZEL_API uint32_t ZelaudioRegisterCodec(uint32_t channel, const tExtAudioCodecDesc* codec,
                                       void* context);
/* A channel that sent with it has no codec until you choose another. */
ZEL_API uint32_t ZelaudioUnregisterCodec(uint32_t channel, const tExtAudioCodecDesc* codec,
                                         void* context);

/* ---- Sound on its way through the engine ---- */

enum {
    ZEL_HOOK_CAPTURED = 1,    /* what the input device delivers, at its own rate */
    ZEL_HOOK_PLAYED = 2,      /* what the output device gets, at its own rate */
    ZEL_HOOK_REFERENCE = 3,   /* what is expected back as an echo */
    ZEL_HOOK_UNPROCESSED = 4, /* the microphone before echo and noise are removed */
    ZEL_HOOK_PROCESSED = 5,   /* and after it */
    ZEL_HOOK_SENT = 6,        /* what a channel encodes */
    ZEL_HOOK_RECEIVED = 7     /* what a channel's participants say, each alone */
};

enum { ZEL_HOOK_CLASS = 4 };

typedef struct tAudioHookBlock {
    uint32_t hook;   /* ZEL_HOOK_... */
    uint32_t source; /* the participant at ZEL_HOOK_RECEIVED, else 0 */
    void* context;
    uint32_t flags; /* ZEL_HOOK_CLASS: `speech_class` is valid */
    uint32_t reserved;
    uint32_t rate;   /* ZEL_RATE_... */
    uint32_t format; /* 0: int16_t, else float */
    uint32_t count;  /* samples */
    const void* samples;
    uint32_t speech_class; /* 0 no speech, 1 quiet, 2 usual, 3 loud, 4 long voiced sounds; a block
                            * of more than 20 ms has the bits of all its parts */
} tAudioHookBlock;

/* Data callback: one block of samples, valid during the call. */
typedef void (*tZelAudioHookCallback)(const tAudioHookBlock* block);

/* Hooks 1 to 5 belong to the engine (channel 0), 6 and 7 to an audio channel. Set ZEL_HOOK_CLASS in
 * `flags` to have the blocks classified. 7: the engine has no such hook. */
ZEL_API uint32_t ZelaudioAudioDataHook_Register(uint32_t channel, uint32_t hook,
                                                tZelAudioHookCallback callback, void* context,
                                                uint32_t flags);
ZEL_API uint32_t ZelaudioAudioDataHook_Unregister(uint32_t channel, uint32_t hook,
                                                  tZelAudioHookCallback callback, void* context);

/* ---- Players and recorders ---- */

/* What a file or callback holds. */
enum {
    ZEL_STREAM_FILE = 0, /* 16-bit little-endian mono samples */
    ZEL_STREAM_CALLBACK = 1,
    /* The engine's own coded form: speech in a thirtieth of the space, best at 16000 Hz. */
    ZEL_STREAM_CODED_FILE = 0x10000,
    ZEL_STREAM_CODED_CALLBACK = 0x10001,
    /* Recorders write 16-bit mono. Players take plain samples of 8, 16, 24 or 32 bits or 32-bit
     * floats, up to 16 channels, at the rates of ZEL_RATE_..., behind a format chunk of 16 bytes.
     */
    ZEL_STREAM_WAVE_FILE = 0x20000
};

/* Data callbacks. Read fills the buffer and returns the bytes delivered; fewer than asked for is
 * the end. Write returns the bytes taken. Release is the last call for a stream. */
typedef uint32_t (*tZelReadCallback)(void* context, void* buffer, uint32_t bytes);
typedef uint32_t (*tZelWriteCallback)(void* context, const void* buffer, uint32_t bytes);
typedef void (*tZelStreamReleaseCallback)(void* context);

/* To whom a player is sent, and whom a recorder hears. */
enum {
    ZEL_TARGET_OWN = 0,     /* nobody: the own speaker alone, the own microphone alone */
    ZEL_TARGET_ALL = 1,     /* the participants of every channel */
    ZEL_TARGET_CHANNEL = 2, /* those of one audio channel, `target_id` */
    ZEL_TARGET_GROUP = 3    /* those of one mix group, `target_id`; 0: whom `hook` alone connects */
};

enum {
    ZEL_PLAYER_RATE = 1,
    ZEL_PLAYER_GAIN = 2,
    ZEL_PLAYER_PAUSED = 4,
    ZEL_PLAYER_SPEAKER = 8,
    ZEL_PLAYER_TARGET = 16,
    ZEL_PLAYER_MUTE_MIC = 32,
    ZEL_PLAYER_SOURCE = 64,
    ZEL_PLAYER_FILE = 128,
    ZEL_PLAYER_LOOP = 256,
    ZEL_PLAYER_CALLBACKS = 512
};

typedef struct tZelPlayer {
    uint32_t mask; /* ZEL_PLAYER_... */
    uint32_t rate; /* ZEL_RATE_...; without it 16000 Hz, or what the WAVE file says */
    float gain;    /* a factor: 1, as without it, changes nothing */
    uint8_t paused;
    uint8_t speaker; /* also heard in the own speaker; without it only with ZEL_TARGET_OWN */
    uint32_t target; /* ZEL_TARGET_... */
    uint32_t target_id;
    uint8_t mute_mic; /* those to whom it is sent don't hear the microphone until it ends, also
                       * while it is paused */
    uint32_t source;  /* ZEL_STREAM_..., required */
    const char* file_name;
    uint8_t loop;
    void* context;
    tZelStreamReleaseCallback release;
    tZelReadCallback read;
} tZelPlayer;

/* The short form plays into the own speaker. Source 0: a file of plain samples, `a` its name (const
 * char*), `b` non-zero to loop. Source 1: callbacks, `a` read, `b` release, `c` their context. `d`
 * is the rate code, 0 for 16000 Hz. */
typedef struct tZelPlayerShort {
    uint32_t source;
    uintptr_t a;
    uintptr_t b;
    uintptr_t c;
    uintptr_t d;
} tZelPlayerShort;

/* Players and recorders are named by ids, and are deleted with the channel that they are bound to.
 * ZelaudioStopChannel leaves them: the next call on that channel gets the old music. An unknown id
 * gives 3, a file that can't be opened or isn't of its kind 11. A player whose source has
 * ended posts 5000 and is gone. A named pipe is a file only while its other end is open: its sound
 * must begin within half a second, and ends when none comes for 100 ms. */
ZEL_API uint32_t ZelStreamPlayerStartEx(uint32_t* id, const tZelPlayer* player);
/* `reserved` must be 0 (else 7). */
ZEL_API uint32_t ZelStreamPlayerStart(uint32_t* id, const tZelPlayerShort* player,
                                      uint8_t reserved);
ZEL_API uint32_t ZelStreamPlayerStop(uint32_t id);
ZEL_API uint32_t ZelStreamPlayerIsActive(uint32_t id, uint8_t* active);
ZEL_API uint32_t ZelStreamPlayerGetParams(uint32_t id, tZelPlayer* player);
ZEL_API uint32_t ZelStreamPlayerSetParams(uint32_t id, tZelPlayer* player);

enum {
    ZEL_RECORDER_RATE = 1,
    ZEL_RECORDER_PAUSED = 2,
    ZEL_RECORDER_MIC = 4,
    ZEL_RECORDER_TARGET = 8,
    ZEL_RECORDER_SINK = 16,
    ZEL_RECORDER_FILE = 32,
    ZEL_RECORDER_CALLBACKS = 64
};

typedef struct tZelRecorder {
    uint32_t mask; /* ZEL_RECORDER_... */
    uint32_t rate; /* ZEL_RATE_...; without it 16000 Hz */
    uint8_t paused;
    uint8_t mic;     /* records the own microphone too; without it only with ZEL_TARGET_OWN. The
                      * others hold of it what somebody there may hear: not what is said while he is
                      * muted or on hold, or has hung up. It is recorded only while a channel runs,
                      * but stays open after the last one until the recorders are stopped too */
    uint32_t target; /* ZEL_TARGET_... */
    uint32_t target_id;
    uint32_t sink; /* ZEL_STREAM_..., required */
    const char* file_name;
    void* context;
    tZelStreamReleaseCallback release;
    tZelWriteCallback write;
} tZelRecorder;

/* The short form. Mode 0 records the microphone, 1 all participants, 2 both. The sink's low 16 bits
 * are 0 for a file, `a` its name (const char*), or 64 for callbacks, `a` write and `b` the context.
 * `c` is the rate code. */
typedef struct tZelRecorderShort {
    uint32_t mode;
    uint32_t sink;
    uintptr_t a;
    uintptr_t b;
    uintptr_t c;
} tZelRecorderShort;

ZEL_API uint32_t ZelStreamRecorderStartEx(uint32_t* id, const tZelRecorder* recorder);
ZEL_API uint32_t ZelStreamRecorderStart(uint32_t* id, const tZelRecorderShort* recorder);
ZEL_API uint32_t ZelStreamRecorderStop(uint32_t id);
ZEL_API uint32_t ZelStreamRecorderIsActive(uint32_t id, uint8_t* active);
ZEL_API uint32_t ZelStreamRecorderGetParams(uint32_t id, tZelRecorder* recorder);
ZEL_API uint32_t ZelStreamRecorderSetParams(uint32_t id, tZelRecorder* recorder);

/* ---- Set-up assistants ---- */

/* Event callbacks: the percentage done, up to 100 times a second, and the end. */
typedef void (*tZelValueCallback)(void* context, uint32_t value);

typedef struct tZelWizardCallbacks {
    tZelValueCallback finished; /* value 1: success, 0: stopped */
    tZelValueCallback progress;
    void* context;
} tZelWizardCallbacks;

/* The wizard plays test signals for 18 s and finds good gains for microphone and speaker, and how
 * the room carries sound between them. The end puts all settings back; the result is the client's
 * to use.
 *
 * Volumes and settings that you read or set while the wizard runs are those that hold afterwards.
 *
 * Both assistants answer 1 while anybody uses the devices: a call, a player or the other assistant.
 * A call that starts ends them early, and so does another choice of devices. */

/* `callbacks` may be NULL. */
ZEL_API uint32_t ZelAudioWizardStart(const tZelWizardCallbacks* callbacks);
/* `save` only goes to the log. */
ZEL_API uint32_t ZelAudioWizardStop(uint32_t save);
ZEL_API uint32_t ZelAudioWizardGetResultSize(uint32_t* size);
/* A block for ZelaudioSetSolvaneConfigBlock: 75 big-endian words, of which the third and the fourth
 * are the gains of microphone and speaker. When each of the last 65 is 1023, the microphone heard
 * nothing of the test signals: it is silent, or far from the speaker, as a headset's. 1 before a
 * successful run or with too small a buffer. */
ZEL_API uint32_t ZelAudioWizardGetResultData(void* buffer, uint32_t size);

typedef struct tZelDetectCallbacks {
    tZelValueCallback progress;
    tZelValueCallback finished; /* value 0 */
    void* context;
} tZelDetectCallbacks;

/* Listens to each input device for a moment, at full gain, and finds the one on which somebody can
 * be heard: the user should speak meanwhile. */
ZEL_API uint32_t ZelMicAutoDetectStart(const tZelDetectCallbacks* callbacks);
ZEL_API uint32_t ZelMicAutoDetectStop(void);
ZEL_API uint32_t ZelMicAutoDetectIsRunning(uint8_t* running);

typedef struct tZelDetectResult {
    const char* device; /* NULL when none was found; valid until the next start */
    uint32_t line;      /* 1 microphone, 2 line in */
} tZelDetectResult;

ZEL_API uint32_t ZelMicAutoDetectGetResult(tZelDetectResult* result);

typedef struct tZelInputState {
    uint32_t control; /* index of a switch of the device's mixer */
    uint32_t on;
} tZelInputState;

/* The switch settings that suit the detected microphone, up to `count` of them from switch `start`
 * on; the first one also goes to `control` and `on`. Each pointer may be NULL. 1 when there are
 * none. */
ZEL_API uint32_t ZelMicAutoDetectGetInputStates(tZelInputState* states, uint32_t count,
                                                uint32_t start, uint32_t* control, uint32_t* on);

/* ---- Video: the camera ---- */

/* The functions of this part answer 2 while the video part of the engine isn't open. One camera is
 * open at a time, for all channels; none at first.
 *
 * For servers, tests and demonstrations ZEL_CAMERAS=FOLDER in the environment of ZelInit puts files
 * in place of the cameras, each plugged in while it is there: films (.y4m in 4:2:0, or .mjpeg), and
 * .pattern, a text with a line per mode such as `YUY2 640x480 30 15`, which draws numbered
 * pictures. */

/* Name of camera `index`; 1 behind the last one. `length` may be NULL. */
ZEL_API uint32_t ZelVideoEnumCaptureDevices(uint32_t index, char* name, uint32_t size,
                                            uint32_t* length);
ZEL_API uint32_t ZelVideoGetDeviceCount(uint32_t* count);
/* An empty name: none is open. */
ZEL_API uint32_t ZelVideoGetCaptureDevice(char* name, uint32_t size, uint32_t* length);
/* NULL or an empty name opens the first camera that works, else the input callback. What was open
 * is closed first, also when this fails: 1 no such camera, 18 another program has it, 22 it doesn't
 * answer or gives nothing that can be used. */
ZEL_API uint32_t ZelVideoSetCaptureDevice(const char* name);

/* Called after each change of the list of cameras. */
ZEL_API uint32_t ZelVideoSetDeviceChangeNotification(tZelDeviceHandler handler, void* context);

/* Data callback: gives the next picture. Size, pixels, strides and time are filled in; point the
 * planes at a picture of that size, which must stay until the next call, and set its strides.
 * Pixels and time may be changed, but the time has to go on: a channel sends no picture twice. A
 * picture of another size is left out; a plane that stays NULL keeps what it showed before. */
typedef void (*tZelInputCallback)(void* context, tZelPicture* picture);

/* Pictures of your own in place of a camera: listed under `name` behind the cameras, and taken from
 * the next ZelVideoSetCaptureDevice with that name on. NULL ends it; the callback before isn't
 * called any more when this returns. */
ZEL_API uint32_t ZelVideoSetCaptureInputCallback(const char* name, tZelInputCallback callback,
                                                 void* context);

/* Runs the camera, also without a channel or preview. When none is open, it opens one as
 * ZelVideoSetCaptureDevice(NULL) does (18: there is none that works), but not while a preview is
 * shown, nor in a call that had one, muted or not: who has pulled out his camera isn't seen by
 * another one before you choose it. Who joined muted without any can begin to show himself. 27: it
 * runs already, and from now on also when they end. Off stops it for everybody, channels and
 * preview too, until it is on again or a camera is chosen. It also starts again when all who used
 * it have ended and somebody new begins, such as a call that is taken off hold. Who doesn't want to
 * be seen mutes the channel. */
ZEL_API uint32_t ZelVideoSetCaptureState(uint32_t on);
/* How many listen to the camera: channels, the preview. */
ZEL_API uint32_t ZelVideoGetCaptureState(uint32_t* listeners);

/* The sizes of the open camera, largest first, and the frame rates of a size, fastest first. */
ZEL_API uint32_t ZelVideoGetFrameSizeCount(uint32_t* count);
ZEL_API uint32_t ZelVideoEnumFrameSize(uint32_t index, tZelSize* size);
ZEL_API uint32_t ZelVideoGetFrameRateCount(const tZelSize* size, uint32_t* count);
ZEL_API uint32_t ZelVideoEnumFrameRate(const tZelSize* size, uint32_t index, float* rate);

/* NULL: the engine chooses, as long as no channel was told a size: the camera's whole picture, made
 * to fit into 352 x 288. 17 while a channel has the camera to itself; the start of such a channel
 * forgets the size. Pictures have this size, whatever sizes the camera has. */
ZEL_API uint32_t ZelVideoGetCaptureFrameSize(tZelSize* size);
ZEL_API uint32_t ZelVideoSetCaptureFrameSize(const tZelSize* size);
/* 20 pictures a second until this or a channel that has the camera to itself changes it. The camera
 * may run faster, when it has no rate between. Get answers what was measured. While a channel
 * adapts its rate, setting does nothing and answers 0. */
ZEL_API uint32_t ZelVideoGetCaptureFrameRate(float* rate);
ZEL_API uint32_t ZelVideoSetCaptureFrameRate(float rate);

/* The camera's own settings dialog. This system has none: 19, or 1 when no camera is open. */
ZEL_API uint32_t ZelVideoShowCaptureSettings(uintptr_t parent_window);

/* ---- Video: showing pictures ---- */

enum { RENDER_TYPE_CALLBACK = 1, RENDER_TYPE_WINDOW = 2 };

/* How a window shows the picture. Without a flag: in the top left corner, in its own size. */
enum {
    RENDER_FLAG_MIRROR = 1,      /* left and right swapped, as people know themselves */
    RENDER_FLAG_SCALE = 2,       /* fill the window */
    RENDER_FLAG_FIT_WINDOW = 4,  /* give the window the picture's size whenever that changes */
    RENDER_FLAG_KEEP_ASPECT = 8, /* with SCALE: keep the picture's shape, with white borders */
    RENDER_FLAG_CENTER = 16      /* in the middle */
};

/* Data callback: one picture in RGB, valid during the call. The preview has channel and participant
 * 0. */
typedef void (*tRenderFrameCallback)(void* context, const tZelPicture* picture, uint32_t channel,
                                     uint32_t participant);
/* Event callback: no more pictures of this participant will come. When somebody leaves, it comes
 * after the participant callback that tells so. */
typedef void (*tRenderCloseCallback)(void* context, uint32_t channel, uint32_t participant);

/* Where the pictures of one source go: to callbacks or into a window.
 *
 * The window is one of this process, on the X server that DISPLAY names, with 24 or 32 bits per
 * pixel. The server must know it before the library gets it, else 3: call XSync first, or Tk's
 * update_idletasks. The library draws in it on a thread and a connection of its own; input and all
 * else stay with the client. Give the window no background, else the server clears it before each
 * repaint after a change of size. A window shows one source; the last one that asks gets it. When
 * it shows none any more, it gets an Expose event: draw something else there. It may be destroyed
 * at any time.
 *
 * To draw over the pictures, wait for the X ClientMessage "Tavrel::tWindowRender::OnDrawEnd": it
 * comes after each picture, with the picture's left, top, right and bottom edge. What is drawn then
 * flickers; a renderer with drawing callbacks (ZelRenderCreate) doesn't. */
typedef struct tVideoRenderParams {
    uint32_t type; /* RENDER_TYPE_... */
    union {
        void* context;    /* of the callbacks */
        uintptr_t window; /* RENDER_TYPE_WINDOW */
    } target;
    tRenderFrameCallback frame;
    tRenderCloseCallback close; /* may be NULL */
    uint32_t width;             /* of the pictures; 0: their own size. A preview in a window always
                                 * has that */
    uint32_t height;
    uint32_t flags;     /* RENDER_FLAG_..., for windows */
    uint32_t flag_mask; /* not used */
} tVideoRenderParams;

/* Replacing or ending a target waits for its callbacks: then its context may be freed. */

/* The local preview; NULL ends it. */
ZEL_API uint32_t ZelVideoGetCaptureRender(tVideoRenderParams* render);
ZEL_API uint32_t ZelVideoSetCaptureRender(const tVideoRenderParams* render);
/* The pictures of a participant. NULL ends it. Participant 0: of the first one that sends and has
 * no target yet, and when that one leaves, of the next. It also goes to somebody who begins to send
 * after that one's last picture, from the host that is called, and goes on for half a second: after
 * a transfer or a hold the partner may have another SSRC. Who had only paused gets it back when he
 * goes on. The close callback comes each time, but the context is needed until you end the target
 * or stop the channel. Change and end it as participant 0, too: after a transfer somebody else is
 * shown there, and ending it by the first one's id ends nothing, though it may answer 0. Who then
 * frees the context crashes. */
ZEL_API uint32_t ZelVideoGetRenderParams(uint32_t channel, uint32_t participant,
                                         tVideoRenderParams* render);
ZEL_API uint32_t ZelVideoSetRenderParams(uint32_t channel, uint32_t participant,
                                         const tVideoRenderParams* render);

/* Bits 0 and 1: smoothing of the decoded picture; 2: key pictures aren't shown; 3: the decoder
 * keeps its state over losses. */
typedef struct tZelDecodeSettings {
    uint32_t flags;
    uint32_t mask;
} tZelDecodeSettings;

/* Participant 0: for every participant that comes later. */
ZEL_API uint32_t ZelVideoGetDecodeSettings(uint32_t channel, uint32_t participant,
                                           tZelDecodeSettings* settings);
ZEL_API uint32_t ZelVideoSetDecodeSettings(uint32_t channel, uint32_t participant,
                                           const tZelDecodeSettings* settings);

/* The audio channel whose voices the pictures are kept together with; 0 none. */
ZEL_API uint32_t ZelVideoGetAudioSync(uint32_t channel, uint32_t* audio_channel);
ZEL_API uint32_t ZelVideoSetAudioSync(uint32_t channel, uint32_t audio_channel);

enum { ZEL_VIDEO_HOOK_CAPTURED = 1, ZEL_VIDEO_HOOK_DECODED = 2 };

typedef struct tZelVideoHookFrame {
    uint32_t hook; /* ZEL_VIDEO_HOOK_... */
    void* context;
    uint32_t participant; /* 0 for the camera */
    tZelPicture picture;
} tZelVideoHookFrame;

/* Data callback: one picture on its way, valid during the call. Decoded pictures are I420 and come
 * when they are to be shown, also without a render target; one that asks for a size gives it to
 * them too. */
typedef void (*tZelVideoHookCallback)(const tZelVideoHookFrame* frame);

/* The camera's pictures (the channel doesn't matter), or those of a channel's participants. When
 * Unregister returns, the callback isn't called any more. */
ZEL_API uint32_t ZelVideoVideoDataHook_Register(uint32_t channel, uint32_t hook,
                                                tZelVideoHookCallback callback, void* context);
ZEL_API uint32_t ZelVideoVideoDataHook_Unregister(uint32_t channel, uint32_t hook,
                                                  tZelVideoHookCallback callback, void* context);

/* ---- Video: codecs and rates ---- */

typedef struct tZelVideoCodecInfo {
    const char* name;
    uint8_t payload_type;
} tZelVideoCodecInfo;

ZEL_API uint32_t ZelVideoGetCodecsCount(uint32_t* count);
/* With `info` NULL: whether the codec can encode. */
ZEL_API uint32_t ZelVideoGetCodecParams(uint32_t index, tZelVideoCodecInfo* info);

/* Bits of tZelVideoEncoder.flags; flag_mask names those that are meant. */
enum {
    /* Coarser pictures for less processor time; at most one of the two. */
    ZEL_VIDEO_FASTER = 0x1,
    ZEL_VIDEO_FASTEST = 0x20,
    /* Twice the number of parts, 0 to 8, that several processors code side by side. 0 chooses it by
     * the size. */
    ZEL_VIDEO_SLICE_GROUPS = 0x1E,
    /* Saves bits where little moves. Always meant, whatever the mask. */
    ZEL_VIDEO_STILL_SCENES = 0x40
};

/* How a channel encodes video. key_interval and the fec fields are always taken: read the record,
 * change it and set it. But clear the size that you read: one that was set stays, whatever size the
 * camera has later. */
typedef struct tZelVideoEncoder {
    const char* codec; /* NULL: as it is */
    /* Of `codec`: who changes that in a record that he read sets this along with it, or clears it.
     * This and the next two: 0 leaves them as they are. */
    uint32_t payload_type;
    uint32_t bit_rate;     /* bit/s; parity packets come on top. 300000 at first, which suits 352 x
                            * 288: 640 x 480 looks better with more */
    float frame_rate;      /* 1 or less suits slides: each gets the bits of a second. On a line that
                            * is hardly faster than bit_rate the voice waits for them, unless the rate
                            * adapts (ZelVideoSetArsParams) */
    uint32_t key_interval; /* ms from one key picture to the next; 0: only for who is new, who
                            * sends again after 4 s, and who asks, which takes RTCP or rate
                            * feedback. With a cipher and no_rtcp nobody can ask: set it, before
                            * you let the rate adapt. On a narrow line it makes pictures later */
    uint32_t width;        /* 0 in either: as it is. What doesn't fit its shape is cut off */
    uint32_t height;
    int32_t value; /* percent on top of bit_rate, 0 to 500; -1: as it is */
    /* Repair packets, as in tZelAudioEncoder. Wrong values leave them as they are. */
    uint8_t fec_data;
    uint8_t fec_parity;
    uint8_t fec_interleave;
    uint32_t flags; /* ZEL_VIDEO_... */
    uint32_t flag_mask;
} tZelVideoEncoder;

ZEL_API uint32_t ZelVideoGetEncoderParams(uint32_t channel, tZelVideoEncoder* encoder);
/* While the rate adapts itself, only size and flags are taken, and another codec gives 1. */
ZEL_API uint32_t ZelVideoSetEncoderParams(uint32_t channel, const tZelVideoEncoder* encoder);

typedef struct tZelVideoArs {
    uint8_t enable;
    uint8_t automatic_fec; /* repair packets, where losses call for them */
    uint32_t profile;      /* 3 (else 5 when enabled) */
    uint32_t start_rate;   /* bit/s, as the next two. It should fit the line: on a much narrower one
                            * the voice comes late for the first 10 s or more */
    uint32_t maximum_rate;
    uint32_t minimum_rate; /* 50000 at first. Where the line hasn't even room for this beside the
                            * sound, single pictures come */
    float maximum_frame_rate;
    /* 5 at first. Pictures rather come slowly than coarse: 640 x 480 with 500 kbit/s 12 times a
     * second, unless you ask for more here, or choose frame_rate (ZelVideoSetEncoderParams) before
     * you enable this: then they come as often at start_rate and above, and ever more slowly below
     * it. */
    float minimum_frame_rate;
    uint8_t profile_mode; /* 1: where pictures would come too slowly, they get smaller instead */
} tZelVideoArs;

/* Rate control sends with the built-in codec, also where another one was chosen. Losses that
 * nothing repairs lower the rate, as a full line does: have lost packets sent again
 * (tZelVideoStart), or set automatic_fec. Switched off again, it leaves the encoder at the rates
 * that it chose last: set your own. */
ZEL_API uint32_t ZelVideoGetArsParams(uint32_t channel, tZelVideoArs* params);
ZEL_API uint32_t ZelVideoSetArsParams(uint32_t channel, const tZelVideoArs* params);

/* How the loss of a stream is judged when repair packets are chosen. */
typedef struct tZelBandwidthInfo {
    uint32_t windows; /* 5 at first */
    float threshold;  /* 0.45 at first */
} tZelBandwidthInfo;

ZEL_API uint32_t ZelVideoGetBandwidthInfo(uint32_t channel, tZelBandwidthInfo* info);
ZEL_API uint32_t ZelVideoSetBandwidthInfo(uint32_t channel, const tZelBandwidthInfo* info);

/* Takes one RTP payload of an encoded picture. Answers 1 when it goes out. One of more than 1400
 * bytes doesn't: receivers see it as lost. */
typedef uint32_t (*tZelVideoPacketFunction)(void* cookie, const uint8_t* payload, uint32_t size,
                                            uint8_t marker);

typedef struct tZelVideoEncodeRequest {
    const uint8_t* picture;           /* as `image` describes it; in I420, U and V follow Y */
    tZelVideoPacketFunction packet;   /* call it for each payload, in order, before you return */
    void* cookie;                     /* its first argument */
    uint32_t maximum_size;            /* of a payload, so that it fits through tunnels as well */
    const tZelVideoEncoder* settings; /* NULL: unchanged since the last call. 0 in it: never set;
                                       * for the size, that of `image` */
    const tZelPicture* image;         /* NULL: unchanged since the last call; its planes are NULL */
} tZelVideoEncodeRequest;

typedef struct tZelVideoDecodeRequest {
    const uint8_t* payload;
    uint32_t size;
    tZelPicture picture; /* what to deliver; a size of 0: as it was coded, fill it in. Point the
                          * planes at a finished picture, which must stay valid until the next call.
                          * With only the first set, U and V follow Y at once. */
} tZelVideoDecodeRequest;

/* A video codec of your own. Data callbacks. Encode or decode may be NULL. Set the payload type
 * with ZelVideoSetEncoderParams at both ends, or with ZelVideoSetDecoderPayload where it only
 * decodes: registering doesn't.
 *
 * One context serves all encoders and decoders. `instance` tells them apart: each participant's
 * decoder has its own number, and so has each encoder; a new one comes when the pictures of the
 * camera change their format. A NULL request means: start this instance afresh. Release ends an
 * instance, perhaps one that never worked; `which` is 0 for an encoder and 1 for a decoder. */
typedef struct tZelVideoCodec {
    const char* name;
    uint32_t payload_type;
    uint32_t (*encode)(void* context, uint32_t instance, tZelVideoEncodeRequest* request);
    uint32_t (*decode)(void* context, uint32_t instance, tZelVideoDecodeRequest* request);
    uint32_t (*release)(void* context, uint32_t instance, uint32_t which);
    void* context;
} tZelVideoCodec;

/* Copies the record. The channel must not be started. A codec of yours with the same name is
 * replaced; where a built-in one has it, that one is used. */
ZEL_API uint32_t ZelVideoRegisterCodec(uint32_t channel, const tZelVideoCodec* codec,
                                       uintptr_t reserved);
/* The record as it was registered goes to `codec`, which may be NULL. A channel that sent with it
 * has no codec until you choose another. */
ZEL_API uint32_t ZelVideoUnregisterCodec(uint32_t channel, const char* name, tZelVideoCodec* codec);

/* ---- Video: several participants in one window ---- */

enum {
    RENDER_TYPE_AUTOMATIC = 0,         /* plain drawing, as often as frame_rate says */
    RENDER_TYPE_GDI = 1,               /* the same, but at most 20 times a second */
    RENDER_TYPE_D3D_STRETCH = 0x10000, /* not on this system */
    RENDER_TYPE_D3D_SHADER1 = 0x20000, /* OpenGL scales */
    RENDER_TYPE_D3D_SHADER2 = 0x40000  /* OpenGL scales and converts colours */
};

/* The other types draw with the graphics processor. They always arrange the pictures in a grid. The
 * first use of one, and ZelRenderGetCaps, load the graphics library: up to half a second. */
typedef struct tVideoRenderCaps {
    uint32_t types; /* the RENDER_TYPE_... that this machine can do */
    uint32_t reserved;
} tVideoRenderCaps;

typedef struct tVideoRenderCreateParams {
    uintptr_t window; /* as in tVideoRenderParams */
    uint32_t reserved[2];
    /* Graphics types: ms until a source without new pictures shows the background; 0 never. */
    uint32_t no_frame_timeout;
    float idle_rate;  /* repaints per second without new pictures; 0: none */
    float frame_rate; /* the most repaints per second, 5 to 50 */
    uint32_t type;    /* RENDER_TYPE_...; AUTOMATIC is replaced by the type chosen */
} tVideoRenderCreateParams;

/* One participant in the window. */
typedef struct tVideoRenderEntry {
    uint32_t channel;
    uint32_t participant; /* 0: the local camera */
    int32_t left;
    int32_t top;
    int32_t right;
    int32_t bottom;
    uint32_t depth; /* these two are kept for the client */
    uint32_t reserved[4];
    uint32_t picture_width; /* read only; 0 before the first picture */
    uint32_t picture_height;
} tVideoRenderEntry;

typedef struct tVideoRenderTiming {
    uint32_t id;         /* of the renderer */
    uint32_t last_frame; /* tick of the last picture */
    uint32_t paint;      /* tick of this paint */
} tVideoRenderTiming;

typedef struct tVideoRenderRect {
    int32_t left;
    int32_t top;
    int32_t right;
    int32_t bottom;
} tVideoRenderRect;

/* What a draw callback may draw on: the window, as it will be shown when the callbacks are over. */
typedef struct tVideoRenderSurface {
    uint8_t* pixels; /* bytes blue, green, red and a fourth that must be 255; rows from the top */
    uint32_t width;
    uint32_t height;
    uint32_t stride; /* bytes from one row to the next */
} tVideoRenderSurface;

/* Data callbacks while the window is painted, in this order: before_draw on the bare background,
 * participant for each after all pictures were drawn, after_draw. ZelRenderSetExtraA and
 * ZelRenderSetExtraB work there. `age`: ms since the participant's last picture; very many before
 * the first. */
typedef void (*tVideoRenderDrawCallback)(void* context, uint32_t id,
                                         const tVideoRenderTiming* timing,
                                         const tVideoRenderRect* window);
typedef void (*tVideoRenderTileCallback)(void* context, uint32_t id,
                                         const tVideoRenderTiming* timing, uint32_t channel,
                                         uint32_t participant, const tVideoRenderRect* window,
                                         const tVideoRenderRect* tile, uint32_t age);

typedef struct tVideoRenderCallbacks {
    uint32_t background; /* colour of the window: red + 256 * green + 65536 * blue */
    void* context;
    tVideoRenderDrawCallback before_draw;
    tVideoRenderDrawCallback after_draw;
    tVideoRenderTileCallback participant;
} tVideoRenderCallbacks;

/* Shown in place of a participant without pictures, cut to shape. Black at first. */
typedef struct tVideoRenderBackground {
    uint32_t width;
    uint32_t height;
    uint32_t stride;
    const uint8_t* pixels; /* RGB24 */
} tVideoRenderBackground;

/* 0 when the engine exists, else 2. */
ZEL_API uint32_t ZelRenderCheckEngine(void);
ZEL_API uint32_t ZelRenderGetCaps(tVideoRenderCaps* caps);
ZEL_API uint32_t ZelRenderCreate(tVideoRenderCreateParams* params, uint32_t* id);
/* Waits for the callbacks, as setting others does. */
ZEL_API uint32_t ZelRenderDelete(uint32_t id);
ZEL_API uint32_t ZelRenderGetCallbacks(uint32_t id, tVideoRenderCallbacks* callbacks);
ZEL_API uint32_t ZelRenderSetCallbacks(uint32_t id, const tVideoRenderCallbacks* callbacks);

/* Who is shown and where. Any flag makes the renderer follow a channel, whose participants it
 * arranges in a grid as soon as they have pictures. Pictures fill their places; what doesn't fit is
 * cut off. The own camera is seen only while it runs: see ZelVideoSetCaptureState.
 *
 * Somebody whose program crashed and who comes back is shown twice, until his old self times out
 * after 30 s. To take that away, set ZEL_LAYOUT_MANUAL and call ZelRenderRemoveParticipant for the
 * older one of two with the same name (zelRTP_GetParticipantInfo); go back to the grid when he has
 * left (1003). */
enum {
    ZEL_LAYOUT_MANUAL = 0, /* the client arranges with the functions below; who is shown stays */
    ZEL_LAYOUT_GRID = 1,
    ZEL_LAYOUT_CAMERA = 0x8000 /* and the own camera, in the first place */
};

ZEL_API uint32_t ZelRenderSetLayout(uint32_t id, uint32_t channel, uint32_t flags);
ZEL_API uint32_t ZelRenderGetLayout(uint32_t id, uint8_t* automatic);

ZEL_API uint32_t ZelRenderGetParticipantCount(uint32_t id, uint32_t* count);
/* *count is the room in `entries` and becomes the number written; 0 or with `entries` NULL: the
 * number that there are. */
ZEL_API uint32_t ZelRenderGetParticipant(uint32_t id, tVideoRenderEntry* entries, uint32_t* count);
/* Replaces the whole list. */
ZEL_API uint32_t ZelRenderSetParticipant(uint32_t id, uint32_t count,
                                         const tVideoRenderEntry* entries);
ZEL_API uint32_t ZelRenderAddParticipant(uint32_t id, const tVideoRenderEntry* entry);
ZEL_API uint32_t ZelRenderRemoveParticipant(uint32_t id, uint32_t channel, uint32_t participant);
ZEL_API uint32_t ZelRenderSetBackground(uint32_t id, uint32_t reserved,
                                        const tVideoRenderBackground* background);

/* Called in a draw callback with its timing record. A gives the drawing surface: `surface` is the
 * address of a pointer to a tVideoRenderSurface, which is set; NULL outside the callbacks. B takes
 * that pointer back. The surface lasts until the callback returns.
 *     const tVideoRenderSurface* canvas = NULL;
 *     ZelRenderSetExtraA(timing, (uintptr_t)&canvas);
 *     ...
 *     ZelRenderSetExtraB(timing, (uintptr_t)canvas); */
ZEL_API uint32_t ZelRenderSetExtraA(const tVideoRenderTiming* timing, uintptr_t surface);
ZEL_API uint32_t ZelRenderSetExtraB(const tVideoRenderTiming* timing, uintptr_t surface);

/* Does nothing and answers 0. */
ZEL_API uint32_t ZelRenderNoOp(void);

/* ---- Functions by number ---- */

/* Cast it to the function's own type. */
typedef uint32_t (*tZelExport)(void);

/* Every function has a fixed number, 1 to 238. Some numbers have no name: those functions take no
 * arguments and answer 12 or 7. NULL for any other number. */
ZEL_API tZelExport ZelGetExportByOrdinal(uint32_t ordinal);

#ifdef __cplusplus
}
#endif

#endif
