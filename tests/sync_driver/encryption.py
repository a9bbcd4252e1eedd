"""Encrypted folders (fscrypt). While one is locked, the kernel scrambles its names, and finds none of the real ones."""

import contextlib
import fcntl
import os
import struct
import subprocess

SET_POLICY, ADD_KEY, REMOVE_KEY = 0x800C6613, 0xC0506617, 0xC0406618  # linux/fscrypt.h
BY_IDENTIFIER = 2
POLICY_2, AES_256_XTS, AES_256_CTS, PAD_32 = 2, 1, 4, 3


class EncryptedFolder:
    """A new folder, which is unlocked at first."""

    def __init__(self, path):
        path.mkdir(parents=True)
        self._volume = path.parent
        self._unlock()
        policy = struct.pack("BBBBB3s16s", POLICY_2, AES_256_XTS, AES_256_CTS, PAD_32, 0, b"", self._key)
        _control(path, SET_POLICY, policy)

    @contextlib.contextmanager
    def locked(self):
        subprocess.run(["sync", "--file-system", self._volume], check=True)  # only what is on the disk can be locked
        _control(self._volume, REMOVE_KEY, bytearray(struct.pack("II32sI20s", BY_IDENTIFIER, 0, self._key, 0, b"")))
        yield
        self._unlock()

    def _unlock(self):
        argument = bytearray(struct.pack("II32sII32s", BY_IDENTIFIER, 0, b"", 64, 0, b"") + bytes(range(64)))
        _control(self._volume, ADD_KEY, argument)
        self._key = bytes(argument[8:24])  # an identifier, which the kernel computes


def _control(folder, request, argument):
    descriptor = os.open(folder, os.O_RDONLY)
    try:
        fcntl.ioctl(descriptor, request, argument)
    finally:
        os.close(descriptor)
