/* call - a small softphone on the command line, and the page to learn libzelaudiolib from.
 *
 *     call --listen PORT [options]     waits for a caller
 *     call HOST:PORT [options]         calls one that waits
 *
 *     --codec NAME        the codec to speak with, "G.729" for example; by default the engine's own
 *     --thin              sends less, for lines under 55 kbit/s
 *     --play FILE.wav     speaks a sound file to the other end, beside the microphone
 *     --record FILE.wav   keeps what the other end says
 *     --keys 12#          presses keys once the other end is there
 *     --video             a call with pictures; both ends must want it
 *     --see FILE.y4m      the same, and keeps what the other end shows
 *
 * Ctrl-C ends the call. There is no signalling here: the caller knows the address, and the listener
 * learns the caller's from his first packet. Pictures travel two ports above the voice. Their half
 * of the call is in call_pictures.c.
 */
#define _POSIX_C_SOURCE 200809L

#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>

#include "call_pictures.h"
#include "zelaudiolib.h"

/* ---- The command line ---- */

static struct {
    const char* host; /* NULL: listen */
    uint16_t port;
    const char* codec;
    const char* play;
    const char* record;
    const char* keys;
    int thin;
    int video;
    const char* see;
} options;

static int parse_port(const char* text) {
    char* end;
    const long port = strtol(text, &end, 10);
    if (*end != '\0' || port < 1 || port > 65532) return 0; /* RTCP and pictures take the next */
    options.port = (uint16_t)port;
    return 1;
}

static int parse_options(int count, char** arguments) {
    int i;
    for (i = 1; i < count; ++i) {
        char* const word = arguments[i];
        const char* const value = i + 1 < count ? arguments[i + 1] : NULL;
        if (word[0] != '-') {
            char* const colon = strrchr(word, ':');
            if (!colon || !parse_port(colon + 1)) return 0;
            *colon = '\0';
            options.host = word;
            continue;
        }
        if (strcmp(word, "--video") == 0) {
            options.video = 1;
            continue;
        }
        if (strcmp(word, "--thin") == 0) {
            options.thin = 1;
            continue;
        }
        if (!value) return 0;
        ++i;
        if (strcmp(word, "--listen") == 0) {
            if (!parse_port(value)) return 0;
        } else if (strcmp(word, "--codec") == 0) {
            options.codec = value;
        } else if (strcmp(word, "--play") == 0) {
            options.play = value;
        } else if (strcmp(word, "--record") == 0) {
            options.record = value;
        } else if (strcmp(word, "--keys") == 0) {
            options.keys = value;
        } else if (strcmp(word, "--see") == 0) {
            options.video = 1;
            options.see = value;
        } else {
            return 0;
        }
    }
    return options.port != 0;
}

/* ---- What the library tells us ---- */

/* An event callback: it comes on a thread of the library, which all events share. */
static void on_key(void* context, uint32_t participant, uint32_t key, uint32_t state) {
    (void)context;
    (void)participant;
    if (state & ZEL_KEY_DOWN) printf("The other end pressed %c\n", (char)key);
}

static volatile sig_atomic_t interrupted;

static void on_signal(int number) {
    (void)number;
    interrupted = 1;
}

/* ---- The call ---- */

static void check(uint32_t result, const char* what) {
    if (result == ZEL_OK) return;
    fprintf(stderr, "%s failed: %u%s\n", what, result,
            result == ZEL_NO_AUDIO ? " (no microphone, or no sound server; ZEL_AUDIO=virtual does "
                                     "without)"
                                   : "");
    ZelExit();
    exit(1);
}

static void set_codec(uint32_t channel) {
    tZelAudioEncoder encoder;
    if (!options.codec) return;
    memset(&encoder, 0, sizeof encoder);
    encoder.mask = ZEL_ENCODER_CODEC;
    encoder.codec = options.codec;
    check(ZelaudioSetEncoderParams(channel, &encoder), "Choosing the codec");
}

/* The lowest of the codec's rates, in packets of 40 ms: with its headers the voice then takes some
 * 16 kbit/s in place of 53. */
