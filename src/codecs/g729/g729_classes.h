#pragma once

class tiSoundDecoderClass;
class tiSoundEncoderClass;
struct tSoundCodecDesc;

// G.729 with its annexes A and B: speech at 8 kHz and 8 kbit/s in frames of 10 ms, with comfort
// noise in the pauses if the encoder's voice detection is on.
const tiSoundDecoderClass* GetG729DecoderClass();
const tiSoundEncoderClass* GetG729EncoderClass();

extern const tSoundCodecDesc kG729Desc;
