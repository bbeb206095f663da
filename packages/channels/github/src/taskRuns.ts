import type { ChannelEnvelope } from '@tarn-code/channel-base/inbound/envelope';
import { INTERRUPTION_NOTE, MAX_TURN_STARTS } from '@tarn-code/channel-base/oneAnswerChannel';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import type { CursorKeeper } from './cursor.ts';
import {
  type InboundTaskRecord,
  type InboundTasks,
  type MessageSource,
  makeSourceKey,
} from './inboundTasks.ts';
import type { FoundMessage } from './notificationPolling.ts';
import type { PendingDeliveries, PendingFinalDelivery } from './pendingDeliveries.ts';
import type { PublicationAudit } from './publicationAudit.ts';
import type { ReplyPublisher } from './publishReply.ts';
import type { Reactions } from './reactions.ts';
import { ThreadSlots } from './threadSlots.ts';
import { readTriggerKind } from './threads.ts';

export interface TaskRunOptions {
  tasks: InboundTasks;
  deliveries: PendingDeliveries;
  audit: PublicationAudit;
  publisher: ReplyPublisher;
  reactions: Reactions;
  signal: AbortSignal;
  log: (text: string) => void;
  /** Hands a message to the agent. False when it gets none to read. */
  receive: (envelope: ChannelEnvelope, prepare: () => Promise<boolean>) => boolean;
  /** What an agent answers that has lived on without this process. */
  findAnswer: (envelope: ChannelEnvelope) => Promise<Answer | undefined> | undefined;
}

export interface Answer {
  fullText: string;
  sessionId: string;
  sourceLabel?: string;
}

interface Run {
  task: InboundTaskRecord;
  isAnswered?: boolean;
  failure?: string;
}

/** Takes each request from the disk to its answer, also over the end of the process. */
export class TaskRuns {
  private readonly options: TaskRunOptions;
  /** The tasks at which the agent works, by their messages. */
  private readonly active = new Map<string, Run>();
  private readonly slots = new ThreadSlots(MAX_THREADS);
  /** Handed over, and not ended yet. */
  private readonly waiting = new Set<string>();
  /** Answered, though the disk didn't take it. */
  private readonly unnoted = new Set<string>();
  private isResumed = false;
  private cursor: CursorKeeper | undefined;

  constructor(options: TaskRunOptions) {
    this.options = options;
  }

  get needRecovery(): boolean {
    return !this.isResumed || this.options.tasks.inboundPersistenceBlocked;
  }

  /** Goes on with what an earlier process has left. Fails when its files can't be read. */
  recoverInboundTasks(cursor: CursorKeeper): void {
    const { tasks, deliveries, audit, publisher, reactions } = this.options;
    this.cursor = cursor;
    const stored = tasks.readInboundTasks();
    const pending = deliveries.readPendingFinalDeliveries(true);
    const answered = stored.length > 0 ? audit.readPublicationAuditKeys() : new Set<string>();
    const isPending = ({ chatId, threadId, messageId }: MessageSource) =>
      pending.some(
        each =>
          each.chatId === chatId &&
          each.threadId === threadId &&
          each.sourceMessageId === messageId,
      );
    tasks.inboundPersistenceBlocked = false;
    for (const task of stored) {
      const { id, state, source, envelope } = task;
      const key = makeSourceKey(source);
      if (this.active.has(key) || this.waiting.has(key)) continue;
      cursor.apply(task.dedupe);
      if (state === 'failed' || state === 'cancelled') continue;
      if (state !== 'accepted') reactions.clear(source.chatId, source.messageId);
      if (isPending(source)) tasks.move(id, 'reply_pending', { envelope: undefined });
      else if (answered.has(key) || this.unnoted.has(key) || !envelope) this.forget(id);
      else this.goOn(task);
    }
    cursor.save();
    if (this.isResumed) return;
    // The agent works on it anew, and asks anew.
    for (const { id, triggerKind } of pending) {
      if (triggerKind === 'question') deliveries.remove(id);
    }
    publisher.resume();
    this.isResumed = true;
  }

