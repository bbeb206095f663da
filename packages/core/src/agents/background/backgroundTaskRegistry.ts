import { createDebugLogger } from '../../log/debugLogger.ts';
import { Listeners } from '../../utils/async/listeners.ts';
import { getRealPath, isResolvedPathWithinDirectory } from '../../utils/paths/paths.ts';
import { BackgroundSlots, resolveMaxConcurrentBackgroundAgents } from './backgroundSlots.ts';
import { buildTaskNotification } from './taskNotification.ts';

export interface AgentActivity {
  /** Name of the tool. */
  name: string;
  description: string;
  /** Milliseconds since 1970. */
  at: number;
}

export interface AgentStats {
  totalTokens: number;
  outputTokens: number;
  toolUses: number;
  durationMs: number;
}

export type BackgroundAgentStatus = 'running' | 'paused' | 'completed' | 'failed' | 'cancelled';

export interface BackgroundAgentEntry {
  readonly id: string;
  readonly agentId: string;
  readonly kind: 'agent';
  readonly description: string;
  readonly subagentType: string;
  /** False while the call that started it waits for it. */
  readonly isBackgrounded: boolean;
  /** The call that started it. */
  readonly toolUseId?: string;
  readonly prompt?: string;
  readonly model?: string;
  /** There when another agent has started it. */
  readonly parentAgentId?: string;
  readonly parentName?: string;
  /** The folder in which it works. */
  readonly cwd?: string;
  /** Holds the conversation. */
  readonly outputFile: string;
  status: BackgroundAgentStatus;
  /** It begins when another one has ended: so many may work at once. */
  isWaiting?: boolean;
  startTime: number;
  endTime?: number;
  abortController: AbortController;
  result?: string;
  error?: string;
  stats?: AgentStats;
  recentActivities: readonly AgentActivity[];
  /** The model has been told of the end, or is not to be told. */
  notified: boolean;
  /** The conversation knows nothing of it any more, so its end is not told. */
  isForgotten?: true;
  /** Gives a message to the agent, and lets it go on with it where it doesn't run. */
  deliver?: (message: string) => void;
}

export type AgentEnd =
  | { status: 'completed'; result: string }
  | { status: 'failed'; error: string; result?: string }
  | { status: 'cancelled'; result?: string };

type Notify = (displayText: string, modelText: string, agentId: string) => void;

const MAX_ACTIVITIES = 10;

/** Knows the agents of a session, and tells of the end of each one in the background exactly once. */
export class BackgroundTaskRegistry {
  readonly slots: BackgroundSlots;
  /** The session ends: an agent that is cancelled now was only interrupted. */
  isClosing = false;
  private readonly agents = new Map<string, BackgroundAgentEntry>();
  private readonly listeners = new Listeners(error =>
    logger.error('A listener of the agents failed:', error),
  );
  private notify: Notify | undefined;

  constructor(maxByModel?: Readonly<Record<string, number>>) {
    this.slots = new BackgroundSlots(resolveMaxConcurrentBackgroundAgents(), maxByModel);
  }

  register(entry: Omit<BackgroundAgentEntry, 'id' | 'kind' | 'notified' | 'recentActivities'>) {
    const registered: BackgroundAgentEntry = {
      ...entry,
      id: entry.agentId,
      kind: 'agent',
      notified: false,
      recentActivities: [],
    };
    this.agents.set(entry.agentId, registered);
    this.tell();
    return registered;
  }

  get(agentId: string): BackgroundAgentEntry | undefined {
    return this.agents.get(agentId);
  }

  getAll(): BackgroundAgentEntry[] {
    return [...this.agents.values()];
  }

  findRunningIn(folder: string): BackgroundAgentEntry | undefined {
    const root = getRealPath(folder);
    return this.getAll().find(
      ({ status, cwd }) =>
        status === 'running' &&
        cwd !== undefined &&
        isResolvedPathWithinDirectory(getRealPath(cwd), root),
    );
  }

  appendActivity(agentId: string, activity: AgentActivity): void {
    const entry = this.agents.get(agentId);
    if (entry?.status !== 'running') return;
    entry.recentActivities = [...entry.recentActivities, activity].slice(-MAX_ACTIVITIES);
    this.tell();
  }

  /** The end follows from the agent itself, with whatever it has found so far. */
  cancel(agentId: string, { notify = true }: { notify?: boolean } = {}): boolean {
    const entry = this.agents.get(agentId);
    if (entry && !notify) entry.isForgotten = true;
    if (entry?.status === 'paused') {
      Object.assign(entry, { status: 'cancelled', endTime: Date.now(), notified: true });
      this.tell();
      return true;
    }
    if (entry?.status !== 'running') return false;
    entry.status = 'cancelled';
    entry.abortController.abort();
    this.tell();
    return true;
  }

  /** Who was cancelled in the moment it finished, has finished. Later ends of the same run are nothing. */
  finish(entry: BackgroundAgentEntry, end: AgentEnd, stats: AgentStats): void {
    if (entry.notified) return;
    Object.assign(entry, { ...end, stats, endTime: Date.now(), notified: true });
    // It would keep all that the agent knew.
    delete entry.deliver;
    if (!entry.isBackgrounded) this.agents.delete(entry.agentId);
    else if (!entry.isForgotten) this.publish(entry);
    this.tell();
  }

  /** For callers that want to go on with an agent that is just ending. */
  waitForEnd(agentId: string): Promise<void> {
    // One that was stopped needs a moment, too.
    const hasEnded = () => {
      const { status = 'paused', notified } = this.agents.get(agentId) ?? {};
      return status === 'paused' || notified === true;
    };
    return new Promise(resolve => {
      if (hasEnded()) return resolve();
      const unsubscribe = this.subscribe(() => {
        if (!hasEnded()) return;
        unsubscribe();
        resolve();
      });
    });
  }

  /** For the end of the session: those that work are interrupted, and can go on when it is resumed. */
  abortAll(): void {
    this.isClosing = true;
    for (const { agentId, status } of this.getAll()) if (status === 'running') this.cancel(agentId);
  }

  /** Whether an agent still owes its result. */
  hasUnfinalizedTasks(): boolean {
    return this.getAll().some(
      ({ isBackgrounded, status, notified }) => isBackgrounded && status !== 'paused' && !notified,
    );
  }

  setNotificationCallback(notify: Notify | undefined): void {
    this.notify = notify;
  }

  /** Told of every change. Gives a function that unsubscribes. */
  subscribe(listener: () => void): () => void {
    return this.listeners.add(listener);
  }

  private publish(entry: BackgroundAgentEntry): void {
    const { agentId, subagentType, description, status, result, error, toolUseId } = entry;
    const ended = status === 'cancelled' ? 'was stopped' : status;
    const summary = `Agent "${description}" ${ended}${error ? `: ${error}` : '.'}`;
    const model = buildTaskNotification({
      taskId: agentId,
      kind: 'agent',
      status,
      summary,
      ...(toolUseId && { toolUseId }),
      details: { 'agent-type': subagentType, 'output-file': entry.outputFile },
      ...(result && { result }),
    });
    this.notify?.(summary, model, agentId);
  }

  private tell(): void {
    this.listeners.tell();
  }
}

const logger = createDebugLogger('BACKGROUND_AGENTS');
