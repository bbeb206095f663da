/*
 * Tests scheduled tasks from the parsing of a wish to the record of a run. The decision on the
 * next step is tested on plain objects; claims, changes and rollbacks work on a real task list in
 * a temporary folder, made anew for each test. Claims are followed through begun, given back and
 * failed, and the list is read again after these steps to see what was stored.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  type DurableCronTask,
  readCronTasks,
  updateCronTasks,
} from '@tarn-code/core/scheduling/scheduledTaskFile';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { addTask, changeTask, parseTaskWish } from './taskChanges.ts';
import {
  canonicalCron,
  rollbackCronMutation,
  scheduledTaskSessionName,
} from './taskRouteSupport.ts';
import { claimRun, giveBackRun, noteBegun, noteFailed } from './taskRuns.ts';
import { decideStep } from './taskState.ts';

let home: string;
let project: { workspaceCwd: string };

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'tasks-'));
  // Set before any list is touched, so that what is kept under TARN_HOME goes into the folder that
  // afterEach removes.
  vi.stubEnv('TARN_HOME', join(home, 'tarn'));
  project = { workspaceCwd: home };
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

/**
 * Months count from zero, so the 2 is March. The time is local, as is the noon in the cron below.
 */
const NOON = new Date(2027, 2, 4, 12).getTime();
const HOUR = 60 * 60_000;
const makeTask = (fields: Partial<DurableCronTask> = {}): DurableCronTask => ({
  id: 'a',
  // Its offset is less than a minute.
  cron: '0 12 * * *',
  prompt: 'Look',
  recurring: true,
  createdAt: NOON - 24 * HOUR,
  lastFiredAt: NOON - 24 * HOUR,
  ...fields,
});

// The numbers are milliseconds from noon. At 29,000 the cron minute has come but the task's offset
// may not be over, so a closed session is opened first; 60,000 lies beyond an offset of less than
// a minute. A task of an open session waits even when due. A single run that was begun at noon and
// left no trace is run again an hour later.
test.each<[string, Partial<DurableCronTask>, number, string]>([
  ['in the morning', {}, -HOUR, 'wait'],
  ['at its time', {}, 60_000, 'run'],
  ['in a session that is closed, long before', { sessionId: 'closed' }, -HOUR, 'wait'],
  ['in a session that is closed, just before', { sessionId: 'closed' }, 29_000, 'open session'],
  ['in one that is open', { sessionId: 'open' }, 60_000, 'wait'],
  ['each time in a new one', { sessionId: 'closed', sessionMode: 'per_run' }, 60_000, 'run'],
  ['once', { recurring: false }, 60_000, 'run'],
  ['once, and begun just now', { recurring: false, lastFiredAt: NOON }, 60_000, 'wait'],
  ['once, and cut off', { recurring: false, lastFiredAt: NOON }, HOUR, 'run'],
])('a task %s', (_name, fields, sinceNoon, kind) => {
  const step = decideStep(makeTask(fields), NOON + sinceNoon, id => id === 'open');
  expect(step.kind).toBe(kind);
  if (step.kind === 'wait') expect(step.until).toBeGreaterThan(NOON + sinceNoon);
});

test('of two daemons one runs the task, and what comes to nothing is seen', async () => {
  const [daily, once] = [makeTask(), makeTask({ id: 'b', recurring: false })];
  await updateCronTasks(home, () => [daily, once]);
  const now = NOON + 60_000;
  // Both claims start together with the same time. The loser gets undefined, which the filter
  // drops, so an empty rest proves that there was one winner.
  const claims = await Promise.all([1, 2].map(() => claimRun(project, 'a', { now })));
  const [claimed, ...others] = claims.filter(Boolean);
  if (!claimed) throw new Error('Nobody runs it.');
  expect(others).toEqual([]);
  await noteBegun(project, claimed, 'session');
  const { firedAt } = claimed;
  expect((await readCronTasks(home))[0]).toMatchObject({
    lastFiredAt: firedAt,
    runs: [{ at: firedAt, sessionId: 'session' }],
  });

  const single = await claimRun(project, 'b', { now });
  if (!single) throw new Error('Nobody runs it.');
  // A claim that is neither begun nor given back keeps others away.
  expect(await claimRun(project, 'b', { now })).toBeUndefined();
  await giveBackRun(project, single);
  // Giving back restores the task as it was before the claim, so it can be claimed again.
  expect((await readCronTasks(home))[1]).toEqual(once);
  const again = await claimRun(project, 'b', { now });
  await noteFailed(project, again ?? single);
  // A single task that failed stays in the list, switched off and with the failed run on record.
  expect((await readCronTasks(home))[1]).toMatchObject({
    enabled: false,
    runs: [{ sessionDispatchFailed: true }],
  });
  // Asked for by hand, even the task that was switched off can be claimed. Once begun, a single
  // task leaves the list, so only the daily one remains.
  const asked = await claimRun(project, 'b', { now, isAsked: true });
  await noteBegun(project, asked ?? single, 'session');
  expect(await readCronTasks(home)).toHaveLength(1);
});

