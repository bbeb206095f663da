/*
 * Keeps the running monitors of a session and some that have ended, and turns their output into
 * notifications for the model. A monitor is registered, sends lines through emitEvent, and ends
 * once: by its own exit, by cancelling, or by being stopped for silence or too many events. Each
 * end except a reset goes through settle, which changes the status before anyone is told, so a
 * later end of the same monitor is ignored. Texts go to the owning agent if there is one,
 * otherwise to the session's callback and listeners.
 */
import { forgetOldest } from '../../agents/background/endedWork.ts';
import { buildTaskNotification } from '../../agents/background/taskNotification.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { todoWorkChainContext } from '../../runtime/asyncContexts.ts';
import {
  stripDisplayControlChars,
  truncateNotificationLabel,
} from '../../sessions/recording/notificationLabel.ts';
import { Listeners } from '../../utils/async/listeners.ts';

export interface MonitorRegistration {
  monitorId: string;
  /** What is being watched. */
  description: string;
  command?: string;
  pid?: number;
  ownerAgentId?: string;
  toolUseId?: string;
  maxEvents: number;
  idleTimeoutMs: number;
  todoWorkChainId?: string;
  /** Stops the command with all that it started. */
  abortController: AbortController;
}

export interface MonitorEntry extends MonitorRegistration {
  id: string;
  kind: 'monitor';
  /**
   * The status completed also stands for a stop by idle time or event count; error tells these
   * from a command that ended by itself.
   */
  status: 'running' | 'completed' | 'cancelled';
  eventCount: number;
  lastEventTime: number;
  startTime: number;
  endTime?: number;
  exitCode?: number;
  /** Why the registry has stopped it. */
  error?: string;
  droppedLines: number;
  outputOffset: 0;
  /**
   * True once the end has been told or was kept quiet on purpose, as when cancelling with notify
   * set to false.
   */
  notified: boolean;
  idleTimer?: NodeJS.Timeout;
}

export interface MonitorNotificationMeta {
  monitorId: string;
  status: MonitorEntry['status'];
  eventCount: number;
  toolUseId?: string;
  ownerAgentId?: string;
  todoWorkChainId?: string;
}

export type MonitorNotificationCallback = (
  displayText: string,
  modelText: string,
  meta: MonitorNotificationMeta,
) => void;

type EntryCallback = (entry: MonitorEntry) => void;

export const MAX_CONCURRENT_MONITORS = 16;
export const MAX_RETAINED_TERMINAL_MONITORS = 32;
export const EVENT_LINE_TRUNCATE = 2_000;
export const IDLE_TIMEOUT = 'Idle timeout';
export const DEFAULT_IDLE_MS = 30 * 60_000;
export const MAX_SILENCE_MS = 5 * 60_000;
/** Timers with a longer delay fire at once. */
const MAX_TIMER_MS = 2_147_483_647;

/** The commands of one session of which the model hears each line, and the last ones that ended. */
export class MonitorRegistry {
  private readonly entries = new Map<string, MonitorEntry>();
  private readonly agentNotifications = new Map<string, MonitorNotificationCallback>();
  private readonly agentLifecycles = new Map<string, EntryCallback>();
  private readonly statusListeners = new Listeners(reportFailure);
  private notificationCallback: MonitorNotificationCallback | undefined;
  private readonly notificationListeners = new Set<MonitorNotificationCallback>();
  private registerCallback: EntryCallback | undefined;

  register(registration: MonitorRegistration): MonitorEntry {
    // Only running monitors count, and the check comes before anything is stored, so a refused
    // registration leaves no trace.
    if (this.getRunning().length >= MAX_CONCURRENT_MONITORS) {
      throw new Error(
        `Cannot start monitor: maximum concurrent monitors (${MAX_CONCURRENT_MONITORS}) reached. Stop an existing monitor first.`,
      );
    }
    const now = Date.now();
    const entry: MonitorEntry = {
      ...registration,
      id: registration.monitorId,
      kind: 'monitor',
      status: 'running',
      notified: false,
      eventCount: 0,
      droppedLines: 0,
      outputOffset: 0,
      lastEventTime: now,
      startTime: now,
      todoWorkChainId: registration.todoWorkChainId ?? todoWorkChainContext.getStore(),
    };
    this.entries.set(entry.monitorId, entry);
    // The clock starts with registration, so a command that never prints anything is ended too.
    this.restartIdleTimer(entry);
    if (entry.ownerAgentId) this.tellOwner(entry);
    else this.call(() => this.registerCallback?.(entry));
    this.tellStatusChange();
    return entry;
  }

