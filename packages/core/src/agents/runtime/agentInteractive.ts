/**
 * An agent whose conversation stays open: it works on what it is told, then waits for the next message,
 * and still knows all that was said before.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import type { LlmChat } from '../../engine/chat/llmChat.ts';
import type { Content } from '../../engine/content/contentTypes.ts';
import type { FunctionDeclaration } from '../../engine/contentGenerator/contentGenerator.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { createDeferred } from '../../utils/async/deferred.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { AgentStatsSummary } from '../records/agentStatistics.ts';
import type { AgentCore } from './agentCore.ts';
import { type AgentMessage, followMessages, terminateModeMessage } from './agentMessages.ts';
import { type AgentStatus, isTerminal } from './agentStatus.ts';
import { AsyncMessageQueue } from './asyncMessageQueue.ts';
import { ContextState } from './promptTemplate.ts';
import type { LoopEnd } from './terminateModes.ts';

export interface AgentInteractiveConfig {
  agentId: string;
  /** What its parent knows. */
  chatHistory?: readonly Content[] | undefined;
  initialTask?: string | undefined;
}

export class AgentInteractive {
  readonly config: AgentInteractiveConfig;
  readonly core: AgentCore;
  /** What it says at this moment. */
  streamedText = '';
  error: string | undefined;
  private readonly messages: AgentMessage[] = [];
  private readonly listeners = new Set<() => void>();
  private readonly queue = new AsyncMessageQueue<string>();
  private readonly masterAbortController = new AbortController();
  private readonly completion = createDeferred();
  /** Keeps the async context of callers that write to the agent out of its work. */
  private readonly runInOwnContext = AsyncLocalStorage.snapshot();
  private roundAbortController = new AbortController();
  private roundCancelledByUser = false;
  private status: AgentStatus = 'initializing';
  private processing = false;
  private executionPromise: Promise<void> = Promise.resolve();
  private chat: LlmChat | undefined;
  private toolsList: FunctionDeclaration[] = [];

  constructor(config: AgentInteractiveConfig, core: AgentCore) {
    this.config = config;
    this.core = core;
    const { eventEmitter } = core;
    followMessages(eventEmitter, message => {
      if (message.role === 'assistant') this.streamedText = '';
      this.show(message);
    });
    eventEmitter.on('stream_text', ({ text, thought }) => {
      if (!thought) this.streamedText += text;
      this.tell();
    });
    // What the agent watches may have something to say while it rests.
    core.inbox.subscribe(() => this.wake());
  }

  /** Never fails: an agent that can't start has failed, and says why. */
  async start(): Promise<void> {
    const { core, config } = this;
    const { chatHistory, initialTask } = config;
    try {
      const options = { interactive: true, extraHistory: chatHistory ?? [] };
      this.chat = await core.createChat(new ContextState(), options);
      this.toolsList = await core.prepareTools();
    } catch (error) {
      logger.error('AgentInteractive could not start:', error);
      this.fail(`Failed to create chat session: ${getErrorMessage(error)}`);
      return;
    }
    core.stats.start();
    if (chatHistory) {
      const count = chatHistory.length;
      const content = `History context from parent session included (${count} messages)`;
      this.show({ role: 'info', content });
    }
    if (initialTask !== undefined) this.queue.enqueue(initialTask);
    if (this.hasQueuedInput()) this.wake();
    else this.setStatus('idle');
  }

  /**
   * The one way in, for the user, the leader and other agents. While the agent works it reads a message
   * with the results of its next step. With `isTask` it first ends what it does.
   */
  enqueueMessage(text: string, { isTask = false } = {}): boolean {
    if (this.queue.isDrained || isTerminal(this.status)) return false;
    if (this.processing && !isTask) {
      return this.core.inbox.add({ kind: 'peer', modelText: text, displayText: text });
    }
    const isTaken = this.queue.enqueue(text);
    this.wake();
    return isTaken;
  }

  getStatus(): AgentStatus {
    return this.status;
  }

  getMessages(): readonly AgentMessage[] {
    return this.messages;
  }

  getStatistics(): AgentStatsSummary {
    return this.core.getStatistics();
  }

  hasQueuedInput(): boolean {
    return this.queue.size > 0;
  }

