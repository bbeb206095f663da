/*
 * Pins down the texts of the memory report, the sampling behind them, the keeping and spacing of
 * heap snapshots, and the verdict on a Node.js version. Waits and the snapshot writer are passed
 * in as small functions, so nothing here sleeps or dumps a real heap. The snapshot tests use real
 * files in fresh temporary folders and remove them at the end.
 */
import { mkdtempSync, readdirSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { collectMemoryPressureSamples } from '@tarn-code/core/runtime/memoryPressure/memoryDiagnostics';
import { expect, test, vi } from 'vitest';
import { checkRuntimeVersion } from './doctorChecks.ts';
import {
  cleanupOldHeapSnapshots,
  enforceHeapSnapshotRateLimit,
  takeHeapSnapshot,
} from './heapSnapshots.ts';
import {
  formatHeapSpaces,
  formatMemoryPressureSamples,
  formatSmapsRollup,
} from './memoryReport.ts';

const usage = (rss: number) => ({ rss, heapTotal: 0, heapUsed: 0, external: 0, arrayBuffers: 0 });

test('samples are taken at intervals, and an abort ends them', async () => {
  const controller = new AbortController();
  const wait = vi.fn(async () => {});
  let rss = 4096;
  // Each reading is 1024 bytes lower: 3072, 2048, 1024. From first to last that makes -2048, shown
  // as -2.0 KB.
  const readMemory = () => usage((rss -= 1024));
  const samples = await collectMemoryPressureSamples({ readMemory, wait });
  expect(wait).toHaveBeenCalledTimes(2);
  expect(formatMemoryPressureSamples(samples)).toContain('RSS delta: -2.0 KB');
  expect(formatMemoryPressureSamples(samples.slice(0, 1))).toContain('RSS delta: —');
  // The abort comes during the first wait, so of the nine samples asked for only the one already
  // taken is left.
  wait.mockImplementation(async () => controller.abort());
  const { signal } = controller;
  expect(await collectMemoryPressureSamples({ sampleCount: 9, wait, signal })).toHaveLength(1);
});

test('only the largest spaces are listed', () => {
  const spaces = [1, 6, 3, 2, 5, 4].map(used => ({ name: `s${used}`, used, size: 9 }));
  const lines = formatHeapSpaces(spaces)!.split('\n');
  // Cutting from 4 to 6 skips the indent and the dash, leaving the name, or the ellipsis on the
  // closing line.
  expect(lines.map(line => line.slice(4, 6))).toEqual(['s6', 's5', 's4', 's3', '… ']);
  expect(lines.at(-1)).toContain('2 more');
});

test.each([
  [undefined, 'unavailable'],
  ['0-1 [rollup]\n Rss:     12   kB\n', 'Rss: 12 kB'],
  ['odd \n  text', 'parse error: odd text'],
])('the memory map %j', (text, shown) => expect(formatSmapsRollup(text)).toBe(shown));

test('the newest snapshots stay, and other files too', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'heaps-'));
  const names = [1, 2, 3, 4, 5].map(day => `tarn-code-heap-2026-01-0${day}.heapsnapshot`);
  for (const [index, name] of [...names, 'other.heapsnapshot'].entries()) {
    writeFileSync(join(folder, name), '');
    // The times grow with the index, so the foreign file is the newest. If it counted, it would
    // take one of the three places.
    utimesSync(join(folder, name), index, index);
  }
  await cleanupOldHeapSnapshots(folder, 3);
  expect(readdirSync(folder).sort()).toEqual(['other.heapsnapshot', ...names.slice(2)]);
  rmSync(folder, { recursive: true });
});

test('snapshots are private, and do not follow each other at once', async () => {
  const folder = join(mkdtempSync(join(tmpdir(), 'heaps-')), 'own');
  // A real one of the process that runs all tests would take a minute.
  const write = (file: string) => {
    // Asks for wider rights than a snapshot may have, so the 0o600 expected below must come from
    // takeHeapSnapshot.
    writeFileSync(file, '', { mode: 0o644 });
    return file;
  };
  const path = await takeHeapSnapshot(folder, 1_000, write);
  expect([statSync(folder).mode & 0o777, statSync(path).mode & 0o777]).toEqual([0o700, 0o600]);
  expect(path.startsWith(`${folder}/tarn-code-heap-1970-01-01T00-00-01`)).toBe(true);
  // 1.5 seconds have passed since the first snapshot, which leaves 58.5, rounded up to 59.
  await expect(takeHeapSnapshot(folder, 2_500, write)).rejects.toThrow('wait 59s');
  expect(() => enforceHeapSnapshotRateLimit(`${folder}/../own`, 70_000, 60_000)).not.toThrow();
  rmSync(join(folder, '..'), { recursive: true });
});

test.each([
  ['v20.1.0', 'pass'],
  ['v18.20.1', 'fail'],
  ['unknown', 'fail'],
])('Node.js %s', (version, status) => expect(checkRuntimeVersion(version).status).toBe(status));
