/*
 * Drives an `InputDecoder` with strings as the terminal would send them and collects its events in
 * four arrays, which start empty for each test. Time is faked, because the decoder settles
 * unfinished sequences, held backslashes and pastes by timers: a test reads, moves the clock, then
 * compares. Keys are mostly compared as short descriptions such as `ctrl+up`, so a row shows name
 * and modifiers but not the exact sequence.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { InputDecoder } from './inputDecoder.ts';
import type { KeypressEvent } from './keypressEvent.ts';
import type { TerminalMouseEvent } from './mouseReports.ts';

let keys: KeypressEvent[];
let mouse: TerminalMouseEvent[];
let focus: boolean[];
let overflows: string[];
let decoder: InputDecoder;

beforeEach(() => {
  vi.useFakeTimers();
  [keys, mouse, focus, overflows] = [[], [], [], []];
  // Without options `marksPastes` answers false, so text with something behind a line break counts
  // as a paste here.
  decoder = new InputDecoder({
    onKey: key => keys.push(key),
    onMouse: event => mouse.push(event),
    onFocus: isFocused => focus.push(isFocused),
    onOverflow: (length, sequence) => overflows.push(`${length} ${sequence.slice(0, 4)}`),
  });
});
afterEach(() => vi.useRealTimers());

const read = (text: string) => decoder.read(Buffer.from(text));

/**
 * A black flag, tag characters that spell `gbsct`, and the closing tag. A paste has to keep these
 * tags although it drops loose ones.
 */
const SCOTLAND = '\u{1f3f4}\u{e0067}\u{e0062}\u{e0073}\u{e0063}\u{e0074}\u{e007f}';

/** "ctrl+shift+up", "paste:text"; a key without a name by what it writes. */
function describeKey({ name, sequence, paste, ctrl, meta, shift }: KeypressEvent): string {
  if (paste) return `paste:${sequence}`;
  const modifiers = [ctrl && 'ctrl', meta && 'meta', shift && 'shift'].filter(Boolean);
  return [...modifiers, name || sequence].join('+');
}
const described = () => keys.map(describeKey);

test.each([
  ['aB!', ['a', 'shift+b', '!']],
  ['\r', ['return']],
  ['\t\x7f\b', ['tab', 'backspace', 'backspace']],
  ['\n', ['ctrl+j']],
  ['\x03\0\x1f', ['ctrl+c', 'ctrl+space', 'ctrl+_']],
  ['\x1b[A\x1bOB\x1b[H\x1b[4~\x1b[5~\x1b[3~', ['up', 'down', 'home', 'end', 'pageup', 'delete']],
  ['\x1b[Z\x1b[[A\x1bOQ', ['shift+tab', 'f1', 'f2']],
  ['\x1b[1;5C\x1b[1;2A\x1b[3;3~', ['ctrl+right', 'shift+up', 'meta+delete']],
  ['\x1b[1;129A', ['up']],
  ['\x1bb\x1b\r\x1bü\x1b\x1b[D', ['meta+b', 'meta+return', 'meta+\x1bü', 'meta+left']],
  ['\x1b\x1b', ['escape', 'escape']],
  ['\x1b[97;5u\x1b[13;2u\x1b[27u\x1b[57414u', ['ctrl+a', 'shift+return', 'escape', 'return']],
  ['\x1b[27;2;13~\x1b[27;5;9~', ['shift+return', 'ctrl+tab']],
  ['\x1b[57400u\x1b[252u', ['1', 'ü']],
  // Ctrl+C on a Cyrillic and a German keyboard, Alt+F on a Greek one, Ctrl+C with Num Lock.
  [
    '\x1b[1089::99;5u\x1b[252::91;5u\x1b[966::102;3u\x1b[99;133u',
    ['ctrl+c', 'ctrl+ü', 'meta+f', 'ctrl+c'],
  ],
  ['\x1b[1089::99u\x1b[65:97;2u', ['с', 'shift+a']],
  ['\x1b[98;9ua', ['a']],
  ['\x1b[97;1:3u\x1b[57441u\x1b[1;1:3A', []],
  ['\\\rx', ['paste:\\\rx']],
  // Words that only a model would read, and a flag.
  [
    `\x1b[200~a\u{e0001}${'\u{e0064}\u{e0065}'.repeat(9)}\x1b[201~\x1b[200~${SCOTLAND}\x1b[201~`,
    ['paste:a', `paste:${SCOTLAND}`],
  ],
  ['\\\r', ['shift+return']],
  ['\\\r\n', ['shift+return']],
  ['\\', ['\\']],
  ['\\a', ['\\', 'a']],
  // Answers of the terminal, and sequences of no key.
  ['a\x1b]11;rgb:0/0/0\x07b\x1b]11;rgb:0/0/0\x1b\\c', ['a', 'b', 'c']],
  ['\x1b[?1u\x1b[?62;22c\x1bP>|name\x1b\\\x1b_Gi=1;OK\x1b\\x', ['x']],
  ['\x1b_1\r\x1b\\\x1bP\n\x03\x1b\\\x1b^y\r\x07\x1bXy\r\x1b\\x', ['x']],
  ['\x1b_\r', ['meta+\x1b_', 'return']],
  ['\x1b[8;24;80t\x1b[5;10R\x1b[99~x', ['x']],
])('%j', (text, expected) => {
  read(text);
  // 60 ms outlast the 50 ms of an unfinished key, the 20 ms of an unmarked paste and the 5 ms of a
  // held backslash.
  vi.advanceTimersByTime(60);
  expect(described()).toEqual(expected);
});

