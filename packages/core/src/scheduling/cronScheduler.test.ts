/*
 * Drives CronScheduler by a clock that the tests move by hand, so that days pass within one call.
 * The helper builds a scheduler that records the prompts it fires; pass() steps the clock with a
 * check after each step, and setClock() moves it without one. The first tests keep their jobs in
 * memory, the later ones go through the project's task file and read it back.
 */
import { writeFileSync } from 'node:fs';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import { CronScheduler } from './cronScheduler.ts';
import {
  addCronTask,
  type DurableCronTask,
  getCronTasksPath,
  readCronTasks,
  removeCronTasks,
} from './scheduledTaskFile.ts';

const home = useTestHome();
const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

function createScheduler(start: Date, options: { sessionId?: string } = {}) {
  let time = start.getTime();
  const fired: string[] = [];
  const scheduler = new CronScheduler({
    projectRoot: home.project,
    sessionId: 's',
    firesDurable: true,
    ...options,
    recurringMaxAgeMs: 7 * DAY,
    now: () => time,
  });
  scheduler.onFire = ({ prompt }) => void fired.push(prompt);
  // Steps above five minutes count as a pause in check(), which moves each expiry on by the jump.
  // Steps of a minute don't.
  const pass = (ms: number, step = 1_000) => {
    for (const end = time + ms; time < end; ) {
      time += step;
      scheduler.check();
    }
  };
  // Without a check, so the next step of pass() meets the whole jump at once.
  const setClock = (date: Date) => {
    time = date.getTime();
  };
  return { scheduler, fired, pass, setClock };
}

const createTask = (fields: Partial<DurableCronTask>): DurableCronTask => ({
  id: 'a',
  cron: '0 9 * * *',
  prompt: 'go',
  recurring: true,
  createdAt: 0,
  lastFiredAt: null,
  ...fields,
});

test('each minute of a schedule fires once, and not the one in which it was made', () => {
  const { scheduler, fired, pass } = createScheduler(new Date(2026, 0, 5, 10, 0, 30));
  // 10:00 matches as well, but create() sets lastFiredAt to the current minute, which rules it
  // out.
  scheduler.create('*/5 * * * *', 'five', true);
  scheduler.create('17 10 * * *', 'once', false);
  pass(4 * MINUTE);
  expect(fired).toEqual([]);
  // Ends at 10:22:30, after 10:05, 10:10, 10:15 and 10:20, and after 10:17 for the single job,
  // which leaves the list as it fires.
  pass(18 * MINUTE);
  expect(fired.filter(prompt => prompt === 'five')).toHaveLength(4);
  expect(fired.filter(prompt => prompt === 'once')).toHaveLength(1);
  expect(scheduler.list()).toHaveLength(1);
});

test('a computer that has slept catches up once', () => {
  const { scheduler, fired, pass } = createScheduler(new Date(2026, 0, 5, 8, 59, 30));
  scheduler.create('* 9 * * *', 'many', true);
  scheduler.create('30 9 * * *', 'single', false);
  // One step, so one check, at 11:59:30. Sixty minutes have matched 'many' by then.
  pass(3 * 60 * MINUTE, 3 * 60 * MINUTE);
  expect(fired.toSorted()).toEqual(['many', 'single']);
});

test('a schedule goes on when the clock is put back', () => {
  const { scheduler, fired, pass, setClock } = createScheduler(new Date(2031, 0, 5, 8, 59, 30));
  scheduler.create('*/5 * * * *', 'five', true);
  pass(2 * MINUTE);
  setClock(new Date(2026, 0, 5, 8, 59, 30));
  // After 9:00 in 2031 come 9:00, 9:05 and 9:10. lastFiredAt lies five years ahead until
  // fireIfDue() pulls it back to 8:59; else the job would be silent until then.
  pass(11 * MINUTE);
  expect(fired).toHaveLength(4);
});

test('a schedule outlives a clock that was behind', () => {
  const { scheduler, fired, pass, setClock } = createScheduler(new Date(2001, 0, 1));
  scheduler.create('*/5 * * * *', 'five', true);
  pass(2 * MINUTE);
  setClock(new Date(2026, 0, 5, 8, 59, 30));
  pass(11 * MINUTE);
  // The jump brings one catch-up, then come 9:00, 9:05 and 9:10. Had the expiry stayed in January
  // 2001, the first fire would have ended the job.
  expect(fired).toHaveLength(4);
  expect(scheduler.list()).toHaveLength(1);
  pass(8 * DAY, MINUTE);
  expect(scheduler.list()).toEqual([]);
});

