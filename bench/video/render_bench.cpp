#include <benchmark/benchmark.h>

#include <cstring>
#include <memory>
#include <vector>

#include "image/image.h"
#include "video/render/graphics_tile_painter.h"
#include "video/render/grid_layout.h"
#include "video/render/plain_tile_painter.h"

// A repaint of a window of 1280x960 whose pictures are all new: how its cost per pixel goes with
// the number of tiles, beside a bare copy of the window.

namespace {

constexpr uint32_t kWidth = 1280, kHeight = 960;

void CopyWindow(benchmark::State& state) {
    const std::vector<uint32_t> from(kWidth * kHeight, 1);
    std::vector<uint32_t> to(from.size());
    for (auto _ : state) {
        std::memcpy(to.data(), from.data(), from.size() * 4);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(CopyWindow)->Unit(benchmark::kMicrosecond);

template <typename Create>
void Repaint(benchmark::State& state, Create create) {
    tVideoFramePool pool;  // outlives the painter
    const std::unique_ptr<tiTilePainter> painter = create();
    if (!painter) return state.SkipWithError("no graphics library");
    const auto count = static_cast<size_t>(state.range(0));
    const std::vector<tWindowSize> sizes(count, {640, 480});
    std::vector<tVideoRenderRect> places(count);
    ComputeGridLayout({kWidth, kHeight}, sizes, places);

    std::vector<tTile> rounds[2];  // so that each picture differs from the last one
    for (auto& tiles : rounds) {
        for (const tVideoRenderRect& place : places) {
            tTile& tile = tiles.emplace_back(pool.Take(kI420, 640, 480), place);
            std::memset(tile.frame->image.plane[0], 100, 640 * 480 * 3 / 2);
        }
    }
    std::vector<uint8_t> pixels(kWidth * kHeight * 4);
    size_t round = 0;
    for (auto _ : state)
        painter->Draw({pixels.data(), kWidth, kHeight, kWidth * 4}, rounds[++round % 2]);
    state.counters["ns/pixel"] = benchmark::Counter(
        double(kWidth) * kHeight * 1e-9,
        benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

void Plain(benchmark::State& state) {
    Repaint(state, [] { return std::make_unique<tPlainTilePainter>(); });
}
BENCHMARK(Plain)->Arg(1)->Arg(4)->Arg(16)->Unit(benchmark::kMicrosecond);

void Graphics(benchmark::State& state) {
    Repaint(state, [] { return tGraphicsTilePainter::Create(true); });
}
BENCHMARK(Graphics)->MeasureProcessCPUTime()->Arg(1)->Arg(4)->Arg(16)->Unit(
    benchmark::kMicrosecond);

}  // namespace
