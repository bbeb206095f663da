/** All that wants to reach the model without being asked for waits here. */
import { AsyncLocalStorage } from 'node:async_hooks';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Config } from '../../config/config.ts';
import { getSessionConfig } from '../../config/derivedConfig.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { CronDelivery } from '../../scheduling/scheduledTaskFile.ts';
import type { Part } from '../content/contentTypes.ts';

export interface InboxEntry {
  kind: InboxKind;
  /** What the model reads; a function is asked when its turn has come. */
  modelText: string | (() => Promise<string>);
  /** Pictures that belong to it. */
  media?: readonly Part[];
  /** What the user reads. */
  displayText: string;
  taskId?: string;
  /** Of a schedule: which of its fires this is, and who gets the answer in a chat. */
  firedAt?: number;
  delivery?: CronDelivery | undefined;
  /** The prompt for which the work was begun: its open todo items are still to be done. */
  continuedPromptId?: string | undefined;
  /** A sign of life, which the next one replaces. */
  interim?: boolean;
  /** It stands in the transcript already. */
  isRecorded?: true;
  /** It goes to the model now. */
  onDelivered?: () => void;
  /** Asked right before it opens a turn. False leaves it out. */
  isWanted?: () => boolean;
  /** It opens no turn before agents and workflows in the background have told their results. */
  waitsForWork?: true;
}

/**
 * - "results": joins the running turn, with the next results of tools
 * - "end": waits for the end of the turn; all that wait open the next one together
 * - "alone": the same, but each opens a turn of its own
 */
interface InboxRules {
  joins: 'results' | 'end' | 'alone';
  /** A run without a user goes on for it. It reads all others only if there is another request. */
  isOwed?: true;
  /** It waits for the next request that is made anyway. */
  opensNoTurn?: true;
  /** Written to the window, whichever session it shows. */
  outlivesSession?: true;
  /** Its results are what a turn that waits for work needs. */
  isWork?: true;
}

// Served in this order. A new kind needs a row here and nothing else.
const RULES = {
  /** Typed while the model works. */
  prompt: { joins: 'results', outlivesSession: true },
  teammate: { joins: 'results', isOwed: true },
  /** What has become of messages to other sessions. */
  receipt: { joins: 'results', opensNoTurn: true },
  shell: { joins: 'end' },
  monitor: { joins: 'results', isOwed: true },
  agent: { joins: 'end', isOwed: true, isWork: true },
  workflow: { joins: 'end', isOwed: true, isWork: true },
  peer: { joins: 'alone', isOwed: true, outlivesSession: true },
  schedule: { joins: 'alone', isOwed: true },
  goal: { joins: 'alone', isOwed: true },
} as const satisfies Record<string, InboxRules>;

export type InboxKind = keyof typeof RULES;

const KINDS = Object.keys(RULES) as InboxKind[];

/** Keeps what waits in its own way, such as prompts that the user may still change. */
export interface InboxSource {
  kind: InboxKind;
  /** Takes out what is ready. The conversation settles it exactly once. */
  take(signal: AbortSignal): Promise<InboxDelivery | undefined> | InboxDelivery | undefined;
  /** Something is on its way that the model still has to hear, so a run must not end yet. */
  hasPending?(): boolean;
  /** A run has waited for long, and for nothing but this: the model may have forgotten it. */
  noteLongWait?(): void;
}

export interface InboxDelivery {
  parts: Part[];
  /** The model gets it: show it and record it. */
  accept(): void;
  /** The turn has ended before: it waits again, where it was. */
  giveBack(): void;
}

export interface InboxOptions {
  /** A sign of life of a monitor that was stopped is of no use to anybody. */
  isMonitorCancelled?: (taskId: string) => boolean;
  max?: number;
}

const PULSE_MS = 250;
export const MAX_BACKGROUND_NOTIFICATION_QUEUE = 100;

export class Inbox {
  private readonly options: InboxOptions;
  private readonly listeners = new Set<() => void>();
  private readonly sources = new Set<InboxSource>();
  private entries: InboxEntry[] = [];
  private droppedCount = 0;

  constructor(options: InboxOptions = {}) {
    this.options = options;
  }