test('what has expired comes a last time, and one job that throws stops no other', () => {
  const { scheduler, fired, pass } = createScheduler(new Date(2026, 0, 5, 8, 59, 30));
  scheduler.create('0 9 * * *', 'daily', true);
  const fail = scheduler.create('1 9 * * *', 'broken', true);
  // create() returns the very object that it stores, so this spoils the job in place.
  Object.assign(fail, { cronExpr: 'nonsense' });
  pass(9 * DAY, MINUTE);
  // Nine o'clock from the 5th to the 12th. The expiry is the 12th at 8:59:30, so that day's fire
  // also removes the job.
  expect(fired).toHaveLength(8);
  expect(scheduler.list().map(({ prompt }) => prompt)).toEqual(['broken']);
});

test('a single task of the project stays in its file until its turn begins', async () => {
  const now = new Date();
  const due = new Date(now.getTime() + 2 * MINUTE);
  const cron = `${due.getMinutes()} ${due.getHours()} ${due.getDate()} ${due.getMonth() + 1} *`;
  const { scheduler, fired, pass } = createScheduler(now);
  await scheduler.followProject();
  const { id } = await scheduler.createDurable(cron, 'once', false);
  pass(4 * MINUTE);
  expect(fired).toEqual(['once']);
  // Fired, yet still in the file, so a session killed before the turn begins does not lose the
  // prompt.
  expect(await readCronTasks(home.project)).toMatchObject([{ id, prompt: 'once' }]);
  scheduler.noteStarted(id);
  await scheduler.stop();
  expect(await readCronTasks(home.project)).toEqual([]);
});

test('only one session fires the tasks of the project, and reports what was missed', async () => {
  const createdAt = Date.now() - 2 * DAY;
  await addCronTask(home.project, createTask({ createdAt }));
  await addCronTask(home.project, createTask({ id: 'b', recurring: false, createdAt }));
  const first = createScheduler(new Date());
  const second = createScheduler(new Date(), { sessionId: 't' });
  const missed = vi.fn();
  first.scheduler.onMissed = missed;
  await first.scheduler.followProject();
  await second.scheduler.followProject();
  // followProject() catches up by itself, without pass(). Nine o'clock came twice in two days, yet
  // `go` fires once.
  expect([first.fired, second.fired]).toEqual([['go'], []]);
  expect(missed).toHaveBeenCalledExactlyOnceWith([expect.objectContaining({ id: 'b' })]);
  // Who is killed now has lost nothing.
  const [task, single] = await readCronTasks(home.project);
  expect(single?.id).toBe('b');
  first.scheduler.noteStarted('b');
  // noteStarted() returns no promise, so the file is polled.
  await vi.waitFor(async () => expect(await readCronTasks(home.project)).toHaveLength(1));
  expect(task?.runs).toEqual([{ at: task?.lastFiredAt, kind: 'catch-up', sessionId: 's' }]);
  await Promise.all([first.scheduler.stop(), second.scheduler.stop()]);
});

test.each([
  ['no JSON', '[{]', 'Malformed JSON'],
  ['no list', '{}', 'Expected a JSON array'],
  ['a broken task', '[{"id":"a"}]', 'Invalid task entry at index 0'],
  [
    'a target with more than belongs there',
    JSON.stringify([{ ...createTask({}), delivery: { kind: 'channel', target: {}, more: 1 } }]),
    'Invalid task entry at index 0',
  ],
])('a file with %s is neither read as empty nor written over', async (_name, text, reason) => {
  await addCronTask(home.project, createTask({}));
  const path = getCronTasksPath(home.project);
  writeFileSync(path, text);
  await expect(addCronTask(home.project, createTask({ id: 'b' }))).rejects.toThrow(reason);
  await expect(removeCronTasks(home.project, ['a'])).rejects.toThrow(reason);
  expect(home.read(path)).toBe(text);
});

test('a task that has expired while nothing ran comes a last time, and one that is no schedule never', async () => {
  const createdAt = Date.now() - 9 * DAY;
  await addCronTask(home.project, createTask({ createdAt }));
  await addCronTask(home.project, createTask({ id: 'b', prompt: 'never', cron: 'at nine' }));
  // Bound to this session and past its age as well, yet the mode keeps it from firing and in the
  // file.
  const perRun = { sessionId: 's', sessionMode: 'per_run', createdAt };
  await addCronTask(home.project, createTask({ id: 'c', prompt: 'by the daemon', ...perRun }));
  const { scheduler, fired, pass } = createScheduler(new Date());
  await scheduler.followProject();
  pass(DAY, MINUTE);
  await scheduler.stop();
  expect(fired).toEqual(['go']);
  expect((await readCronTasks(home.project)).map(({ id }) => id)).toEqual(['b', 'c']);
});
