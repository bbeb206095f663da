/*
 * Drives the text buffer as a user would, through pastes, typed chunks, keys and scrolling, then
 * reads back text, cursor and first visible row. Each test builds its own buffer, so none depends
 * on another. The last one leaves the buffer and loads the word rules afresh under a replaced
 * `Intl`.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { TextBufferStore } from './useTextBuffer.ts';

/**
 * Stands in for the disk: a pasted path becomes a mention only if it is listed here.
 */
const files = new Set(['/home/me/my file.txt', 'src/a.ts', 'src/b.ts', '/pic/(1).png']);

function createBuffer(initialText = '', shellModeActive = false): TextBufferStore {
  return new TextBufferStore({
    initialText,
    viewportWidth: 40,
    viewportHeight: 10,
    isValidPath: path => files.has(path),
    shellModeActive,
  });
}

// A paste turns into mentions only as a whole. In `src/a.ts is broken` the first token is a file,
// but `is` doesn't look like a path, so the text stays untouched.
test.each([
  ["'/home/me/my file.txt'", '@/home/me/my\\ file.txt '],
  ['/home/me/my\\ file.txt', '@/home/me/my\\ file.txt '],
  ['src/a.ts\nsrc/b.ts', '@src/a.ts @src/b.ts '],
  ['src/a.ts src/b.ts', '@src/a.ts @src/b.ts '],
  ['/pic/\\(1\\).png', '@/pic/\\(1\\).png '],
  ['src/a.ts\nbegins with a comment', 'src/a.ts\nbegins with a comment'],
  ['src/a.ts is broken', 'src/a.ts is broken'],
  ['src/missing.ts', 'src/missing.ts'],
  ['a\r\nb\rc\td', 'a\nb\nc\td'],
  ['x\x1b]0;title\x07y', 'x]0;titley'],
])('pasting %j', (pasted, text) => {
  const buffer = createBuffer();
  buffer.insert(pasted, { paste: true });
  expect(buffer.text).toBe(text);
});

test('in shell mode a path stays a path', () => {
  const buffer = createBuffer('', true);
  buffer.insert('src/a.ts', { paste: true });
  expect(buffer.text).toBe('src/a.ts');
});

// The DEL character acts as a backspace within the chunk and takes the `b` before it.
test('a typed chunk may hold deletions', () => {
  const buffer = createBuffer();
  buffer.insert('ab\x7fc');
  expect(buffer.text).toBe('ac');
});

const key = (name: string, more: object = {}) => ({
  name,
  ctrl: false,
  meta: false,
  shift: false,
  paste: false,
  sequence: '',
  ...more,
});

test('words are those of the language, and a character is what the eye takes for one', () => {
  const buffer = createBuffer('我们喜欢编程 hello-world 👨‍👩‍👧!');
  buffer.handleInput(key('left', { meta: true }));
  // Columns 0 to 5 are the Chinese characters, 6 the blank, 7 to 11 `hello`, 12 the hyphen, so
  // `world` starts at 13. The emoji and `!` are skipped on the way.
  expect(buffer.cursor).toEqual([0, 13]);
  buffer.handleInput(key('w', { ctrl: true }));
  expect(buffer.text).toBe('我们喜欢编程 world 👨‍👩‍👧!');
  buffer.moveTo(0, 0);
  buffer.handleInput(key('f', { meta: true }));
  // The first Chinese word has two characters, though no blank follows it.
  expect(buffer.cursor).toEqual([0, 2]);
  buffer.handleInput(key('end'));
  buffer.handleInput(key('backspace'));
  // The second backspace removes the family emoji whole, although it is several code points joined
  // together.
  buffer.handleInput(key('backspace'));
  expect(buffer.text).toBe('我们喜欢编程 world ');
});

// Two steps left of the end of `abcdefgh` is screen column 6. The line `x` is too short and holds
// the cursor at 1, but 6 is remembered: three wide characters of two cells each make index 3.
test('going up and down keeps to the column of the screen', () => {
  const buffer = createBuffer('你好你好\nx\nabcdefgh');
  for (const name of ['left', 'left']) buffer.handleInput(key(name));
  buffer.handleInput(key('up'));
  expect(buffer.cursor).toEqual([1, 1]);
  buffer.handleInput(key('up'));
  expect(buffer.cursor).toEqual([0, 3]);
});

// With 30 rows and 10 visible, a cursor on row 29 puts row 20 on top. Moving to row 3 scrolls up
// just far enough, and emptied text must not leave the old offset behind.
test('the view follows the cursor', () => {
  const buffer = createBuffer(Array.from({ length: 30 }, (_, row) => `${row}`).join('\n'));
  buffer.scroll(10);
  expect(buffer.visualScrollRow).toBe(20);
  buffer.moveTo(3, 0);
  buffer.scroll(10);
  expect(buffer.visualScrollRow).toBe(3);
  buffer.setText('');
  buffer.scroll(10);
  expect(buffer.visualScrollRow).toBe(0);
});

afterEach(() => {
  vi.unstubAllGlobals();
});

test('a platform without a segmenter gets words by simple rules', async () => {
  const { Segmenter } = Intl;
  class WithoutWords extends Segmenter {
    constructor(locale?: string, options?: Intl.SegmenterOptions) {
      // Only word splitting fails; splitting into characters still works.
      if (options?.granularity === 'word') throw new RangeError('No dictionary.');
      super(locale, options);
    }
  }
  // Inherits from the real `Intl`, so everything but `Segmenter` stays available.
  vi.stubGlobal('Intl', Object.create(Intl, { Segmenter: { value: WithoutWords } }));
  // Without this the import could return a module already loaded with the real segmenter.
  vi.resetModules();
  const { findWordEnd, findWordEndFallback, findWordStart } = await import('./wordSegmenter.ts');
  expect(findWordEndFallback([...'ab cd'], 0)).toBe(2);
  expect(findWordEndFallback([...'你好吗'], 0)).toBe(1);
  // From 2 the comma and blank are skipped and the Cyrillic word ends at 10, where the change of
  // script cuts it off from the Chinese character.
  expect([0, 2, 4].map(column => findWordEnd('ab, Привет你', column))).toEqual([2, 10, 10]);
  expect(findWordStart('ab, cd', 6)).toBe(4);
  // Already at the start of `cd`, so it goes back to the word before.
  expect(findWordStart('ab, cd', 4)).toBe(0);
});
