/*
 * Runs the tidying on real files in a home made for the test, with ages set through file times and
 * a faked `Date` instead of waiting. The large test builds a home with old and new files of ended,
 * running and foreign origin, then runs passes over it: one put off by activity, one that deletes,
 * one held back by the markers. Smaller tests check which folder and retention the settings give
 * for captured requests. The last one stops the headless worker, which is final for the process,
 * so a test that starts this worker has to come before that stop.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { Config } from '@tarn-code/core/config/config';
import { getProjectHash, Storage } from '@tarn-code/core/config/storage/storage';
import { writeRequestCapture } from '@tarn-code/core/engine/transport/requestCapture';
import { registerSession } from '@tarn-code/core/sessions/sidecars/sessionRegistry';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { afterEach, expect, test, vi } from 'vitest';
import { loadSettings } from '../config/settings/settingsLoader.ts';
import {
  startNonInteractiveOpenAILogHousekeeping,
  stopNonInteractiveOpenAILogHousekeeping,
} from './headlessWorker.ts';
import { getFirstPassDelay, runPass } from './housekeepingSchedule.ts';
import { DAY_MS } from './markers.ts';
import { noteInteraction } from './noteInteraction.ts';
import { getOpenAILogCleanupTarget } from './requestLogCleanup.ts';

const home = useTestHome();
// Also after a failed test, so that a shifted clock doesn't reach the next one.
afterEach(() => void vi.useRealTimers());

const OWN = '11111111-1111-4111-8111-111111111111';
const RUNNING = '22222222-2222-4222-8222-222222222222';
const IN_CONTAINER = '55555555-5555-4555-8555-555555555555';
/**
 * Neither registered nor locked, so nothing protects what this session left.
 */
const ENDED = '33333333-3333-4333-8333-333333333333';

/** The user has gone to lunch. */
function letTimePass(): void {
  // Timers stay real, since file access and the pass itself need them. One minute is more than the
  // 20 seconds for which an interaction puts a pass off.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
}

function age(path: string, days: number): void {
  const time = new Date(Date.now() - days * DAY_MS);
  utimesSync(path, time, time);
}

function writeAged(path: string, days: number): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, 'text');
  age(path, days);
  return path;
}

function createSession() {
  const config = new Config({ sessionId: OWN, targetDir: home.project, interactive: true });
  return { config, settings: loadSettings(home.project) };
}

test('what is old and ours goes, and nothing of a running session or of the user', async () => {
  // The clock is set back for the registration, so that the session counts as begun ten days ago.
  // Files in its project's folder are judged by that: one 11 days old is from before the
  // conversation, one 8 days old may belong to it.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 10 * DAY_MS });
  await registerSession({ sessionId: RUNNING, cwd: home.project });
  vi.useRealTimers();
  const tarnHome = Storage.getGlobalTarnDir();
  // No registration for this one: the name of the lock file is what makes it count as running.
  writeAged(join(tarnHome, 'session-locks', `${IN_CONTAINER}.lock`), 1);
  const outside = writeAged(join(home.home, 'letter.txt'), 100);

  // The limit here is 30 days. Of the folders aged 40 days, three belong to sessions that run or
  // have a lock, and `my-backups` is no session id, so `ENDED` alone goes. The one aged 20 days is
  // too young.
  const history = join(tarnHome, 'file-history');
  for (const [name, days] of [
    [OWN, 40],
    [RUNNING, 40],
    [IN_CONTAINER, 40],
    [ENDED, 40],
    ['44444444-4444-4444-8444-444444444444', 20],
    ['my-backups', 40],
  ] as const) {
    writeAged(join(history, name, 'abc@v1'), days);
    // Deleting the folder must remove the link and not follow it: the project holds captures that
    // are checked below.
    if (name === ENDED) symlinkSync(home.project, join(history, name, 'link'));
    // Comes last, because creating entries in a folder renews its time.
    age(join(history, name), days);
  }

  const results = join(Storage.getGlobalTempDir(), 'other-0123456789ab', 'tool-results');
  // Each is just past its limit: 8 days against 7 for tool results, 15 against 14 for debug logs.
  // No session runs in this project, so names such as `notes` protect nothing inside
  // `tool-results`.
  const oldFiles = [
    writeAged(join(results, 'read_file_1.output'), 8),
    writeAged(join(results, 'notes'), 8),
    writeAged(join(dirname(results), 'run_shell_command_2.output'), 8),
    writeAged(join(Storage.getGlobalDebugDir(), `${ENDED}.log`), 15),
  ];
  // The link is new, but the file it points to is 100 days old. Both have to stay.
  symlinkSync(outside, join(results, 'link.output'));
  const own = join(Storage.getGlobalTempDir(), getProjectHash(home.project), 'tool-results');
  // The running conversation did not know of it.
  oldFiles.push(writeAged(join(own, 'read_file_4.output'), 11));
  // The container's session is known by its lock and its transcript alone.
  const inContainer = join(Storage.getGlobalTempDir(), 'boxed-0123456789ab');
  writeAged(
    join(tarnHome, 'projects', basename(inContainer), 'chats', `${IN_CONTAINER}.jsonl`),
    40,
  );
  // Each stays for a reason of its own, such as age (6 days of 7), a name that isn't a tool
  // result's, a project folder in use, or a log whose name is no session id.
  const keptFiles = [
    outside,
    join(results, 'link.output'),
    writeAged(join(results, 'read_file_3.output'), 6),
    writeAged(join(dirname(results), 'checkpoints.json'), 8),
    writeAged(join(own, 'shell-abc.output'), 8),
    writeAged(join(own, 'read_file_5.output'), 8),
    // The user has chosen the folder above, and works there too.
    writeAged(join(Storage.getGlobalTempDir(), 'measurements', 'first.output'), 8),
    writeAged(join(Storage.getGlobalTempDir(), 'measurements', 'tool-results', 'first'), 8),
    writeAged(join(inContainer, 'tool-results', 'shell-abc.output'), 8),
    writeAged(join(own, 'shell-abc.status'), 8),
    writeAged(join(Storage.getGlobalDebugDir(), `${RUNNING}.log`), 15),
    writeAged(join(Storage.getGlobalDebugDir(), 'build.log'), 15),
  ];

  const logs = join(home.project, 'logs', 'openai');
  const oldCapture = await writeRequestCapture(logs, { request: 'old' });
  // One day past the default of 7 days for captures. `notes.json` below is far older, but has no
  // capture's name.
  age(oldCapture, 8);
  oldFiles.push(oldCapture);
  keptFiles.push(await writeRequestCapture(logs, { request: 'new' }));
  keptFiles.push(writeAged(join(logs, 'notes.json'), 100));

  const { config, settings } = createSession();
  // Zero milliseconds since the interaction, so this pass only plans another in ten minutes and
  // deletes nothing.
  noteInteraction();
  await runPass(config, settings);
  expect(oldFiles.filter(existsSync)).toEqual(oldFiles);

  letTimePass();
  // No job has left a marker yet, which counts as overdue and gives the short delay.
  expect(await getFirstPassDelay(config, settings)).toBe(30_000);
  await runPass(config, settings);
  expect(readdirSync(history).sort()).toEqual(
    [OWN, RUNNING, IN_CONTAINER, '44444444-4444-4444-8444-444444444444', 'my-backups'].sort(),
  );
  expect(oldFiles.filter(existsSync)).toEqual([]);
  expect(keptFiles.filter(path => !existsSync(path))).toEqual([]);

  // Another process that looks now finds everything done.
  expect(await getFirstPassDelay(config, settings)).toBe(600_000);
  // Old enough to go, and in a project without a session. It stays because the `tool-results`
  // marker was renewed by the pass before and holds for a day.
  const later = writeAged(join(results, 'read_file_4.output'), 8);
  await runPass(config, settings);
  expect(existsSync(later)).toBe(true);
});

