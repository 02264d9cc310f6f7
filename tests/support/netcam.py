"""A camera in the network, which can be pulled out and plugged in again. Those of each kind say how they `talk`."""
import contextlib
import socket
import threading


class NetworkCamera:
    port = None

    def plug(self):
        self.peers = set()
        self.listener = socket.create_server(("127.0.0.1", self.port or 0))
        self.port = self.listener.getsockname()[1]
        threading.Thread(target=self.serve, args=(self.listener,), daemon=True).start()

    def pull(self):
        self.listener.shutdown(socket.SHUT_RDWR)
        self.listener.close()
        for peer in list(self.peers):
            with contextlib.suppress(OSError):  # the unit may have left
                peer.shutdown(socket.SHUT_RDWR)  # whoever reads it closes it

    def serve(self, listener):
        while True:
            try:
                peer = listener.accept()[0]
            except OSError:
                return
            self.peers.add(peer)
            threading.Thread(target=self.let_talk, args=(peer,), daemon=True).start()

    def let_talk(self, peer):
        with contextlib.suppress(OSError, ValueError):
            if self.talk(peer) == "goes on":  # another connection's thread uses it
                return
        self.peers.discard(peer)
        peer.close()