  emitEvent(monitorId: string, line: string): void {
    const entry = this.entries.get(monitorId);
    if (entry?.status !== 'running') return;
    entry.eventCount++;
    entry.lastEventTime = Date.now();
    this.restartIdleTimer(entry);
    // The mark is added after the cut: a line of 2,500 characters becomes its first 2,000 plus the
    // mark.
    const isLong = line.length > EVENT_LINE_TRUNCATE;
    const shown = isLong ? `${line.slice(0, EVENT_LINE_TRUNCATE)}...[truncated]` : line;
    this.notifyEvent(entry, stripDisplayControlChars(shown));
    // The end comes after the event, so the last permitted line is still told. With maxEvents 2,
    // the second line gives event #2 and then the end, and a third is ignored.
    if (entry.eventCount >= entry.maxEvents) this.stop(entry, 'Max events reached');
  }

  /** The command has ended by itself. */
  complete(monitorId: string, exitCode: number | null): void {
    const entry = this.entries.get(monitorId);
    // The first end wins: when stop or cancel has aborted the command, an exit reported afterwards
    // finds another status and gives no second notification.
    if (entry?.status !== 'running') return;
    if (exitCode !== null) entry.exitCode = exitCode;
    this.settle(entry, 'completed');
    this.notifyEnd(entry, exitCode === null ? undefined : `Exited with code ${exitCode}`);
  }

  cancel(monitorId: string, { notify = true }: { notify?: boolean } = {}): void {
    const entry = this.entries.get(monitorId);
    if (entry?.status !== 'running') return;
    // The status changes before abort, because abort runs its listeners at once and they may
    // report the exit back here.
    this.settle(entry, 'cancelled');
    entry.abortController.abort();
    if (notify) this.notifyEnd(entry);
    else entry.notified = true;
  }

  cancelRunningForOwner(agentId: string, options?: { notify?: boolean }): void {
    const owned = this.getRunning().filter(({ ownerAgentId }) => ownerAgentId === agentId);
    for (const { monitorId } of owned) this.cancel(monitorId, options);
  }

  /**
   * For a run that waits for nothing else: from now on monitors end soon when they stay silent, unless the model
   * has chosen their time. Gives those for which this is new.
   */
  limitSilence(): MonitorEntry[] {
    // The default time is taken as the sign that none was chosen. These monitors go from 30
    // minutes to 5, so a second call no longer finds them.
    const patient = this.getRunning().filter(
      ({ idleTimeoutMs }) => idleTimeoutMs === DEFAULT_IDLE_MS,
    );
    for (const entry of patient) {
      entry.idleTimeoutMs = MAX_SILENCE_MS;
      // The new time counts from now, not from the last event, so a long silence before this call
      // ends nothing at once.
      this.restartIdleTimer(entry);
    }
    return patient;
  }

  /** For the end of the session. */
  abortAll(): void {
    for (const { monitorId } of this.getRunning()) this.cancel(monitorId, { notify: false });
  }

  /**
   * Agent callbacks go first, then the commands are aborted without notifications or a change of
   * status. The session's own callbacks and listeners stay, and the status listeners hear of the
   * emptied registry.
   */
  reset(): void {
    this.agentNotifications.clear();
    this.agentLifecycles.clear();
    for (const entry of this.entries.values()) {
      clearTimeout(entry.idleTimer);
      if (entry.status === 'running') entry.abortController.abort();
    }
    this.entries.clear();
    this.tellStatusChange();
  }

  get(monitorId: string): MonitorEntry | undefined {
    return this.entries.get(monitorId);
  }

  getAll(): MonitorEntry[] {
    return [...this.entries.values()];
  }

  getRunning(): MonitorEntry[] {
    return this.getAll().filter(({ status }) => status === 'running');
  }

  // Who listens

  /** Who tells the model of monitors that no agent has started. */
  setNotificationCallback(callback?: MonitorNotificationCallback): void {
    this.notificationCallback = callback;
  }

  /** For others who want to hear the same. Gives a function that unsubscribes. */
  onNotification(listener: MonitorNotificationCallback): () => void {
    this.notificationListeners.add(listener);
    return () => void this.notificationListeners.delete(listener);
  }

  setRegisterCallback(callback?: EntryCallback): void {
    this.registerCallback = callback;
  }

  setAgentNotificationCallback(agentId: string, callback?: MonitorNotificationCallback): void {
    if (callback) this.agentNotifications.set(agentId, callback);
    else this.agentNotifications.delete(agentId);
  }

  setAgentLifecycleCallback(agentId: string, callback?: EntryCallback): void {
    if (callback) this.agentLifecycles.set(agentId, callback);
    else this.agentLifecycles.delete(agentId);
  }

  /** Gives a function that unsubscribes. */
  onStatusChange(listener: () => void): () => void {
    return this.statusListeners.add(listener);
  }

