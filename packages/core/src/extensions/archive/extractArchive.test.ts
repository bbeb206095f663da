/*
 * Packs small archives as zip and as gzipped tar, unpacks them with `extractArchiveFile`, and
 * checks either the error or the files that are left. Each test works below a fresh temporary
 * root, which holds both the archive and the output folder and is removed afterwards. The refusals
 * share one table that runs against both formats.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { packTar, packZip, type TestEntry } from '@tarn-code/testkit/archives/packArchives';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { extractArchiveFile } from './extractArchive.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'tarn-archive-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

const MANIFEST: TestEntry = { path: 'ext.json', content: '{}' };
const KINDS = { '.zip': packZip, '.tar.gz': packTar } as const;

function extract(suffix: keyof typeof KINDS, entries: readonly TestEntry[]): Promise<void> {
  const file = join(root, 'archive');
  writeFileSync(file, KINDS[suffix](entries));
  const out = join(root, 'a/b/out');
  mkdirSync(out, { recursive: true });
  // The archive is written without an ending, so the kind has to be passed in or the name check
  // would refuse it. The only accepted manifest is `ext.json`, in place of the default names.
  return extractArchiveFile(file, out, undefined, { suffix, manifests: [MANIFEST.path] });
}

/**
 * Each case begins with a valid manifest, so the refusal has to come from the second entry. The
 * link fails because contained links are not allowed here, and the last case states 513 MB against
 * the default limit of 512 MB.
 */
const HOSTILE: ReadonlyArray<readonly [name: string, entries: readonly TestEntry[]]> = [
  ['a name that leads up', [MANIFEST, { path: '../../up.txt' }]],
  ['a name that leads up later', [MANIFEST, { path: 'x/../../up.txt' }]],
  ['an absolute name', [MANIFEST, { path: '/tmp/tarn-up.txt' }]],
  ['a drive', [MANIFEST, { path: 'C:/up.txt' }]],
  ['a name for Windows', [MANIFEST, { path: '..\\up.txt' }]],
  ['a link', [MANIFEST, { path: 'a', link: { type: 'SymbolicLink', target: '/etc' } }]],
  ['more than fits', [MANIFEST, { path: 'a', statedSize: 513 * 1024 * 1024 }]],
];

// Seven cases in two formats make fourteen tests.
test.each(
  HOSTILE.flatMap(([name, entries]) => [
    [name, '.zip', entries] as const,
    [name, '.tar.gz', entries] as const,
  ]),
)('%s in a %s archive refuses all of it', async (_name, suffix, entries) => {
  await expect(extract(suffix, entries)).rejects.toThrow('could not be extracted');
  expect(readdirSync(root).sort()).toEqual(['a', 'archive']);
  expect(existsSync('/tmp/tarn-up.txt')).toBe(false);
});

test('a hard link, and a size that is a lie', async () => {
  const link = { type: 'Link', target: '/etc/passwd' } as const;
  // The entry type in brackets comes from the tar check. The outer error carries that message at
  // its end.
  await expect(extract('.tar.gz', [MANIFEST, { path: 'a', link }])).rejects.toThrow('(Link)');
  // The counter sees only the stated 10 bytes and accepts them, so the failure has to come from
  // reading the 1,000 real ones.
  const lie = { path: 'a', content: 'x'.repeat(1_000), statedSize: 10 };
  await expect(extract('.zip', [MANIFEST, lie])).rejects.toThrow('could not be extracted');
});

test.each(['.zip', '.tar.gz'] as const)('a lone folder in a %s becomes the top', async suffix => {
  await extract(suffix, [
    { path: 'ext-1.0/ext.json', content: '{}' },
    { path: 'ext-1.0/inner/a.txt', content: 'a' },
  ]);
  expect(readFileSync(join(root, 'a/b/out/inner/a.txt'), 'utf8')).toBe('a');
  expect(readdirSync(join(root, 'a/b/out')).sort()).toEqual(['ext.json', 'inner']);
});

test('what holds no extension is refused', async () => {
  // This message is thrown after the extraction step, so it arrives without the "could not be
  // extracted" wording.
  await expect(extract('.zip', [{ path: 'readme.md' }])).rejects.toThrow('missing a supported');
});
