/*
 * Sends raw bytes to a small probe program in a terminal and checks which key, paste and mouse
 * events come out. The probe writes its events as lines of JSON to a file, which `readEvents`
 * parses again on each call. A test calls `start` before it writes anything, and most finish with
 * `collect`, which waits for the expected number of events, ends the probe with Ctrl+Q and checks
 * that the terminal's modes are restored. The built program and the folder serve all tests, while
 * the event file is removed before each one and `start` sets a new terminal.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import {
  startTerminal,
  type TerminalDriver,
  type TerminalOptions,
} from '@tarn-code/testkit/terminal/terminalDriver';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { allowedNow } from './support/busyMachine.ts';
import { buildScript } from './support/runScript.ts';

/**
 * The open index lets a test match further fields, such as `shift`, without listing them here.
 */
interface ProbeEvent {
  name?: string;
  paste?: boolean;
  sequence?: string;
  background?: string;
  [field: string]: unknown;
}

let program: string;
let folder: string;
let file: string;
let terminal: TerminalDriver;

// The probe is built once, as building it for each test would only cost time.
beforeAll(async () => {
  program = buildScript('e2e/support/keyProbe.tsx');
  folder = mkdtempSync(join(tmpdir(), 'tarn-keys-'));
});
beforeEach(() => {
  file = join(folder, 'events.jsonl');
  // Events of the test before would be counted otherwise. `force` covers the first test, when
  // there is no file yet.
  rmSync(file, { force: true });
});
afterEach(() => terminal.close());
afterAll(() => rmSync(folder, { recursive: true }));

/** With a delay, the probe only captures what is typed for as long. */
async function start(delayMs = 0, traits: TerminalOptions['terminal'] = {}): Promise<void> {
  // Also as on a build machine, where the toolkit by itself would draw nothing.
  const env = { ...process.env, CI: '1', NODE_ENV: 'production', COLORFGBG: undefined };
  terminal = startTerminal(process.execPath, [program, file, String(delayMs)], {
    env,
    terminal: traits,
  });
  // With a delay the probe reports 'capturing' before its interface exists, which lets a test type
  // into that gap.
  await terminal.waitForText(delayMs > 0 ? 'capturing' : 'ready');
}

function readEvents(): ProbeEvent[] {
  // The file may not exist until the probe has something to write, and that counts as no events.
  if (!existsSync(file)) return [];
  // What follows the last line break is either empty or a line that is still being written, and
  // JSON.parse would fail on half a line.
  const lines = readFileSync(file, 'utf8').split('\n').slice(0, -1);
  return lines.map((line): ProbeEvent => JSON.parse(line)).filter(event => !event.background);
}

/** All events up to a last key that is pressed when `count` of them are there. */
async function collect(count: number): Promise<ProbeEvent[]> {
  // Running out of time throws nothing here. The test's own comparison then fails and shows which
  // events did arrive.
  const end = Date.now() + 20_000;
  while (readEvents().length < count && Date.now() < end) await wait(2);
  terminal.press('ctrl+q');
  expect(await terminal.exit()).toMatchObject({ code: 0, modesLeft: [] });
  // The last event is the Ctrl+Q pressed above, so it is cut off.
  return readEvents().slice(0, -1);
}

const sequences = (events: ProbeEvent[]) => events.map(({ sequence }) => sequence);

describe('before the interface is there', () => {
  test('typed keys wait for it, and answers of the terminal are no keys', async () => {
    await start(300);
    terminal.write('abc');
    terminal.write('\x1b[A');
    terminal.write('ü漢😀');
    await terminal.waitForText('ready');
    // Seven events: three letters, one arrow key and three characters outside ASCII, which have an
    // empty name and are told apart by their sequence.
    const events = await collect(7);
    expect(events.map(({ name }) => name)).toEqual(['a', 'b', 'c', 'up', '', '', '']);
    expect(sequences(events)).toEqual(['a', 'b', 'c', '\x1b[A', 'ü', '漢', '😀']);
  });

  test('a line break that was typed in time is a key', async () => {
    await start(200);
    terminal.write('one\rtwo\r');
    await terminal.waitForText('ready');
    // Eight keys: 3 + 1 + 3 + 1. Taken for a paste, the text would come as fewer events with no
    // return among them.
    expect((await collect(8)).filter(({ name }) => name === 'return')).toHaveLength(2);
  });

  // The same key in two encodings: the plain control byte, and the extended form with code 99 for
  // "c" and modifier 5, which is 1 + 4 for Ctrl. The exit code 130 is 128 + 2, as after SIGINT.
  test.each(['\x03', '\x1b[99;5u'])('Ctrl+C ends the program (%j)', async key => {
    await start(5000);
    terminal.write(key);
    expect(await terminal.exit()).toMatchObject({ code: 130, modesLeft: [] });
  });
});

