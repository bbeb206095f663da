/*
 * Tests the way from settings and limit files to pressure levels and cleanups. The monitor tests
 * pass invented readings to a monitor whose limit is 1000 bytes, so the levels do not depend on
 * the machine. Steps that record their runs, or wait for a promise held by the test, show the
 * order of cleanups. The process tree is tested on made-up rows, without starting `ps`.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { getHeapStatistics } from 'node:v8';
import { describe, expect, test, vi } from 'vitest';
import { FileDiscoveryService } from '../../files/fileDiscoveryService.ts';
import { FileReadCache } from '../../files/fileReadCache.ts';
import { WorkspaceContext } from '../../files/workspaceContext.ts';
import { findEffectiveMemoryLimit } from './memoryLimit.ts';
import {
  DEFAULT_MEMORY_PRESSURE_CONFIG,
  loadMemoryPressureConfig,
} from './memoryPressureConfig.ts';
import { MemoryPressureMonitor } from './memoryPressureMonitor.ts';
import { collectProcessTreeMemoryUsage, sumProcessTree } from './memoryProbes.ts';

describe('configuration from the environment', () => {
  // The expected ratios are soft, hard and critical. The first row hits both ends of the allowed
  // range, which are still valid. In the others one bad value brings back all three defaults, even
  // where the other variable was fine, as with 0.5.
  test.each([
    [{ TARN_MEMORY_PRESSURE_SOFT: '0.3', TARN_MEMORY_PRESSURE_CRITICAL: '0.98' }, [0.3, 0.8, 0.98]],
    [{ TARN_MEMORY_PRESSURE_SOFT: '0.29' }, [0.7, 0.8, 0.9]],
    [{ TARN_MEMORY_PRESSURE_CRITICAL: '0.99', TARN_MEMORY_PRESSURE_SOFT: '0.5' }, [0.7, 0.8, 0.9]],
    [{ TARN_MEMORY_PRESSURE_SOFT: '0.9', TARN_MEMORY_PRESSURE_HARD: '0.8' }, [0.7, 0.8, 0.9]],
    [{ TARN_MEMORY_PRESSURE_HARD: 'much' }, [0.7, 0.8, 0.9]],
  ])('%o', (env, ratios) => {
    // Invalid settings write a warning to stderr, which would clutter the test output.
    vi.spyOn(process.stderr, 'write').mockReturnValue(true);
    const config = loadMemoryPressureConfig(env);
    expect([config.softPressureRatio, config.hardPressureRatio, config.criticalRatio]).toEqual(
      ratios,
    );
    vi.restoreAllMocks();
  });

  test('collection can be switched off', () => {
    expect(loadMemoryPressureConfig({ TARN_MEMORY_ENABLE_GC: ' OFF ' }).enableExplicitGC).toBe(
      false,
    );
    // Just a few fixed words switch it off; any other text leaves the default.
    expect(loadMemoryPressureConfig({ TARN_MEMORY_ENABLE_GC: 'disabled' }).enableExplicitGC).toBe(
      true,
    );
  });
});

const GIB = 1024 ** 3;
// The columns are the text of the file tried first, the text of the second, and the limit expected
// on a host of 8 GiB. `undefined` means that the file does not exist.
test.each([
  ['max', `${2 * GIB}`, 2 * GIB],
  ['max', '9223372036854771712', 8 * GIB],
  [`${GIB}`, `${2 * GIB}`, GIB],
  [`${16 * GIB}`, 'max', 8 * GIB],
  ['1000', '-1', 8 * GIB],
  ['lots', undefined, 8 * GIB],
])('limit files %s and %s', (second, first, expected) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'limits-'));
  const contents = [second, first];
  const containerFiles = contents.map((text, index) => {
    const file = path.join(folder, String(index));
    if (text !== undefined) writeFileSync(file, `${text}\n`);
    return { label: 'container', path: file };
  });
  expect(findEffectiveMemoryLimit({ hostTotal: 8 * GIB, containerFiles })).toBe(expected);
  rmSync(folder, { recursive: true });
});

/**
 * Without a cooldown each check may clean up at once, which the tests with several checks in a row
 * need.
 */
function createMonitor(cleanupCooldownMs = 0): MemoryPressureMonitor {
  const folder = process.cwd();
  const readCache = new FileReadCache();
  const fileService = new FileDiscoveryService(folder);
  const workspace = new WorkspaceContext(folder);
  return new MemoryPressureMonitor(
    {
      getFileReadCache: () => readCache,
      getFileService: () => fileService,
      getWorkspaceContext: () => workspace,
    },
    { ...DEFAULT_MEMORY_PRESSURE_CONFIG, cleanupCooldownMs },
    1000,
  );
}

