/*
 * Runs the workspace file system on a real temporary folder and checks the helpers around it with
 * tables of inputs. The only disk call that is replaced is `link`, which a flag can make fail as
 * on a disk without hard links. Each test has its own root, and the flag is set back afterwards,
 * because the mock stays in place for the whole file. The races start several operations without
 * awaiting them, so that they meet in the locks and guards.
 */
import { mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, statSync } from 'node:fs';
import type * as fs from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { hashContent } from '@tarn-code/acp-bridge/files/contentHash';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fitFilenameToByteCap } from '../routes/files/fitFilename.ts';
import { parsePagination } from '../routes/files/workspaceGit.ts';
import { createWorkspaceGenerationGuard } from '../workspaces/generationGuard.ts';
import { hasSuspiciousPathPattern, parseNewFileModePolicy } from './pathPolicy.ts';
import { assertCursorMatchesFile, decodeTextCursor, encodeTextCursor } from './textCursor.ts';
import { createWorkspaceFileSystemFactory } from './workspaceFileSystem.ts';

/** Phones, exFAT and some network mounts know no hard links. */
const disk = vi.hoisted(() => ({ hasLinks: true }));
// Vitest moves this call above the imports, which is why `disk` has to come from `vi.hoisted`: an
// ordinary constant would not exist yet.
vi.mock('node:fs/promises', async importOriginal => {
  const real = await importOriginal<typeof fs>();
  const link: typeof real.link = async (from, to) => {
    // The flag is read at each call, so a test can switch it after the modules are loaded.
    if (disk.hasLinks) return real.link(from, to);
    throw Object.assign(new Error('EPERM'), { code: 'EPERM' });
  };
  return { ...real, link };
});

let root = '';
beforeEach(() => {
  // The root must be canonical, and the system's temporary folder may itself lie behind a link, as
  // on macOS.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'files-')));
});
afterEach(() => {
  disk.hasLinks = true;
  rmSync(root, { recursive: true });
});

/**
 * The guard is returned as well, so that a test can close the workspace in the middle of its work.
 */
function openFiles(newFileMode: 'owner' | 'system' = 'owner') {
  const generationGuard = createWorkspaceGenerationGuard();
  const log = { debug() {}, info() {}, warn() {}, error() {} };
  const options = { root, trusted: true, generationGuard, log, newFileMode };
  const factory = createWorkspaceFileSystemFactory(options);
  return { ...factory, files: factory.forRequest({ route: 'test' }), generationGuard };
}

test.each([true, false])(
  'a new file never takes the place of another one (links: %s)',
  async hasLinks => {
    disk.hasLinks = hasLinks;
    const { files } = openFiles();
    const path = join(root, 'deep', 'a.bin');
    // Contents of different lengths, 300,000 to 500,000 bytes, so that a mixture or a partly
    // written file would show.
    const texts = ['one', 'two', 'three'].map(text => Buffer.from(text.repeat(100_000)));
    const results = await Promise.allSettled(texts.map(text => files.writeBytesAtomic(path, text)));
    // The lock lets the calls through in the order they were made, so the first one wins each
    // time.
    expect(results.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'rejected']);
    expect(readFileSync(path).equals(texts[0] ?? Buffer.alloc(0))).toBe(true);
    // No temporary file may stay behind, neither from the winner nor from those refused.
    expect(readdirSync(join(root, 'deep'))).toEqual(['a.bin']);
    expect(statSync(path).mode & 0o777).toBe(0o600);
  },
);

test('texts and uploads of one name never mix', async () => {
  const { files } = openFiles();
  for (let round = 0; round < 100; round++) {
    const path = join(root, `${round}`);
    const upload = Buffer.from('upload '.repeat(1_000));
    const text = 'text '.repeat(2_000);
    const both = [files.writeTextOverwrite(path, text), files.writeBytesAtomic(path, upload)];
    if (round % 2) both.reverse();
    await Promise.allSettled(both);
    // The text remains in either order: an upload that comes second finds the name taken and is
    // refused, while a text that comes second overwrites.
    expect(readFileSync(path, 'utf8')).toBe(text);
  }
});

