"""Opens the player in a window of Safari's engine, where sound needs a touch, imports a song that takes its time to be
found, and prints for how many seconds it has played.

safari.py ADDRESS SONG USER_AGENT SECONDS    exit code 3: something that it needs is not installed
"""

import json
import os
import subprocess
import sys
import threading
import time

try:
    import gi

    for name, version in (("Gdk", "3.0"), ("Gtk", "3.0"), ("WebKit2", "4.1")):
        gi.require_version(name, version)
    # A screen of its own, which ends with the window.
    screen = subprocess.Popen(
        ["Xvfb", "-displayfd", "1", "-terminate", "-screen", "0", "1280x900x24"],
        stdout=subprocess.PIPE,
        stderr=subprocess.DEVNULL,
    )
except (ImportError, ValueError, FileNotFoundError):
    sys.exit(3)
os.environ.update(
    DISPLAY=f":{screen.stdout.readline().decode().strip()}",
    WEBKIT_DISABLE_COMPOSITING_MODE="1",
    WEBKIT_SKIA_ENABLE_CPU_RENDERING="1",
)
from gi.repository import Gdk, GLib, Gtk, WebKit2  # noqa: E402

address, song, agent, seconds = sys.argv[1:]

settings = WebKit2.Settings()
settings.set_user_agent(agent)
settings.set_media_playback_requires_user_gesture(True)
scripts = WebKit2.UserContentManager()
# Pictures are drawn by the processor here, which the sound needs too.
slow = "window.requestAnimationFrame = (draw) => setTimeout(() => draw(performance.now()), 250); window.cancelAnimationFrame = clearTimeout"
scripts.add_script(
    WebKit2.UserScript.new(slow, WebKit2.UserContentInjectedFrames.ALL_FRAMES, WebKit2.UserScriptInjectionTime.START)
)
view = WebKit2.WebView(
    web_context=WebKit2.WebContext.new_ephemeral(), settings=settings, user_content_manager=scripts
)


searching = threading.Event()


def search(_, chooser):
    searching.set()
    GLib.timeout_add(int(seconds) * 1000, lambda: chooser.select_files([song]))
    return True


view.connect("run-file-chooser", search)
window = Gtk.Window()
window.set_default_size(390, 844)
window.add(view)
window.show_all()


def on_main(work):
    """Runs it in the window's thread; `work` is given a function that takes the answer."""
    done, answer = threading.Event(), []

    def end(value):
        answer.append(value)
        done.set()

    GLib.idle_add(lambda: work(end) and None)
    done.wait()
    return answer[0]


def ask(script):
    def ended(_, result, end):
        try:
            end(json.loads(view.evaluate_javascript_finish(result).to_string()))
        except (GLib.Error, ValueError):
            end(None)  # not there yet

    return on_main(
        lambda end: view.evaluate_javascript(f"JSON.stringify({script})", -1, None, None, None, ended, end)
    )


def until(script):
    while not (answer := ask(script)):
        time.sleep(0.2)
    return answer


def touch(selector):
    """A real press on the first of these elements that can be pressed, once it rests."""
    places = f"""[...document.querySelectorAll('{selector}')].map((el) => {{
      const {{ x, y, width, height }} = el.getBoundingClientRect()
      const at = [x + width / 2, y + height / 2]
      return el.contains(document.elementFromPoint(...at)) && at
    }}).find(Boolean)"""
    at = None
    while at != (at := until(places)):
        time.sleep(0.3)
    for kind in (Gdk.EventType.BUTTON_PRESS, Gdk.EventType.BUTTON_RELEASE):
        event = Gdk.Event.new(kind)
        event.button.window = view.get_window()
        event.button.button = 1
        event.button.x, event.button.y = at
        event.set_device(Gdk.Display.get_default().get_default_seat().get_pointer())
        on_main(lambda end: (Gtk.main_do_event(event), end(None)))


def drive():
    until("'_zvLoaded' in window")
    while not searching.wait(4):  # a touch may only wake the controls, or open the choice between files and a folder
        touch("#emptyImportTip.show, .zv-dialog button:last-child")
    print(until("Math.floor(document.getElementById('playerAudio').currentTime)"))
    GLib.idle_add(Gtk.main_quit)


view.load_uri(address)
threading.Thread(target=drive, daemon=True).start()
Gtk.main()