// Descriptions prefer the name, so only the sequence shows that `\x1b[97;2u` writes `A`.
test('a key that writes a character says so, however the terminal sent it', () => {
  read('\x1b[57400u\x1b[65;2u\x1b[97;2u ü');
  expect(keys.map(({ sequence }) => sequence)).toEqual(['1', 'A', 'A', ' ', 'ü']);
});

test.each([
  '\x1b[A',
  '\x1b[13;2u',
  'ü',
  '😀',
  '\x1bü',
  '\x1b[?62;22c',
  '\x1b[<0;1;2M',
  '\x1b[I',
  '\x1b_1\ry\r\x1b\\',
])('%j means the same in pieces', text => {
  read(text);
  // Copies, because the next line empties the very arrays that the decoder's listener fills.
  const whole = [described(), [...mouse], [...focus]];
  [keys.length, mouse.length, focus.length] = [0, 0, 0];
  for (const byte of Buffer.from(text)) {
    decoder.read(Buffer.of(byte));
    // Each byte starts the wait anew, so 10 ms between bytes never reach the limit of 50 ms,
    // however long the sequence is.
    vi.advanceTimersByTime(10);
  }
  expect([described(), mouse, focus]).toEqual(whole);
});

test('Escape waits 50 ms, and not at all when another sequence follows', () => {
  read('\x1b');
  vi.advanceTimersByTime(49);
  expect(described()).toEqual([]);
  vi.advanceTimersByTime(1);
  expect(described()).toEqual(['escape']);
  read('\x1b');
  // The new read begins with Escape while a lone one is pending, so the old one is given up first.
  // In a single read the same bytes would be Alt and an arrow.
  read('\x1b[A');
  expect(described()).toEqual(['escape', 'escape', 'up']);
});

// `\x1b[12;` is more than Escape and one character, so it is dropped after 50 ms. `\x1b[` and
// `\x1b]` are complete chords by then.
test('an unfinished key is given up, a chord of Alt is not', () => {
  read('\x1b[12;');
  vi.advanceTimersByTime(50);
  read('a');
  read('\x1b[');
  vi.advanceTimersByTime(50);
  read('\x1b]');
  vi.advanceTimersByTime(50);
  expect(described()).toEqual(['a', 'meta+\x1b[', 'meta+\x1b]']);
});

test('a string may be long and come in pieces, and keys behind one without an end still count', () => {
  for (const piece of ['\x1b_a\r', 'b\r'.repeat(99), '\r', 'c\x1b', '\\']) read(piece);
  vi.advanceTimersByTime(2000);
  expect(described()).toEqual([]);
  // This string gets no end. The return restarts the 50 ms, after which `\x1b_1` is dropped and
  // the return behind it is decoded by itself.
  read('\x1b_');
  read('1');
  vi.advanceTimersByTime(40);
  read('\r');
  vi.advanceTimersByTime(50);
  expect(described()).toEqual(['return']);
});

