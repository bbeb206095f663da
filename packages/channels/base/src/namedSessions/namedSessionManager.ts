import type { SessionTarget } from '../routing/sessionTarget.ts';
import { OwnerQueue } from './ownerQueue.ts';
import {
  type NamedTask,
  TASK_NAME_PATTERN,
  type TaskOwner,
  type TaskRegistryFile,
} from './registryFile.ts';

/** What the sessions of tasks need of their channel. */
export interface TaskSessions {
  /** A turn runs or waits there, or a question is open. */
  isBusy(target: SessionTarget): boolean;
  /** Closes the session. Its conversation can go on later. */
  rest(target: SessionTarget): Promise<void>;
  /** The next message begins anew. */
  discard(target: SessionTarget): Promise<void>;
}

type Owner = Pick<SessionTarget, 'chatId' | 'senderId'>;

export interface ListedTask extends Pick<NamedTask, 'name' | 'status' | 'isolation'> {
  active: boolean;
}

/**
 * The named tasks of each member in each chat, and to which of them his messages go. The conversation that he
 * had before he named one is his task "default".
 */
export class NamedSessionManager {
  private readonly file: TaskRegistryFile;
  private readonly sessions: TaskSessions;
  private readonly queue = new OwnerQueue();
  private owners: readonly TaskOwner[];

  /** Fails when the file is damaged. */
  constructor(file: TaskRegistryFile, sessions: TaskSessions) {
    this.file = file;
    this.sessions = sessions;
    this.owners = file.read();
  }

  /** Binds a message to the task that is active when its turn in the owner's queue comes. */
  bind(target: Owner): Promise<string | undefined> {
    return this.queue.run(makeKey(target), () => {
      const owner = this.find(target);
      const name = owner?.activeTaskName;
      if (name === undefined) return undefined;
      if (owner?.tasks.find(task => task.name === name)?.status !== 'open') {
        throw new Error('The selected Channel task is unavailable.');
      }
      return name;
    });
  }

  list(target: Owner, all: boolean): ListedTask[] {
    const owner = this.find(target);
    return (owner?.tasks ?? [])
      .filter(({ status }) => all || status === 'open')
      .map(({ name, status, isolation }) => ({
        name,
        status,
        isolation,
        active: name === owner?.activeTaskName,
      }));
  }

  /** Whether the task works on files of its own. */
  isIsolated(target: Owner & Pick<SessionTarget, 'taskName'>): boolean {
    const task = this.find(target)?.tasks.find(({ name }) => name === target.taskName);
    return task?.isolation === 'worktree';
  }

  create(
    target: SessionTarget,
    name: string,
    isolation: NamedTask['isolation'] = 'shared',
  ): Promise<void> {
    return this.change(target, async owner => {
      if (!TASK_NAME_PATTERN.test(name)) {
        throw new Error('Names of tasks have up to 32 small letters, digits, "-" and "_".');
      }
      const known = owner.tasks.find(task => task.name === name);
      if (known) throw new Error(`There is a task "${name}" already. It is ${known.status}.`);
      if (owner.tasks.filter(({ status }) => status === 'open').length >= MAX_OPEN_TASKS) {
        throw new Error(`You have ${MAX_OPEN_TASKS} open tasks. Close one first.`);
      }
      await this.forgetOldest(target, owner);
      const now = nextTimestamp(owner);
      const times = { createdAt: now, updatedAt: now, lastSelectedAt: now };
      owner.tasks.push({ name, status: 'open', isolation, ...times });
      owner.activeTaskName = name;
    });
  }

  /** A closed task is open again. */
  select(target: Owner, name: string): Promise<void> {
    return this.change(target, owner => {
      const task = findTask(owner, name);
      const now = nextTimestamp(owner);
      Object.assign(task, { status: 'open', updatedAt: now, lastSelectedAt: now });
      owner.activeTaskName = name;
    });
  }

  close(target: SessionTarget, name: string): Promise<void> {
    return this.change(target, async owner => {
      if (name === DEFAULT_TASK) throw new Error('The task "default" is always open.');
      const task = findTask(owner, name);
      const session = this.getIdle(target, name);
      await this.sessions.rest(session);
      Object.assign(task, { status: 'closed', updatedAt: nextTimestamp(owner) });
      if (owner.activeTaskName === name) owner.activeTaskName = DEFAULT_TASK;
    });
  }

  /** The task forgets what was said. */
  reset(target: SessionTarget, name: string): Promise<void> {
    return this.change(target, async owner => {
      const task = findTask(owner, name);
      await this.sessions.discard(this.getIdle(target, name));
      task.updatedAt = nextTimestamp(owner);
    });
  }

  /** Closed tasks are kept for long, and not for ever. */
  private async forgetOldest(target: SessionTarget, owner: TaskOwner): Promise<void> {
    const closed = owner.tasks.filter(({ status }) => status === 'closed');
    const [oldest] = closed.sort((a, b) => a.lastSelectedAt - b.lastSelectedAt);
    if (!oldest || closed.length < MAX_CLOSED_TASKS) return;
    await this.sessions.discard(withTask(target, oldest.name));
    owner.tasks = owner.tasks.filter(task => task !== oldest);
  }

  private getIdle(target: SessionTarget, name: string): SessionTarget {
    const session = withTask(target, name);
    if (this.sessions.isBusy(session))
      throw new Error(`The task "${name}" is at work. Cancel that first.`);
    return session;
  }

  /** Written before it counts. */
  private change(target: Owner, run: (owner: TaskOwner) => void | Promise<void>): Promise<void> {
    return this.queue.run(makeKey(target), async () => {
      const owner = structuredClone(this.find(target)) ?? makeOwner(target);
      await run(owner);
      const others = this.owners.filter(each => makeKey(each) !== makeKey(owner));
      const owners = [...others, owner];
      this.file.write(owners);
      this.owners = owners;
    });
  }

  private find(target: Owner): TaskOwner | undefined {
    const key = makeKey(target);
    return this.owners.find(owner => makeKey(owner) === key);
  }
}

/** The target under which the session of a task is found. */
export function withTask(target: SessionTarget, name: string | undefined): SessionTarget {
  const { taskName: _earlier, ...others } = target;
  return name === undefined || name === DEFAULT_TASK ? others : { ...others, taskName: name };
}

function findTask(owner: TaskOwner, name: string): NamedTask {
  const task = owner.tasks.find(each => each.name === name);
  if (!task) throw new Error(`There is no task "${name}".`);
  return task;
}

function makeOwner({ chatId, senderId }: Owner): TaskOwner {
  const now = Date.now();
  const times = { createdAt: now, updatedAt: now, lastSelectedAt: now };
  const task: NamedTask = { name: DEFAULT_TASK, status: 'open', isolation: 'shared', ...times };
  return { chatId, senderId, activeTaskName: DEFAULT_TASK, tasks: [task] };
}

/** Later than all before, also when somebody sets the clock back. */
function nextTimestamp({ tasks }: TaskOwner): number {
  const earlier = tasks.flatMap(task => [task.createdAt, task.updatedAt, task.lastSelectedAt]);
  return Math.max(Date.now(), ...earlier.map(time => time + 1));
}

function makeKey({ chatId, senderId }: Owner): string {
  return JSON.stringify([chatId, senderId]);
}

const DEFAULT_TASK = 'default';
const MAX_OPEN_TASKS = 20;
const MAX_CLOSED_TASKS = 50;
