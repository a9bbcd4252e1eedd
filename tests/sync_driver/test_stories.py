"""A few short random stories. story.py plays long ones, and any of these again by its seed."""

import os
import unittest
from concurrent.futures import ThreadPoolExecutor

import story

COUNT, STEPS, MEMBERS = 4, 30, 2


class Stories(unittest.TestCase):
    def test_random_seeds(self):
        seeds = [int.from_bytes(os.urandom(4), "big") for _ in range(COUNT)]
        with ThreadPoolExecutor(COUNT) as players:
            told = list(players.map(lambda seed: story.tell(seed, STEPS, MEMBERS), seeds))
        for seed, (text, failure) in zip(seeds, told):
            with self.subTest(seed=seed, steps=STEPS, members=MEMBERS):
                self.assertIsNone(failure, text)


if __name__ == "__main__":
    unittest.main()