static void spare_the_line(uint32_t channel) {
    tZelAudioEncoder encoder;
    if (!options.thin) return;
    memset(&encoder, 0, sizeof encoder);
    encoder.mask = ZEL_ENCODER_VALUE | ZEL_ENCODER_DURATION;
    encoder.duration = 320;
    check(ZelaudioSetEncoderParams(channel, &encoder), "Choosing a low rate");
}

static uint16_t local_port; /* of our voice */

/* The caller lets the system choose his ports, and knows where to send from the start. */
static void start_caller(uint32_t channel) {
    tZelAudioStart start;
    check(ZelaudioAllocUDPReceiver(channel, NULL, 0, 0, 0), "Reserving ports");
    check(ZelaudioGetUDPReceiver(channel, &local_port, NULL), "Reading the ports");
    memset(&start, 0, sizeof start);
    start.transport.kind = ZEL_TRANSPORT_UDP_RECEIVER;
    start.transport.to.udp.remote_host = options.host;
    start.transport.to.udp.remote_port = options.port;
    start.transport.to.udp.local_port = local_port;
    start.keep_alive = 15; /* routers forget who is muted */
    check(ZelaudioStartChannel(channel, &start), "Starting the call");
}

/* The listener begins without a destination (host NULL), which only receives. */
static void start_listener(uint32_t channel, const char* host, uint16_t port) {
    tZelAudioStart start;
    local_port = options.port;
    memset(&start, 0, sizeof start);
    start.transport.kind = ZEL_TRANSPORT_UDP;
    start.transport.to.udp.remote_host = host;
    start.transport.to.udp.remote_port = port;
    start.transport.to.udp.local_port = local_port;
    start.keep_alive = 15; /* routers forget who is muted */
    check(ZelaudioStartChannel(channel, &start), "Starting to listen");
}

typedef struct {
    char host[16];
    uint16_t port;
} Address;

/* Where a participant sends from. 0: not known yet. */
static int find_address(uint32_t channel, uint32_t participant, Address* address) {
    tZelSdesInfo info;
    memset(&info, 0, sizeof info);
    info.mask = ZEL_INFO_ADDRESS | ZEL_INFO_PORT;
    if (zelRTP_GetParticipantInfo(channel, participant, &info) != ZEL_OK) return 0;
    if ((info.mask & ZEL_INFO_ADDRESS) == 0 || (info.mask & ZEL_INFO_PORT) == 0) return 0;
    snprintf(address->host, sizeof address->host, "%u.%u.%u.%u", info.address >> 24,
             info.address >> 16 & 255, info.address >> 8 & 255, info.address & 255);
    address->port = info.port;
    return 1;
}

/* Where the caller sends from is where he listens: the channel starts again with that address, and
 * he joins once more. */
static int answer_caller(uint32_t channel, uint32_t participant) {
    Address caller;
    if (!find_address(channel, participant, &caller)) return 0;
    printf("A call from %s:%u\n", caller.host, caller.port);
    ZelaudioStopChannel(channel);
    start_listener(channel, caller.host, caller.port);
    return 1;
}

/* A player speaks to the participants of our channel. */
static void start_player(uint32_t channel) {
    tZelPlayer player;
    uint32_t id;
    if (!options.play) return;
    memset(&player, 0, sizeof player);
    player.mask = ZEL_PLAYER_TARGET | ZEL_PLAYER_SOURCE | ZEL_PLAYER_FILE;
    player.target = ZEL_TARGET_CHANNEL;
    player.target_id = channel;
    player.source = ZEL_STREAM_WAVE_FILE;
    player.file_name = options.play;
    check(ZelStreamPlayerStartEx(&id, &player), "Playing the file");
}

/* A recorder hears the participants of our channel, and not our own microphone. */
static uint32_t start_recorder(uint32_t channel) {
    tZelRecorder recorder;
    uint32_t id = 0;
    if (!options.record) return 0;
    memset(&recorder, 0, sizeof recorder);
    recorder.mask = ZEL_RECORDER_TARGET | ZEL_RECORDER_SINK | ZEL_RECORDER_FILE;
    recorder.target = ZEL_TARGET_CHANNEL;
    recorder.target_id = channel;
    recorder.sink = ZEL_STREAM_WAVE_FILE;
    recorder.file_name = options.record;
    check(ZelStreamRecorderStartEx(&id, &recorder), "Recording");
    return id;
}

