/*
 * Extracts archives that are built in memory and checks both what lands on the disk and what must
 * not. tarOf and zipOf produce the bytes, including entries that ordinary tools would not write;
 * unpack stores them as a file in the test project and extracts them into the folder out. Each
 * test gets a new home with an empty out, and afterEach removes it. The tar tests cover
 * flattening, refused entries, links and limits, and the last test takes the zip route.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { crc32, gzipSync } from 'node:zlib';
import { createTestHome, type TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { Header } from 'tar';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { resolveContainedSymlinkTarget } from './entryPaths.ts';
import { extractArchiveFile } from './extractArchive.ts';
import { readTarFiles } from './tar.ts';

let home: TestHome;
let out: string;
beforeEach(() => {
  home = createTestHome();
  // Lies directly in the project, so an entry "../evil" would land at project/evil, where the
  // tests look for it.
  out = join(home.project, 'out');
  mkdirSync(out);
});
afterEach(() => home.remove());

interface Entry {
  path: string;
  content?: string;
  type?: 'File' | 'SymbolicLink' | 'Link' | 'CharacterDevice';
  linkpath?: string;
}

/**
 * A tar file ends with two zero blocks of 512 bytes, hence the tail of 1024. A longer tail makes
 * an archive that is large once unpacked and still tiny as a file.
 */
function tarOf(entries: readonly Entry[], tail = 1024): Buffer {
  const blocks = entries.flatMap(({ path, content = '', type = 'File', linkpath = '' }) => {
    const size = Buffer.byteLength(content);
    const header = new Header({ path, type, size, linkpath, mode: 0o644, mtime: new Date(0) });
    const block = Buffer.alloc(512);
    header.encode(block, 0);
    // Contents fill whole blocks: 5 bytes take 512, and an empty content takes none.
    const body = Buffer.alloc(Math.ceil(size / 512) * 512);
    body.write(content);
    return [block, body];
  });
  return gzipSync(Buffer.concat([...blocks, Buffer.alloc(tail)]));
}

function unpack(archive: Buffer, name = 'x.tar.gz', options = {}): Promise<void> {
  const path = join(home.project, name);
  writeFileSync(path, archive);
  return extractArchiveFile(path, out, undefined, options);
}

/**
 * Sits inside a folder, so that tests which use it also go through the flattening.
 */
const MANIFEST: Entry = { path: 'ext-1.0/tarn-extension.json', content: '{}' };

test('a lone folder of an archive moves up', async () => {
  await unpack(tarOf([MANIFEST, { path: 'ext-1.0/skills/a/SKILL.md', content: 'hello' }]));
  // The folder "ext-1.0" is gone, and what it held lies at the top.
  expect(readdirSync(out).sort()).toEqual(['skills', 'tarn-extension.json']);
  expect(readFileSync(join(out, 'skills/a/SKILL.md'), 'utf8')).toBe('hello');
});

// Each row has a name, the entries and the expected reason. In the last row "ext-1.0/a" would move
// up to "a", where another file already is.
test.each<[string, Entry[], RegExp]>([
  ['a way out', [{ path: '../evil', content: 'x' }], /outside/],
  ['an absolute name', [{ path: '/tmp/evil', content: 'x' }], /outside/],
  ['a link', [{ path: 'link', type: 'SymbolicLink', linkpath: '/etc' }], /no file/],
  ['a hard link', [{ path: 'link', type: 'Link', linkpath: 'a' }], /no file/],
  ['a device', [{ path: 'null', type: 'CharacterDevice' }], /no file/],
  ['no manifest', [{ path: 'a', content: 'x' }], /missing a supported extension manifest/],
  [
    'the same name twice',
    [MANIFEST, { path: 'ext-1.0/a', content: 'x' }, { path: 'a', content: 'y' }],
    /cannot be flattened because "a"/,
  ],
])('an archive with %s is refused', async (_what, entries, reason) => {
  await expect(unpack(tarOf(entries))).rejects.toThrow(reason);
  // A refusal alone is not enough: nothing may have been written outside before it came.
  expect(existsSync('/tmp/evil')).toBe(false);
  expect(existsSync(join(home.project, 'evil'))).toBe(false);
});

test('links to files of the archive may stay, where that is wanted', async () => {
  const link: Entry = { path: 'l', type: 'SymbolicLink', linkpath: 'tarn-extension.json' };
  const manifest = { path: 'tarn-extension.json', content: '{}' };
  await unpack(tarOf([manifest, link]), 'x.tar.gz', { allowContainedSymlinks: true });
  expect(readFileSync(join(out, 'l'), 'utf8')).toBe('{}');
  // The option admits only links whose target is in the archive; without it, the table above shows
  // links refused outright.
  const bad = tarOf([manifest, { ...link, linkpath: 'missing' }]);
  await expect(unpack(bad, 'y.tar.gz', { allowContainedSymlinks: true })).rejects.toThrow('link');
});

