/* The pictures of the example call: a video channel beside that of the voice. */
#ifndef CALL_PICTURES_H
#define CALL_PICTURES_H

#include <stdint.h>

/* Sends what the camera sees, if there is one, and receives the other end's pictures. `voice` is
 * the audio channel that they are kept together with. Answers a result code of the library. */
uint32_t start_pictures(uint32_t voice, const char* host, uint16_t remote_port,
                        uint16_t local_port);
void print_picture_statistics(void);
void stop_pictures(void);

/* Keeps the other end's pictures, as they are shown, in a film (.y4m) that begins now. Call it
 * before start_pictures. */
uint32_t start_film(const char* file_name);

#endif
