import type { PromptRequest } from '@tarn-code/core/engine/conversation/conversation';
import type { InboxEntry } from '@tarn-code/core/engine/conversation/inbox';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { Session } from '../acpSession.ts';
import { formatError } from '../formatError.ts';
import { type FinishedTurn, runTurn, type TurnView } from '../turnRun.ts';
import { QueuedPrompts } from './queuedPrompts.ts';
import { TodoStopGuard } from './todoStopGuard.ts';
import { WorkChain } from './workChain.ts';

/** All that a prompt has led to, or news that had nothing to do with one. */
interface Work {
  guard: TodoStopGuard;
  chain: WorkChain;
  /** Of its last turn. */
  promptId?: string;
}

/** Takes up a turn again that has ended with open todo items, but never before the user's next prompt. */
export class StopContinuation {
  private readonly session: Session;
  private readonly queuedPrompts: QueuedPrompts;
  private work: Work;
  /** The prompt's, while a turn deals with news about something else. */
  private laidAside: Work | undefined;
  /** It would go on if no prompt were waiting at the client. */
  private isHeldBack = false;

  constructor(session: Session) {
    this.session = session;
    this.queuedPrompts = new QueuedPrompts(session);
    this.work = this.createWork();
  }

  /** The user has typed something new, or changed what was said. */
  begin(): void {
    this.queuedPrompts.stopWaiting();
    this.isHeldBack = false;
    this.laidAside = undefined;
    this.work = this.createWork();
  }

  /** Whether news may open a turn with this id now. A prompt that waits at the client goes first. */
  async mayOpenTurn(promptId: string, signal: AbortSignal): Promise<boolean> {
    const { hasQueuedPrompt } = await this.queuedPrompts.ask(promptId, signal);
    if (hasQueuedPrompt) this.queuedPrompts.await(promptId);
    else if (this.queuedPrompts.isAwaited) this.endWait();
    return !hasQueuedPrompt;
  }

  /** News that have nothing to do with the last prompt don't bring its todo list up again. */
  prepareAutomaticTurn(news: readonly InboxEntry[]): void {
    if (news.some(entry => this.work.chain.includes(entry))) return;
    this.laidAside = this.work;
    this.work = this.createWork();
  }

  /** The prompt that was waited for was withdrawn. Whether that was news. */
  releaseQueuedPromptWait(promptId: string): boolean {
    const isKnown = this.queuedPrompts.release(promptId);
    if (isKnown && !this.queuedPrompts.isAwaited) {
      this.endWait();
      this.session.startNextAutomaticTurn();
    }
    return isKnown;
  }

  /** Runs the turn, and what has to follow it. */
  async run(request: PromptRequest, view: TurnView = {}): Promise<FinishedTurn> {
    const { session } = this;
    const { signal, daemonPromptId, kind } = request;
    const run = (next: PromptRequest) => {
      const promptId = next.promptId ?? session.conversation.nextPromptId();
      const { promptId: continuedPromptId } = this.work;
      this.work.promptId = promptId;
      const isContinued = next.kind === 'automatic' && continuedPromptId !== undefined;
      const earlier = (next.news ?? []).flatMap(entry => entry.continuedPromptId ?? []);
      if (isContinued) earlier.push(continuedPromptId);
      session.requesters.noteTurn(promptId, next.daemonPromptId, earlier);
      return runTurn(
        session,
        { ...next, promptId, ...(isContinued && { continuedPromptId }) },
        { ...view, onEvent: event => this.work.guard.take(event) },
      );
    };
    try {
      let turn = await run(request);
      while (this.mayGoOn(turn) && (await this.claim(daemonPromptId, signal))) {
        const common = { signal, ...(daemonPromptId !== undefined && { daemonPromptId }) };
        turn = await run({ ...common, kind: 'automatic', parts: [], news: [this.next()] });
      }
      return turn;
    } finally {
      // A user who stops the agent does not want it to come back to anything by itself.
      if (signal.aborted) {
        this.work.guard.isSuspended = true;
        if (this.laidAside) this.laidAside.guard.isSuspended = true;
      }
      if (kind === 'automatic') this.returnToPrompt();
    }
  }

  /** What was laid aside goes on, unless the news have led to plans of their own. */
  private returnToPrompt(): void {
    const { laidAside, work } = this;
    this.laidAside = undefined;
    if (!laidAside || work.guard.hasPlan) return;
    laidAside.chain.leaveOut(work.chain);
    this.work = laidAside;
  }

  private createWork(): Work {
    const { config, conversation } = this.session;
    return { guard: new TodoStopGuard(), chain: new WorkChain(config, conversation.inbox) };
  }

  private mayGoOn({ hasAnswered, finalText }: FinishedTurn): boolean {
    if (!hasAnswered || isQuestion(finalText)) this.work.guard.isSuspended = true;
    return this.isWanted();
  }

  private isWanted(): boolean {
    const { config } = this.session;
    const { guard, chain } = this.work;
    const chat = config.getLlmClient()?.getChat();
    // Plans are for the user to judge, and a conversation that can't be shortened is near its end.
    if (config.getApprovalMode() === 'plan' || chat?.compressor?.hasFailed?.(chat)) {
      guard.isSuspended = true;
    }
    if (guard.isSuspended || guard.status.unfinishedCount === 0) return false;
    if (!config.isTodoWriteEnabled() || chain.isRunning()) return false;
    if (config.getGoalRuntime()?.getSnapshot().goal?.status === 'active') return false;
    if (!guard.isExhausted()) return true;
    this.reportExhaustion();
    return false;
  }

  private next(): InboxEntry {
    const modelText = this.work.guard.beginAttempt();
    // Nobody has said it, so nobody reads it: neither now nor when the session is opened again.
    return { kind: 'prompt', modelText, displayText: '' };
  }

  private reportExhaustion(): void {
    const { guard } = this.work;
    if (!guard.markExhaustionReported()) return;
    const { status } = guard;
    const text = `[Todo Stop Guard] Automatic continuation stopped after ${status.maxAttempts} attempts; ${status.unfinishedCount} todo item(s) remain unfinished.`;
    this.session.messages
      .emitNotice(text, 'todo_stop_guard', status)
      .catch(error => logger.warn(`Failed to emit Todo Stop Guard status: ${formatError(error)}`));
  }

  /** A client that keeps prompts itself is asked first. */
  private async claim(daemonPromptId: string | undefined, signal: AbortSignal): Promise<boolean> {
    const owner = daemonPromptId ?? this.work.promptId ?? '';
    const { isClaimed, hasQueuedPrompt } = await this.queuedPrompts.ask(owner, signal);
    const isUserFirst = this.session.settings.merged.todoStopGuardQueuedPromptPriority !== false;
    if (hasQueuedPrompt && isUserFirst) {
      this.queuedPrompts.await(owner);
      this.isHeldBack = true;
      return false;
    }
    return isClaimed && !signal.aborted && !(isUserFirst && this.session.hasWaitingPrompt());
  }

  private endWait(): void {
    this.queuedPrompts.stopWaiting();
    if (this.isHeldBack && this.isWanted()) this.session.conversation.inbox.add(this.next());
    this.isHeldBack = false;
  }
}

/** The model waits for the user. */
function isQuestion(text: string): boolean {
  return /[?？؟]\W*$/u.test(text);
}

const logger = createDebugLogger('ACP');
