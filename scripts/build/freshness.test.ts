/*
 * Takes one record through its life with a single source file, each step relying on the state that
 * the one before left behind.
 */
import { mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { isFresh, projectRoot, recordFreshness } from './freshness.mjs';

test('a build is fresh until a file, the settings or the age of a file change', () => {
  const folder = mkdtempSync(join(tmpdir(), 'tarn-freshness-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const record = join(folder, 'record.json');
  const source = join(folder, 'source.ts');
  const files = [relative(projectRoot, source)];
  // A minute back, so that the start of a build can be put on either side of it.
  const savedAt = new Date(Date.now() - 60_000);
  writeFileSync(source, 'one');
  utimesSync(source, savedAt, savedAt);

  // There is no record yet: reading it throws, which counts as not fresh.
  expect(isFresh(record, 'v1')).toBe(false);
  // Saved after the build began: the build may have read the text before.
  recordFreshness(record, 'v1', files, savedAt.getTime() - 1);
  expect(isFresh(record, 'v1')).toBe(false);

  recordFreshness(record, 'v1', files, Date.now());
  expect(isFresh(record, 'v1')).toBe(true);
  expect(isFresh(record, 'v2')).toBe(false);
  const future = new Date(Date.now() + 60_000);
  utimesSync(source, future, future);
  // The time of change lies after the start but also after now, so it doesn't stop the recording.
  recordFreshness(record, 'v1', files, Date.now());
  expect(isFresh(record, 'v1')).toBe(true);
  // Older than the recorded time, yet still a difference.
  const earlier = new Date(savedAt.getTime() - 60_000);
  utimesSync(source, earlier, earlier);
  expect(isFresh(record, 'v1')).toBe(false);
  rmSync(source);
  expect(isFresh(record, 'v1')).toBe(false);
});
