/*
 * Runs the three profilers against real files in a test home and judges them by what they leave on
 * disk. The switches in the environment are read when a profiler is set up, so each test sets them
 * before that. The CPU profiler keeps its state and the time of its last write in its module,
 * which is why its test needs its calls in exactly this order. Clocks and timestamps are passed in
 * only where the result depends on them.
 */
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { afterEach, expect, test, vi } from 'vitest';
import {
  cleanupOldProfiles,
  enforceRateLimit,
  startCpuProfile,
  stopCpuProfile,
} from './cpuProfiler.ts';
import { createSessionStartProfiler, SESSION_START_PROFILE_ENV } from './sessionStartProfiler.ts';
import {
  finalizeStartupProfile,
  initStartupProfiler,
  profileCheckpoint,
  recordStartupEvent,
} from './startupProfiler.ts';

const testHome = useTestHome();
afterEach(() => vi.restoreAllMocks());

// The last column is the pattern of the one file expected, or undefined if none may appear. The
// value 'true' doesn't count as asking; only '1' does.
test.each([
  ['not asked for', { TARN_CODE_PROFILE_STARTUP: 'true', SANDBOX: 'x' }, undefined],
  ['an outer process', { TARN_CODE_PROFILE_STARTUP: '1' }, undefined],
  [
    'an outer process by wish',
    { TARN_CODE_PROFILE_STARTUP: '1', TARN_CODE_PROFILE_STARTUP_OUTER: '1' },
    /^outer-\S+-session-1\.json$/,
  ],
  ['in a container', { TARN_CODE_PROFILE_STARTUP: '1', SANDBOX: 'x' }, /^\d\S+-session-1\.json$/],
])('profile of the start: %s', (_name, env, file) => {
  vi.spyOn(process.stderr, 'write').mockReturnValue(true);
  Object.assign(process.env, env);
  initStartupProfiler();
  profileCheckpoint('config_start');
  // Runs 501 times, one more than the profiler keeps, so that the last event is dropped and the
  // report says so.
  for (let count = 0; count <= 500; count++) recordStartupEvent('step', { count });
  profileCheckpoint('config_end');
  finalizeStartupProfile('session-1');
  // Must leave no second file: a profile is finalized once.
  finalizeStartupProfile('session-2');

  const folder = join(testHome.home, '.tarn', 'startup-perf');
  // Not even the folder is made when profiling is off.
  if (!file) return expect(() => readdirSync(folder)).toThrow('ENOENT');
  const files = readdirSync(folder);
  expect(files).toEqual([expect.stringMatching(file)]);
  const report = JSON.parse(readFileSync(join(folder, files[0]!), 'utf8'));
  expect(report.events).toHaveLength(500);
  expect(report).toMatchObject({ eventsTruncated: true, phases: [{}, { name: 'config_end' }] });
  // The two checkpoints are neighbours, so the phase derived from their names spans the same time
  // as the second plain phase.
  expect(report.derivedPhases.config).toBe(report.phases[1].durationMs);
});

test('a CPU profile is written, but not one after the other', async () => {
  expect(await startCpuProfile()).toEqual({ ok: true });
  expect(await startCpuProfile()).toMatchObject({ error: 'CPU profiling is already in progress.' });
  const first = await stopCpuProfile();
  if (!first.ok) throw new Error(first.error);
  expect(JSON.parse(readFileSync(first.filePath, 'utf8')).nodes.length).toBeGreaterThan(0);

  // Starting is not limited, only writing. This recording ends with an error instead of a file.
  await startCpuProfile();
  expect(await stopCpuProfile()).toMatchObject({ error: expect.stringMatching(/wait [1-5]s/) });
  const folder = join(first.filePath, '..');
  // Five seconds from now is at least the whole limit after the last write, so the wait is over.
  expect(() => enforceRateLimit(folder, Date.now() + 5_000, 5_000)).not.toThrow();
});

test('the newest CPU profiles are kept', () => {
  const folder = join(testHome.home, 'profiles');
  mkdirSync(folder);
  // In seconds. Sorted newest first this gives a, d, c, b: c and d are equally old, and the later
  // name wins.
  const times = { a: 3, b: 1, c: 2, d: 2 };
  for (const [name, time] of Object.entries(times)) {
    const path = join(folder, `tarn-code-cpu-${name}.cpuprofile`);
    writeFileSync(path, '');
    utimesSync(path, time, time);
  }
  writeFileSync(join(folder, 'notes.txt'), '');
  // A count of 0 deletes nothing; the next call then keeps two and leaves the notes alone.
  cleanupOldProfiles(folder, 0);
  cleanupOldProfiles(folder, 2);
  expect(readdirSync(folder)).toEqual([
    'notes.txt',
    'tarn-code-cpu-a.cpuprofile',
    'tarn-code-cpu-d.cpuprofile',
  ]);
});

test('each start of a session adds a line to the file of its day, and follows no link', () => {
  const folder = join(testHome.home, '.tarn', 'session-start-perf');
  const times = [
    '2026-01-02T23:00:00.000Z',
    '2026-01-02T23:59:00.000Z',
    '2026-01-03T00:00:00.000Z',
  ];
  // Moves on by one with each reading: 0 at creation, 1 at the mark, 2 at the end. Hence the total
  // of 2 and the phase of 1 below.
  let clock = 0;
  const profile = (timestamp: string | undefined) => {
    const getTimestamp = () => timestamp ?? '2026-01-04T00:00:00.000Z';
    const profiler = createSessionStartProfiler('headless', { getTimestamp, now: () => clock++ });
    profiler.mark('settings_loaded');
    profiler.finish('ready', 'session-1');
    // A second end is ignored, or the file would hold more lines than starts.
    profiler.finish('failed');
  };
  process.env[SESSION_START_PROFILE_ENV] = 'true';
  profile(undefined);
  expect(() => readdirSync(folder)).toThrow('ENOENT');

  process.env[SESSION_START_PROFILE_ENV] = '1';
  times.forEach(profile);
  const path = join(folder, 'session-start-2026-01-02.jsonl');
  const lines = readFileSync(path, 'utf8').trimEnd().split('\n');
  // The third start falls on midnight UTC and belongs to the file of the next day.
  expect(lines.map(line => JSON.parse(line).timestamp)).toEqual(times.slice(0, 2));
  expect(JSON.parse(lines[0]!)).toMatchObject({
    source: 'headless',
    sessionId: 'session-1',
    outcome: 'ready',
    totalMs: 2,
    phases: [{ name: 'settings_loaded', durationMs: 1 }],
  });
  expect([statSync(folder).mode & 0o777, statSync(path).mode & 0o777]).toEqual([0o700, 0o600]);

  const target = join(testHome.home, 'target');
  writeFileSync(target, '');
  // This is the day that `profile(undefined)` falls back to, so the next record would go through
  // the link. The refusal stays inside `finish`, and the target stays empty.
  symlinkSync(target, join(folder, 'session-start-2026-01-04.jsonl'));
  profile(undefined);
  expect(readFileSync(target, 'utf8')).toBe('');
});
