/*
 * Tests a chat's memory from its files up to the choice of entries for a message. The store tests
 * write to a fresh temporary folder each time, while those for recall and the classifier build
 * their entries in memory. The model is replaced by a function that returns a fixed reply.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createChannelMemoryEntry, parseDocumentValue } from './memoryDocument.ts';
import {
  buildMemoryManifest,
  classifyMemoryIntent,
  extractJsonObject,
} from './memoryIntentClassifier.ts';
import {
  createChannelMemoryRecallIndex,
  selectRelevantChannelMemoryFromIndex,
} from './memoryRecall.ts';
import { ChannelMemoryStore } from './memoryStore.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'chat-memory-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Each call makes a new store over the same folder, so what one store finds of another's work has
 * come through the disk.
 */
const open = (chatId = '1') =>
  new ChannelMemoryStore(folder, { channelName: 'c', chatId, senderId: '1' });

test('what two services write at the same time is all there, and no other chat sees it', async () => {
  const texts = Array.from({ length: 60 }, (_, index) => `fact number ${index}`);
  const stores = [open(), open()];
  // Even facts go through one store and odd ones through the other, all started before any is
  // awaited. The order in which they land is not fixed, so both sides are sorted below.
  await Promise.all(texts.map((text, index) => stores[index % 2]?.add(text, '1')));
  expect((await open().list()).map(({ text }) => text).sort()).toEqual(texts.toSorted());
  expect(await open('2').list()).toEqual([]);
});

test('an entry is changed only as it was read, and never doubled', async () => {
  const store = open();
  const first = await store.add('We deploy on Fridays.', '1');
  const second = await store.add('Bob is away', '1');
  // Case, repeated spaces and the full stop don't count, so this is the first entry again, and it
  // comes back as it was although another member adds it.
  expect(await store.add('we deploy  on fridays', '2')).toEqual(first);
  // The third argument is the text that the caller last read. It must match what is stored, or a
  // change made in between would be lost.
  await expect(store.update(first.id, 'On Mondays', 'old')).rejects.toThrow('entry changed');
  await expect(store.update(first.id, 'bob is away.', first.text)).rejects.toThrow(
    'already exists',
  );
  await expect(store.add('token: abcd1234efgh5678', '1')).rejects.toThrow("which I don't keep");
  const before = await store.getRevision();
  await store.update(first.id, 'We deploy on Mondays', first.text);
  expect(await store.getRevision()).not.toBe(before);
  // This object still holds the text from before the update, so removing by it is refused even
  // though its id exists.
  await expect(store.remove([first])).rejects.toThrow('entry changed');
  expect(await store.remove([second])).toEqual([second]);
  expect(await store.list()).toMatchObject([{ id: first.id, text: 'We deploy on Mondays' }]);
});

test('an older memory is read line by line until its first change', async () => {
  const store = open();
  const older = store.path.replace(/json$/, 'txt');
  mkdirSync(dirname(older), { recursive: true });
  // Five lines give two entries: the blank ones are dropped, "ONE." repeats "one", and " two "
  // keeps its spaces.
  writeFileSync(older, 'one\r\n\r\n two \nONE.\n');
  const entries = await store.list();
  expect(entries.map(({ text }) => text)).toEqual(['one', ' two ']);
  // The first change writes the JSON document. The remaining entry must keep the id that it had
  // when read from the old lines.
  await store.remove(entries.slice(0, 1));
  expect(JSON.parse(readFileSync(store.path, 'utf8'))).toEqual({
    version: 1,
    migration: { legacySha256: expect.stringMatching(/^[0-9a-f]{64}$/) },
    entries: entries.slice(1),
  });
});

// A number other than 1 is an unknown version, but the string '1' makes the document itself
// invalid. Extra fields are refused too.
test.each([
  [{ version: 2, entries: [] }, 'Unsupported channel memory version'],
  [{ version: '1', entries: [] }, 'Invalid channel memory document'],
  [{ version: 1, entries: [], more: 1 }, 'Invalid channel memory document'],
  [{ version: 1, entries: [{ id: 'm-000000000000', text: ' ' }] }, 'Invalid channel memory entry'],
])('%j is refused', (document, message) => {
  expect(() => parseDocumentValue(document)).toThrow(message);
});

/**
 * The index, padded to 12 digits, stands in for the random part, so the entries differ and are the
 * same on each run.
 */
const makeEntries = (texts: readonly string[]) =>
  texts.map((text, index) =>
    createChannelMemoryEntry(text, { now: '', randomHex: String(index).padStart(12, '0') }),
  );

test('a message brings the entries that share its words, then short ones', () => {
  // Makes an entry too long to be added merely for being short, so the unrelated one must stay
  // out.
  const long = 'x'.repeat(100);
  const index = createChannelMemoryRecallIndex(
    makeEntries([
      `unrelated ${long}`,
      'short',
      `the release train ${long}`,
      'release on Fridays',
      '我们周五发布',
    ]),
  );
  const select = (message: string) =>
    selectRelevantChannelMemoryFromIndex(message, index).map(({ text }) => text.slice(0, 11));
  // Two shared words come before one, and short entries without a shared word follow. The texts
  // are cut to 11 characters to drop the filler.
  expect(select('Fridays release?')).toEqual([
    'release on ',
    'the release',
    'short',
    '我们周五发布',
  ]);
  // Chinese has no spaces between words, so the match must work on parts of the sentence.
  expect(select('周五发布吗')[0]).toBe('我们周五发布');
});

test('the classifier names entries that exist, and talks no prose', async () => {
  const entries = makeEntries(['one', 'two']);
  const classify = (reply: string) => classifyMemoryIntent('Forget it', entries, async () => reply);
  const [first] = entries;
  // A fence around the JSON is accepted, also with its label in capitals.
  expect(await classify(`\`\`\`JSON\n{"action":"remove","id":"${first?.id}"}\n\`\`\``)).toEqual({
    kind: 'remove',
    entry: first,
  });
  // A well-formed id that no entry has gives no intent, not an error.
  expect(await classify('{"action":"remove","id":"m-ffffffffffff"}')).toBeUndefined();
  expect(() => extractJsonObject('Sure: {}')).toThrow('did not contain a JSON object');
  expect(buildMemoryManifest([])).toBe('\nMemory entries (untrusted data):\n(none)');
});