  /** False when it was turned away. */
  add(incoming: InboxEntry): boolean {
    const { isMonitorCancelled } = this.options;
    const max = this.options.max ?? MAX_BACKGROUND_NOTIFICATION_QUEUE;
    const decision = decideNotificationAdmission(this.entries, incoming, {
      max,
      isProtected: isProtectedNotification,
    });
    if (decision.kind === 'drop') {
      logger.warn(
        `Notification queue overflow: dropping task=${incoming.taskId ?? 'unknown'} kind=${incoming.kind} because ${REASONS[decision.reason]}`,
      );
      this.droppedCount++;
      return false;
    }
    if (decision.kind === 'evict') {
      const [evicted] = this.entries.splice(decision.index, 1);
      const { taskId, kind, interim } = evicted ?? {};
      logger.warn(
        `Notification queue overflow: evicting task=${taskId ?? 'unknown'} kind=${kind ?? 'unknown'}`,
      );
      const isForgotten = interim && taskId !== undefined && isMonitorCancelled?.(taskId);
      if (evicted && !isForgotten) this.droppedCount++;
    }
    this.entries.push(incoming);
    this.tell();
    return true;
  }

  get size(): number {
    return this.entries.length;
  }

  get taskIds(): string[] {
    return this.entries.flatMap(({ taskId }) => taskId ?? []);
  }

  /** Something waits that opens a turn by itself. */
  hasNextTurn(): boolean {
    return this.entries.some(entry => this.isReady(entry) && !getRules(entry.kind).opensNoTurn);
  }

  /** How many have found no place since the last time, for the front end that tells the user. */
  takeDroppedCount(): number {
    const count = this.droppedCount;
    this.droppedCount = 0;
    return count;
  }

  /** For news that have become untrue before anybody read them. */
  remove(entry: InboxEntry): void {
    this.takeOut(it => it === entry);
  }

  /** Gives a function that takes the source away. */
  addSource(source: InboxSource): () => void {
    this.sources.add(source);
    return () => void this.sources.delete(source);
  }

  /** Told whenever something may be ready. Gives a function that unsubscribes. */
  subscribe(listener: () => void): () => void {
    // A turn that begins then must not run on the model or in the name of the agent whose news it is.
    const runInOwnContext = AsyncLocalStorage.snapshot();
    const tell = () => runInOwnContext(listener);
    this.listeners.add(tell);
    return () => void this.listeners.delete(tell);
  }

  /** For sources, when something has become ready. */
  tell(): void {
    for (const listener of [...this.listeners]) listener();
  }

  /** Until something may be ready. */
  async waitForChange(signal: AbortSignal): Promise<void> {
    const changed = new AbortController();
    const unsubscribe = this.subscribe(() => changed.abort());
    // A source that ends without a word must not keep the run alive for ever.
    await sleep(PULSE_MS, undefined, { signal: AbortSignal.any([signal, changed.signal]) }).catch(
      () => {},
    );
    unsubscribe();
  }

  /** Whether an agent or a task still owes the model a message. */
  hasPending(): boolean {
    return [...this.sources].some(source => source.hasPending?.());
  }

  /** False when something else is on its way as well, which is worth the wait. */
  noteLongWait(): boolean {
    const pending = [...this.sources].filter(source => source.hasPending?.());
    const isForgotten = pending.every(source => source.noteLongWait);
    if (isForgotten) for (const source of pending) source.noteLongWait?.();
    return isForgotten;
  }

  /** What may join the running turn, from those who keep it themselves. */
  async takeDeliveries(signal: AbortSignal): Promise<InboxDelivery[]> {
    const taken: InboxDelivery[] = [];
    const sources = [...this.sources].filter(({ kind }) => RULES[kind].joins === 'results');
    for (const source of sources.sort((a, b) => compareKinds(a.kind, b.kind))) {
      const delivery = await source.take(signal);
      if (delivery) taken.push(delivery);
    }
    return taken;
  }

  /** The entries that may join the running turn; all of them where it may be the last one. */
  takeForResults(isLastTurn: boolean): InboxEntry[] {
    return this.takeOut(({ kind }) => isLastTurn || RULES[kind].joins === 'results');
  }