test('a change is taken back only while nobody else has changed the list', async () => {
  const wish = parseTaskWish({ cron: '0 9 * * 1-5', prompt: 'Look' });
  const first = await addTask(project, wish);
  await rollbackCronMutation(project, first, 'test');
  expect(await readCronTasks(home)).toEqual([]);
  const second = await addTask(project, wish);
  // The prompt has to differ: an equal wish would return the known task and leave the list
  // unchanged, and the rollback would then go through.
  await addTask(project, { ...wish, prompt: 'Look again' });
  await rollbackCronMutation(project, second, 'test');
  expect(await readCronTasks(home)).toHaveLength(2);

  // What would have come until now is not made up for.
  await updateCronTasks(home, tasks =>
    tasks.map(task => ({ ...task, createdAt: 1, lastFiredAt: 1 })),
  );
  const { id } = second.task;
  expect(await changeTask(project, id, { name: 'Gulls' })).toMatchObject({ lastFiredAt: 1 });
  const renewed = await changeTask(project, id, { cron: wish.cron });
  // The same cron moves createdAt but not lastFiredAt; a different one, as below, moves both.
  expect([renewed.createdAt > 1, renewed.lastFiredAt]).toEqual([true, 1]);
  const moved = await changeTask(project, id, { cron: '0 8 * * *', name: null });
  expect(moved.lastFiredAt).toBeGreaterThan(1);
  expect(moved).not.toHaveProperty('name');
});

// Each message is only a part of the error's text. The third field of `0 9 31 2 *` asks for 31
// February, and the name of 129 characters is one over the limit.
test.each<[object, string]>([
  [{ prompt: 'x' }, '`cron` is required'],
  [{ cron: '0 9 * *', prompt: 'x' }, 'needs five fields'],
  [{ cron: '0 9 31 2 *', prompt: 'x' }, 'never comes'],
  [{ cron: '0 9 * * *', prompt: '  ' }, '`prompt` must not be empty'],
  [{ cron: '0 9 * * *', prompt: 'x', name: 7 }, '`name` must be a string'],
  [{ cron: '0 9 * * *', prompt: 'x', name: 'n'.repeat(129) }, 'exceeds 128-character limit'],
  [{ cron: '0 9 * * *', prompt: 'x', sessionId: 's', sessionMode: 'per_run' }, 'not in both'],
  [{ cron: '0 9 * * *', prompt: 'x', delivery: { kind: 'channel' } }, '`delivery` must'],
])('%j is refused', (body, message) => {
  expect(() => parseTaskWish({ ...body })).toThrow(message);
});

test('names of sessions are one clean line, and equal schedules have one spelling', () => {
  expect(scheduledTaskSessionName(' \x1b[31mBoats\x1b[0m\n\u202e and  gulls')).toBe(
    'Boats and gulls',
  );
  // The wave takes two UTF-16 units, so 198 letters and a wave make exactly 200 and stay whole.
  // One letter more is too long, and the cut drops the wave entirely instead of leaving half of it
  // before the ellipsis.
  const full = 'n'.repeat(198);
  expect(scheduledTaskSessionName(`${full}🌊`)).toBe(`${full}🌊`);
  expect(scheduledTaskSessionName(`${full}🌊n`)).toBe(`${full}…`);
  expect(canonicalCron('0 9 * * 1-5')).toBe(canonicalCron('00 9 * * 1,2,3,4,5'));
  expect(canonicalCron('*/15 * * * *')).toBe(canonicalCron('0,15,30,45 * * * *'));
  // With both day fields restricted, cron fires when either matches: 1-31 with Monday means daily,
  // while `*` with Monday means Mondays only.
  expect(canonicalCron('0 9 1-31 * 1')).not.toBe(canonicalCron('0 9 * * 1'));
  expect(canonicalCron('soon')).toBeUndefined();
});
