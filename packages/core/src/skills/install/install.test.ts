/*
 * Runs path checks, installs and package reading against real temporary folders, links and a zip,
 * with no mocked disk. Each disk test makes its own folders, so none relies on what another left.
 */
import { execFileSync } from 'node:child_process';
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { normalizeRelativePath } from './installRules.ts';
import { installSkillFolder } from './skillFolder.ts';
import { filesFromSource } from './skillSources.ts';

const makeFolder = () => mkdtempSync(join(tmpdir(), 'skills-'));
const file = (text: string) => [{ relativePath: 'SKILL.md', content: Buffer.from(text) }];

// Seven times `a/b/` gives 14 names plus an empty one after the last slash, past the limit of 12
// levels. Backslashes are turned before a leading `./` is cut.
test.each([
  ['./a\\b.md', 'a/b.md'],
  ['a//b', undefined],
  ['../a', undefined],
  ['/a', undefined],
  ['a/./b', undefined],
  ['a/b/'.repeat(7), undefined],
])('package path %j', (path, expected) => {
  if (expected) expect(normalizeRelativePath(path)).toBe(expected);
  else expect(() => normalizeRelativePath(path)).toThrow('Invalid skill file path');
});

test('a skill that was moved aside when an install was killed comes back, and nothing else stays', async () => {
  const root = join(makeFolder(), 'skills');
  const assertFails = () => {
    throw new Error('closed');
  };
  mkdirSync(join(root, '.tides.backup-1'), { recursive: true });
  writeFileSync(join(root, '.tides.backup-1/SKILL.md'), 'old');
  mkdirSync(join(root, '.tides.installing-2'));
  let steps = 0;
  // The root exists, so creating it spends no check. Check 1 comes before the backup is renamed
  // back, 2 and 3 before the two leftovers are removed, 4 before the first new file. Failing at 4
  // shows the recovery done and nothing new written.
  const assertCanCommit = () => void (++steps === 4 && assertFails());
  await expect(
    installSkillFolder({ root, name: 'tides', assertCanCommit }, file('new')),
  ).rejects.toThrow('closed');
  expect(readdirSync(root)).toEqual(['tides']);
  expect(readFileSync(join(root, 'tides/SKILL.md'), 'utf8')).toBe('old');
  await installSkillFolder({ root, name: 'tides' }, file('new'));
  expect(readFileSync(join(root, 'tides/SKILL.md'), 'utf8')).toBe('new');
  expect(readdirSync(root)).toEqual(['tides']);
});

test('a link where the skills of a project belong is not followed', async () => {
  const folder = makeFolder();
  // `skills` is missing behind the link, so the walk upwards goes on to `.tarn`, where `lstat`
  // sees the link itself and not its target.
  symlinkSync(makeFolder(), join(folder, '.tarn'));
  const root = join(folder, '.tarn', 'skills');
  await expect(installSkillFolder({ root, name: 'tides' }, file('x'))).rejects.toThrow('Unsafe');
});

test('a package may hold files, and neither links nor a second copy of the disk', async () => {
  const path = makeFolder();
  writeFileSync(join(path, 'SKILL.md'), 'x');
  mkdirSync(join(path, 'data'));
  writeFileSync(join(path, 'data/a.csv'), '1');
  const read = async (source: Parameters<typeof filesFromSource>[0]) =>
    (await filesFromSource(source)).map(({ relativePath }) => relativePath).sort();
  const expected = ['SKILL.md', 'data/a.csv'];
  expect(await read({ type: 'folder', path })).toEqual(expected);
  const zip = join(makeFolder(), 'a.zip');
  // `make_archive` adds `.zip` itself, hence the cut of four characters.
  const script = 'import shutil,sys; shutil.make_archive(sys.argv[1][:-4], "zip", *sys.argv[2:])';
  execFileSync('python3', ['-c', script, zip, path]);
  const contentBase64 = readFileSync(zip).toString('base64');
  expect(await read({ type: 'archive', contentBase64 })).toEqual(expected);
  await expect(read({ type: 'archive', contentBase64: 'a b' })).rejects.toThrow('Invalid base64');
  symlinkSync('/etc/hostname', join(path, 'secret'));
  await expect(read({ type: 'folder', path })).rejects.toThrow('no file: secret');
});