// `undefined` means that there is no folder to clean. A negative number turns the cleanup off, and
// a retention from the workspace doesn't count for a folder that the user chose: in the last row,
// 1 day from the project must not delete from `/logs`.
test.each([
  { settings: {}, days: 7 },
  { settings: { user: { openAILogRetentionDays: 3 } }, days: 3 },
  { settings: { workspace: { openAILogRetentionDays: 1 } }, days: 1 },
  { settings: { user: { openAILogRetentionDays: -1 } }, days: undefined },
  { settings: { user: { openAILoggingDir: '/logs', openAILogRetentionDays: 3 } }, days: 3 },
  {
    settings: {
      user: { openAILoggingDir: '/logs', openAILogRetentionDays: 3 },
      workspace: { openAILogRetentionDays: 1 },
    },
    days: undefined,
  },
])('$settings keeps captured requests for $days days', ({ settings, days }) => {
  home.trustProject();
  const { user, workspace }: { user?: object; workspace?: object } = settings;
  if (user) home.write(home.userFile, { model: user });
  if (workspace) home.write(home.workspaceFile, { model: workspace });
  const config = new Config({ targetDir: home.project });
  const target = getOpenAILogCleanupTarget(config, loadSettings(home.project));
  expect(target?.retentionDays).toBe(days);
});

test('a link in a project leads to no captured requests of the user', async () => {
  mkdirSync(join(home.home, 'captures'));
  // The default folder, `logs/openai` in the project, would now lie in the user's `captures`, so
  // no target may come back.
  symlinkSync(join(home.home, 'captures'), join(home.project, 'logs'));
  const { config, settings } = createSession();
  expect(getOpenAILogCleanupTarget(config, settings)).toBeUndefined();
});

test('a run without a screen deletes old captures, and its end does not wait for that', async () => {
  const old = await writeRequestCapture(join(home.project, 'logs', 'openai'), { request: 'old' });
  age(old, 8);
  const { config, settings } = createSession();
  startNonInteractiveOpenAILogHousekeeping(config, settings);
  // The start returns before anything is deleted, so the test has to poll for the result.
  await vi.waitFor(() => expect(existsSync(old)).toBe(false));
  const stopped = stopNonInteractiveOpenAILogHousekeeping();
  // The very same promise, not just an equal one: a second stop joins the first instead of
  // beginning another grace period.
  expect(stopNonInteractiveOpenAILogHousekeeping()).toBe(stopped);
  await stopped;
});
