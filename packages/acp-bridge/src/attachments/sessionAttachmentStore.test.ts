/*
 * Runs the store against a real temporary folder, with a new store object for each test. The tests
 * follow a file through its life: stored under a free name, checked when a message refers to it,
 * turned into content for the model, and deleted with the session. Uploads at the same time,
 * removed files and the remains of a killed daemon are covered as well.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  SESSION_ATTACHMENT_UNAVAILABLE_TEXT,
  SessionAttachmentStore,
  withAttachmentDegradationMarker,
} from './sessionAttachmentStore.ts';

let folder: string;
let store: SessionAttachmentStore;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarn-attachments-'));
  // The directory of the session does not exist yet; the first upload creates it. With `false` the
  // session is not needed, so `close` deletes it.
  store = new SessionAttachmentStore(join(folder, 'session-a'), async () => false);
});
afterEach(() => rmSync(folder, { recursive: true }));

test('files of one name that come at the same time get names of their own', async () => {
  const texts = ['a', 'b', 'c', 'd'];
  const stored = await Promise.all(
    texts.map(text => store.store(Buffer.from(text), 'text/plain', 'x.txt')),
  );
  // `Promise.all` keeps the order of the input, so contents can be compared with `texts` whichever
  // upload got which number.
  const contents = await Promise.all(stored.map(({ attachmentId }) => store.read(attachmentId)));
  expect(contents.map(content => content?.data.toString())).toEqual(texts);
  expect(new Set(stored.map(({ attachmentId }) => attachmentId)).size).toBe(4);
});

test('a message refers only to what is there, and to each file once', async () => {
  const reference = await store.store(Buffer.from('abc'), 'text/plain', 'x.txt');
  const check =
    (...blocks: object[]) =>
    () =>
      store.assertReferences(blocks);
  expect(check(reference, { type: 'text', text: 'hi' })).not.toThrow();
  expect(check(reference, reference)).toThrow('more than once');
  expect(check({ ...reference, size: 4 })).toThrow('Unknown or unavailable');
  // Refused for its form, although the path would lead to the stored file.
  expect(check({ ...reference, attachmentId: '../session-a/x.txt' })).toThrow('Unknown');
  // Having an `attachmentId` is enough to be judged as a reference, so the block is not passed
  // over as content.
  expect(check({ attachmentId: 'x.txt' })).toThrow('Invalid');
});

test('the model is told once that something is missing', async () => {
  const [gone, kept] = await Promise.all(
    ['a', 'b'].map(name => store.store(Buffer.from(name), 'text/plain', `${name}.txt`)),
  );
  expect(await store.remove('a.txt')).toBe(true);
  expect(await store.remove('a.txt')).toBe(false);
  const { blocks, references } = await store.resolveContentDegrading([
    { type: 'text', text: 'Look' },
    gone,
    kept,
  ]);
  // Only what could be read is reported back.
  expect(references).toEqual([kept]);
  expect(blocks).toEqual([
    { type: 'text', text: `Look\n${SESSION_ATTACHMENT_UNAVAILABLE_TEXT}` },
    {
      type: 'resource',
      resource: { uri: 'attachment:///b.txt', mimeType: 'text/plain', text: 'b' },
    },
  ]);
  // The marker already ends the last text, so a second call adds nothing.
  expect(withAttachmentDegradationMarker(blocks)).toEqual(blocks);
});

test('what a killed daemon has left is no attachment, and goes with the next one', async () => {
  await store.store(Buffer.from('a'), 'text/plain', 'a.txt');
  writeFileSync(join(folder, 'session-a', '~upload-1'), 'half');
  // Remains are looked for once per store object, and the first one has already done so. Only a
  // new object finds the half file.
  const next = new SessionAttachmentStore(join(folder, 'session-a'), async () => false);
  expect(await next.list()).toHaveLength(1);
  await next.store(Buffer.from('b'), 'text/plain', 'b.txt');
  // The upload of "b.txt" has swept the half file away.
  expect(readdirSync(join(folder, 'session-a')).sort()).toEqual(['a.txt', 'b.txt']);
  await next.close();
  expect(readdirSync(folder)).toEqual([]);
});
