/* conference - several people in one window.
 *
 *     conference PORT HOST:PORT...
 *
 * Everybody names his own port and the addresses of all others: there is no signalling here, and no
 * server. A port is the first of two: sound, pictures. To try it on one machine, without cameras or
 * a sound card:
 *
 *     export ZEL_AUDIO=virtual ZEL_CAMERAS=FOLDER
 *     conference 5000 localhost:6000 localhost:7000 &
 *     conference 6000 localhost:5000 localhost:7000 &
 *     conference 7000 localhost:5000 localhost:6000
 *
 * where a file in FOLDER plays the camera, such as test.pattern with the line "YUY2 640x480 30".
 * Close the window to leave. call.c shows more of what can be done.
 *
 * One channel for sound and one for pictures serve everybody: this program is their network. It
 * sends each packet to all others and gives the channels whatever comes, so there is one encoder,
 * and the engine mixes the voices and arranges the pictures of all.
 */
#define _POSIX_C_SOURCE 200809L

#include <netdb.h>
#include <poll.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/socket.h>
#include <xcb/xcb.h>

#include "zelaudiolib.h"

static void check(uint32_t result, const char* what) {
    if (result == ZEL_OK) return;
    fprintf(stderr, "%s failed: %u\n", what, result);
    ZelExit();
    exit(1);
}

/* ---- The window ----
 *
 * It belongs to this program; the library only draws in it. */

static xcb_connection_t* display;
static xcb_atom_t closing; /* what a window manager sends when the user closes the window */

static xcb_atom_t find_atom(const char* name) {
    xcb_intern_atom_reply_t* const reply = xcb_intern_atom_reply(
        display, xcb_intern_atom(display, 0, (uint16_t)strlen(name), name), NULL);
    const xcb_atom_t atom = reply ? reply->atom : XCB_ATOM_NONE;
    free(reply);
    return atom;
}

static xcb_window_t open_window(void) {
    /* Without a background the server never clears the pictures. */
    const uint32_t background = XCB_BACK_PIXMAP_NONE;
    const char title[] = "Conference";
    const xcb_screen_t* screen;
    xcb_window_t window;
    display = xcb_connect(NULL, NULL);
    if (xcb_connection_has_error(display)) {
        fprintf(stderr, "No X server\n");
        exit(1);
    }
    screen = xcb_setup_roots_iterator(xcb_get_setup(display)).data;
    window = xcb_generate_id(display);
    xcb_create_window(display, XCB_COPY_FROM_PARENT, window, screen->root, 0, 0, 960, 360, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, screen->root_visual, XCB_CW_BACK_PIXMAP,
                      &background);
    xcb_change_property(display, XCB_PROP_MODE_REPLACE, window, XCB_ATOM_WM_NAME, XCB_ATOM_STRING,
                        8, sizeof title - 1, title);
    closing = find_atom("WM_DELETE_WINDOW");
    xcb_change_property(display, XCB_PROP_MODE_REPLACE, window, find_atom("WM_PROTOCOLS"),
                        XCB_ATOM_ATOM, 32, 1, &closing);
    xcb_map_window(display, window);
    xcb_flush(display);
    return window;
}

/* Takes what the window's server has sent. */
static int is_closed(void) {
    int closed = xcb_connection_has_error(display);
    xcb_generic_event_t* event;
    while ((event = xcb_poll_for_event(display))) {
        if ((event->response_type & 0x7F) == XCB_CLIENT_MESSAGE)
            closed |= ((xcb_client_message_event_t*)event)->data.data32[0] == closing;
        free(event);
    }
    return closed;
}

/* ---- What is in it ---- */

/* A data callback, for each picture while the window is painted: darkens one that stands still, so
 * that nobody takes it for a live one. */
static void on_picture(void* context, uint32_t id, const tVideoRenderTiming* timing,
                       uint32_t channel, uint32_t participant, const tVideoRenderRect* window,
                       const tVideoRenderRect* place, uint32_t age) {
    const tVideoRenderSurface* surface = NULL;
    int32_t x, y;
    (void)context, (void)id, (void)channel, (void)participant, (void)window;
    if (age < 2000 || ZelRenderSetExtraA(timing, (uintptr_t)&surface) != ZEL_OK) return;
    for (y = place->top; y < place->bottom; ++y) {
        uint8_t* const row = surface->pixels + (size_t)y * surface->stride;
        for (x = place->left * 4; x < place->right * 4; ++x) {
            if (x % 4 != 3) row[x] /= 2;
        }
    }
    ZelRenderSetExtraB(timing, (uintptr_t)surface);
}

static void show(xcb_window_t window, uint32_t channel) {
    tVideoRenderCreateParams params;
    tVideoRenderCallbacks callbacks;
    uint32_t render = 0;
    memset(&params, 0, sizeof params);
    params.window = window;
    params.frame_rate = 30;
    params.idle_rate = 1; /* on_picture has something to say when no picture comes */
    check(ZelRenderCreate(&params, &render), "Drawing in the window");
    memset(&callbacks, 0, sizeof callbacks);
    callbacks.background = 0x302820;
    callbacks.participant = on_picture;
    check(ZelRenderSetCallbacks(render, &callbacks), "Setting the callbacks");
    check(ZelRenderSetLayout(render, channel, ZEL_LAYOUT_GRID | ZEL_LAYOUT_CAMERA),
          "Arranging the pictures");
}

/* ---- The network ---- */

enum { SOUND, PICTURES, MEDIA, MOST_OTHERS = 15 };

