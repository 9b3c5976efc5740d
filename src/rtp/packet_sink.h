#pragma once

#include <utility>

struct RTP_Packet;

// Takes packets one at a time. The record and its bytes are valid only during the call: who keeps
// one copies it.
class tiPacketSink {
public:
    virtual bool PushMediaPacket(RTP_Packet& packet) = 0;  // false: not taken

protected:
    ~tiPacketSink() = default;
};

// Makes a sink of a function: tPacketSinkFor sink([&](RTP_Packet& packet) { ...; return true; });
template <typename Function>
class tPacketSinkFor final : public tiPacketSink {
public:
    explicit tPacketSinkFor(Function function) : function_(std::move(function)) {}
    bool PushMediaPacket(RTP_Packet& packet) override { return function_(packet); }

private:
    Function function_;
};
