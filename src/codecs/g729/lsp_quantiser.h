#pragma once

#include "codecs/g729/lsp.h"

namespace g729 {

// How much an error in each LSF (Q13) is heard; brought to full scale together.
tLsp Get_wegt(const tLsp& lsf);

struct tQuantisedLsp {
    tLspIndexes indexes;
    tLsp lsp;
};
tQuantisedLsp Qua_lsp(const tLsp& lsp, tLsfMemory& memory);

// For a frame of comfort noise.
struct tQuantisedNoiseLsp {
    tSidLsfIndexes indexes;
    tLsp lsp;
};
tQuantisedNoiseLsp lsfq_noise(const tLsp& lsp, tLsfMemory& memory);

}  // namespace g729