  // Ends

  private stop(entry: MonitorEntry, reason: string): void {
    // Set before settling, since settle hands the entry to the owner's lifecycle callback, which
    // can then read the reason.
    entry.error = reason;
    this.settle(entry, 'completed');
    entry.abortController.abort();
    this.notifyEnd(entry, reason);
  }

  private settle(entry: MonitorEntry, status: 'completed' | 'cancelled'): void {
    entry.status = status;
    entry.endTime = Date.now();
    clearTimeout(entry.idleTimer);
    this.prune();
    this.tellOwner(entry);
    this.tellStatusChange();
  }

  private restartIdleTimer(entry: MonitorEntry): void {
    clearTimeout(entry.idleTimer);
    // Thirty days are 2,592,000,000 ms, more than a timer takes, so such a monitor ends after
    // almost 25 days of silence.
    const delay = Math.min(entry.idleTimeoutMs, MAX_TIMER_MS);
    entry.idleTimer = setTimeout(() => {
      if (entry.status === 'running') this.stop(entry, IDLE_TIMEOUT);
    }, delay);
    entry.idleTimer.unref();
  }

  private prune(): void {
    forgetOldest(this.entries, MAX_RETAINED_TERMINAL_MONITORS);
  }

  // Notifications

  private notifyEvent(entry: MonitorEntry, line: string): void {
    const { eventCount } = entry;
    const label = getLabel(entry);
    this.dispatch(
      entry,
      `Monitor "${label}" event #${eventCount}: ${line}`,
      buildTaskNotification({
        taskId: entry.monitorId,
        toolUseId: entry.toolUseId,
        kind: 'monitor',
        status: 'running',
        details: { 'event-count': eventCount },
        summary: `Monitor "${label}" emitted event #${eventCount}.`,
        result: line,
      }),
    );
  }

  private notifyEnd(entry: MonitorEntry, detail?: string): void {
    // Set before dispatch, so listeners that look at the entry see it already.
    entry.notified = true;
    const { status, eventCount, droppedLines } = entry;
    // With exit code 1 and 3 dropped lines the text ends in "has ended: Exited with code 1. 3
    // lines were left out." After a cancel there is no detail, only the gap if there is one.
    const gap = droppedLines > 0 ? ` ${droppedLines} lines were left out.` : '';
    const text = `Monitor "${getLabel(entry)}" has ended${detail ? `: ${detail}` : ''}.${gap}`;
    this.dispatch(
      entry,
      text,
      buildTaskNotification({
        taskId: entry.monitorId,
        toolUseId: entry.toolUseId,
        kind: 'monitor',
        status,
        details: { 'event-count': eventCount },
        summary: text,
      }),
    );
  }

  private dispatch(entry: MonitorEntry, displayText: string, modelText: string): void {
    const { monitorId, status, eventCount, toolUseId, ownerAgentId, todoWorkChainId } = entry;
    // Holds the values of this moment: an event carries the status running even when it is the
    // last one, since stop comes after it.
    const meta = { monitorId, status, eventCount, toolUseId, ownerAgentId, todoWorkChainId };
    if (!ownerAgentId) {
      // The spread makes a fresh array, so a listener may unsubscribe while the others are being
      // told. The first place is undefined when no callback is set.
      for (const listener of [this.notificationCallback, ...this.notificationListeners]) {
        this.call(() => listener?.(displayText, modelText, meta));
      }
      return;
    }
    // Texts of an owned monitor don't fall back to the session's listeners; without a callback for
    // the agent they are dropped with a warning.
    const callback = this.agentNotifications.get(ownerAgentId);
    if (callback) this.call(() => callback(displayText, modelText, meta));
    else {
      logger.warn(
        `Dropping monitor notification for ${monitorId}: owner agent ${ownerAgentId} has no notification callback`,
      );
    }
  }

  private tellOwner(entry: MonitorEntry): void {
    const { ownerAgentId = '' } = entry;
    // Runs at registration and again in settle, so the owner's callback tells the two apart by the
    // status.
    this.call(() => this.agentLifecycles.get(ownerAgentId)?.(entry));
  }

  private tellStatusChange(): void {
    this.statusListeners.tell();
  }

  /** A listener that fails can't harm the monitor. */
  private call(run: () => void): void {
    try {
      run();
    } catch (error) {
      reportFailure(error);
    }
  }
}

function getLabel({ description }: MonitorEntry): string {
  // Control characters are removed before the label is shortened, so they take none of its length.
  return truncateNotificationLabel(stripDisplayControlChars(description));
}

function reportFailure(error: unknown): void {
  logger.error('A listener for monitors failed:', error);
}

const logger = createDebugLogger('MONITOR');