static struct medium {
    int socket;
    uint32_t channel;
    struct sockaddr_storage others[MOST_OTHERS];
    int count;
} media[MEDIA];

static struct addrinfo* find_address(const char* host, long port) {
    struct addrinfo wanted, *found = NULL;
    char service[16];
    memset(&wanted, 0, sizeof wanted);
    wanted.ai_family = AF_INET;
    wanted.ai_socktype = SOCK_DGRAM;
    wanted.ai_flags = host ? 0 : AI_PASSIVE;
    snprintf(service, sizeof service, "%ld", port);
    if (port > 0 && port < 65535 && getaddrinfo(host, service, &wanted, &found) == 0) return found;
    fprintf(stderr, "No such address: %s, port %ld\n", host ? host : "this machine", port);
    exit(2);
}

static void open_socket(struct medium* medium, long port) {
    struct addrinfo* const own = find_address(NULL, port);
    medium->socket = socket(own->ai_family, own->ai_socktype, 0);
    if (medium->socket < 0 || bind(medium->socket, own->ai_addr, own->ai_addrlen) != 0) {
        perror("Opening a port");
        exit(1);
    }
    freeaddrinfo(own);
}

static void add_other(struct medium* medium, const char* host, long port) {
    struct addrinfo* const other = find_address(host, port);
    memcpy(&medium->others[medium->count++], other->ai_addr, other->ai_addrlen);
    freeaddrinfo(other);
}

/* The send callback. What doesn't get through is lost, as on any line. */
static void send_to_all(void* context, uint32_t kind, const void* data, uint32_t length,
                        uint32_t channel) {
    const struct medium* const medium = context;
    int i;
    (void)kind, (void)channel;
    for (i = 0; i < medium->count; ++i) {
        sendto(medium->socket, data, length, 0, (const struct sockaddr*)&medium->others[i],
               sizeof(struct sockaddr_in));
    }
}

/* RTP and RTCP share a port: their second byte tells them apart. */
static void receive(const struct medium* medium) {
    uint8_t packet[2048];
    const ssize_t length = recv(medium->socket, packet, sizeof packet, 0);
    uint32_t kind;
    if (length < 2) return;
    kind = packet[1] >= 192 && packet[1] < 224 ? ZEL_PACKET_RTCP : ZEL_PACKET_RTP;
    if (medium == &media[SOUND])
        ZelaudioPushMediaPacket(medium->channel, kind, packet, (uint32_t)length);
    else
        ZelVideoPushMediaPacket(medium->channel, kind, packet, (uint32_t)length);
}

static void carry_packets_until_closed(void) {
    struct pollfd ready[MEDIA + 1];
    int i;
    for (i = 0; i < MEDIA; ++i) ready[i].fd = media[i].socket;
    ready[MEDIA].fd = xcb_get_file_descriptor(display);
    for (i = 0; i <= MEDIA; ++i) ready[i].events = POLLIN;
    while (!is_closed()) {
        poll(ready, MEDIA + 1, -1);
        for (i = 0; i < MEDIA; ++i) {
            if (ready[i].revents) receive(&media[i]);
        }
    }
}

/* ---- The conference ---- */

static void start_sound(struct medium* sound) {
    tZelAudioStart start;
    check(ZelaudioCreateChannel(&sound->channel), "Creating the channel for sound");
    memset(&start, 0, sizeof start);
    start.transport.kind = ZEL_TRANSPORT_APPLICATION;
    start.transport.to.application.send = send_to_all;
    start.transport.to.application.context = sound;
    check(ZelaudioStartChannel(sound->channel, &start), "Starting the sound");
}

static void start_pictures(struct medium* pictures, uint32_t sound_channel) {
    tZelVideoStart start;
    check(ZelVideoCreateChannel(&pictures->channel), "Creating the channel for pictures");
    if (ZelVideoSetCaptureDevice(NULL) != ZEL_OK) {
        printf("No camera: you see and aren't seen.\n");
        ZelVideoSetMute(pictures->channel, 1);
    }
    memset(&start, 0, sizeof start);
    start.transport.kind = ZEL_TRANSPORT_APPLICATION;
    start.transport.to.application.send = send_to_all;
    start.transport.to.application.context = pictures;
    start.audio_channel = sound_channel;
    start.retransmit_delay = 500; /* lost packets are asked for, and wait for, so long */
    start.retransmit_window = 1000;
    check(ZelVideoStartChannel(pictures->channel, &start), "Starting the pictures");
}

int main(int count, char** arguments) {
    xcb_window_t window;
    int i, medium;
    if (count < 3 || count - 2 > MOST_OTHERS) {
        fprintf(stderr, "Usage: conference PORT HOST:PORT...\n");
        return 2;
    }
    for (medium = 0; medium < MEDIA; ++medium)
        open_socket(&media[medium], strtol(arguments[1], NULL, 10) + medium);
    for (i = 2; i < count; ++i) {
        char* const colon = strrchr(arguments[i], ':');
        const long port = colon ? strtol(colon + 1, NULL, 10) : 0;
        if (colon) *colon = '\0';
        for (medium = 0; medium < MEDIA; ++medium)
            add_other(&media[medium], arguments[i], port ? port + medium : 0);
    }
    window = open_window();

    check(ZelInit(), "Starting the engine");
    start_sound(&media[SOUND]);
    start_pictures(&media[PICTURES], media[SOUND].channel);
    show(window, media[PICTURES].channel);
    carry_packets_until_closed();
    ZelExit(); /* ends the channels and the renderer too */
    xcb_disconnect(display);
    return 0;
}
