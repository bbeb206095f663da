/*
 * Checks with real files that a swapped file is told apart from the one examined earlier, and with
 * made-up numbers what decides when inodes are unusable.
 */
import { mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { fileStatsMatchValidatedIdentity, openNoFollow } from './fileIdentity.ts';

test('notices a file that took the place of the checked one', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'identity-'));
  const [file, other, link] = ['file', 'other', 'link'].map(name => join(folder, name));
  // Equal content gives equal sizes, so the difference found after the rename comes from the
  // inode.
  writeFileSync(file!, 'same');
  writeFileSync(other!, 'same');
  symlinkSync(file!, link!);
  const checked = await stat(file!, { bigint: true });

  await expect(openNoFollow(link!)).rejects.toMatchObject({ code: 'ELOOP' });
  const handle = await openNoFollow(file!);
  expect(fileStatsMatchValidatedIdentity(await handle.stat({ bigint: true }), checked)).toBe(true);
  await handle.close();

  renameSync(other!, file!);
  expect(fileStatsMatchValidatedIdentity(await stat(file!, { bigint: true }), checked)).toBe(false);
  rmSync(folder, { recursive: true });
});

test('size and time decide where inodes say nothing', () => {
  // An inode of 0 counts as unknown, so matching device and inode are not enough: size 5 against 6
  // makes the second comparison fail.
  const identity = { dev: 1n, ino: 0n, size: 5n, mtimeNs: 7n };
  expect(fileStatsMatchValidatedIdentity(identity, { ...identity })).toBe(true);
  expect(fileStatsMatchValidatedIdentity(identity, { ...identity, size: 6n })).toBe(false);
});