// A target counts from the folder of the link, so "b.txt" beside "a/link" is "a/b.txt". The target
// "../../x" climbs above the root, and "." and ".." lead to folders rather than files.
test.each([
  ['a/link', '../../x', undefined],
  ['a/link', 'b.txt', 'a/b.txt'],
  ['a/b', '.', undefined],
  ['a/b', '..', undefined],
  ['a/b', '/etc/passwd', undefined],
])('the link %s to %s leads to %s', (entry, target, place) => {
  expect(resolveContainedSymlinkTarget(entry, target)).toBe(place);
});

test('a small archive can not fill the disk or the memory', async () => {
  const limits = { maxBytes: 1_000_000, maxEntries: 2 };
  // Twenty million zero bytes shrink to a small file, so the limit of 1,000,000 has to be applied
  // to the unpacked bytes.
  const zeros = tarOf([MANIFEST], 20_000_000);
  await expect(unpack(zeros, 'x.tar.gz', { limits })).rejects.toThrow('unpacks to more');
  const many = tarOf(['a', 'b', 'c'].map(path => ({ path, content: 'x' })));
  await expect(readTarFiles(Readable.from([many]), path => path, { limits })).rejects.toThrow(
    'more than 2 entries',
  );
  // No limits are given this time, so three entries are fine. The callback chooses and renames:
  // "b" is returned as "B", and undefined leaves the others out.
  const [file] = await readTarFiles(Readable.from([many]), path =>
    path === 'b' ? 'B' : undefined,
  );
  expect(file).toMatchObject({ path: 'B', content: Buffer.from('x') });
});

/** Nothing is compressed. The second member is the mode that Unix programs keep beside the name. */
function zipOf(files: Record<string, [content: string, mode: number]>): Buffer {
  const locals: Buffer[] = [];
  const listed: Buffer[] = [];
  let offset = 0;
  for (const [name, [content, mode]] of Object.entries(files)) {
    // These 26 bytes are the same in a file's local header and in its directory entry, so they are
    // built once. Both sizes are equal because nothing is compressed. The lengths count
    // characters, so names and contents must be ASCII.
    const common = Buffer.alloc(26);
    common.writeUInt16LE(20, 0);
    common.writeUInt32LE(crc32(content), 10);
    common.writeUInt32LE(content.length, 14);
    common.writeUInt32LE(content.length, 18);
    common.writeUInt16LE(name.length, 22);
    const local = Buffer.concat([Buffer.from('PK\x03\x04'), common, Buffer.from(name + content)]);
    const attributes = Buffer.alloc(14);
    // The Unix mode sits in the upper 16 bits. The shift makes a mode such as 0o100644 negative,
    // and writeUInt32LE throws on negative numbers, hence the >>> 0.
    attributes.writeUInt32LE((mode << 16) >>> 0, 6);
    attributes.writeUInt32LE(offset, 10);
    const madeByUnix = Buffer.from([20, 3]);
    listed.push(Buffer.from('PK\x01\x02'), madeByUnix, common, attributes, Buffer.from(name));
    locals.push(local);
    // Each directory entry names the start of its local header; after the loop, the sum is the
    // start of the directory.
    offset += local.length;
  }
  const directory = Buffer.concat(listed);
  const end = Buffer.alloc(22);
  end.write('PK\x05\x06');
  const count = locals.length;
  // The count is written twice, for this disk and for the whole archive, which are the same in an
  // archive of one part.
  end.writeUInt16LE(count, 8);
  end.writeUInt16LE(count, 10);
  end.writeUInt32LE(directory.length, 12);
  end.writeUInt32LE(offset, 16);
  return Buffer.concat([...locals, directory, end]);
}

test('zip files are unpacked too, but not through a link', async () => {
  const archive = join(home.project, 'x.zip');
  const manifest: [string, number] = ['{}', 0o100644];
  writeFileSync(
    archive,
    zipOf({ 'tarn-extension.json': manifest, 'a/b.txt': ['hello', 0o100644] }),
  );
  await extractArchiveFile(archive, out);
  expect(readFileSync(join(out, 'a/b.txt'), 'utf8')).toBe('hello');
  const other = join(home.project, 'other');
  mkdirSync(other);
  // Here "a" already exists as a link to the home folder, so writing "a/b.txt" would put the file
  // there.
  symlinkSync(home.home, join(other, 'a'));
  await expect(extractArchiveFile(archive, other)).rejects.toThrow('existing symbolic link');
  expect(existsSync(join(home.home, 'b.txt'))).toBe(false);

  // The mode 0o120777 marks a symbolic link, whose content is its target; 0o100644 is an ordinary
  // file.
  const link = { 'tarn-extension.json': manifest, link: ['/etc', 0o120777] as [string, number] };
  const away = { 'tarn-extension.json': manifest, '../evil': ['x', 0o100644] as [string, number] };
  for (const files of [link, away]) {
    // The two archives fail for different reasons, so the pattern accepts the wording of either.
    await expect(unpack(zipOf(files), 'bad.zip')).rejects.toThrow(/no file|outside|relative path/);
  }
  expect(existsSync(join(home.project, 'evil'))).toBe(false);
});
