/** The tasks of a team, one file for each. Several processes may change them at the same time. */
import { mkdir, open, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage, hasErrorCode } from '../../utils/errors/errors.ts';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { readMember, readText } from '../../utils/json/members.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import { toBareName } from './memberNames.ts';
import { getTasksDir } from './teamFile.ts';
import { withTaskFileLock } from './teamFileLocks.ts';
import { quarantine } from './teamInbox.ts';

export const TASK_STATUSES = ['pending', 'in_progress', 'completed'] as const;
export type TaskStatus = (typeof TASK_STATUSES)[number];

export interface TeamTask {
  /** A decimal number, and the name of the file. */
  id: string;
  subject: string;
  description: string;
  activeForm?: string;
  /** The name of a member, or the id of its agent. */
  owner?: string;
  status: TaskStatus;
  /** These wait for this one. */
  blocks: string[];
  /** This one waits for these. */
  blockedBy: string[];
  metadata?: Record<string, unknown>;
}

export type NewTask = Pick<
  TeamTask,
  'subject' | 'description' | 'activeForm' | 'owner' | 'metadata'
> & { blockedBy?: readonly string[] };

export class TaskOwnershipError extends Error {
  override name = 'TaskOwnershipError';
  readonly taskId: string;
  readonly callerName: string;
  readonly actualOwner: string;

  constructor(taskId: string, callerName: string, actualOwner: string) {
    super(
      `Task #${taskId} is owned by "${actualOwner}". Only the leader or the owner can change status / owner / subject / description / blocks.`,
    );
    this.taskId = taskId;
    this.callerName = callerName;
    this.actualOwner = actualOwner;
  }
}

export const MAX_METADATA_BYTES = 16 * 1024;
const MAX_CREATE_ATTEMPTS = 15;

export function getTaskPath(team: string, id: string): string {
  assertValidTaskId(id);
  return join(getTasksDir(team), `${id}.json`);
}