  /** Stores the request and gives true, when there is one for the agent. Fails when that isn't possible. */
  take({ envelope, issueNumber, dedupe }: FoundMessage): boolean {
    const claim = () => this.options.tasks.claimInboundTask(envelope, issueNumber, dedupe);
    const isTask = this.submit(envelope, claim);
    if (isTask) claim();
    return isTask;
  }

  /** The service ends by order. That counts as no attempt. */
  interrupt(): void {
    const { tasks } = this.options;
    for (const { task } of this.active.values()) {
      this.change(() => {
        const { id, state, attempts = 1 } = tasks.find(task.source) ?? task;
        if (state === 'running') tasks.move(id, state, { attempts: attempts - 1 });
      });
    }
  }

  /** The work in the thread waits for a person. Gives what ends that. */
  rest(source: MessageSource): () => void {
    const thread = makeThreadKey(source);
    return this.slots.has(thread) ? this.slots.rest(thread) : () => {};
  }

  /** False when the message is no task. */
  answer(source: MessageSource, answer: Answer): boolean {
    const run = this.active.get(makeSourceKey(source));
    if (!run) return false;
    run.isAnswered = true;
    this.settle(run.task, answer);
    return true;
  }

  /** False when the message is no task. */
  noteFailure(envelope: ChannelEnvelope, failure: string): boolean {
    const run = this.active.get(makeSourceKey(envelope));
    if (run) run.failure = failure;
    return run !== undefined;
  }

  cancel(source: MessageSource): void {
    const run = this.active.get(makeSourceKey(source));
    if (run) this.change(() => this.options.tasks.move(run.task.id, 'cancelled'));
  }

  /** The agent is done with the message, whatever has come of it. */
  end(envelope: ChannelEnvelope): void {
    const key = makeSourceKey(envelope);
    this.waiting.delete(key);
    const run = this.active.get(key);
    if (!run) return;
    this.active.delete(key);
    this.slots.leave(makeThreadKey(envelope));
    if (this.options.signal.aborted || run.isAnswered) return;
    this.change(() => {
      const task = this.options.tasks.find(envelope);
      if (task?.state !== 'running') return;
      // Without a turn the channel itself has said what there was to say.
      if (run.failure === undefined) this.forget(task.id);
      else this.runAgain(task, run.failure);
    });
  }

  removeReplyPendingInboundTask({ chatId, threadId, sourceMessageId }: PendingFinalDelivery): void {
    if (sourceMessageId === undefined) return;
    const key = makeSourceKey({ chatId, threadId, messageId: sourceMessageId });
    try {
      this.cursor?.save();
      this.options.tasks.updateInboundTasks(tasks =>
        tasks.filter(
          ({ state, source }) => state !== 'reply_pending' || makeSourceKey(source) !== key,
        ),
      );
    } catch (error) {
      const reason = sanitizeLogText(getErrorMessage(error), 200);
      this.options.log(`failed to clean up inbound task: ${reason}`);
    }
  }

  /** From now on only the cursor knows that the message was taken. */
  private forget(id: string): void {
    this.cursor?.save();
    this.options.tasks.remove(id);
  }

  private settle(task: InboundTaskRecord, answer: Answer): void {
    const { tasks, publisher } = this.options;
    const key = makeSourceKey(task.source);
    this.change(() => {
      const result = publisher.publish({ ...describeReply(task), ...answer });
      this.unnoted.add(key);
      if (result === 'suppressed') this.forget(task.id);
      else tasks.move(task.id, 'reply_pending', { envelope: undefined });
      this.unnoted.delete(key);
    });
  }

  private goOn(task: InboundTaskRecord): void {
    const { envelope, state } = task;
    const isBegun = envelope && state === 'running';
    const answer = isBegun ? this.options.findAnswer(envelope) : undefined;
    if (answer) void this.awaitAnswer(task, answer);
    else this.runAgain(task);
  }

