#pragma once

class tiSoundDecoderClass;
class tiSoundEncoderClass;
struct tSoundCodecDesc;

// ZANT: speech at 16 kHz in frames of 20 ms and six modes from 7.7 to 34.2 kbit/s, each of which
// adds a layer to the one below. The default codec of a call.
const tiSoundDecoderClass* GetZantDecoderClass();
const tiSoundEncoderClass* GetZantEncoderClass();

extern const tSoundCodecDesc kZantDesc;