test('a key without an end is reported and dropped', () => {
  // Two bytes of introducer and 130 digits make 132, above the limit of 128. Giving them up
  // empties the pending bytes, so the `a` starts afresh.
  read(`\x1b[${'1'.repeat(130)}`);
  read('a');
  expect(overflows).toEqual(['132 \x1b[11']);
  expect(described()).toEqual(['a']);
});

test('mouse and focus reports are no keys', () => {
  // The second report is in the older form, where 32 is added to each value: `!` is 33 and means
  // column 1.
  read('\x1b[<0;10;5M\x1b[M !!\x1b[<35;1;1M\x1b[O\x1b[I');
  expect(mouse.map(({ name, col }) => `${name} ${col}`)).toEqual([
    'left-press 10',
    'left-press 1',
    'move 1',
  ]);
  expect(focus).toEqual([false, true]);
  expect(keys).toEqual([]);
});

describe('pastes without markers', () => {
  // What counts is text behind a line break, or more than 64 printable characters. `\r\n` is
  // folded into one return first, so nothing follows it.
  test.each([
    ['a\rb', true],
    ['\r\r', true],
    ['x'.repeat(65), true],
    ['x'.repeat(64), false],
    ['abc\r', false],
    ['\r\n', false],
  ])('%j: %s', (text, isPaste) => {
    read(text);
    vi.advanceTimersByTime(20);
    expect(keys[0]?.paste).toBe(isPaste);
  });

  test('are none where the terminal marks them: a slow line delivers several keys at once', () => {
    const listener = { onKey: (key: KeypressEvent) => keys.push(key) };
    const others = { onMouse() {}, onFocus() {}, onOverflow() {} };
    decoder = new InputDecoder({ ...listener, ...others }, { marksPastes: () => true });
    // Without the option this read would be one unmarked paste, and its return would not be a key.
    read('/a\rbc');
    read('\x1b[200~a\rb\x1b[201~\r');
    expect(described()).toEqual(['/', 'a', 'return', 'b', 'c', 'paste:a\rb', 'return']);
  });

  test('end with 20 ms of silence or with a key', () => {
    read('a\rb');
    vi.advanceTimersByTime(19);
    // Alone this would be Enter, but an unmarked paste is open and takes it in. Each read restarts
    // the 20 ms, so 38 ms pass without ending it.
    read('\r');
    vi.advanceTimersByTime(19);
    read('c\x1b[A');
    expect(described()).toEqual(['paste:a\rb\rc', 'up']);
    read('\r');
    expect(described().at(-1)).toBe('return');
  });
});

describe('a paste whose end does not come', () => {
  // After 1000 ms without input the text is delivered, but the decoder stays inside the paste and
  // waits for its end marker.
  beforeEach(() => {
    read('\x1b[200~one\r');
    vi.advanceTimersByTime(1000);
    expect(described()).toEqual(['paste:one\r']);
  });

  test('still takes in a late rest', () => {
    read('two\rthree');
    read('\x1b[201~\r');
    expect(described().slice(1)).toEqual(['paste:two\rthree', 'return']);
  });

  // Nothing came since the overdue delivery, so the end marker finds no text and must not report a
  // second, empty paste.
  test('is delivered once when its end marker comes alone', () => {
    read('\x1b[201~');
    expect(keys).toHaveLength(1);
  });

  // A read that holds exactly one key leaves the overdue paste at once. A lone Escape may still
  // begin the end marker, so it leaves only after 50 ms.
  test.each([
    ['x', 'x'],
    ['\r', 'return'],
    ['\x1b[A', 'up'],
    ['\x1b', 'escape'],
  ])('ends with the key %j', (text, name) => {
    read(text);
    vi.advanceTimersByTime(50);
    read('y');
    expect(described().slice(1)).toEqual([name, 'y']);
  });
});

test('closing delivers an open paste once and leaves no timer', () => {
  read('\x1b[200~open');
  decoder.close();
  expect(described()).toEqual(['paste:open']);
  // A timer left running could deliver into an interface that is already gone.
  expect(vi.getTimerCount()).toBe(0);
});

// Unlike an overdue paste, this one has delivered nothing yet, so its end marker makes an event
// even without text.
test('an empty paste is an event: the clipboard may hold an image', () => {
  read('\x1b[200~\x1b[201~');
  expect(described()).toEqual(['paste:']);
});
