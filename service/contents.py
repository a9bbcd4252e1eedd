"""What the files of an account are made of: chunks of 4 MiB, kept on disk under their own hash.

A content id stands for a list of chunk hashes, and each of those for the bytes of one chunk, so nothing here is ever
rewritten: a chunk is there, whole, or it is not. Each account has its own chunks and cannot detect those of others.
"""

import os
import tempfile
from dataclasses import dataclass
from hashlib import md5, sha1

from wire import Refused, Result

BLOCK = 4096
CHUNK = 4 << 20
NO_CONTENT = b"\xff" * 20  # the content id of folders and empty files


def chunk_hash(data):
    view = memoryview(data)
    return sha1(b"".join(md5(view[at:at + BLOCK]).digest() for at in range(0, len(view), BLOCK))).digest()


def content_id(chunks):
    if not chunks:
        return NO_CONTENT
    return chunks[0] if len(chunks) == 1 else sha1(b"".join(chunks)).digest()


@dataclass(frozen=True)
class Content:
    size: int
    chunks: list  # of hashes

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

    def announce(self, account, identity, size, chunks):
        """Stores a file's chunk list and returns the indexes of the missing chunks."""
        content = Content(size, chunks)
        if (not chunks or len(chunks) != -(-size // CHUNK) or any(len(each) != 20 for each in chunks)
                or content_id(chunks) != identity):
            raise Refused(Result.CHECK_AGAIN, f"{len(chunks)} chunks, {size} bytes: not the content {identity.hex()}")
        missing = self._missing(account, content)
        with self._database as db:
            db.execute("INSERT OR REPLACE INTO contents (account, id, size, chunks) VALUES (?, ?, ?, ?)",
                       (account.id, identity, size, b"".join(chunks)))
        return missing

    def held(self, account, identity):
        """Returns the content, if this account holds all of it."""
        content = self._announced(account, identity)
        return None if content is None or self._missing(account, content) else content

    def store_chunk(self, account, upload):
        content = self._announced(account, upload.content_id)
        if content is None:
            raise Refused(Result.CONTENT_MISSING, "chunk of a file that no upload check has named")
        for what, said, expected in (
                ("file size", upload.file_size, content.size),
                ("chunk count", upload.chunk_count, len(content.chunks)),
                ("chunk index below the count", upload.index < len(content.chunks), True),
                ("chunk position", upload.position, upload.index * CHUNK),
                ("chunk length", upload.length, content.length_of(upload.index)),
                ("body length", len(upload.data), upload.length),
                ("chunk hash", upload.hash, chunk_hash(upload.data))):
            if said != expected:
                raise Refused(Result.MALFORMED, f"{what} is {said!r}, expected {expected!r}")
        if upload.hash != content.chunks[upload.index]:
            raise Refused(Result.MALFORMED, f"chunk {upload.index} is another one than the upload check named")
        self._write(self._path(account, upload.hash), upload.data)

    def open_chunk(self, account, content, index):
        return open(self._path(account, content.chunks[index]), "rb")

    def _announced(self, account, identity):
        with self._database.reading() as db:
            row = db.execute("SELECT size, chunks FROM contents WHERE account = ? AND id = ?",
                             (account.id, identity)).fetchone()
        return row and Content(row[0], [row[1][at:at + 20] for at in range(0, len(row[1]), 20)])

    def _missing(self, account, content):
        missing = []
        for index, identity in enumerate(content.chunks):
            try:
                length = self._path(account, identity).stat().st_size
            except FileNotFoundError:
                missing.append(index)
                continue
            if length != content.length_of(index):
                raise Refused(Result.CHECK_AGAIN, f"chunk {index} has {length} bytes: the file size is wrong")
        return missing

    def _path(self, account, identity):
        return self._chunks / f"{account.id}-{identity.hex()}"

    def _write(self, path, data):
        """Writes the file atomically, even across a power cut."""
        if not path.exists():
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
        folder = os.open(path.parent, os.O_RDONLY)
        try:
            os.fsync(folder)
        finally:
            os.close(folder)
