#define _POSIX_C_SOURCE 200809L

#include "call_pictures.h"

#include <stdio.h>
#include <string.h>
#include <time.h>

#include "zelaudiolib.h"

/* What we send, where the line is good enough, and the size of the film. */
enum { WIDTH = 640, HEIGHT = 480 };

/* ---- The film ----
 *
 * Pictures come when they come, smaller ones where the line is thin. A .y4m file has one size and
 * shows so many a second. So each moment of the film gets the picture that stood on the screen
 * then, stretched to the film's size: the film runs beside the recorded voice. */

enum { FILM_RATE = 50 };

static struct {
    FILE* file; /* NULL: none is kept */
    uint32_t begin;
    uint32_t written;                        /* pictures */
    uint8_t picture[WIDTH * HEIGHT * 3 / 2]; /* the one on the screen */
} film;

static uint32_t milliseconds(void) {
    struct timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return (uint32_t)(now.tv_sec * 1000ull + now.tv_nsec / 1000000);
}

uint32_t start_film(const char* file_name) {
    film.file = fopen(file_name, "wb");
    if (!film.file) return ZEL_NO_FILE;
    film.begin = milliseconds();
    /* What follows the X is for whoever measures delays. Players skip it. */
    fprintf(film.file, "YUV4MPEG2 W%d H%d F%d:1 Ip A1:1 C420jpeg XBEGIN=%u\n", WIDTH, HEIGHT,
            FILM_RATE, film.begin);
    memset(film.picture, 128, sizeof film.picture); /* grey, until the first one comes */
    return ZEL_OK;
}

static void write_until_now(void) {
    const uint64_t now = (uint64_t)(milliseconds() - film.begin) * FILM_RATE / 1000;
    for (; film.written <= now; ++film.written) {
        fputs("FRAME\n", film.file);
        fwrite(film.picture, 1, sizeof film.picture, film.file);
    }
}

/* A data callback: the next picture waits until we return. Files are quick enough for an example; a
 * client that must not stutter on a slow disk writes on another thread. */
static void on_picture(const tZelVideoHookFrame* frame) {
    const tZelPicture* const picture = &frame->picture;
    uint8_t* to = film.picture;
    uint32_t plane, x, y;
    write_until_now();
    for (plane = 0; plane < 3; ++plane) {
        const uint32_t part = plane == 0 ? 1 : 2; /* colours have half the width and height */
        for (y = 0; y < HEIGHT / part; ++y) {
            const uint8_t* const row =
                picture->planes[plane] +
                (size_t)(y * picture->height / HEIGHT) * picture->strides[plane];
            for (x = 0; x < WIDTH / part; ++x) *to++ = row[x * picture->width / WIDTH];
        }
    }
}

static void end_film(void) {
    if (!film.file) return;
    write_until_now();
    fclose(film.file);
}

/* ---- The channel ---- */

static uint32_t channel;

/* The bit rate follows what the line can carry, from a start that most lines can. Where it is low,
 * pictures get smaller, in place of coming slowly. */
static void adapt_rate(void) {
    tZelVideoArs rates;
    if (ZelVideoGetArsParams(channel, &rates) != ZEL_OK) return;
    rates.enable = 1;
    rates.start_rate = 800000;
    rates.maximum_rate = 2500000;
    rates.minimum_frame_rate = 20;
    rates.profile_mode = 1;
    ZelVideoSetArsParams(channel, &rates);
}

uint32_t start_pictures(uint32_t voice, const char* host, uint16_t remote_port,
                        uint16_t local_port) {
    const tZelSize size = {WIDTH, HEIGHT};
    tZelVideoStart start;
    const uint32_t result = ZelVideoCreateChannel(&channel);
    if (result != ZEL_OK) return result;

    adapt_rate();

    /* The first camera that works. Without one we only watch: a muted channel needs none. */
    if (ZelVideoSetCaptureDevice(NULL) != ZEL_OK) ZelVideoSetMute(channel, 1);
    ZelVideoSetCaptureFrameSize(&size); /* unasked, they have at most 352 x 288 */

    /* A client with a window shows the pictures there: ZelVideoSetRenderParams. */
    if (film.file) {
        ZelVideoVideoDataHook_Register(channel, ZEL_VIDEO_HOOK_DECODED, on_picture, NULL);
    }

    memset(&start, 0, sizeof start);
    start.transport.kind = ZEL_TRANSPORT_UDP;
    start.transport.to.udp.remote_host = host;
    start.transport.to.udp.remote_port = remote_port;
    start.transport.to.udp.local_port = local_port;
    start.keep_alive = 15; /* routers forget who is muted */
    start.audio_channel = voice;
    start.retransmit_window = 1000; /* what we keep for the other end to ask for again */
    start.retransmit_delay = 500;   /* how long a picture may wait for what we ask for */
    return ZelVideoStartChannel(channel, &start);
}

void print_picture_statistics(void) {
    uint32_t count = 1, participant;
    tZelVideoStatistics in;
    if (ZelVideoEnumParticipants(channel, &count, &participant, 0) != ZEL_OK || count == 0) return;
    if (ZelVideoGetIncomingStatistics(channel, participant, &in) != ZEL_OK) return;
    if (in.pictures == 0) return;
    printf("%s: %ux%u, %.1f pictures a second, %u packets received, %u lost, %.1f kbit/s\n",
           in.codec, in.width, in.height, in.picture_rate / 1000.0, in.received, in.lost,
           in.total_rate * 8 / 1000.0);
}

void stop_pictures(void) {
    ZelVideoDeleteChannel(channel);
    end_film();
}