  /** Never fails. */
  private async awaitAnswer(
    task: InboundTaskRecord,
    answer: Promise<Answer | undefined>,
  ): Promise<void> {
    const key = makeSourceKey(task.source);
    const thread = makeThreadKey(task.source);
    this.waiting.add(key);
    const found = answer.catch(() => undefined);
    // What came later in this thread waits.
    const hasEntered = await this.slots.enter(thread, this.options.signal);
    const text = hasEntered ? await found : undefined;
    if (hasEntered) this.slots.leave(thread);
    this.waiting.delete(key);
    if (this.options.signal.aborted) return;
    if (text) this.settle(task, text);
    else this.change(() => this.runAgain(task));
  }

  private runAgain(task: InboundTaskRecord, failure?: string): void {
    const { id, envelope, state, attempts = 0 } = task;
    if (!envelope) return;
    if (attempts >= MAX_TURN_STARTS) {
      this.giveUp(task, failure);
      return;
    }
    const wasBegun = state === 'running';
    const { metadata = '' } = envelope;
    const again: ChannelEnvelope = {
      ...envelope,
      // It was judged, and its prefix taken away.
      isMentioned: true,
      bypassMessagePrefix: true,
      ...(wasBegun && { metadata: `${metadata}\n${INTERRUPTION_NOTE}`.trim() }),
    };
    // Its writer may have lost the right meanwhile.
    if (!this.submit(again, () => task)) this.forget(id);
  }

  private submit(envelope: ChannelEnvelope, claim: () => InboundTaskRecord): boolean {
    const isTaken = this.options.receive(envelope, () => this.begin(envelope, claim));
    if (isTaken) this.waiting.add(makeSourceKey(envelope));
    return isTaken;
  }

  /** Waits until there is room, and notes that the agent begins. */
  private async begin(envelope: ChannelEnvelope, claim: () => InboundTaskRecord): Promise<boolean> {
    const { tasks, signal, log } = this.options;
    const thread = makeThreadKey(envelope);
    if (!(await this.slots.enter(thread, signal))) return false;
    try {
      const task = claim();
      // It was settled long ago.
      if (task.state !== 'accepted' && task.state !== 'running') {
        this.slots.leave(thread);
        return false;
      }
      const attempts = (task.attempts ?? 0) + 1;
      tasks.move(task.id, 'running', { attempts });
      this.active.set(makeSourceKey(envelope), { task: { ...task, attempts } });
      return true;
    } catch (error) {
      // It stays where it is stored, or is read again.
      log(`a request has to wait: ${getErrorMessage(error)}`);
      this.slots.leave(thread);
      return false;
    }
  }

  /** The thread is told, once. */
  private giveUp(task: InboundTaskRecord, error = 'interrupted too often'): void {
    const { tasks, publisher } = this.options;
    if (!task.errorCommentPosted) {
      publisher.publish({ ...describeReply(task), fullText: FAILURE_TEXT, sessionId: '' });
    }
    tasks.move(task.id, 'failed', { errorCommentPosted: true, error });
  }

  /** When the disk takes nothing, a later recovery finds out what has become of the request. */
  private change(work: () => void): void {
    try {
      work();
    } catch (error) {
      this.options.tasks.inboundPersistenceBlocked = true;
      this.options.log(`a request could not be noted: ${getErrorMessage(error)}`);
    }
  }
}

function describeReply({ source, envelope }: InboundTaskRecord) {
  const { chatId, threadId = '', messageId } = source;
  const triggerKind = readTriggerKind(envelope?.metadata);
  return {
    chatId,
    threadId,
    ...(messageId !== undefined && { sourceMessageId: messageId }),
    ...(envelope && { actor: envelope.senderId }),
    ...(triggerKind !== undefined && { triggerKind }),
  };
}

function makeThreadKey({ chatId, threadId = '' }: MessageSource): string {
  return `${chatId}|${threadId}`;
}

const MAX_THREADS = 4;
const FAILURE_TEXT = '⚠️ Failed to process this request. Please re-mention the bot to retry.';
