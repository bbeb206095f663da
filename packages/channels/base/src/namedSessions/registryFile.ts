import { randomUUID } from 'node:crypto';
import { existsSync, renameSync } from 'node:fs';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { readJsonFile, writeJsonFile } from '../state/jsonFile.ts';

/** Somebody's piece of work, with a conversation of its own. All times are milliseconds since 1970. */
export interface NamedTask {
  name: string;
  status: 'open' | 'closed';
  /** "worktree": in a git worktree of its own, which only a daemon can give it. */
  isolation: 'shared' | 'worktree';
  createdAt: number;
  updatedAt: number;
  lastSelectedAt: number;
}

/** One member in one chat. */
export interface TaskOwner {
  chatId: string;
  senderId: string;
  /** Where his messages go. */
  activeTaskName?: string;
  tasks: NamedTask[];
}

/** The tasks of a channel on the disk. They belong to the folder in which their sessions work. */
export class TaskRegistryFile {
  private readonly path: string;
  private readonly workspaceCwd: string;

  constructor(path: string, workspaceCwd: string) {
    this.path = path;
    this.workspaceCwd = workspaceCwd;
  }

  /** A damaged file stays where it is, and is an error. */
  read(): TaskOwner[] {
    let stored: unknown;
    try {
      stored = readJsonFile(this.path);
    } catch (error) {
      throw new Error(`Failed to read named-session registry: ${this.path}`, { cause: error });
    }
    if (stored === undefined) return [];
    if (!isRecord(stored) || stored['version'] !== REGISTRY_VERSION) return this.refuse();
    const { workspaceCwd, owners } = stored;
    if (typeof workspaceCwd !== 'string' || !Array.isArray(owners) || !owners.every(isOwner)) {
      return this.refuse();
    }
    const keys = owners.map(({ chatId, senderId }) => JSON.stringify([chatId, senderId]));
    if (new Set(keys).size < keys.length) return this.refuse();
    return workspaceCwd === this.workspaceCwd ? owners : this.archive();
  }

  write(owners: readonly TaskOwner[]): void {
    try {
      const { workspaceCwd } = this;
      writeJsonFile(this.path, { version: REGISTRY_VERSION, workspaceCwd, owners });
    } catch (error) {
      throw new Error('Failed to persist named-session registry.', { cause: error });
    }
  }

  private archive(): TaskOwner[] {
    if (existsSync(this.path)) renameSync(this.path, `${this.path}.stale-${randomUUID()}`);
    writeStderrLineSafe(
      '[NamedSessionManager] Archived a stale registry after the channel working directory changed.',
    );
    return [];
  }

  private refuse(): never {
    throw new Error(`Invalid named-session registry: ${this.path}`);
  }
}

function isOwner(value: unknown): value is TaskOwner {
  if (!isRecord(value)) return false;
  const { chatId, senderId, activeTaskName, tasks } = value;
  if (typeof chatId !== 'string' || typeof senderId !== 'string') return false;
  if (!Array.isArray(tasks) || !tasks.every(isTask)) return false;
  const names = tasks.map(({ name }) => name);
  const isActiveKnown = activeTaskName === undefined || names.includes(String(activeTaskName));
  return new Set(names).size === names.length && isActiveKnown;
}

function isTask(value: unknown): value is NamedTask {
  if (!isRecord(value)) return false;
  const { name, status, isolation, createdAt, updatedAt, lastSelectedAt } = value;
  return (
    typeof name === 'string' &&
    TASK_NAME_PATTERN.test(name) &&
    (status === 'open' || status === 'closed') &&
    (isolation === 'shared' || isolation === 'worktree') &&
    [createdAt, updatedAt, lastSelectedAt].every(time => Number.isSafeInteger(time))
  );
}

export const TASK_NAME_PATTERN = /^[a-z0-9][a-z0-9_-]{0,31}$/;
const REGISTRY_VERSION = 1;
