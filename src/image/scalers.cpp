/*
 * Chooses and runs the ways to change a picture's size within one format. FindScaler picks a
 * function by mode, sizes and format, and each scaler checks its own pictures and returns false
 * when it can't do the job. The bilinear ones may first cut the source to the destination's shape,
 * count the halvings once for the whole picture, and then describe each plane or channel as
 * tSamples for ScaleSamples. Cropping and decimating copy pixels without blending them.
 */
#include "image/scalers.h"

#include <algorithm>

#include "image/rgb_rows.h"
#include "image/sample_scaler.h"

namespace {

bool CanScale(const tPictureView& source, const tImage& destination) {
    return source.format == destination.format && IsWholePicture(source) &&
           IsWholePicture(destination.View());
}

struct tSize {
    uint32_t width, height;
};

// The largest part of the source with the destination's shape.
tSize PartOfShape(const tImageFormat& source, const tImageFormat& shape) {
    const uint64_t width = source.width, height = source.height;
    // Compares the shapes by cross-multiplying in 64 bits, so no fraction is lost. For 1920x1080
    // and a shape of 640x480, 691200 isn't above 921600, so the height stays and the width becomes
    // 1080 * 640 / 480 = 1440.
    if (height * shape.width > width * shape.height)
        return {source.width, static_cast<uint32_t>(width * shape.height / shape.width)};
    return {static_cast<uint32_t>(height * shape.width / shape.height), source.height};
}

// `size` must not exceed the picture, or the unsigned differences wrap. Odd differences round the
// offset down.
tPictureView CropCentre(const tPictureView& picture, tSize size) {
    return CropPicture(picture, (picture.width - size.width) / 2,
                       (picture.height - size.height) / 2, size.width, size.height);
}

// The samples of one plane; of packed pixels with all their bytes.
template <typename Byte>
tSamples<Byte> PlaneSamples(const tImageFormat& format, Byte* first, uint32_t plane) {
    // A row one pixel wide gives the bytes of one sample. Dividing a full row by it gives the
    // plane's own width, also where chroma has fewer samples than luma.
    const uint32_t bytes = GetPlaneRowBytes(format.format, plane, 1);
    return {first, format.stride[plane],
            GetPlaneRowBytes(format.format, plane, format.width) / bytes,
            GetPlaneRows(format.format, plane, format.height), bytes};
}

void ScalePlanes(const tPictureView& source, const tImage& destination, uint32_t halvings,
                 tLastSample last) {
    // A stride of 0 ends the list of planes.
    for (uint32_t plane = 0; plane < 3 && source.stride[plane] > 0; ++plane) {
        ScaleSamples(PlaneSamples(source, source.plane[plane], plane),
                     PlaneSamples(destination, destination.plane[plane], plane), halvings, last);
    }
}

void ScaleShortColours(const tPictureView& source, const tImage& destination, uint32_t halvings) {
    const auto* rows = FindRgbRows(source.format);
    auto from = PlaneSamples(source, source.plane[0], 0);
    auto to = PlaneSamples(destination, destination.plane[0], 0);
    // These are the 3 unpacked channels the scaler works with. `step` keeps the size of a stored
    // pixel, since its default was taken from `bytes` when the samples were made.
    from.bytes = to.bytes = 3;
    from.rows = to.rows = rows;
    ScaleSamples(from, to, halvings, tLastSample::JustBefore);
}

void ScaleYuy2(const tPictureView& source, const tImage& destination, uint32_t halvings) {
    const auto scale = [&](uint32_t offset, uint32_t step) {
        const auto samples = [&](const tImageFormat& format, auto* first) {
            const uint32_t width = step == 2 ? format.width : (format.width + 1) / 2;
            return tSamples{
                first + offset, size_t{format.stride[0]}, width, format.height, 1u, step};
        };
        ScaleSamples(samples(source, source.plane[0]), samples(destination, destination.plane[0]),
                     halvings, tLastSample::JustBefore);
    };
    // YUY2 stores Y, U, Y, V: luma in every second byte, U and V each in every fourth. Each
    // channel is scaled like a plane of its own.
    scale(0, 2);
    scale(1, 4);
    scale(3, 4);
    // An odd last pixel fills its pair.
    for (uint32_t y = 0; destination.width % 2 && y < destination.height; ++y) {
        uint8_t* pair =
            destination.plane[0] + GetImagePlaneOffset(destination, 0, destination.width, y);
        // The luma pass leaves out the second luma of the last pair. At width 5 it writes bytes 0,
        // 2, 4, 6 and 8, so byte 10 is filled from byte 8.
        pair[2] = pair[0];
    }
}

bool HasBilinear(uint32_t format) {
    return format == kI420 || format == kYuy2 || FindRgbRows(format);
}

}  // namespace

tScaleStage FindScaler(uint32_t mode, uint32_t format, uint32_t sourceWidth, uint32_t sourceHeight,
                       uint32_t width, uint32_t height) {
    if (sourceWidth == width && sourceHeight == height) return nullptr;
    if (mode == kScaleDecimate) return ScaleDecimate;
    if (mode == kScaleCrop) return ScaleCrop;
    if (mode == kScaleAuto || mode == kScaleAutoToo) {
        const uint64_t area = uint64_t{width} * height;
        const uint64_t sourceArea = uint64_t{sourceWidth} * sourceHeight;
        if (sourceArea == 0) return nullptr;
        // Crops when the destination fits into the source and keeps at least 75 percent of its
        // area, rounded down. 640x480 to 600x420 keeps 82 and is cropped; 320x240 keeps 25 and is
        // scaled.
        if (width <= sourceWidth && height <= sourceHeight && area * 100 / sourceArea >= 75)
            return ScaleCrop;
    } else if (mode != kScaleBilinear) {
        return nullptr;
    }
    // Formats without a bilinear path fall back to cropping.
    return HasBilinear(format) ? ScaleBilinear : ScaleCrop;
}

