/*
 * Feeds handmade tar archives to extractArchive and looks at what reaches the disk. Entries are
 * built block by block, joined, compressed and unpacked as for a Linux target. One test mixes good
 * entries with bad ones and expects the bad ones to be left out. The other adds an entry that must
 * make the whole extraction fail, and expects the destination to be gone.
 */
import { lstatSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { extractArchive } from './archiveExtraction.ts';

const home = useTestHome();

const KINDS = { file: '0', link: '1', symlink: '2', device: '3', folder: '5', pipe: '6' };
const EXTENDED = 'x';

/** Written by hand, since no usual tool makes what is tried here. */
function entry(name: string, type: string, content = '', target = '', size?: number): Buffer {
  const header = Buffer.alloc(512);
  const body = Buffer.from(content);
  const octal = (value: number, length: number) => value.toString(8).padStart(length, '0');
  header.write(name, 0);
  header.write(octal(0o755, 7), 100);
  for (const place of [108, 116]) header.write(octal(0, 7), place);
  // A given size lets the header claim more than the body holds, so the test of the limit needs no
  // huge file.
  header.write(octal(size ?? body.length, 11), 124);
  header.write(octal(0, 11), 136);
  // The checksum counts its own field as eight spaces, so these stand there while the sum is
  // taken. They fill 148 to 155, which puts the type at 156 and the link target right behind it.
  header.write(`        ${type}${target}`, 148);
  header.write('ustar\x0000', 257, 'latin1');
  const sum = header.reduce((total, byte) => total + byte, 0);
  header.write(`${octal(sum, 6)}\0 `, 148);
  // Content is filled up to whole blocks of 512 bytes: 4 bytes get 508 zeros, and an empty body
  // gets none.
  return Buffer.concat([header, body, Buffer.alloc((512 - (body.length % 512)) % 512)]);
}

function rename(path: string): Buffer {
  const record = ` path=${path}\n`;
  // The length at the front counts itself. For ../above the rest has 15 characters, and two digits
  // make it 17. This holds for totals from 10 to 99.
  return entry('pax', EXTENDED, `${record.length + 2}${record}`);
}

function unpack(...entries: Buffer[]): Promise<void> {
  const archive = join(home.home, 'release.tar.gz');
  // Two empty blocks mark the end of a tar archive.
  writeFileSync(archive, gzipSync(Buffer.concat([...entries, Buffer.alloc(1024)])));
  return extractArchive(archive, join(home.home, 'new'), 'linux-x64');
}

const good = entry('tarn/lib/cli.js', KINDS.file, 'good');

test('only files, folders and links inside of the top folder are unpacked', async () => {
  const secret = join(home.home, 'secret');
  home.write(secret, 'secret');
  await unpack(
    entry('tarn/', KINDS.folder),
    good,
    entry('tarn/bin', KINDS.symlink, '', 'lib'),
    entry(join(home.home, 'absolute'), KINDS.file, 'evil'),
    entry('../above', KINDS.file, 'evil'),
    entry('tarn/../../above', KINDS.file, 'evil'),
    rename('../above'),
    entry('tarn/harmless', KINDS.file, 'evil'),
    entry('tarn/hard', KINDS.link, '', secret),
    entry('tarn/soft', KINDS.symlink, '', secret),
    entry('tarn/device', KINDS.device),
    entry('tarn/pipe', KINDS.pipe),
    // A file below a link would be written where the link leads.
    entry('tarn/up', KINDS.symlink, '', '../..'),
    entry('tarn/up/above', KINDS.file, 'evil'),
  );
  expect(
    readdirSync(home.home)
      .filter(name => !name.startsWith('.'))
      .sort(),
  ).toEqual(['new', 'release.tar.gz', 'secret'].sort());
  const top = join(home.home, 'new', 'tarn');
  expect(readdirSync(top).sort()).toEqual(['bin', 'lib', 'up']);
  // The link was refused, so the file below it went into a real folder of that name.
  expect(lstatSync(join(top, 'up')).isDirectory()).toBe(true);
  expect(readFileSync(join(top, 'bin', 'cli.js'), 'utf8')).toBe('good');
});

// In the first case each link looks harmless by its text: out seems to mean tarn/a/b. On the disk
// top leads to tarn, and two steps up from there leave the destination.
test.each<[name: string, entries: Buffer[], message: string]>([
  [
    'links that lead out together',
    [
      entry('tarn/a/b/c/', KINDS.folder),
      entry('tarn/a/b/c/top', KINDS.symlink, '', '../../..'),
      entry('tarn/a/b/c/out', KINDS.symlink, '', 'top/../..'),
    ],
    'Path traversal detected in archive: tarn/a/b/c/out',
  ],
  [
    'a link to nothing',
    [entry('tarn/lost', KINDS.symlink, '', 'nothing')],
    'Invalid archive entry: tarn/lost could not be resolved',
  ],
  [
    'more than a disk may hold',
    [entry('tarn/huge', KINDS.file, '', '', 8 ** 11 - 1)],
    'more than 2048 MB',
  ],
])('%s leave nothing behind', async (_name, entries, message) => {
  await expect(unpack(good, ...entries)).rejects.toThrow(message);
  // The good entry came first, and it must be gone as well.
  expect(readdirSync(home.home)).not.toContain('new');
});
