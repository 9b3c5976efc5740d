/*
 * Computes single bins by direct summation, with a table of one full turn that Get walks in
 * strides of the bin number.
 */
#pragma once

#include <complex>
#include <cstddef>
#include <numbers>
#include <span>
#include <vector>

// The Fourier transform of blocks of one length, one frequency at a time.
class tSingleBins {
public:
    explicit tSingleBins(size_t length) : turns_(length) {
        for (size_t i = 0; i < length; ++i) {
            turns_[i] = std::polar(1.0, -2 * std::numbers::pi * double(i) / double(length));
        }
    }

    std::complex<double> Get(std::span<const double> block, size_t bin) const {
        std::complex<double> sum = 0;
        size_t turn = 0;
        for (const double x : block) {
            sum += x * turns_[turn];
            turn += bin;
            // One subtraction is enough as long as bin doesn't exceed the length: for 128 and bin
            // 100 the turns are 0, 100, 72.
            if (turn >= turns_.size()) turn -= turns_.size();
        }
        return sum;
    }

private:
    std::vector<std::complex<double>> turns_;
};