/* The address follows the participant within a packet or two. 0: not known yet. */
static int add_pictures(uint32_t channel, uint32_t participant) {
    Address other;
    if (!find_address(channel, participant, &other)) return 0;
    check(start_pictures(channel, other.host, other.port + 2, local_port + 2), "Adding pictures");
    return 1;
}

/* Who is there; 0: nobody. It needn't be who came first: gateways go on under a new name when the
 * phone behind them is answered. */
static uint32_t find_participant(uint32_t channel) {
    uint32_t count = 1, participant = 0;
    if (ZelaudioEnumParticipants(channel, &count, &participant, 0) != ZEL_OK) return 0;
    return count != 0 ? participant : 0;
}

static struct {
    int recording, answered, talking, seeing;
    uint32_t recorder;
} call;

/* Somebody is there: takes the next steps of the call, until all are done. */
static void advance_call(uint32_t channel, uint32_t participant) {
    if (!call.recording) {
        call.recording = 1;
        call.recorder = start_recorder(channel);
        if (options.see) check(start_film(options.see), "Creating the film");
    }
    /* Before we answer: the other end's first picture is to find us there. */
    if (options.video && !call.seeing) call.seeing = add_pictures(channel, participant);
    if (!call.answered) {
        call.answered = answer_caller(channel, participant);
        return;
    }
    if (!call.talking) {
        call.talking = 1;
        start_player(channel);
        if (options.keys) {
            check(ZelaudioPushDTMFString(channel, options.keys, 100), "Pressing keys");
        }
    }
}

static void print_statistics(uint32_t channel) {
    const uint32_t participant = find_participant(channel);
    tZelAudioStatistics in;
    if (ZelaudioGetIncomingStatistics(channel, participant, &in) != ZEL_OK) return;
    if (in.payload_type == 255) return; /* no sound yet */
    printf("%s: %u packets received, %u lost, %u rebuilt, %.1f kbit/s, %.0f ms delay\n",
           in.codec ? in.codec : "?", in.received, in.lost, in.rebuilt, in.total_rate * 8 / 1000.0,
           in.target_delay);
}

int main(int count, char** arguments) {
    const struct timespec tenth = {0, 100 * 1000 * 1000};
    uint32_t channel, ticks, last_seen = 0;

    if (!parse_options(count, arguments)) {
        fprintf(
            stderr,
            "usage: call --listen PORT | HOST:PORT\n"
            "       [--codec NAME] [--thin] [--play FILE.wav] [--record FILE.wav] [--keys 12#]\n"
            "       [--video] [--see FILE.y4m]\n");
        return 2;
    }
    signal(SIGINT, on_signal);
    signal(SIGTERM, on_signal);

    check(ZelInit(), "Starting the engine");
    check(ZelaudioCreateChannel(&channel), "Creating a channel");
    check(ZelaudioSetDTMFDecoderCallback(NULL, channel, on_key), "Setting the key callback");
    set_codec(channel);
    spare_the_line(channel);
    if (options.host) {
        call.answered = 1;
        start_caller(channel);
    } else {
        start_listener(channel, NULL, 0);
        printf("Waiting for a call on port %u\n", options.port);
        fflush(stdout);
    }

    for (ticks = 1; !interrupted; ++ticks) {
        uint32_t participant;
        nanosleep(&tenth, NULL);
        participant = find_participant(channel);
        if (participant != 0) {
            last_seen = ticks;
            advance_call(channel, participant);
        } else if (call.talking && ticks - last_seen > 10) {
            break; /* the other end has hung up */
        }
        if (ticks % 10 != 0) continue;
        print_statistics(channel);
        if (call.seeing) print_picture_statistics();
        fflush(stdout);
    }

    printf("The call is over\n");
    if (call.recorder != 0) ZelStreamRecorderStop(call.recorder);
    if (call.seeing) stop_pictures();
    ZelaudioStopChannel(channel);
    ZelaudioDeleteChannel(channel);
    ZelExit();
    return 0;
}
