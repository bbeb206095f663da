/**
 * Scheduled prompts that outlive their session, in one file for each project. A damaged file is never
 * taken for an empty one: that would cancel the user's schedules without a word.
 */
import { mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { Storage } from '../config/storage/storage.ts';
import { hasErrorCode } from '../utils/errors/errors.ts';
import { type AtomicCommitOptions, atomicWriteJSON } from '../utils/files/atomicWrite.ts';
import { FileLockError, withFileLock } from '../utils/files/fileLock.ts';
import { isFiniteNumber } from '../utils/json/isFiniteNumber.ts';
import { isRecord } from '../utils/json/isRecord.ts';

export interface DurableCronTask {
  id: string;
  cron: string;
  prompt: string;
  /** False: fires once and leaves the file then. */
  recurring: boolean;
  /** This and all other times are milliseconds since 1970. */
  createdAt: number;
  /** The start of the minute of the last fire. */
  lastFiredAt: number | null;
  /** Fires only in this session. */
  sessionId?: string;
  /** `per_run`: each fire has a session of its own. */
  sessionMode?: string;
  name?: string;
  delivery?: CronDelivery;
  /** False: it does not fire. */
  enabled?: boolean;
  disabledByArchive?: boolean;
  /** The oldest first. */
  runs?: CronRun[];
}

export interface CronDelivery {
  kind: 'channel';
  target: { channelName: string; type: 'user' | 'chat'; id: string };
}

export interface CronRun {
  /** The minute of the fire. */
  at: number;
  /** `catch-up`: delivered late. `skipped`: left out, because the last run was still at work. */
  kind?: string;
  sessionId?: string;
  sessionDispatchFailed?: boolean;
  /** Of an older format. */
  withheld?: boolean;
}

export const CRON_TASKS_DISPLAY_PATH = '~/.tarn/…/scheduled_tasks.json';
const MAX_CHANNEL_NAME = 128;
const MAX_TARGET_ID = 256;
const MAX_RUNS = 50;
const LOCK_WAIT_MS = 10_000;

export function getCronTasksPath(projectRoot: string): string {
  return new Storage(projectRoot).getScheduledTasksPath();
}

export async function readCronTasks(projectRoot: string): Promise<DurableCronTask[]> {
  const path = getCronTasksPath(projectRoot);
  let text: string;
  try {
    text = await readFile(path, 'utf8');
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return [];
    throw error;
  }
  return parseTasks(text, path);
}

export async function writeCronTasks(
  projectRoot: string,
  tasks: readonly DurableCronTask[],
  { assertCanCommit }: Pick<AtomicCommitOptions, 'assertCanCommit'> = {},
): Promise<void> {
  await assertCanCommit?.();
  const path = getCronTasksPath(projectRoot);
  await mkdir(dirname(path), { recursive: true });
  await atomicWriteJSON(path, tasks, {
    noFollow: true,
    ...(assertCanCommit && { assertCanCommit }),
  });
}

/** Changes the list while no other process does. The same list given back means no change. */
export async function updateCronTasks(
  projectRoot: string,
  mutate: (tasks: DurableCronTask[]) => DurableCronTask[],
  options: Pick<AtomicCommitOptions, 'assertCanCommit'> = {},
): Promise<void> {
  const path = getCronTasksPath(projectRoot);
  await mkdir(dirname(path), { recursive: true });
  const change = async () => {
    const tasks = await readCronTasks(projectRoot);
    const changed = mutate(tasks);
    if (changed !== tasks) await writeCronTasks(projectRoot, changed, options);
  };
  try {
    await withFileLock(path, change, { waitMs: LOCK_WAIT_MS });
  } catch (error) {
    if (!(error instanceof FileLockError)) throw error;
    throw new Error(`Timed out waiting for scheduled-tasks lock (${path}.lock)`, { cause: error });
  }
}

export async function addCronTask(projectRoot: string, task: DurableCronTask): Promise<void> {
  await updateCronTasks(projectRoot, tasks => [...tasks.filter(({ id }) => id !== task.id), task]);
}

/** Gives the number of those that were there. */
export async function removeCronTasks(
  projectRoot: string,
  ids: readonly string[],
): Promise<number> {
  const isMeant = ({ id }: DurableCronTask) => ids.includes(id);
  if (!(await readCronTasks(projectRoot)).some(isMeant)) return 0;
  let removed = 0;
  await updateCronTasks(projectRoot, tasks => {
    removed = tasks.filter(isMeant).length;
    return removed === 0 ? tasks : tasks.filter(task => !isMeant(task));
  });
  return removed;
}

/** Notes in which session a fire has run, or that there was none for it. */
export function annotateCronRunSession(
  task: DurableCronTask,
  firedAt: number,
  { sessionId, dispatchFailed }: { sessionId?: string; dispatchFailed?: boolean },
): DurableCronTask {
  const index = task.runs?.findIndex(({ at }) => at === firedAt) ?? -1;
  const run = task.runs?.[index];
  if (!run || !task.runs) return task;
  const { sessionId: _session, sessionDispatchFailed: _failed, ...rest } = run;
  const annotated: CronRun = {
    ...rest,
    ...(sessionId !== undefined && { sessionId }),
    ...(dispatchFailed && { sessionDispatchFailed: true }),
  };
  return { ...task, runs: task.runs.with(index, annotated) };
}

export function appendCronRun(runs: readonly CronRun[] | undefined, entry: CronRun): CronRun[] {
  return [...(runs ?? []), entry].slice(-MAX_RUNS);
}

/** Such a task waits for something that is no longer checked, so it never fires. */
export function taskHasLegacyCondition(task: DurableCronTask): boolean {
  return 'condition' in task && task.condition !== undefined && task.condition !== null;
}

function parseTasks(text: string, path: string): DurableCronTask[] {
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw new Error(
      `Malformed JSON in ${path} — fix or delete the file; refusing to treat it as an empty schedule.`,
    );
  }
  if (!Array.isArray(value)) {
    throw new Error(
      `Expected a JSON array in ${path} — fix or delete the file; refusing to treat it as an empty schedule.`,
    );
  }
  return value.map((entry, index) => {
    if (isTask(entry)) return entry;
    throw new Error(
      `Invalid task entry at index ${index} in ${path} — fix or delete the entry; refusing to drop it from the schedule.`,
    );
  });
}

