/*
 * Checks the parts behind the input one by one and without drawing, from colouring and click
 * positions to pastes, pictures, stored drafts, history and the queue. Tables hold the cases where
 * only input and result differ; the longer tests walk one object or file through several steps, so
 * the order of their lines matters. Tests that write files do so below a home that is created
 * before each test and removed after it.
 */
import { chmodSync, rmSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { SlashCommand } from '../../slashCommands/model/slashCommand.ts';
import { TextBufferStore } from '../textBuffer/useTextBuffer.ts';
import { visualClickToOffset } from './cursorPosition.ts';
import { DoublePress } from './doublePress.ts';
import { buildSegmentsForVisualSlice, parseInputForHighlighting } from './highlighting.ts';
import { addToHistoryFile, readHistoryFile } from './inputHistory.ts';
import { attachImages, classifyPastedImagePaths } from './pastedImages.ts';
import { expandPendingPastePlaceholders, PasteStore } from './pendingPastes.ts';
import { PromptQueue } from './promptQueue.ts';
import { loadPromptStash, savePromptStash } from './promptStash.ts';
import { loadRecentCommands, noteCommandUse } from './recentCommands.ts';
import { buildFinalPrompt, takeOutPictures } from './submitPrompt.ts';

let home: TestHome;
beforeEach(() => {
  home = createTestHome();
  vi.stubEnv('TARN_HOME', home.tarnHome);
});
afterEach(() => {
  vi.unstubAllEnvs();
  home.remove();
});

const HELP: SlashCommand = { name: 'help', description: 'x', kind: 'built-in' };

test.each([
  [
    '/help me with @src/a.ts, ok',
    0,
    [HELP],
    'command:/help default: me with  file:@src/a.ts default:, ok',
  ],
  ['/nothing', 0, [HELP], 'default:/nothing'],
  ['/help', 1, undefined, 'default:/help'],
  ['/help', 0, undefined, 'command:/help'],
  ['see /help', 1, undefined, 'default:see  command:/help'],
  ['', 0, undefined, 'default:'],
  ['😀 @x a@b', 0, undefined, 'default:😀  file:@x default: a@b'],
])('highlighting %j on line %i', (text, index, commands, expected) => {
  const tokens = parseInputForHighlighting(text, index, commands);
  expect(tokens.map(token => `${token.type}:${token.text}`).join(' ')).toBe(expected);
  // Colouring must neither lose nor add a character.
  expect(tokens.map(token => token.text).join('')).toBe(text);
});

test('a row that cuts a mention in two shows both halves as one', () => {
  const tokens = parseInputForHighlighting('see 😀 @src/a.ts now', 0);
  expect(buildSegmentsForVisualSlice(tokens, 4, 10)).toEqual([
    { text: '😀 ', type: 'default' },
    { text: '@src', type: 'file' },
  ]);
  expect(buildSegmentsForVisualSlice(tokens, 3, 3)).toEqual([]);
});

// In the first row 你 fills cells 0 and 1, and the accent is a character without a cell. So cell 1,
// the right half of 你, gives offset 1, and cell 4 gives 4 for the "c". A click far to the right
// lands at the line's end, and a row that does not exist gives undefined.
test.each([
  [0, 0, 0],
  [0, 1, 1],
  [0, 2, 1],
  [0, 4, 4],
  [0, 40, 5],
  [1, 1, 7],
  [2, 0, undefined],
])('a click on row %i, cell %i', (row, cell, offset) => {
  const buffer = new TextBufferStore({
    initialText: '你be\u0301c\nxyz',
    viewportWidth: 40,
    viewportHeight: 9,
  });
  expect(visualClickToOffset(buffer, row, cell)).toBe(offset);
});

test('of two placeholders that begin alike the longer one counts', () => {
  // The second text would go wrong if `$&` were read as a replacement pattern, or if the
  // `[Pasted]` inside it were expanded once more.
  const pastes = new Map([
    ['[Pasted]', 'short'],
    ['[Pasted] #2', '$& [Pasted]'],
  ]);
  expect(expandPendingPastePlaceholders('[Pasted] #2 and [Pasted]', pastes)).toBe(
    '$& [Pasted] and short',
  );
});

// A space separates paths only when a new path start follows, so `/c d/e.JPG` stays whole. For the
// same reason `/a.png and more` is one piece without a picture's ending, and nothing is found.
// Empty input has no pieces and therefore does not count as all pictures.
test.each([
  ['/a/b.png /c d/e.JPG', ['/a/b.png', '/c d/e.JPG'], true],
  ["'/a b/c.png'\n/d\\ e.webp", ['/a b/c.png', '/d e.webp'], true],
  ['/a.png and more', [], false],
  ['@/a.png notes.txt', [], false],
  ['', [], false],
])('the pictures in %j', (pasted, imagePaths, allImages) => {
  expect(classifyPastedImagePaths(pasted)).toEqual({ imagePaths, allImages });
});

test('pictures of earlier prompts are pictures again, files that were named stay words', async () => {
  const picture = path.join(home.project, 'a picture.png');
  writeFileSync(picture, 'x');
  const targetDir = home.project;
  // The same file twice gives two copies, as the index in the name keeps them apart even within
  // one millisecond.
  const attachments = await attachImages([picture, picture], targetDir);
  const draft = { value: 'look', pastes: new PasteStore(), targetDir, shellModeActive: false };
  const { prompt } = buildFinalPrompt({ ...draft, attachments });
  // The prompt stands there twice with two pictures each, hence four attachments. The mention
  // between them names the file in the project, not a copy, and stays text.
  const taken = takeOutPictures(`${prompt}\n\n@a\\ picture.png\n\n${prompt}`, targetDir);
  expect(taken.text).toBe('look\n\n@a\\ picture.png\n\nlook');
  expect(taken.attachments.map(it => it.filename)).toEqual(Array(4).fill('a picture.png'));
  // Only the first copy is deleted, yet the whole prompt then stays as it was.
  rmSync(attachments[0]?.path ?? '');
  expect(takeOutPictures(prompt, targetDir)).toEqual({ text: prompt, attachments: [] });
});

test('a draft is kept for its user alone', () => {
  expect(loadPromptStash(home.project)).toBeUndefined();
  expect(savePromptStash(home.project, 'draft')).toBe(true);
  expect(loadPromptStash(home.project)).toBe('draft');
});

// Without the format line, an odd backslash at the end joins two lines, while two backslashes do
// not. With it, each entry is a JSON string, and a line that cannot be parsed is skipped.
test.each([
  ['one\\\ntwo\r\nthree\n\n', ['one two', 'three']],
  ['ends\\\\\nnext', ['ends\\\\', 'next']],
  ['{"format":2}\n"a\\nb"\nbroken\n"c"\n', ['a\nb', 'c']],
])('the history file %j', async (text, entries) => {
  const file = path.join(home.home, 'history');
  writeFileSync(file, text);
  expect(await readHistoryFile(file)).toEqual(entries);
});

test('the history takes an older file over, keeps secrets out and stays short', async () => {
  const file = path.join(home.home, 'new', 'history');
  expect(await readHistoryFile(file)).toEqual([]);
  await addToHistoryFile(file, 'first');
  // This works only because the call before has created the folder. It also replaces `first` with
  // a file in the older form.
  writeFileSync(file, 'older\n');
  chmodSync(file, 0o644);
  await Promise.all(['ls', 'export API_KEY=abcdef', 'pwd'].map(it => addToHistoryFile(file, it)));
  // Sorted, so that the test does not depend on which of the simultaneous writes came first.
  expect((await readHistoryFile(file)).sort()).toEqual(['ls', 'older', 'pwd']);
  expect(statSync(file).mode & 0o777).toBe(0o600);
  writeFileSync(file, `{"format":2}\n${'"x"\n'.repeat(1_200)}`);
  await addToHistoryFile(file, 'last');
  const entries = await readHistoryFile(file);
  expect([entries.length, entries.at(-1)]).toEqual([1_000, 'last']);
});

test('the commands of the last time are remembered, but not for ever', async () => {
  for (let use = 0; use < 52; use++) await noteCommandUse(`c${use}`, use);
  await noteCommandUse('c10', 100);
  const recent = await loadRecentCommands();
  expect([...recent.keys()].slice(0, 2)).toEqual(['c10', 'c51']);
  expect(recent.size).toBe(50);
});

// Only `a` and `c` are taken: `b` waits for idle, and `e` stands behind a command. Putting them
// back places them in front and marks them as deferred, so a second take finds nothing and the
// next prompt reads a, c, b.
test('waiting prompts join the running turn unless they were told to wait or stand behind a command', () => {
  const queue = new PromptQueue();
  const add = (text: string, kind: 'prompt' | 'command' | 'shell', deferUntilIdle = false) =>
    queue.add({ text, kind, deferUntilIdle });
  add('a', 'prompt');
  add('b', 'prompt', true);
  add('c', 'prompt');
  add('/d', 'command');
  add('e', 'prompt');
  add('f', 'shell');
  const taken = queue.takeForRunningTurn();
  expect(taken.map(({ text }) => text)).toEqual(['a', 'c']);
  queue.putBack(taken);
  expect(queue.takeForRunningTurn()).toEqual([]);
  const next = () => queue.takeNext()?.text;
  expect([next(), next(), next()]).toEqual(['a\n\nc\n\nb', '/d', 'e']);
  expect(queue.takeLastAsText()).toBe('!f');
});

test('what waits comes back in pieces that mean the same as before', () => {
  const queue = new PromptQueue();
  for (const text of ['a', '!b', 'c', 'd']) {
    const isForShell = text.startsWith('!');
    queue.add({
      kind: isForShell ? 'shell' : 'prompt',
      deferUntilIdle: false,
      text: isForShell ? text.slice(1) : text,
    });
  }
  const takeBack = () => queue.takeLastAsText();
  // The last command or shell line is a border: first all prompts behind it come back, then the
  // line itself with its "!", then what stood before it.
  expect([takeBack(), takeBack(), takeBack(), takeBack()]).toEqual(['c\n\nd', '!b', 'a', '']);
});

test('only two presses in a row are a double one', () => {
  const escapes = new DoublePress();
  // The second press uses up the pair, so the third counts as a first one again.
  expect([escapes.press(), escapes.press(), escapes.press()]).toEqual([false, true, false]);
  escapes.forget();
  expect(escapes.press()).toBe(false);
  escapes.forget();
});
