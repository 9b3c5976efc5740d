/*
 * Writes an ALSA configuration that sends every "hw" control to the plugin, and names it in
 * ALSA_CONFIG_PATH in place of the usual one. The argument is handed on as a string, so "hw:1"
 * opens the plugin's card "1".
 */
#include "support/fake_cards.h"

#include <stdlib.h>

FakeCards::FakeCards() {
    folder_.Write("cards.conf", "ctl_type.zelfake.lib \"" ZEL_CARD_PLUGIN
                                "\"\n"
                                "ctl.hw {\n"
                                "    @args [ CARD ]\n"
                                "    @args.CARD { type string }\n"
                                "    type zelfake\n"
                                "    card $CARD\n"
                                "}\n");
    setenv("ALSA_CONFIG_PATH", (folder_ / "cards.conf").c_str(), 1);
}

FakeCards::~FakeCards() {
    unsetenv("ALSA_CONFIG_PATH");
}
