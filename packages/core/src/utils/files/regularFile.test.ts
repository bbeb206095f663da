/*
 * Checks that regular files are read within a byte limit, and that pipes, devices and folders are
 * refused at once instead of blocking the reader.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { openRegularFile, readRegularFile, readRegularText } from './regularFile.ts';

const folder = mkdtempSync(join(tmpdir(), 'regular-file-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

test('reads a file up to its limit', () => {
  const path = join(folder, 'text');
  // Six letters but eight bytes, as ö and ß take two each: a limit of 8 just fits and 7 fails.
  writeFileSync(path, 'größer');
  expect(readRegularText(path, 8)).toBe('größer');
  expect(() => readRegularFile(path, 7)).toThrow(/^EFBIG/);
  expect(() => readRegularFile(join(folder, 'none'))).toThrow(/^ENOENT/);
});

test.runIf(process.platform === 'linux')('waits for nothing', async () => {
  const pipe = join(folder, 'pipe');
  execFileSync('mkfifo', [pipe]);
  for (const [path, code] of [
    [pipe, 'EINVAL'],
    ['/dev/zero', 'EINVAL'],
    [folder, 'EISDIR'],
  ] as const) {
    expect(() => readRegularFile(path)).toThrow(expect.objectContaining({ code }));
    await expect(openRegularFile(path)).rejects.toMatchObject({ code });
  }
  // These say that they have no bytes.
  expect(readRegularText('/proc/self/status')).toContain(`Pid:\t${process.pid}\n`);
  // With a reported size of 0 the limit can only act while reading: the buffer grows from 1 to
  // 4,098 to 10,001 bytes, and the read fails once more than 10,000 have come.
  expect(() => readRegularFile('/proc/self/smaps', 10_000)).toThrow(/^EFBIG/);
});
