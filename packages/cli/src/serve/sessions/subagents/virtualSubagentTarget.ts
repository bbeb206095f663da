/*
 * Turns the growing transcript of one subagent into events that clients can load and follow. Every
 * refresh asks how the task stands, reads what is new and hands it to the event bus; refreshes
 * queue up behind each other, whether a load, a new listener or the timer asks for them. The timer
 * goes on only while somebody listens. After a load without listeners, or when the last listener
 * leaves, the target has a minute before it disposes of itself.
 */
import { EventBus, type SubscribeOptions } from '@tarn-code/acp-bridge/events/eventBus';
import { type DaemonEventEnvelope, SESSION_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { TurnBoundaryCompactionEngine } from '@tarn-code/acp-bridge/events/turnCompaction';
import { projectAcpToolResultUpdate } from '@tarn-code/acp-bridge/replay/toolResultProjection';
import type { SessionUpdate } from '@tarn-code/core/sessions/updates/sessionUpdate';
import type { SubagentTask } from './subagentTasks.ts';
import { SubagentTranscriptReader } from './subagentTranscriptReader.ts';

export interface TargetSurroundings {
  sessionId: string;
  workspaceCwd: string;
  transcriptPath: string;
  task: SubagentTask;
  /** How the task stands by now. */
  findTask: () => Promise<SubagentTask | undefined>;
  onDispose: () => void;
}

/** One subagent that clients watch like a session. */
export class VirtualSubagentTarget {
  private readonly surroundings: TargetSurroundings;
  private readonly history = new TurnBoundaryCompactionEngine({
    maxReplayBytes: MAX_HISTORY_BYTES,
  });
  private readonly events = new EventBus(undefined, undefined, this.history);
  private readonly reader: SubagentTranscriptReader;
  private task: SubagentTask;
  /**
   * Until the first refresh has succeeded, what is read counts as history and not as live events.
   */
  private hasSeeded = false;
  /**
   * Says that the end was told. It is reset when the task is found running again, so a further run
   * gets an end of its own.
   */
  private hasEnded = false;
  private subscribers = 0;
  /**
   * The tail of the queue. It never rejects, because `refresh` catches each failure before storing
   * it.
   */
  private refreshing: Promise<void> = Promise.resolve();
  private pollTimer: NodeJS.Timeout | undefined;
  private retentionTimer: NodeJS.Timeout | undefined;

  constructor(surroundings: TargetSurroundings) {
    this.surroundings = surroundings;
    this.task = surroundings.task;
    this.reader = new SubagentTranscriptReader(surroundings.sessionId, surroundings.transcriptPath);
  }

  get epoch(): string {
    return this.events.epoch;
  }

  async load(clientId: string | undefined): Promise<object> {
    await this.refresh();
    // A client may load and never listen. Without this timer the target would then stay in memory;
    // each such load starts the minute again.
    if (this.subscribers === 0) this.scheduleRetention();
    const { sessionId, workspaceCwd } = this.surroundings;
    const { title, startTime, status } = this.task;
    // Nothing waits between this snapshot and the reading of `lastEventId`, so both belong to the
    // same moment and a client can go on from that id.
    const { compactedTurns, liveJournal } = this.history.snapshot();
    return {
      sessionId,
      workspaceCwd,
      attached: true,
      ...(clientId !== undefined && { clientId }),
      createdAt: new Date(startTime).toISOString(),
      displayName: title,
      hasActivePrompt: status === 'running',
      state: {},
      compactedReplay: compactedTurns,
      liveJournal,
      historyHasMore: false,
      lastEventId: this.events.lastEventId,
      eventEpoch: this.events.epoch,
    };
  }

  async *iterate(options: SubscribeOptions): AsyncGenerator<DaemonEventEnvelope> {
    // The body of a generator starts with the first `next()`, so a client counts as a listener
    // only from then on.
    clearTimeout(this.retentionTimer);
    this.subscribers++;
    try {
      // Before anything waits: what is published from now on reaches this client.
      const events = this.events.subscribe(options);
      await this.refresh();
      this.poll();
      yield* events;
    } finally {
      // This runs also when the client breaks off or the refresh throws, so the count stays right.
      this.subscribers--;
      if (this.subscribers === 0) {
        clearTimeout(this.pollTimer);
        this.pollTimer = undefined;
        this.scheduleRetention();
      }
    }
  }

  dispose(): void {
    clearTimeout(this.pollTimer);
    clearTimeout(this.retentionTimer);
    this.events.close();
    this.history.close();
    this.surroundings.onDispose();
  }

  /** One after the other. A failure is tried again with the next one. */
  private refresh(): Promise<void> {
    this.refreshing = this.refreshing.then(() => this.refreshNow()).catch(() => {});
    return this.refreshing;
  }

  private async refreshNow(): Promise<void> {
    // Asked first: what an agent has written before its end is there when it has ended.
    this.task = (await this.surroundings.findTask()) ?? this.task;
    const isRunning = this.task.status === 'running';
    const updates = await this.reader.readNew();
    if (isRunning) this.hasEnded = false;
    // A task first seen as `completed` has its open calls finished and its end told in this
    // refresh. In the next one `hasEnded` is true, so only new updates are passed on.
    const isOver = !isRunning && !this.hasEnded;
    if (isOver) updates.push(...this.reader.finish());
    const inputs = updates.map(update => this.toEvent(update));
    if (this.hasSeeded) for (const input of inputs) this.events.publish(input);
    else this.events.seedReplayEvents(inputs);
    if (isOver) {
      this.hasEnded = true;
      const { sessionId } = this.surroundings;
      // Only `cancelled` is told apart; a failed task ends with `end_turn` like a completed one.
      const stopReason = this.task.status === 'cancelled' ? 'cancelled' : 'end_turn';
      this.events.publish({ type: SESSION_EVENTS.turnComplete, data: { sessionId, stopReason } });
    }
    this.hasSeeded = true;
  }

  private toEvent(update: SessionUpdate) {
    const { sessionId } = this.surroundings;
    const data = { sessionId, update: projectAcpToolResultUpdate(update) };
    return { type: SESSION_EVENTS.update, data };
  }

  private poll(): void {
    // `poll` does nothing while a timer is set, so the callback has to clear the field before it
    // calls `poll` again. The next delay starts after the refresh, so slow reads don't pile up.
    if (this.pollTimer || this.subscribers === 0) return;
    // An agent that has ended may be sent on, so it is still looked at, but not so often.
    const delay = this.hasEnded ? RESTING_POLL_INTERVAL_MS : POLL_INTERVAL_MS;
    this.pollTimer = setTimeout(async () => {
      await this.refresh();
      this.pollTimer = undefined;
      this.poll();
    }, delay).unref();
  }

  private scheduleRetention(): void {
    clearTimeout(this.retentionTimer);
    this.retentionTimer = setTimeout(() => this.dispose(), RETENTION_MS).unref();
  }
}

const POLL_INTERVAL_MS = 500;
const RESTING_POLL_INTERVAL_MS = 5_000;
const RETENTION_MS = 60_000;
/** There are no pages by which a client could get the rest. */
const MAX_HISTORY_BYTES = 64 * 1024 * 1024;
