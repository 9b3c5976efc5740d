/*
 * Checks how playback devices are listed, chosen by name and recognised as USB or Bluetooth. The
 * tests put devices into a VirtualAudio and then question a tWaveDeviceEnum that reads from it.
 * The enumerator carries state from call to call: the chosen name, the list seen last and the
 * default reported last. The order of the calls within a test is therefore part of what it checks.
 */
#include <gtest/gtest.h>

#include <array>

#include "audiodev/device_names.h"
#include "audiodev/wave_device_enum.h"
#include "platform/audio/virtual_audio.h"

namespace {

// The id follows from the name, so a test can make B the default with "id of B". The form stays
// unknown, which leaves only path and name to tell what a device is.
AudioDevice Device(const std::string& name, const std::string& path = "") {
    return {"id of " + name, name, path, kFormUnknown, 48000};
}

struct DeviceEnum : testing::Test {
    VirtualAudio audio;
    tWaveDeviceEnum outputs{audio, Dir::Render};
};

// A number in brackets counts further devices of the same name, so it begins at 2. It must be
// digits only, with the bracket closed and nothing else behind the name.
TEST(DeviceNames, RecogniseUsbDevicesByTheirGenericNames) {
    for (const char* name : {"USB Audio Device", "usb audio device", "USB Audio Device (2)",
                             "USB Audio Device (10)"}) {
        EXPECT_TRUE(IsUsbAudioDeviceName(name)) << name;
    }
    for (const char* name :
         {"", "USB Audio", "USB Audio Device (1)", "USB Audio Device (0)", "USB Audio Device ()",
          "USB Audio Device (", "USB Audio Device (2x)", "USB Audio Device 2"}) {
        EXPECT_FALSE(IsUsbAudioDeviceName(name)) << name;
    }
}

// When the text is shorter than the word, only the text's length is compared: "Mic" begins
// "Microphone", and an empty text begins anything. "phone" is only the end of it.
TEST(DeviceNames, ShortTextsMatchTheStartOfAWord) {
    EXPECT_TRUE(StrContainsNoCase("My BlueTooth headset", "bluetooth"));
    EXPECT_TRUE(StrContainsNoCase("Mic", "Microphone"));
    EXPECT_TRUE(StrContainsNoCase("", "word"));
    EXPECT_FALSE(StrContainsNoCase("phone", "Microphone"));
}

TEST_F(DeviceEnum, SelectsByNameAndFallsBackForGood) {
    audio.SetDevices(Dir::Render, {Device("A"), Device("B")});
    EXPECT_TRUE(outputs.SetDeviceName("B"));
    EXPECT_EQ(outputs.GetDeviceOrDefault()->name, "B");
    // A name of 256 characters is refused, and the earlier choice stays.
    EXPECT_FALSE(outputs.SetDeviceName(std::string(256, 'x').c_str()));
    EXPECT_EQ(outputs.GetDeviceName(), "B");

    // B is gone while a real device remains, so the choice falls back to the default and is
    // forgotten. B's return doesn't bring it back.
    audio.SetDevices(Dir::Render, {Device("A")});
    EXPECT_EQ(outputs.GetDeviceOrDefault()->name, "A");
    audio.SetDevices(Dir::Render, {Device("A"), Device("B")});
    EXPECT_EQ(outputs.GetDeviceName(), kDefaultDeviceName);

    outputs.SetDeviceName("B");
    audio.SetDevices(Dir::Render, {});
    EXPECT_FALSE(outputs.GetDeviceOrDefault());
    AudioDevice dummy = Device("Dummy");
    dummy.isStandIn = true;
    audio.SetDevices(Dir::Render, {dummy});
    EXPECT_EQ(outputs.GetDeviceOrDefault()->name, "Dummy");
    audio.SetDevices(Dir::Render, {Device("A"), Device("B")});
    EXPECT_EQ(outputs.GetDeviceOrDefault()->name, "B") << "the sound server began anew";

    // Null and an empty name both choose the default, which is A here as the first in the list.
    for (const char* const none : {static_cast<const char*>(nullptr), ""}) {
        outputs.SetDeviceName("B");
        EXPECT_TRUE(outputs.SetDeviceName(none));
        EXPECT_EQ(outputs.GetResolvedName(), "A");
    }
    audio.SetDevices(Dir::Render, {});
    EXPECT_FALSE(outputs.GetDeviceOrDefault());
    EXPECT_EQ(outputs.GetResolvedName(), "");
}

TEST_F(DeviceEnum, TellsLongNamesApartButTakesTheirFirst31Characters) {
    // This start is 35 characters long, so both names agree in their first 31 and differ only
    // behind them.
    const std::string start = "Family 17h/19h HD Audio Controller ";
    audio.SetDevices(Dir::Render, {Device(start + "Analog"), Device(start + "Digital")});
    outputs.SetDeviceName((start + "Digital").c_str());
    EXPECT_EQ(outputs.GetDeviceOrDefault()->name, start + "Digital");
    // A name cut to 31 characters fits both devices, and the first one listed is taken.
    outputs.SetDeviceName(start.substr(0, 31).c_str());
    EXPECT_EQ(outputs.GetDeviceOrDefault()->name, start + "Analog");
    // A full name must match in full. Digital is gone, and Analog doesn't replace it merely
    // because the first 31 characters agree.
    outputs.SetDeviceName((start + "Digital").c_str());
    audio.SetDevices(Dir::Render, {Device("Speaker"), Device(start + "Analog")});
    EXPECT_EQ(outputs.GetDeviceOrDefault()->name, "Speaker") << "nobody listens to the other one";
}

TEST_F(DeviceEnum, ListsTheDefaultEntryFirst) {
    audio.SetDevices(Dir::Render, {Device("A"), Device("B")});
    EXPECT_EQ(outputs.EnumNames(), (std::vector<std::string>{kDefaultDeviceName, "A", "B"}));
    // Without a device there is no default entry either.
    audio.SetDevices(Dir::Render, {});
    EXPECT_TRUE(outputs.EnumNames().empty());
}

TEST_F(DeviceEnum, ReportsEachChangeOnce) {
    bool changed;
    // The first Refresh reports a change even though the list is empty, because nothing was seen
    // before.
    EXPECT_TRUE(outputs.Refresh());
    EXPECT_FALSE(outputs.Refresh());
    outputs.GetDefaultDeviceName(&changed);
    audio.SetDevices(Dir::Render, {Device("A"), Device("B")});
    EXPECT_TRUE(outputs.Refresh());
    EXPECT_EQ(outputs.GetDefaultDeviceName(&changed), "A");
    EXPECT_TRUE(changed);
    audio.SetDefault(Dir::Render, "id of B");
    // Asking without the flag doesn't use up the change; the next call with the flag still reports
    // it, and only the one after that says no.
    EXPECT_EQ(outputs.GetDefaultDeviceName(), "B");
    outputs.GetDefaultDeviceName(&changed);
    EXPECT_TRUE(changed);
    outputs.GetDefaultDeviceName(&changed);
    EXPECT_FALSE(changed);
    EXPECT_FALSE(outputs.Refresh());
}

TEST_F(DeviceEnum, KnowsDistantDevicesByPathElseByName) {
    struct Case {
        const char* name;
        const char* path;
        bool isDistant;
    };
    // A path decides alone, so a generic USB name on a PCI path is not distant. The name counts
    // only when the path is empty.
    for (const Case& c : {Case{"Headset", "\\\\?\\usb#vid_046d&pid_0a44#x", true},
                          {"Headset", "\\\\?\\bluetooth#x", true},
                          {"USB Audio Device", "\\\\?\\pci#ven_8086&dev_0001#x", false},
                          {"USB Audio Device", "", true},
                          {"My Bluetooth", "", true},
                          {"Speaker", "", false}}) {
        audio.SetDevices(Dir::Render, {Device(c.name, c.path)});
        EXPECT_EQ(outputs.IsUsbOrBluetooth(true), c.isDistant) << c.name << " " << c.path;
    }
    audio.SetDevices(Dir::Render, {});
    EXPECT_FALSE(outputs.IsUsbOrBluetooth(true)) << "there is none";
}

}  // namespace