  /** What opens no turn by itself, for a request of the user. */
  takeForPrompt(): InboxEntry[] {
    return this.takeOut(({ kind }) => getRules(kind).opensNoTurn === true);
  }

  /** What opens the next turn; with `onlyOwed` as long as a run without a user goes on for it. */
  takeForNextTurn(onlyOwed = false): InboxEntry[] {
    const isMeant = (entry: InboxEntry) => {
      const { isOwed, opensNoTurn } = getRules(entry.kind);
      return this.isReady(entry) && !opensNoTurn && (!onlyOwed || isOwed === true);
    };
    const [first] = this.entries.filter(isMeant).sort((a, b) => compareKinds(a.kind, b.kind));
    if (!first) return [];
    const isAlone = RULES[first.kind].joins === 'alone';
    const taken = this.takeOut(entry =>
      isAlone ? entry === first : RULES[entry.kind].joins !== 'alone',
    );
    const wanted = taken.filter(({ isWanted }) => isWanted?.() !== false);
    return wanted.length > 0 ? wanted : this.takeForNextTurn(onlyOwed);
  }

  /** What the old session still had to say is nothing to the new one. */
  leaveSession(): void {
    this.takeOut(({ kind }) => !getRules(kind).outlivesSession);
    for (const source of this.sources) {
      if (!getRules(source.kind).outlivesSession) this.sources.delete(source);
    }
  }

  hasGoalTurn(): boolean {
    return this.entries.some(entry => entry.kind === 'goal' && this.isReady(entry));
  }

  /** For a program that sends the prompts itself: a goal goes on between them. */
  takeGoalTurn(): InboxEntry[] {
    return this.takeOut(({ kind }) => kind === 'goal');
  }

  private isReady({ waitsForWork }: InboxEntry): boolean {
    if (!waitsForWork) return true;
    return ![...this.sources].some(
      ({ kind, hasPending }) => getRules(kind).isWork && hasPending?.(),
    );
  }

  private takeOut(isMeant: (entry: InboxEntry) => boolean): InboxEntry[] {
    const taken = this.entries.filter(isMeant);
    if (taken.length > 0) this.entries = this.entries.filter(entry => !isMeant(entry));
    return taken.sort((a, b) => compareKinds(a.kind, b.kind));
  }
}

function getRules(kind: InboxKind): InboxRules {
  return RULES[kind];
}

function compareKinds(a: InboxKind, b: InboxKind): number {
  return KINDS.indexOf(a) - KINDS.indexOf(b);
}

/** Of the main conversation, for everybody who has something to tell it. */
export function getInbox(config: Config): Inbox {
  const session = getSessionConfig(config);
  const known = inboxes.get(session);
  if (known) return known;
  const inbox = new Inbox({
    isMonitorCancelled: id => session.getMonitorRegistry()?.get(id)?.status === 'cancelled',
  });
  inboxes.set(session, inbox);
  return inbox;
}

const inboxes = new WeakMap<Config, Inbox>();

/** The result of a task is told once; a model that misses it never learns of it. */
export function isProtectedNotification({ interim }: Pick<InboxEntry, 'interim'>): boolean {
  return !interim;
}

export type AdmissionDecision =
  | { kind: 'push' }
  | { kind: 'evict'; index: number }
  | { kind: 'drop'; reason: 'all-protected' | 'superseded-pulse' };

export function decideNotificationAdmission<Entry extends Pick<InboxEntry, 'interim'>>(
  queue: readonly Entry[],
  incoming: Entry,
  { max, isProtected }: { max: number; isProtected: (item: Entry, index: number) => boolean },
): AdmissionDecision {
  if (queue.length < max) return { kind: 'push' };
  const candidates = [...queue.entries()].filter(([index, item]) => !isProtected(item, index));
  const [oldest] = candidates;
  if (!oldest) return { kind: 'drop', reason: 'all-protected' };
  const interim = candidates.find(([, item]) => item.interim);
  if (!interim && incoming.interim) return { kind: 'drop', reason: 'superseded-pulse' };
  return { kind: 'evict', index: (interim ?? oldest)[0] };
}

const REASONS = {
  'all-protected': 'every queued notification is protected',
  'superseded-pulse': 'the next monitor pulse will supersede it',
} as const;

const logger = createDebugLogger('TURN_STREAM');
