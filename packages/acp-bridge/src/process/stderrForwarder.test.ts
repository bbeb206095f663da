/*
 * Runs pieces of text through a forwarder while standard error is replaced by a string. Each run
 * keeps apart what was written before the end, what was written in all, and what the diagnostic
 * callback was told, which shows when a line is held back and when it leaves.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createStderrForwarder } from './stderrForwarder.ts';

afterEach(() => vi.restoreAllMocks());

function forward(...pieces: string[]) {
  let log = '';
  vi.spyOn(process.stderr, 'write').mockImplementation(text => {
    log += text;
    return true;
  });
  const told: string[] = [];
  const { onData, onEnd } = createStderrForwarder({
    prefix: '> ',
    onDiagnosticLine: line => told.push(line),
  });
  for (const piece of pieces) onData(piece);
  // Taken before the end, which flushes the unfinished line.
  const before = log;
  onEnd();
  return { before, log, told };
}

test('lines are forwarded whole, and without credentials', () => {
  const { before, log, told } = forward('a', 'b\n\nc', ' password=hunter2');
  expect(before).toBe('> ab\n');
  expect(log).toBe('> ab\n> c password=[redacted]\n');
  expect(told).toEqual(['> ab', '> c password=[redacted]']);
});

test('a blocked agent is told in plain words', () => {
  const { log, told } = forward('[acp] event loop stalled: max 1235ms\n');
  expect(log).toBe('> agent blocked for 1235 ms\n');
  // Only the log gets the plain words; the callback keeps the line as the agent wrote it.
  expect(told).toEqual(['> [acp] event loop stalled: max 1235ms']);
});

test('a line that is too long comes in pieces', () => {
  const { before, told } = forward('x'.repeat(150_000));
  expect(before.match(/x \[truncated\]\n/g)).toHaveLength(2);
  // Two cuts of 65536 leave 18928 characters. The prefix adds 2 to each piece, and the mark of a
  // cut adds 12.
  expect(told.map(({ length }) => length)).toEqual([65_550, 65_550, 18_930]);
});

const KEY = `password=${'k3y'.repeat(20)}`;

test.each([65_470, 65_500, 65_536, 69_600, 69_630])(
  'a key around the character %d is masked, even when it arrives in halves',
  start => {
    const text = `${'x '.repeat(start / 2)}${KEY} ${'y '.repeat(5_000)}`;
    // More than 69632 held characters force a cut, so a first piece of 69633 is just enough. With
    // the key at 69630 that piece ends in `pas`, which nothing can recognise yet; it has to stay
    // unmasked until the rest arrives.
    for (const cut of [0, 69_633, 69_650]) {
      expect(forward(text.slice(0, cut), text.slice(cut)).log).not.toContain('k3y');
    }
  },
);
