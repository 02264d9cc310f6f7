#!/usr/bin/env python3
"""Stored messages are heard whole, at their pitch and without clicks, whoever asks for them: a setting,
the console or an alarm. A broken one is passed over."""
import os
import subprocess
import sys

from support.sound import RATE, Listener, pitch, roughness
from support.telnet import start_console
from support.unit import SMALL_MACHINE, Unit

unit = Unit(sys.argv[1], SMALL_MACHINE + "[monitor]\nport = 90\n[sound]\nin2 = out2\n")
console = start_console(unit)
messages = Listener(unit, 2)
monitor = Listener(unit, 1)


def store(number, content):
    with open(unit.path("nvd0/new.wav"), "wb") as file:
        file.write(content)
    console.run(f"copy /nvd0/new.wav /appdrive/messages/message{number:02}.wav")
    os.remove(unit.path("nvd0/new.wav"))


def make_tone(hertz, rate):
    tone = f"sine=frequency={hertz}:sample_rate={rate}:duration=1"
    return subprocess.run(["ffmpeg", "-v", "error", "-f", "lavfi", "-i", tone, "-bitexact", "-f", "wav",
                           "-"], check=True, stdout=subprocess.PIPE).stdout


def expect_tone(hertz, play):
    begin = len(messages.samples)
    play()
    heard = messages.next_sound(begin, f"the tone of {hertz} Hz isn't heard")
    unit.expect(abs(len(heard) - RATE) < 50, f"{len(heard) / RATE} seconds of 1 are heard")
    inner = heard[RATE // 50:-RATE // 50]
    unit.expect(abs(pitch(inner) - hertz) < 1, f"{pitch(inner)} Hz in place of {hertz}")
    unit.expect(roughness(inner, hertz) < 0.01, f"clicks: {roughness(inner, hertz)}")


store(0, make_tone(500, 11025))
store(1, make_tone(700, 48000))
store(2, b"RIFF\0\0\0\0WAVEdata\xff\xff\xff\xff" + bytes(range(256)) * 100)
expect_tone(500, lambda: console.choose(message_radio=1))

begin = len(messages.samples)
unit.expect("OK" in console.run("ZONE_MESSAGE 2"), "ZONE_MESSAGE")
unit.wait_for("can't be played")
console.choose(**{"alm_enable": 2, "alarm_mode[1]": 512, "alarm_audio[1]": 1})


def raise_alarm():
    unit.expect(not any(messages.samples[begin:]), "a broken message is heard")
    with open(unit.path("contacts"), "w") as file:
        file.write("2\n")


expect_tone(700, raise_alarm)
unit.expect("PASS" in console.run("TEST_AUDIO 0 1 1"), "the cable from output 2 to input 2")
unit.expect("FAIL" in console.run("TEST_AUDIO 0 0 0"), "a test without a cable")
unit.expect(len(monitor.samples) > 3 * RATE, "the monitor's output doesn't go on")