function isTask(value: unknown): value is DurableCronTask {
  if (!isRecord(value)) return false;
  const { lastFiredAt, delivery, runs } = value;
  const isWhole =
    ['id', 'cron', 'prompt'].every(name => typeof value[name] === 'string') &&
    typeof value['recurring'] === 'boolean' &&
    isFiniteNumber(value['createdAt']) &&
    (lastFiredAt === null || isFiniteNumber(lastFiredAt)) &&
    ['sessionId', 'sessionMode', 'name'].every(name => isOptional(value[name], 'string')) &&
    ['enabled', 'disabledByArchive'].every(name => isOptional(value[name], 'boolean'));
  return (
    isWhole &&
    (delivery === undefined || isCronDelivery(delivery)) &&
    (runs === undefined || (Array.isArray(runs) && runs.every(isRun)))
  );
}

function isRun(value: unknown): boolean {
  return (
    isRecord(value) &&
    isFiniteNumber(value['at']) &&
    ['kind', 'sessionId'].every(name => isOptional(value[name], 'string')) &&
    ['sessionDispatchFailed', 'withheld'].every(name => isOptional(value[name], 'boolean'))
  );
}

export function isCronDelivery(value: unknown): value is CronDelivery {
  if (!isRecord(value) || value['kind'] !== 'channel' || !hasOnly(value, ['kind', 'target'])) {
    return false;
  }
  const { target } = value;
  if (!isRecord(target) || !hasOnly(target, ['channelName', 'type', 'id'])) return false;
  const { channelName, type, id } = target;
  return (
    (type === 'user' || type === 'chat') &&
    isShortText(channelName, MAX_CHANNEL_NAME) &&
    isShortText(id, MAX_TARGET_ID)
  );
}

function isShortText(value: unknown, max: number): boolean {
  return typeof value === 'string' && value.trim() !== '' && value.length <= max;
}

function hasOnly(value: object, names: readonly string[]): boolean {
  return Object.keys(value).every(name => names.includes(name));
}

function isOptional(value: unknown, type: 'string' | 'boolean'): boolean {
  return value === undefined || typeof value === type;
}