// A level begins exactly at its ratio: 700 of 1000 is already soft. The last row shows that the
// larger share decides, as 500 of 1000 alone would be normal.
test.each([
  [699, 0, 'normal'],
  [700, 0, 'soft'],
  [800, 0, 'hard'],
  [500, 0.9, 'critical'],
])('%d of 1000 bytes and %d of the heap', (rss, heapShare, level) => {
  // Rounding down could leave the share just below 0.9 and so miss the critical level.
  const heapUsed = Math.ceil(heapShare * getHeapStatistics().heap_size_limit);
  expect(createMonitor().getPressureLevel({ rss, heapUsed })).toBe(level);
});

test('aggressive cleanups without effect come ever more rarely', () => {
  const monitor = createMonitor(1000);
  const waits = Array.from({ length: 10 }, () => {
    // Freeing 5 of 1000 bytes is 0.5%, below the 1% that counts as an effect. The wait doubles
    // from the third such result on and stops growing at the eighth, at 64 times the base.
    monitor.logCleanupResult(1000, 995, monitor.recommendCleanup('critical'));
    return monitor.getCleanupCooldownMs('aggressive') / 1000;
  });
  expect(waits).toEqual([1, 1, 2, 4, 8, 16, 32, 64, 64, 64]);
  expect(monitor.getCleanupCooldownMs('moderate')).toBe(1000);
  // 10 of 1000 bytes is exactly 1%, which is enough to end the streak.
  monitor.logCleanupResult(1000, 990, monitor.recommendCleanup('critical'));
  expect(monitor.getCleanupCooldownMs('aggressive')).toBe(1000);
});

test('one cleanup runs at a time, the strongest one waits, and a reset drops both', async () => {
  const monitor = createMonitor();
  const ran: string[] = [];
  let finish = () => {};
  monitor.addCleanup('evict_stale_cache', () => {
    ran.push('stale');
    return new Promise<void>(resolve => {
      finish = resolve;
    });
  });
  monitor.addCleanup('trigger_gc', () => void ran.push('gc'));
  const critical = { rss: 950, heapUsed: 0 };
  const soft = { rss: 750, heapUsed: 0 };

  // Not awaited, since it ends when `finish` is called. The check marks the cleanup as running
  // before its first wait, so the next two checks find it busy and return after queueing.
  const first = monitor.performCheck(soft);
  await monitor.performCheck(critical);
  await monitor.performCheck(soft);
  finish();
  await first;
  // The first check does not wait for the queued cleanup, so its effect has to be polled for.
  await vi.waitFor(() => expect(ran).toEqual(['stale', 'gc']));
  await vi.waitFor(() => expect(monitor.cleanupInProgress).toBe(false));

  const second = monitor.performCheck(soft);
  await monitor.performCheck(critical);
  // The reset empties the queue while the second cleanup still waits, so no further `gc` may
  // follow when it finishes.
  monitor.resetForNewSession();
  finish();
  await second;
  expect(ran).toEqual(['stale', 'gc', 'stale']);
  expect(monitor.lastCleanupAction).toBe('none');
});

test('a failing step and a failing listener end a cleanup, not the monitor', async () => {
  const monitor = createMonitor();
  const seen: unknown[] = [];
  monitor.addCleanup('evict_stale_cache', () => Promise.reject(new Error('no')));
  monitor.on('memory-cleanup-failed', event => {
    seen.push([event.error, event.consecutiveFailures]);
    throw new Error('listener');
  });
  // Four failures give two events, for the first and the third; the second and fourth are just
  // logged.
  for (let i = 0; i < 4; i++) await monitor.performCheck({ rss: 750, heapUsed: 0 });
  expect(seen).toEqual([
    ['no', 1],
    ['no', 3],
  ]);
  expect(monitor.cleanupInProgress).toBe(false);
});

test('a process tree is summed once per process', async () => {
  // Process 2 is listed twice but counts once, and 4 hangs below a process outside the tree. That
  // leaves 100 + 10 + 1 = 111 KiB in three processes.
  const rows = [
    { pid: 1, parent: 0, kibibytes: 100 },
    { pid: 2, parent: 1, kibibytes: 10 },
    { pid: 2, parent: 1, kibibytes: 10 },
    { pid: 3, parent: 2, kibibytes: 1 },
    { pid: 4, parent: 9, kibibytes: 500 },
  ];
  expect(sumProcessTree(rows, 1)).toEqual({
    rootPid: 1,
    processCount: 3,
    rootRSS: 100 * 1024,
    treeRSS: 111 * 1024,
  });
  await expect(collectProcessTreeMemoryUsage('win32')).rejects.toThrow('unavailable on win32');
});
