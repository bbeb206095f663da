/*
 * Checks that a write replaces a file as a whole, using real files in a fresh temporary folder for
 * each test. The shared block runs for the asynchronous and the synchronous writer alike; the
 * tests after it cover a refused commit and moving a corrupt file aside. Several tests list the
 * folder at the end, which also shows that no temporary file stayed beside the target.
 */
import {
  chmodSync,
  chownSync,
  lstatSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import {
  type AtomicWriteOptions,
  atomicWriteFile,
  atomicWriteFileSync,
  atomicWriteJSON,
  moveCorruptFileAside,
} from './atomicWrite.ts';

let folder: string;
let file: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'atomic-'));
  file = join(folder, 'state.json');
});

afterEach(() => rmSync(folder, { recursive: true }));

// The wrapper is asynchronous so that an error thrown by the synchronous writer arrives as a
// rejection, which the shared `rejects` checks need.
describe.each([
  ['atomicWriteFile', atomicWriteFile],
  [
    'atomicWriteFileSync',
    async (path: string, content: string, options?: AtomicWriteOptions) =>
      atomicWriteFileSync(path, content, options),
  ],
])('%s', (_, write) => {
  test
    .runIf(process.platform !== 'win32')
    .each<[string, number | undefined, AtomicWriteOptions, number]>([
      ['a script stays executable', 0o755, {}, 0o755],
      ['a private file stays private', 0o600, { mode: 0o644 }, 0o600],
      ['forced bits hold for an old file', 0o644, { mode: 0o600, forceMode: true }, 0o600],
      ['a new file gets the bits', undefined, { mode: 0o600 }, 0o600],
    ])('%s', async (_, before, options, after) => {
    if (before !== undefined) {
      writeFileSync(file, 'old');
      // Set apart from the creation, because the umask could take bits from a mode given there.
      chmodSync(file, before);
    }
    await write(file, 'new', options);
    expect(statSync(file).mode & 0o777).toBe(after);
    expect(readFileSync(file, 'utf8')).toBe('new');
    expect(readdirSync(folder)).toEqual(['state.json']);
  });

  test.runIf(process.getuid?.() === 0)('what root writes still belongs to its owner', async () => {
    writeFileSync(file, 'old', { mode: 0o664 });
    chownSync(file, 1234, 2345);
    await write(file, 'new', {});
    expect(statSync(file)).toMatchObject({ uid: 1234, gid: 2345 });
    // What is forced to be private must not end up with whoever put a file there.
    await write(file, 'secret', { mode: 0o600, forceMode: true });
    expect(statSync(file).uid).toBe(0);
  });

  test('a long text arrives whole, also characters where it is written in pieces', async () => {
    // Each emoji takes two UTF-16 units, and the leading `x` makes the pairs start at odd
    // positions. A cut after 524,288 units therefore falls between the two halves of one, and
    // cutting there blindly would damage the character.
    const text = `x${'😀'.repeat(600_000)}é`;
    await write(file, text, {});
    expect(readFileSync(file, 'utf8') === text).toBe(true);
  });

  test('replaces the target of a link, or refuses', async () => {
    const link = join(folder, 'link');
    symlinkSync('state.json', link);
    // Flushing also keeps the asynchronous writer off its quick path for short texts, so
    // `writeTemporary` is used.
    await write(link, 'through', { flush: true });
    expect(readFileSync(file, 'utf8')).toBe('through');
    await expect(write(link, 'no', { noFollow: true })).rejects.toMatchObject({ code: 'ELOOP' });
    expect(lstatSync(link).isSymbolicLink()).toBe(true);
    expect(readFileSync(file, 'utf8')).toBe('through');
  });

  test('leaves nothing behind when it fails', async () => {
    // A folder is not a regular file, so it is written to directly and fails before a temporary
    // file exists.
    await expect(write(folder, 'x')).rejects.toThrow();
    await expect(write(join(folder, 'missing', 'x'), 'x')).rejects.toMatchObject({
      code: 'ENOENT',
    });
    expect(readdirSync(folder)).toEqual([]);
  });

  test('writes a name of the greatest length', async () => {
    // This is 254 bytes in UTF-8, near the usual limit of 255, so a temporary name can't hold all
    // of it plus a process id and a random part.
    const name = 'é'.repeat(127);
    await write(join(folder, name), 'x');
    expect(readdirSync(folder)).toEqual([name]);
  });
});

test('the old file stays when the writer may not commit', async () => {
  await atomicWriteJSON(file, { a: 1 });
  const seen: string[] = [];
  const write = atomicWriteJSON(
    file,
    { a: 2 },
    {
      assertCanCommit() {
        seen.push(...readdirSync(folder));
        throw new Error('superseded');
      },
    },
  );
  await expect(write).rejects.toThrow('superseded');
  // The old file and the finished temporary one, since the check runs between writing and
  // renaming.
  expect(seen).toHaveLength(2);
  expect(readdirSync(folder)).toEqual(['state.json']);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ a: 1 });
});

test('a corrupt file is kept under another name', () => {
  writeFileSync(file, '{');
  const aside = moveCorruptFileAside(file);
  expect(aside.startsWith(`${file}.corrupt-`)).toBe(true);
  expect(readFileSync(aside, 'utf8')).toBe('{');
});
