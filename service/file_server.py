"""The file server: receives the chunks of changed files, and serves files and ranges of them.

Its requests carry the session with them: chunk uploads in their cookies, downloads in the query of their URL.
"""

import re
import struct

from contents import CHUNK, ChunkUpload
from wire import Refused, Result

# The name of the file may hold "&" and "=" too, so the fields around it are found by their positions.
DOWNLOAD = re.compile("gcid=(?P<gcid>[^&]*)&fn=.*&userid=(?P<userid>[^&]*)&sessionid=(?P<sessionid>[^&]*)"
                      "(&pc=check_error)?")


class FileServer:
    def __init__(self, accounts, tree, contents, missing_files):
        self._accounts = accounts
        self._tree = tree
        self._contents = contents
        self._missing_files = missing_files

    def expect_chunk(self, cookies):
        """Refuses a chunk before it is read if its sender has no session, or if the disk has no room for it."""
        self._account(_fields(cookies))
        if not self._contents.has_room():
            raise Refused(Result.CHUNK_OVER_QUOTA, "the disk is almost full")

    def store(self, cookies, data):
        """One chunk, with the metadata in its cookies."""
        fields = _fields(cookies)
        account = self._account(fields)
        upload = ChunkUpload(
            content_id=_octets(fields, "gcid"), file_size=_number(fields, "filesize"),
            chunk_count=_number(fields, "chunkCount"), index=_number(fields, "chunkIndex"),
            position=_number(fields, "pos"), hash=_octets(fields, "chunkCid"),
            length=_number(fields, "chunkLength"), data=data)
        if not self._tree.could_take(account, upload.file_size):
            raise Refused(Result.CHUNK_OVER_QUOTA)
        self._contents.store_chunk(account, upload)

    def find(self, query):
        """Returns the account and the content that a download asks for."""
        match = DOWNLOAD.fullmatch(query)
        if not match:
            raise Refused(Result.MALFORMED, "no download query")
        fields = match.groupdict()
        account = self._account(fields)
        identity = _octets(fields, "gcid")
        content = self._contents.held(account, identity)
        if content is None:
            self._missing_files.note_asked(account, identity)
            raise Refused(Result.CONTENT_MISSING)
        return account, content

    def pieces(self, account, content, start, end):
        """Yields (open file, offset, count) for the bytes from start up to end."""
        while start < end:
            index, offset = divmod(start, CHUNK)
            count = min(content.length_of(index) - offset, end - start)
            with self._contents.open_chunk(account, content, index) as file:
                yield file, offset, count
            start += count

    def _account(self, fields):
        account = self._accounts.with_id(_number(fields, "userid"))
        self._accounts.check_session(account, _octets(fields, "sessionid"))
        return account


def result_body(result):
    """Returns the answer to a chunk: a list of pairs, little-endian, with one pair in it."""
    value = b"%d" % result
    return struct.pack("<II6sI", 1, 6, b"result", len(value)) + value


def _fields(cookies):
    return dict(each.strip().split("=", 1) for each in cookies.split(";") if "=" in each)


def _number(fields, name):
    value = fields.get(name, "")
    if not (value.isascii() and value.isdigit() and len(value) <= 20):
        raise Refused(Result.MALFORMED, f"{name} is no number")
    return int(value)


def _octets(fields, name):
    try:
        return bytes.fromhex(fields.get(name, ""))
    except ValueError as error:
        raise Refused(Result.MALFORMED, f"{name} is not hexadecimal") from error