// The delays put the signal at different moments: with the interface up, shortly before it, and
// long before it.
test.each([0, 100, 5000])(
  'a program that is killed while it starts leaves the terminal as it was (%d ms)',
  async delay => {
    await start(delay);
    terminal.kill('SIGTERM');
    expect(await terminal.exit()).toMatchObject({ signal: 15, modesLeft: [] });
  },
);

describe('a paste', () => {
  // One round has 30 UTF-16 units, so the text has 990,000 of them, and about 1.15 million bytes
  // in UTF-8.
  const TEXT = 'mixed ü漢😀 text\r\tand "more" \\\r'.repeat(33_000);

  test('comes as one event, wherever the reads cut it', async () => {
    await start();
    const small = 'ü\r漢\r';
    const bytes = Buffer.from(`\x1b[200~${small}\x1b[201~`);
    // The text takes 7 bytes and each marker 6, so there are 19 bytes and 18 places to cut. Some
    // lie inside a marker, others inside a character of several bytes.
    for (let cut = 1; cut < bytes.length; cut++) {
      await terminal.writeInPieces(bytes, [cut]);
    }
    const events = await collect(bytes.length - 1);
    expect(events).toHaveLength(bytes.length - 1);
    expect(new Set(sequences(events))).toEqual(new Set([small]));
  });

  test('of a megabyte with markers', async () => {
    await start();
    terminal.write(`\x1b[200~${TEXT}\x1b[201~`);
    const events = await collect(1);
    expect(events).toHaveLength(1);
    expect(events[0]?.paste).toBe(true);
    // Comparing to a boolean keeps a failure from printing a megabyte of text.
    expect(events[0]?.sequence === TEXT).toBe(true);
  });

  test('of a megabyte without markers', async () => {
    await start();
    terminal.write(TEXT);
    // Only silence ends such a paste, and a busy machine may fall silent in its middle.
    const received = () => sequences(readEvents()).join('');
    // Ctrl+Q must not be pressed before the last character has come through, or the rest would be
    // lost.
    await expect.poll(() => received().length).toBe(TEXT.length);
    const events = await collect(1);
    expect(events[0]?.paste).toBe(true);
    expect(events.length).toBeLessThan(100);
    expect(sequences(events).join('') === TEXT).toBe(true);
  });
});

test('Escape, a key in pieces, a drag and a look away', async () => {
  await start();
  const startedAt = Date.now();
  terminal.write('\x1b');
  while (readEvents().length === 0) await wait(2);
  // A lone Escape could also be the first byte of a longer sequence, so it is reported only after
  // a short wait, and this bounds that wait.
  expect(Date.now() - startedAt).toBeLessThan(allowedNow(500));
  terminal.write('\x1b\x1b');
  while (readEvents().length < 3) await wait(2);
  // Code 13 is Return and modifier 2 is 1 + 1 for Shift. Its pieces must not be read as an Escape
  // followed by typed characters.
  await terminal.writeInPieces('\x1b[13;2u', [2, 4]);
  // Mouse reports: button 0 goes down, two moves follow with 32 added for motion, and the small
  // "m" at the end is the release.
  terminal.write('\x1b[<0;10;5M\x1b[<32;11;5M\x1b[<32;12;5M\x1b[<0;12;5m');
  // The terminal reports that it has lost the focus. The probe shows this on its screen, and it
  // must not appear among the eight events below.
  terminal.write('\x1b[O');
  await terminal.waitForText('elsewhere');
  const events = await collect(8);
  expect(events.map(({ name }) => name)).toEqual([
    'escape',
    'escape',
    'escape',
    'return',
    'left-press',
    'move',
    'move',
    'left-release',
  ]);
  expect(events[3]).toMatchObject({ shift: true });
});
