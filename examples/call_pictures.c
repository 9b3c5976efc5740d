#define _POSIX_C_SOURCE 200809L

#include "call_pictures.h"

#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <time.h>

#include "zelaudiolib.h"

/* ---- The film ----
 *
 * Pictures come when they come, and a .y4m file shows so many a second. So each moment of the film
 * gets the picture that stood on the screen then: the film runs beside the recorded voice. */

enum { FILM_RATE = 50 };

static struct {
    FILE* file; /* NULL: none is kept */
    uint32_t begin;
    uint32_t written; /* pictures */
    uint32_t width;
    uint32_t height;
    size_t size;
    uint8_t* picture; /* the one on the screen */
} film;

static uint32_t milliseconds(void) {
    struct timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return (uint32_t)(now.tv_sec * 1000ull + now.tv_nsec / 1000000);
}

uint32_t start_film(const char* file_name) {
    film.file = fopen(file_name, "wb");
    film.begin = milliseconds();
    return film.file ? ZEL_OK : ZEL_NO_FILE;
}

/* The first picture decides the size. Until it came, the screen was grey. */
static int prepare_film(const tZelPicture* first) {
    film.width = first->width;
    film.height = first->height;
    film.size = (size_t)film.width * film.height +
                (size_t)((film.width + 1) / 2) * ((film.height + 1) / 2) * 2;
    film.picture = malloc(film.size);
    if (!film.picture) return 0;
    memset(film.picture, 128, film.size);
    /* What follows the X is for whoever measures delays. Players skip it. */
    fprintf(film.file, "YUV4MPEG2 W%u H%u F%d:1 Ip A1:1 C420jpeg XBEGIN=%u\n", film.width,
            film.height, FILM_RATE, film.begin);
    return 1;
}

static void write_until_now(void) {
    const uint64_t now = (uint64_t)(milliseconds() - film.begin) * FILM_RATE / 1000;
    for (; film.written <= now; ++film.written) {
        fputs("FRAME\n", film.file);
        fwrite(film.picture, 1, film.size, film.file);
    }
}

/* A data callback: the next picture waits until we return. Files are quick enough for an example; a
 * client that must not stutter on a slow disk writes on another thread. */
static void on_picture(const tZelVideoHookFrame* frame) {
    const tZelPicture* const picture = &frame->picture;
    uint8_t* to;
    uint32_t plane, row;
    if (!film.picture && !prepare_film(picture)) return;
    if (picture->width != film.width || picture->height != film.height) return;
    write_until_now();
    to = film.picture;
    for (plane = 0; plane < 3; ++plane) {
        const uint32_t width = plane == 0 ? film.width : (film.width + 1) / 2;
        const uint32_t height = plane == 0 ? film.height : (film.height + 1) / 2;
        for (row = 0; row < height; ++row, to += width) {
            memcpy(to, picture->planes[plane] + (size_t)row * picture->strides[plane], width);
        }
    }
}

static void end_film(void) {
    if (!film.file) return;
    if (film.picture) write_until_now();
    free(film.picture);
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
    rates.start_rate = 500000;
    rates.maximum_rate = 2500000;
    rates.minimum_frame_rate = 25;
    rates.profile_mode = 1;
    ZelVideoSetArsParams(channel, &rates);
}

uint32_t start_pictures(uint32_t voice, const char* host, uint16_t remote_port,
                        uint16_t local_port) {
    tZelVideoStart start;
    const uint32_t result = ZelVideoCreateChannel(&channel);
    if (result != ZEL_OK) return result;

    adapt_rate();

    /* The first camera that works. Without one we only watch: a muted channel needs none. */
    if (ZelVideoSetCaptureDevice(NULL) != ZEL_OK) ZelVideoSetMute(channel, 1);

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
