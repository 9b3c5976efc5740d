/* video_call - a call with pictures: one window with both ends in it.
 *
 *     video_call PORT HOST:PORT
 *
 * Both ends know each other's address: there is no signalling here. A port is the first of four:
 * sound, its reports, pictures, their reports. To try it on one machine, without a camera or a
 * sound card:
 *
 *     ZEL_AUDIO=virtual ZEL_CAMERAS=FOLDER video_call 5000 localhost:6000 &
 *     ZEL_AUDIO=virtual ZEL_CAMERAS=FOLDER video_call 6000 localhost:5000
 *
 * where a file in FOLDER plays the camera, such as test.pattern with the line "YUY2 640x480 30".
 * Close the window to hang up. call.c shows more of what can be done.
 */
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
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
    const char title[] = "Video call";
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

static void wait_until_closed(void) {
    int closed = 0;
    while (!closed) {
        xcb_generic_event_t* const event = xcb_wait_for_event(display);
        if (!event) return; /* the server has gone */
        if ((event->response_type & 0x7F) == XCB_CLIENT_MESSAGE)
            closed = ((xcb_client_message_event_t*)event)->data.data32[0] == closing;
        free(event);
    }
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

/* ---- The call ---- */

static tZelTransport connect_to(const char* host, long remote_port, long local_port) {
    tZelTransport transport;
    memset(&transport, 0, sizeof transport);
    transport.kind = ZEL_TRANSPORT_UDP;
    transport.to.udp.remote_host = host;
    transport.to.udp.remote_port = (uint16_t)remote_port;
    transport.to.udp.local_port = (uint16_t)local_port;
    return transport;
}

int main(int count, char** arguments) {
    char* const colon = count == 3 ? strrchr(arguments[2], ':') : NULL;
    const long local_port = colon ? strtol(arguments[1], NULL, 10) : 0;
    const long remote_port = colon ? strtol(colon + 1, NULL, 10) : 0;
    uint32_t sound = 0, pictures = 0;
    tZelAudioStart audio;
    tZelVideoStart video;
    xcb_window_t window;
    if (local_port < 1 || local_port > 65532 || remote_port < 1 || remote_port > 65532) {
        fprintf(stderr, "Usage: video_call PORT HOST:PORT\n");
        return 2;
    }
    *colon = '\0';
    window = open_window();

    check(ZelInit(), "Starting the engine");
    check(ZelaudioCreateChannel(&sound), "Creating the channel for sound");
    memset(&audio, 0, sizeof audio);
    audio.transport = connect_to(arguments[2], remote_port, local_port);
    audio.keep_alive = 15; /* routers forget who is muted */
    check(ZelaudioStartChannel(sound, &audio), "Starting the sound");

    check(ZelVideoCreateChannel(&pictures), "Creating the channel for pictures");
    if (ZelVideoSetCaptureDevice(NULL) != ZEL_OK) {
        printf("No camera: you see and aren't seen.\n");
        ZelVideoSetMute(pictures, 1);
    }
    memset(&video, 0, sizeof video);
    video.transport = connect_to(arguments[2], remote_port + 2, local_port + 2);
    video.keep_alive = 15;
    video.audio_channel = sound;
    video.retransmit_delay = 500; /* lost packets are asked for, and wait for, so long */
    video.retransmit_window = 1000;
    check(ZelVideoStartChannel(pictures, &video), "Starting the pictures");
    show(window, pictures);

    wait_until_closed();
    ZelExit(); /* ends the channels and the renderer too */
    xcb_disconnect(display);
    return 0;
}