/** Models also write "#3" and "task 3". */
export function normalizeTaskId(id: string): string {
  const digits = /^(?:task)?\s*(?:#\s*)?0*(0|[1-9]\d*)$/i.exec(id.trim())?.[1];
  return digits ?? id.trim();
}

export function assertValidTaskId(id: string): void {
  if (!/^\d{1,15}$/.test(id)) {
    throw new Error(`"${id}" is no task id. Task ids are numbers, as task_list shows them.`);
  }
}

export function assertMetadataWithinLimit(metadata: TeamTask['metadata']): void {
  if (metadata === undefined) return;
  const size = Buffer.byteLength(JSON.stringify(metadata));
  if (size <= MAX_METADATA_BYTES) return;
  throw new Error(
    `Task metadata is too large (${size} bytes; max ${MAX_METADATA_BYTES}). Trim the payload or store the bulk content elsewhere.`,
  );
}

// Reading

/** In the order of their numbers. */
export async function listTasks(team: string, status?: TaskStatus): Promise<TeamTask[]> {
  const folder = getTasksDir(team);
  const names = (await readdir(folder).catch(() => [])).filter(name => /^\d+\.json$/.test(name));
  const tasks = await Promise.all(names.map(name => readTask(join(folder, name))));
  return tasks
    .filter(task => task !== undefined)
    .filter(task => status === undefined || task.status === status)
    .sort((a, b) => Number(a.id) - Number(b.id));
}

export async function findTask(team: string, id: string): Promise<TeamTask | undefined> {
  return readTask(getTaskPath(team, id));
}

export function isOwner(owner: string | undefined, agentId: string): boolean {
  return owner !== undefined && toBareName(owner) === toBareName(agentId);
}

export async function getNextTaskId(folder: string): Promise<string> {
  const names = await readdir(folder).catch(() => []);
  const numbers = names
    .filter(name => name.endsWith('.json'))
    .map(name => Number.parseInt(name, 10))
    .filter(number => !Number.isNaN(number));
  return String(Math.max(0, ...numbers) + 1);
}

// Changing

export async function createTask(
  team: string,
  { subject, description, activeForm, owner, metadata, blockedBy = [] }: NewTask,
): Promise<TeamTask> {
  assertMetadataWithinLimit(metadata);
  const folder = getTasksDir(team);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  for (let attempt = 0; attempt < MAX_CREATE_ATTEMPTS; attempt++) {
    const id = await getNextTaskId(folder);
    const path = getTaskPath(team, id);
    if (!(await reserve(path))) continue;
    const task: TeamTask = {
      // From the first moment: a teammate may be waiting for a free task.
      id,
      subject,
      description,
      status: 'pending',
      blocks: [],
      blockedBy: [...blockedBy],
      ...(activeForm !== undefined && { activeForm }),
      ...(owner !== undefined && { owner }),
      ...(metadata !== undefined && { metadata }),
    };
    try {
      await saveTask(path, task);
    } catch (error) {
      await rm(path, { force: true });
      throw error;
    }
    for (const blocker of blockedBy) await linkTasks(team, blocker, id);
    notifyTasksUpdated(team);
    return task;
  }
  throw new Error(`Failed to create task after ${MAX_CREATE_ATTEMPTS} attempts (ID contention).`);
}

/** Changes one task under its lock. Nothing when it is gone, or when `change` gives nothing. */
export async function changeTask(
  team: string,
  id: string,
  change: (task: TeamTask) => TeamTask | undefined,
): Promise<TeamTask | undefined> {
  const path = getTaskPath(team, id);
  return withTaskFileLock(
    path,
    async () => {
      const task = await readTask(path);
      const changed = task && change(task);
      if (changed) await saveTask(path, changed);
      return changed;
    },
    () => undefined,
  );
}

export interface ClaimOptions {
  /** An agent that has a task already gets no second one. */
  checkAgentBusy?: boolean;
  ownerName?: string;
}

/** One after the other for each team: two of them could find the same agent without a task. */
export function claimTask(
  team: string,
  id: string,
  agentId: string,
  options: ClaimOptions = {},
): Promise<TeamTask | undefined> {
  const claim = (lastClaims.get(team) ?? Promise.resolve()).then(() =>
    claimTaskLocked(team, id, agentId, options),
  );
  const settled = claim.then(
    () => {},
    () => {},
  );
  lastClaims.set(team, settled);
  void settled.then(() => lastClaims.get(team) === settled && lastClaims.delete(team));
  return claim;
}

const lastClaims = new Map<string, Promise<void>>();

async function claimTaskLocked(
  team: string,
  id: string,
  agentId: string,
  { checkAgentBusy = false, ownerName = agentId }: ClaimOptions,
): Promise<TeamTask | undefined> {
  if (checkAgentBusy && (await isAgentBusy(team, agentId))) return undefined;
  const task = await changeTask(team, id, found =>
    found.status === 'pending' && found.owner === undefined
      ? { ...found, owner: ownerName, status: 'in_progress' }
      : undefined,
  );
  if (task) notifyTasksUpdated(team);
  return task;
}

async function isAgentBusy(team: string, agentId: string): Promise<boolean> {
  return (await listTasks(team, 'in_progress')).some(({ owner }) => isOwner(owner, agentId));
}

export async function releaseOwnedTask(
  team: string,
  id: string,
  expectedOwner: string,
): Promise<boolean> {
  const task = await changeTask(team, id, ({ owner, ...rest }) =>
    rest.status === 'in_progress' && owner === expectedOwner
      ? { ...rest, status: 'pending' }
      : undefined,
  );
  return task !== undefined;
}

/** Others may take what a teammate has left undone. Gives the number of these tasks. */
export async function unassignTeammateTasks(team: string, agentId: string): Promise<number> {
  const tasks = (await listTasks(team, 'in_progress')).filter(({ owner }) =>
    isOwner(owner, agentId),
  );
  const results = await Promise.allSettled(
    tasks.map(({ id, owner = '' }) => releaseOwnedTask(team, id, owner)),
  );
  const failed = results.filter(({ status }) => status === 'rejected').length;
  if (failed > 0) {
    logger.warn(
      `unassignTeammateTasks: ${failed}/${tasks.length} task(s) failed to unassign for ${agentId}`,
    );
  }
  const released = results.filter(it => it.status === 'fulfilled' && it.value).length;
  if (released > 0) notifyTasksUpdated(team);
  return released;
}

/** Without the name of a caller it is the leader who deletes, and may delete all. */
export async function deleteTask(team: string, id: string, callerName?: string): Promise<boolean> {
  const path = getTaskPath(team, id);
  const neighbours = await withTaskFileLock<string[] | undefined>(
    path,
    async () => {
      const task = await readTask(path);
      if (!task) return undefined;
      const { owner, blocks, blockedBy } = task;
      if (callerName !== undefined && owner !== undefined && !isOwner(owner, callerName)) {
        throw new TaskOwnershipError(id, callerName, owner);
      }
      await rm(path, { force: true });
      return [...new Set([...blocks, ...blockedBy])].filter(other => other !== id);
    },
    () => undefined,
  );
  if (!neighbours) return false;
  await changeAll(neighbours, `deleteTask(${id}): edge cleanup failed:`, other =>
    removeEdgesReferencing(team, other, id),
  );
  notifyTasksUpdated(team);
  return true;
}

/** What waited for a task goes on when that one is done. */
export async function unblockDependents(
  team: string,
  completedId: string,
  dependents: readonly string[],
): Promise<void> {
  await changeAll(dependents, `unblockDependents(${completedId}):`, id =>
    changeTask(team, id, task =>
      task.blockedBy.includes(completedId)
        ? { ...task, blockedBy: task.blockedBy.filter(other => other !== completedId) }
        : undefined,
    ),
  );
  notifyTasksUpdated(team);
}

/** The second task waits for the first, unless that one is done by now. */
export async function linkTasks(team: string, blocker: string, blocked: string): Promise<void> {
  await changeTask(team, blocked, task => addId(task, 'blockedBy', blocker));
  const first = await changeTask(team, blocker, task => addId(task, 'blocks', blocked) ?? task);
  // If it was completed before, it has not freed this one.
  if (first?.status === 'completed') await unblockDependents(team, blocker, [blocked]);
}

function addId(task: TeamTask, edge: 'blocks' | 'blockedBy', id: string): TeamTask | undefined {
  return task[edge].includes(id) ? undefined : { ...task, [edge]: [...task[edge], id] };
}

function removeEdgesReferencing(team: string, id: string, deletedId: string): Promise<unknown> {
  return changeTask(team, id, task => {
    const { blocks, blockedBy } = task;
    if (!blocks.includes(deletedId) && !blockedBy.includes(deletedId)) return undefined;
    const isOther = (other: string) => other !== deletedId;
    return { ...task, blocks: blocks.filter(isOther), blockedBy: blockedBy.filter(isOther) };
  });
}

/** The main change has happened; what fails here only has to be known. */
async function changeAll(
  ids: readonly string[],
  what: string,
  change: (id: string) => Promise<unknown>,
): Promise<void> {
  await Promise.all(
    ids.map(id => change(id).catch(error => logger.warn(`${what} ${getErrorMessage(error)}`))),
  );
}

// News

type TaskListener = (team: string) => void;
const listeners = new Set<TaskListener>();

/** Within this process. Gives a function that ends the subscription. */
export function onTasksUpdated(listener: TaskListener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export function notifyTasksUpdated(team: string): void {
  for (const listener of [...listeners]) listener(team);
}

// Files

async function reserve(path: string): Promise<boolean> {
  try {
    await (await open(path, 'wx', 0o600)).close();
    return true;
  } catch (error) {
    if (hasErrorCode(error, 'EEXIST')) return false;
    throw error;
  }
}

/** Nothing for a file that is gone, that is only just being made, or that can't be read. */
async function readTask(path: string): Promise<TeamTask | undefined> {
  let text: string;
  try {
    text = await readFile(path, 'utf8');
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
  if (!text) return undefined;
  const value = parseJson(text);
  if (isTask(value)) return value;
  // One of them must not hide all the others.
  await quarantine(path, 'corrupt task', new Error('no task'));
  return undefined;
}

function isTask(value: unknown): value is TeamTask {
  return (
    readText(value, 'id') !== undefined &&
    readText(value, 'subject') !== undefined &&
    readText(value, 'description') !== undefined &&
    [readMember(value, 'blocks'), readMember(value, 'blockedBy')].every(Array.isArray) &&
    TASK_STATUSES.some(status => status === readText(value, 'status'))
  );
}

async function saveTask(path: string, task: TeamTask): Promise<void> {
  await atomicWriteJSON(path, task, { mode: 0o600 });
}

const logger = createDebugLogger('AGENT_TEAM');
