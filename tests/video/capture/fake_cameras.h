#pragma once

#include <map>
#include <set>

#include "image/image.h"
#include "platform/camera/camera.h"

// Cameras that a test plugs in, takes away and drives picture by picture.
class FakeCameras : public CameraSystem {
public:
    struct State {
        std::string name;
        std::vector<CameraMode> modes;
        enum { Free, RefusesModes, RefusesToStart } use = Free;  // by another program
        uint32_t widestThatStarts = UINT32_MAX;                  // its bus has no room for more
        std::set<size_t> modesWithoutRoom{};                     // nor for these
        bool lost = false;
        Camera::Sink sink{};
        size_t mode = 0;
        uint32_t interval = 0;
        std::map<CameraProperty, CameraControl> controls{};
    };

    std::vector<CameraInfo> Enumerate() override {
        std::vector<CameraInfo> found;
        for (const auto& [id, state] : plugged) found.push_back({id, state->name});
        return found;
    }
    std::unique_ptr<Camera> Open(const std::string& id) override {
        const auto found = plugged.find(id);
        return found == plugged.end() ? nullptr : std::make_unique<Opened>(found->second);
    }
    void Watch(std::function<void()>) override {}

    State& Plug(const std::string& id, const std::string& name,
                std::vector<CameraMode> modes = {{kYuy2, 352, 288, {333333}}}) {
        plugged[id] = std::make_shared<State>(State{name, std::move(modes)});
        return *plugged[id];
    }

    std::map<std::string, std::shared_ptr<State>> plugged;

private:
    struct Opened : Camera {
        explicit Opened(std::shared_ptr<State> of) : state(std::move(of)) {}
        const std::vector<CameraMode>& Modes() const override { return state->modes; }
        CameraError SetMode(size_t mode, uint32_t& interval) override {
            if (state->use == State::RefusesModes) return CameraError::Busy;
            state->mode = mode;
            state->interval = interval;
            return CameraError::None;
        }
        CameraError Start(Sink sink) override {
            if (state->use == State::RefusesToStart) return CameraError::Busy;
            if (state->modes[state->mode].width > state->widestThatStarts ||
                state->modesWithoutRoom.contains(state->mode))
                return CameraError::Failed;
            state->sink = std::move(sink);
            return CameraError::None;
        }
        void Stop() override { state->sink = nullptr; }
        bool IsLost() const override { return state->lost; }
        std::optional<CameraControl> GetControl(CameraProperty property) override {
            const auto found = state->controls.find(property);
            return found == state->controls.end() ? std::nullopt : std::optional(found->second);
        }
        bool SetControl(CameraProperty property, int32_t value,
                        std::optional<bool> automatic) override {
            CameraControl& control = state->controls[property];
            control.value = value;
            control.automatic = automatic.value_or(control.automatic);
            return true;
        }

        std::shared_ptr<State> state;
    };
};