test('nothing is written any more once the workspace is gone, also by its agent', async () => {
  const { files, generationGuard, writeSameHostToolText } = openFiles();
  const path = join(root, 'a.txt');
  // The empty hash says that no file is expected, so this record works once; the same call fails
  // as soon as the file exists.
  const agent = { path, content: 'agent', expectedHash: '' };
  await writeSameHostToolText({ route: 'agent' }, agent);
  await expect(writeSameHostToolText({ route: 'agent' }, agent)).rejects.toMatchObject({
    kind: 'hash_mismatch',
  });
  const expectedHash = hashContent('agent');
  // Not awaited: the call passes the frame's opening check before `close` runs, so only the later
  // check, handed to publishing, can stop it.
  const late = files.writeTextAtomic(path, 'late', { mode: 'replace', expectedHash });
  generationGuard.close();
  await expect(late).rejects.toMatchObject({ code: 'workspace_generation_closed' });
  // The hash is right this time, so nothing but the closed workspace can be the reason for the
  // refusal.
  await expect(
    writeSameHostToolText({ route: 'agent' }, { ...agent, expectedHash }),
  ).rejects.toMatchObject({ code: 'workspace_generation_closed' });
  expect(readFileSync(path, 'utf8')).toBe('agent');
});

test.each<[string, boolean, NodeJS.Platform?]>([
  ['C:/work/a.txt', false, 'win32'],
  ['C:/work/a.txt:stream', true, 'win32'],
  ['PROGRA~1/x', true, 'win32'],
  ['notes:1', false, 'linux'],
  ['PROGRA~1/x', false, 'linux'],
  ['\\\\?\\C:\\x', true],
  ['//./pipe/x', true],
  ['\\\\server\\share', true],
  ['///x', false],
  ['a/.../b', true],
  ['a/..b/c', false],
  ['a/b.', true],
  ['a/b ', true],
  ['a/./b/../c', false],
  ['docs/Nul.md', true],
  ['x.com9', true],
  ['a.lpt1.b', true],
  ['auxiliary.txt', false],
  ['lpt10', false],
])('%s is suspicious: %s', (path, isSuspicious, platform) => {
  // Rows without a platform pass undefined, and their result has to hold wherever the tests run.
  expect(hasSuspiciousPathPattern(path, platform)).toBe(isSuspicious);
});

test('a cursor goes on in the same file, also when that has grown', () => {
  // The inode is 2^53 + 1, which a number would round to 9007199254740992. That neighbour is tried
  // below and must not match.
  const cursor = { off: 10, size: 100, dev: '1', ino: '9007199254740993' };
  expect(decodeTextCursor(encodeTextCursor(cursor))).toEqual(cursor);
  const isFor = (size: bigint, ino = 9007199254740993n) => {
    try {
      assertCursorMatchesFile(cursor, { dev: 1n, ino, size }, 'a');
      return true;
    } catch {
      return false;
    }
  };
  expect([isFor(150n), isFor(99n), isFor(150n, 9007199254740992n)]).toEqual([true, false, false]);
  const encode = (record: object) => Buffer.from(JSON.stringify(record)).toString('base64url');
  // Each record is valid except for the one member that the change overrides.
  const broken = [{ off: 1.5 }, { size: -1 }, { dev: 1 }, { v: 2 }].map(change =>
    encode({ v: 1, ...cursor, ...change }),
  );
  // 513 characters are one more than allowed, and 'x' passes the length check but holds no record.
  for (const text of ['', 'x'.repeat(513), 'x', ...broken]) {
    expect(() => decodeTextCursor(text)).toThrow(/^cursor/);
  }
});

test.each([
  [undefined, undefined, 0],
  [' System ', 'system', 0],
  ['0600', 'owner', 0],
  ['0644', 'owner', 1],
])('new files by %j: %s', (value, mode, warnings) => {
  const lines: string[] = [];
  const env = value === undefined ? {} : { TARN_SERVE_NEW_FILE_MODE: value };
  // An unset variable gives undefined instead of a default, because `createRuntimeFiles` then
  // chooses 'owner' for clients and 'system' for agents. An unknown value falls back to 'owner'
  // with a warning.
  expect(parseNewFileModePolicy(env, line => lines.push(line))).toBe(mode);
  expect(lines).toHaveLength(warnings);
});

test.each([
  [14, '语语 (1).txt'],
  [8, ' (1).txt'],
  [7, undefined],
])('a name in %s bytes: %s', (maxBytes, expected) => {
  // Each 语 takes 3 bytes, and ' (1).txt' takes 8. So 14 bytes leave 6, room for two characters; 8
  // leave none; in 7 not even the ending fits.
  expect(fitFilenameToByteCap('语语语', ' (1)', '.txt', maxBytes)).toBe(expected);
});

test.each([
  [{ limit: '0' }, { limit: 0, skip: 0 }],
  [{ limit: 'abc', skip: '-3' }, { skip: 0 }],
  [
    { limit: '12abc', skip: '4' },
    { limit: 12, skip: 4 },
  ],
])('the page %j', (query, expected) => {
  // A limit of 0 is kept as a real limit, one that is no number is dropped, and a negative skip
  // becomes 0.
  expect(parsePagination(query)).toEqual(expected);
});