tPictureView CropToShape(const tPictureView& picture, const tImageFormat& shape) {
    return CropCentre(picture, PartOfShape(picture, shape));
}

bool ScaleBilinear(const tPictureView& source, const tImage& destination, bool keepAspect) {
    const bool sharesChroma = GetImageFormatKind(source.format) == tImageFormatKind::Yuv;
    // With I420, a side of 4 pixels still has 2 chroma samples.
    const uint32_t smallest = sharesChroma ? 4 : 2;
    if (!CanScale(source, destination) || !HasBilinear(source.format) ||
        std::min(destination.width, destination.height) < smallest)
        return false;
    const tPictureView part = keepAspect ? CropToShape(source, destination) : source;
    // PartOfShape rounds down and can leave nothing: 100x1 cut to the shape 2x4 is 1 * 2 / 4 = 0
    // wide. ScaleSamples needs at least one sample each way.
    if (part.width == 0 || part.height == 0) return false;

    const uint32_t halvings =
        CountHalvings(part.width, part.height, destination.width, destination.height);
    if (source.format == kYuy2) {
        ScaleYuy2(part, destination, halvings);
    } else if (source.format == kRgb565 || source.format == kRgb555) {
        ScaleShortColours(part, destination, halvings);
    } else {
        ScalePlanes(part, destination, halvings, tLastSample::JustBefore);
    }
    return true;
}

bool ScaleCrop(const tPictureView& source, const tImage& destination, bool) {
    if (!CanScale(source, destination)) return false;
    const tSize both{std::min(source.width, destination.width),
                     std::min(source.height, destination.height)};
    // Only the size of this copy changes; planes and strides stay the destination's, so a smaller
    // source lands in the top left corner. 640x480 into 800x400 copies 640x400 pixels, from 40
    // rows down.
    tImage corner = destination;
    corner.width = both.width;
    corner.height = both.height;
    return CopyImage(CropCentre(source, both), corner);
}

bool ScaleDecimate(const tPictureView& source, const tImage& destination, bool) {
    // In YUY2 and UYVY two neighbouring pixels share their chroma, so single pixels can't be
    // picked out.
    if (!CanScale(source, destination) || source.format == kYuy2 || source.format == kUyvy)
        return false;
    // The factor must be whole and the same both ways. 960x720 to 320x240 gives 3, which takes
    // samples 0, 3, 6 and so on of rows 0, 3, 6. A wider destination gives 0 and is refused.
    const uint32_t factor = source.width / destination.width;
    if (factor == 0 || destination.width * factor != source.width ||
        destination.height * uint64_t{factor} != source.height)
        return false;
    for (uint32_t plane = 0; plane < 3 && source.stride[plane] > 0; ++plane) {
        const auto from = PlaneSamples(source, source.plane[plane], plane);
        const auto to = PlaneSamples(destination, destination.plane[plane], plane);
        for (uint32_t y = 0; y < to.height; ++y) {
            const uint8_t* in = from.first + y * factor * from.stride;
            uint8_t* out = to.first + y * to.stride;
            for (uint32_t x = 0; x < to.width; ++x, in += factor * from.step, out += to.step)
                std::copy_n(in, to.step, out);
        }
    }
    return true;
}

bool ResizeRGBBilinear(const tPictureView& source, const tImage& destination, bool mirror) {
    if (!CanScale(source, destination) || GetImageBitsPerPixel(source.format) < 24 ||
        !FindRgbRows(source.format))
        return false;
    // Even sizes, as far as the source goes.
    tSize size = PartOfShape(source, destination);
    // A width of 101 becomes 102, unless the source itself is only 101 wide.
    size.width = std::min(size.width + size.width % 2, source.width);
    size.height = std::min(size.height + size.height % 2, source.height);
    if (size.width == 0 || size.height == 0) return false;
    const tPictureView part = CropCentre(source, size);
    ScalePlanes(part, destination,
                CountHalvings(part.width, part.height, destination.width, destination.height),
                tLastSample::Exact);
    // Mirroring works in place on the finished destination, so the source stays as it is.
    if (mirror) MirrorImageRows(destination);
    return true;
}

void MirrorImageRows(const tImage& image) {
    // Works on plane 0 in units of whole pixels, so it suits packed formats whose pixels fill
    // whole bytes.
    const uint32_t bytes = GetPlaneRowBytes(image.format, 0, 1);
    for (uint32_t y = 0; y < image.height; ++y) {
        uint8_t* left = image.plane[0] + size_t{y} * image.stride[0];
        uint8_t* right = left + size_t{image.width} * bytes;
        // Swaps from both ends inwards. Of 5 pixels, 0 and 4, then 1 and 3 change places, and the
        // middle one stays.
        while (left + bytes < right) {
            right -= bytes;
            std::swap_ranges(left, left + bytes, right);
            left += bytes;
        }
    }
}
