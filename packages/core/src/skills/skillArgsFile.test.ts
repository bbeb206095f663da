/*
 * Checks on a real file system that a skill's arguments are stored unchanged, can be cleared, and
 * are never written through a symbolic link.
 */
import { mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test } from 'vitest';
import { clearSkillArgs, writeSkillArgs } from './skillArgsFile.ts';

const home = useTestHome();

test('what was typed lies in the session as it is, and never behind a link', () => {
  const session = { getSessionId: () => 'one', getSessionRuntimeBaseDir: () => home.home };
  // Clearing succeeds even though nothing has been written yet.
  expect(clearSkillArgs(session, 'review')).toBe(true);
  const path = writeSkillArgs(session, 'review', '7 "ü"')!;
  expect(readFileSync(path, 'utf8')).toBe('7 "ü"');
  expect(clearSkillArgs(session, 'review')).toBe(true);

  const other = join(home.home, 'other');
  writeFileSync(other, 'kept');
  // First the file itself is the link, then, further down, the folder that holds it.
  // `writeSkillArgs` checks both.
  symlinkSync(other, path);
  expect(writeSkillArgs(session, 'review', 'x')).toBeNull();
  rmSync(dirname(path), { recursive: true });
  mkdirSync(join(home.home, 'elsewhere'));
  symlinkSync(join(home.home, 'elsewhere'), dirname(path));
  expect(writeSkillArgs(session, 'review', 'x')).toBeNull();
  expect(readFileSync(other, 'utf8')).toBe('kept');
});
