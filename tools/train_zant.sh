#!/bin/sh
# Prepares speech and trains the tables of the ZANT codec with it:
#
#     train_zant.sh path/to/train_zant work_folder
#
# Debian packages: asterisk-core-sounds-{en,es,fr,it,ru}-g722 (recorded speech), espeak-ng (further
# voices, and what lies above 7 kHz), ffmpeg. Every tenth recording stays out of it and ends up in
# work_folder/held_back.raw for measurements.
set -eu

trainer=$1
work=$2
sounds=${ZANT_SOUNDS:-/usr/share/asterisk/sounds}
repository=$(cd "$(dirname "$0")/.." && pwd)
export LC_ALL=C
mkdir -p "$work"

to_raw() {
    ffmpeg -v error -y "$@" -ar 16000 -ac 1 -f s16le -
}

: > "$work/held_back.raw"
for voice in "$sounds"/??_??_*; do
    name=$(basename "$voice")
    find "$voice" -name '*.g722' ! -path '*silence*' ! -name '*tone*' ! -name '*beep*' | sort \
        > "$work/$name.txt"
    awk 'NR % 10 != 0' "$work/$name.txt" | xargs cat | to_raw -f g722 -i - > "$work/$name.raw"
    awk 'NR % 10 == 0' "$work/$name.txt" | xargs cat | to_raw -f g722 -i - >> "$work/held_back.raw"
done

text='The quick brown fox jumps over the lazy dog. She sells sea shells by the sea shore, and the shells
she sells are surely sea shells. Please hold the line; we will call you back in seventeen minutes.
A rainbow is a division of white light into many beautiful colours. Why would you choose that jacket?
Paul moved the boat around four o'\''clock. Thin frost lay on the path, and both brothers breathed heavily.
My aunt can hardly remember a winter as mild as this one. Give me five big pieces of good dark bread.'
for language in en-us en-gb de es fr it pl sv cs nl pt fi; do
    for variant in m1 m3 m5 m7 f2 f4; do
        espeak-ng -v "$language+$variant" -s 150 --stdout "$text" | to_raw -i - \
            > "$work/espeak_$language+$variant.raw"
    done
done

"$trainer" "$work"/??_??_*.raw "$work"/espeak_*.raw > "$work/zant_tables.cpp"
mv "$work/zant_tables.cpp" "$repository/src/codecs/zant/zant_tables.cpp"