  /** Told of each word and each change of the state. Gives a function that unsubscribes. */
  subscribe(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  /** Ends what it does now; it can be told something else. */
  cancelRound(): void {
    if (!this.processing) return;
    this.roundCancelledByUser = true;
    this.roundAbortController.abort();
  }

  /** It has done what it was there for. */
  complete(): void {
    this.queue.drain();
    if (!isTerminal(this.status)) this.setStatus('completed');
  }

  abort(): void {
    this.queue.drain();
    this.masterAbortController.abort();
    if (!this.processing && !isTerminal(this.status)) this.setStatus('cancelled');
  }

  /** Until it will never work again. */
  async waitForCompletion(): Promise<void> {
    await this.completion.promise;
    await this.executionPromise;
  }

  private wake(): void {
    // An agent that starts takes its messages when it is ready.
    if (this.processing || !this.chat || isTerminal(this.status)) return;
    this.processing = true;
    this.executionPromise = this.runInOwnContext(() => this.work());
  }

  private async work(): Promise<void> {
    const { signal } = this.masterAbortController;
    let end: LoopEnd | undefined;
    try {
      for (;;) {
        const text = signal.aborted ? undefined : this.takeNext();
        if (text === undefined) break;
        end = await this.runRound(text);
        if (end.terminateMode === 'ERROR') break;
      }
      this.processing = false;
      if (signal.aborted) this.setStatus('cancelled');
      else if (end?.terminateMode === 'ERROR')
        this.fail(end.message ?? 'The model gave no answer.');
      else if (!isTerminal(this.status)) this.setStatus('idle');
    } catch (error) {
      logger.error('AgentInteractive processing failed:', error);
      this.processing = false;
      this.fail(getErrorMessage(error));
    }
    // A message may have come between the last look and now.
    if (this.hasQueuedInput()) this.wake();
  }

  /** What came during the last round and was not read goes before whatever waits. */
  private takeNext(): string | undefined {
    const late = this.core.inbox.takeForResults(true);
    if (late.length === 0) return this.queue.dequeue() ?? undefined;
    return late
      .map(({ modelText, displayText }) =>
        typeof modelText === 'string' ? modelText : displayText,
      )
      .join('\n\n');
  }

  private async runRound(text: string): Promise<LoopEnd> {
    const { core, chat } = this;
    if (!chat) throw new Error('The agent has not been started.');
    this.roundCancelledByUser = false;
    this.roundAbortController = new AbortController();
    this.streamedText = '';
    this.setStatus('running');
    core.emitExternalInputEvents([text]);
    const { max_turns: maxTurns, max_time_minutes: maxTimeMinutes } = core.runConfig;
    const signal = AbortSignal.any([
      this.masterAbortController.signal,
      this.roundAbortController.signal,
    ]);
    const message = { role: 'user' as const, parts: [{ text }] };
    const end = await core.runReasoningLoop(
      chat,
      [message],
      this.toolsList,
      { signal },
      { maxTurns, maxTimeMinutes },
    );
    this.streamedText = '';
    const notice = terminateModeMessage(end.terminateMode, end.loopType);
    if (notice) {
      const content = end.message ? `${notice.text} ${end.message}` : notice.text;
      this.show({ role: notice.level, content });
    }
    const { terminateMode, text: finalText, loopType } = end;
    core.eventEmitter.emit('finish', {
      subagentId: core.subagentId,
      timestamp: Date.now(),
      terminateMode,
      finalText,
      ...(loopType && { loopType }),
    });
    return end;
  }

  private fail(message: string): void {
    this.error = message;
    this.queue.drain();
    this.setStatus('failed');
  }

  private setStatus(newStatus: AgentStatus): void {
    const previousStatus = this.status;
    if (newStatus === previousStatus) return;
    this.status = newStatus;
    this.core.eventEmitter.emit('status_change', {
      agentId: this.config.agentId,
      previousStatus,
      newStatus,
      timestamp: Date.now(),
      ...(this.roundCancelledByUser && { roundCancelledByUser: true }),
    });
    if (isTerminal(newStatus)) this.completion.resolve();
    this.tell();
  }

  private show(message: Omit<AgentMessage, 'timestamp'>): void {
    this.messages.push({ ...message, timestamp: Date.now() });
    this.tell();
  }

  private tell(): void {
    for (const listener of [...this.listeners]) listener();
  }
}

const logger = createDebugLogger('AGENT_INTERACTIVE');
