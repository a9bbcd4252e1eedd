"""What the files of an account are made of: chunks of 4 MiB, kept on disk under their own hash.

A content id stands for a list of chunk hashes, and each of those for the bytes of one chunk, so nothing here is ever
rewritten: a chunk is there, whole, or it is not. Each account has its own chunks and cannot detect those of others.
"""

import logging
import math
import os
import shutil
import sqlite3
import tempfile
from dataclasses import dataclass
from functools import lru_cache
from hashlib import md5, sha1

from wire import Refused, Result

BLOCK = 4096
CHUNK = 4 << 20
HASH = 20  # bytes
MIN_FREE, MAX_FREE = 16_000_000, 500_000_000  # bytes of a disk that are left to others
NO_CONTENT = b"\xff" * 20  # the content id of folders and empty files

log = logging.getLogger("contents")


def has_room(folder, size=0):
    """Returns whether a folder's disk has room for so many bytes, besides what is left to others."""
    disk = shutil.disk_usage(folder)
    is_known = disk.total > 0  # some servers do not say it
    return not is_known or disk.free - size >= max(MIN_FREE, min(MAX_FREE, disk.total // 20))


def chunk_hash(data):
    view = memoryview(data)
    return sha1(b"".join(md5(view[at:at + BLOCK]).digest() for at in range(0, len(view), BLOCK))).digest()


@dataclass(frozen=True)
class Content:
    id: bytes
    size: int
    chunks: bytes  # their hashes, one after the other

    @property
    def chunk_count(self):
        return len(self.chunks) // HASH

    def is_valid(self):
        return (len(self.chunks) == -(-self.size // CHUNK) * HASH > 0
                and self.id == (self.chunks if self.chunk_count == 1 else sha1(self.chunks).digest()))

    def hash_of(self, index):
        return self.chunks[index * HASH:(index + 1) * HASH]

    def length_of(self, index):
        return min(CHUNK, self.size - index * CHUNK)


@dataclass(frozen=True)
class ChunkUpload:
    """One chunk and the metadata that its sender gave."""

    content_id: bytes
    file_size: int
    chunk_count: int
    index: int
    position: int
    hash: bytes
    length: int
    data: bytes


class Contents:
    def __init__(self, folder, database):
        self._database = database
        self._chunks = folder / "chunks"
        self._incoming = folder / "incoming"
        for each in self._chunks, self._incoming:
            each.mkdir(exist_ok=True)
        for left in self._incoming.iterdir():  # chunks that were being written when the service ended
            left.unlink()

    def disk(self):
        """Returns the total, used and free bytes of the disk."""
        return shutil.disk_usage(self._chunks)

    def has_room(self):
        return has_room(self._chunks)

    def announce(self, account, contents):
        """Stores the chunk lists of files. Returns for each the indexes of its missing chunks, or None if it is wrong.

        A full disk may not take the lists. Then the clients hear that when they send the chunks.
        """
        found = [self._missing(account, each) for each in contents]
        rows = [(account.id, each.id, each.size, each.chunks)
                for each, missing in zip(contents, found) if missing is not None]
        try:
            with self._database as db:
                db.executemany("INSERT OR REPLACE INTO contents (account, id, size, chunks) VALUES (?, ?, ?, ?)", rows)
        except sqlite3.OperationalError as error:
            log.warning("the chunk lists of %d files are not stored: %s", len(rows), error)
        return found

    def held(self, account, identity):
        """Returns the content, if this account holds all of it."""
        content = self._announced(account, identity)
        return content if content and self._missing(account, content) == [] else None

    def lacking(self, account, identities):
        """Returns those contents that certainly lack a chunk."""
        names = set(os.listdir(self._chunks))

        def are_there(chunks):
            return all(f"{account.id}-{chunks[at:at + HASH].hex()}" in names for at in range(0, len(chunks), HASH))

        # Most files have one chunk, whose hash is also their content id. Only the others need the database.
        others = [each for each in identities if not are_there(each)]
        with self._database.reading() as db:
            rows = (db.execute("SELECT id, chunks FROM contents WHERE account = ? AND id = ?",
                               (account.id, each)).fetchone() for each in others)
            return {identity for identity, chunks in filter(None, rows) if not are_there(chunks)}

    def held_sizes(self, account, identities, most):
        """Returns the sizes of those contents that this account holds.

        One of more than `most` bytes has an infinite size, whether it is held or not: its chunks are not looked for.
        """
        with self._database.reading() as db:
            sizes = db.execute("SELECT id, size FROM contents WHERE account = ? AND id IN"
                               f" ({','.join('?' * len(identities))})", (account.id, *identities)).fetchall()
            return {identity: size if size <= most else math.inf for identity, size in sizes
                    if size > most or self.held(account, identity)}

    def store_chunk(self, account, upload):
        facts = [("chunk position", upload.position, upload.index * CHUNK),
                 ("body length", len(upload.data), upload.length),
                 ("chunk hash", upload.hash, chunk_hash(upload.data))]
        content = self._announced(account, upload.content_id)
        if content:  # or the upload check was not stored; then the commit fails, and the client checks the file again
            facts += [("file size", upload.file_size, content.size),
                      ("chunk count", upload.chunk_count, content.chunk_count),
                      ("chunk index below the count", upload.index < content.chunk_count, True),
                      ("chunk length", upload.length, content.length_of(upload.index)),
                      ("hash in the upload check", content.hash_of(upload.index), upload.hash)]
        for what, said, expected in facts:
            if said != expected:
                raise Refused(Result.MALFORMED, f"{what} is {said!r}, expected {expected!r}")
        self._write(self._path(account, upload.hash), upload.data)

    def open_chunk(self, account, content, index):
        return open(self._path(account, content.hash_of(index)), "rb")

    def _announced(self, account, identity):
        with self._database.reading() as db:
            row = db.execute("SELECT size, chunks FROM contents WHERE account = ? AND id = ?",
                             (account.id, identity)).fetchone()
        return row and Content(identity, *row)

    def _missing(self, account, content):
        """Returns the indexes of the chunks that this account lacks, or None if the content contradicts itself."""
        if not content.is_valid():
            log.warning("%d chunks and %d bytes are not the content %s", content.chunk_count, content.size,
                        content.id.hex())
            return None

        @lru_cache(4096)  # a sparse file is one chunk over and over
        def length_on_disk(identity):
            try:
                return os.stat(self._path(account, identity)).st_size
            except FileNotFoundError:
                return None

        missing = []
        for index in range(content.chunk_count):
            length = length_on_disk(content.hash_of(index))
            if length is None:
                missing.append(index)
            elif length < content.length_of(index) and self._is_cut_short(account, content.hash_of(index)):
                missing.append(index)
            elif length != content.length_of(index):
                log.warning("chunk %d has %d bytes: the file size is wrong", index, length)
                return None
        return missing

    def _is_cut_short(self, account, identity):
        """Returns whether a chunk is not what its name says, as when a backup could not be copied back to its end."""
        with open(self._path(account, identity), "rb") as file:
            return chunk_hash(file.read()) != identity

    def _path(self, account, identity):
        return f"{self._chunks}/{account.id}-{identity.hex()}"  # joining Path objects takes three times as long

    def _write(self, path, data):
        """Writes the file atomically, even across a power cut."""
        if not os.path.exists(path) or os.path.getsize(path) != len(data):
            handle, beside = tempfile.mkstemp(dir=self._incoming)
            try:
                with open(handle, "wb") as file:
                    file.write(data)
                    file.flush()
                    os.fsync(handle)
                os.rename(beside, path)
            except BaseException:
                os.unlink(beside)
                raise
        folder = os.open(self._chunks, os.O_RDONLY)
        try:
            os.fsync(folder)
        finally:
            os.close(folder)
