"""The UDP port of the service: clients register here, and are notified when files of their account change."""

import logging
import select
import socket
import struct
import threading
import time
from dataclasses import dataclass

import wire
from wire import Reader, Refused, WireError

KEEP_ALIVE, LOG_OUT, NOTICE_ANSWER = 10, 11, 12
KEEP_ALIVE_ANSWER, NOTICE = 110, 112
FORGOTTEN_AFTER = 300  # seconds without a keep-alive; clients send one every 45
LAST_PAUSE = 32  # seconds; a notice is repeated after 1, 2, 4, ... up to this, then the client's own pings take over
TICK = 0.5
IP_FREEBIND = 15  # a socket option: the address may come later

log = logging.getLogger("notices")


@dataclass
class Client:
    user_id: int
    address: tuple
    seen: float
    notice: int = 0  # the number that is not acknowledged yet
    due: float = 0
    pause: float = 0


class Notices:
    """Notifies every live client of each new root version of its account, repeating until it acknowledges."""

    def __init__(self, endpoints, accounts, tree, switches):
        self._accounts = accounts
        self._tree = tree
        self._switches = switches
        self._sockets = [socket.socket(socket.AF_INET, socket.SOCK_DGRAM) for _ in endpoints]
        for each, endpoint in zip(self._sockets, endpoints):
            each.setsockopt(socket.SOL_IP, IP_FREEBIND, 1)
            each.bind(endpoint)
        self._lock = threading.Lock()
        # Files may have changed just before the service last ended. An up-to-date client ignores the notice.
        self._clients = {session: Client(user_id, address, time.monotonic(), notice=root_version, pause=1)
                         for session, user_id, root_version, address in accounts.notice_addresses()}

    def announce(self, user_id, root_version):
        with self._lock:
            clients = [client for client in self._clients.values() if client.user_id == user_id]
        self._announce_to(clients, root_version)

    def _announce_to(self, clients, root_version):
        if root_version == 0:
            return  # nothing was ever committed
        with self._lock:
            for client in clients:
                client.notice, client.pause = max(client.notice, root_version), 1
                self._notify(client, time.monotonic())

    def serve(self):
        while True:
            try:
                for each in select.select(self._sockets, [], [], TICK)[0]:
                    self._receive(*each.recvfrom(2048, socket.MSG_DONTWAIT))
            except Refused as refusal:
                log.warning("datagram: %s", refusal)
            except Exception:
                log.exception("datagram failed")  # keep serving
            self._repeat(time.monotonic())

    def _receive(self, datagram, address):
        packet = read_datagram(datagram)
        reader = Reader(wire.unseal(packet.body, packet.flags))
        number = reader.u32() if packet.code == NOTICE_ANSWER else 0
        session = reader.text()
        reader.end()
        account = self._accounts.with_id(packet.user_id)
        self._accounts.check_session(account, session)
        if packet.code == KEEP_ALIVE:
            self._keep(packet, account, session, address)
        elif packet.code == LOG_OUT:
            self._forget(session)
        elif packet.code == NOTICE_ANSWER:
            with self._lock:
                client = self._clients.get(session)
                if client and client.notice == number:
                    client.notice = 0
        else:
            raise WireError(f"command {packet.code} came as a datagram")

    def _keep(self, packet, account, session, address):
        if self._switches.take("keep_alive", "drop") is not None:
            return
        with self._lock:
            client = self._clients.get(session)
            moved = client is None or client.address != address
            if client is None:
                client = self._clients[session] = Client(packet.user_id, address, 0)
            client.address, client.seen = address, time.monotonic()
        if moved:
            self._accounts.set_notice_address(session, address)
        self._send(KEEP_ALIVE_ANSWER, packet.user_id, b"\0", address, packet.sequence, packet.peer_id)
        if moved:
            # It has missed what was committed until now; later commits find it in the list.
            self._announce_to([client], self._tree.root_version(account))

    def _forget(self, session):
        with self._lock:
            self._clients.pop(session, None)
        self._accounts.set_notice_address(session, None)

    def _repeat(self, now):
        with self._lock:
            for session, client in list(self._clients.items()):
                if now - client.seen > FORGOTTEN_AFTER:
                    del self._clients[session]
                elif client.notice and now >= client.due:
                    self._notify(client, now)

    def _notify(self, client, now):
        if self._switches.take("notice", "drop") is None:
            self._send(NOTICE, client.user_id, struct.pack(">I", client.notice), client.address)
        if client.pause > LAST_PAUSE:
            client.notice = 0
        client.due = now + client.pause
        client.pause *= 2

    def _send(self, code, user_id, body, address, sequence=0, peer_id=bytes(16)):
        # With release id 0 a plain packet can never be mistaken for a scrambled one.
        packet = wire.Packet(code, sequence, user_id, peer_id, 0, body, release_id=0).pack()
        try:
            self._socket_to(address).sendto(packet, address)
        except OSError as error:
            log.warning("datagram to %s: %s", address, error)

    def _socket_to(self, address):
        """Returns the socket that the client at this address knows: the loopback one is for loopback addresses."""
        return next((each for each in self._sockets if is_loopback(each.getsockname()) == is_loopback(address)),
                    self._sockets[0])


def is_loopback(endpoint):
    return endpoint[0].startswith("127.")


def read_datagram(datagram):
    """Returns the packet in a datagram, which may be scrambled."""
    try:
        return wire.parse(datagram)
    except WireError:
        plain = unscramble(datagram)
        if plain is None:
            raise
        return wire.parse(plain)


def unscramble(datagram):
    """Returns the unscrambled datagram, or None if it was not scrambled.

    The datagram begins with its own key of 9 or 10 bytes: the kind in the top three bits, random bytes, and two
    check bytes. The key changes with every byte that it decodes.
    """
    kind = datagram[0] >> 5 if datagram else 0
    if kind not in (1, 2, 3) or len(datagram) < 10:
        return None
    length = 9 + (datagram[4] & 1)
    key = bytearray(datagram[:length])
    for at in (length - 2, length - 1):
        if key[at] != (5 * key[at - 1] ^ 149 + 3 * at) & 0xFF:
            return None
    plain = bytearray()
    for count, byte in enumerate(datagram[length:]):
        at = count % length
        key[at] ^= (key[(at + 1) % length] + 61) & 0xFF
        plain.append((byte ^ key[at] if kind == 1 else byte - key[at] if kind == 2 else key[at] - byte) & 0xFF)
    return bytes(plain)
