"""A browser without a window, for scenarios that look at pages."""
import atexit
import base64
import json
import os
import shutil
import subprocess
import tempfile


class Browser:
    """One page of Chromium. It takes commands through a pipe."""

    program = shutil.which("chromium")

    def __init__(self, url):
        self.folder = tempfile.mkdtemp()
        atexit.register(self.close)
        to_browser, self.commands = os.pipe()
        answers, from_browser = os.pipe()
        options = ["--headless", "--remote-debugging-pipe", "--disable-gpu", "--no-first-run",
                   "--disable-background-networking", "--disable-component-update",
                   "--disable-sync", "--ignore-certificate-errors",
                   "--no-sandbox",  # containers don't allow it, and the page is ours
                   f"--user-data-dir={self.folder}"]
        self.process = subprocess.Popen(
            ["sh", "-c", f'exec "$@" 3</dev/fd/{to_browser} 4>/dev/fd/{from_browser}', "sh",
             self.program, *options, "about:blank"],
            pass_fds=(to_browser, from_browser), stderr=subprocess.DEVNULL)
        os.close(to_browser)
        os.close(from_browser)
        self.answers = os.fdopen(answers, "rb")
        self.rest = b""
        self.last = 0
        self.session = None
        target = self.call("Target.createTarget", url="about:blank")["targetId"]
        self.session = self.call("Target.attachToTarget", targetId=target, flatten=True)["sessionId"]
        self.open(url)

    def call(self, method, **parameters):
        self.last += 1
        command = {"id": self.last, "method": method, "params": parameters}
        if self.session:
            command["sessionId"] = self.session
        os.write(self.commands, json.dumps(command).encode() + b"\0")
        while True:
            while b"\0" not in self.rest:
                data = self.answers.read1(1 << 20)
                if not data:
                    raise EOFError("the browser has ended")
                self.rest += data
            answer, _, self.rest = self.rest.partition(b"\0")
            answer = json.loads(answer)
            if answer.get("id") == self.last:
                return answer.get("result", {})  # none while a page is replaced by the next

    def open(self, url):
        self.call("Page.navigate", url=url)

    def value(self, expression):
        """What a line of the page's language gives, waited for."""
        return self.call("Runtime.evaluate", expression=expression, awaitPromise=True,
                         returnByValue=True).get("result", {}).get("value")

    def screenshot(self):
        """A PNG file."""
        return base64.b64decode(self.call("Page.captureScreenshot")["data"])

    def close(self):
        if self.process.poll() is None:
            self.process.kill()
            self.process.wait()
        shutil.rmtree(self.folder, ignore_errors=True)
