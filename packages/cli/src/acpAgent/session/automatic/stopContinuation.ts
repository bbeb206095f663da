import { TODO_STOP_GUARD_CONTINUATION_CLAIM_METHOD } from '@tarn-code/acp-bridge/protocol/extMethods';
import type { PromptRequest } from '@tarn-code/core/engine/conversation/conversation';
import type { InboxEntry } from '@tarn-code/core/engine/conversation/inbox';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { Session } from '../acpSession.ts';
import { formatError } from '../formatError.ts';
import { type FinishedTurn, runTurn, type TurnView } from '../turnRun.ts';
import { TodoStopGuard } from './todoStopGuard.ts';
import { WorkChain } from './workChain.ts';

/** Takes up a turn again that has ended with open todo items, but never before the user's next prompt. */
export class StopContinuation {
  private readonly session: Session;
  private readonly guard = new TodoStopGuard();
  private readonly chain: WorkChain;
  /** The prompt that was not gone on with, because the client has another one waiting. */
  private heldBackPromptId: string | undefined;
  /** The client is just being asked for this prompt. */
  private claim: { promptId: string; isReleased: boolean } | undefined;

  constructor(session: Session) {
    this.session = session;
    this.chain = new WorkChain(session.config);
  }

  /** The user has typed something new. */
  begin(): void {
    this.heldBackPromptId = undefined;
    this.guard.reset();
    this.chain.begin();
  }

  /** News that have nothing to do with the last prompt don't bring its todo list up again. */
  prepareAutomaticTurn(news: readonly InboxEntry[]): void {
    if (!news.some(entry => this.chain.includes(entry))) this.begin();
  }

  /** A prompt waits at the client, and goes first. */
  get isHeldBack(): boolean {
    return this.heldBackPromptId !== undefined;
  }

  /** The prompt that was waited for was withdrawn. Whether that was news. */
  releaseQueuedPromptWait(promptId: string): boolean {
    if (this.heldBackPromptId === promptId) {
      this.heldBackPromptId = undefined;
      if (this.isWanted()) this.session.conversation.inbox.add(this.next());
      this.session.startNextAutomaticTurn();
      return true;
    }
    if (this.claim?.promptId !== promptId) return false;
    this.claim.isReleased = true;
    return true;
  }

  /** Runs the turn, and what has to follow it. */
  async run(request: PromptRequest, view: TurnView = {}): Promise<FinishedTurn> {
    const follow: TurnView = { ...view, onEvent: event => this.guard.take(event) };
    const { signal, daemonPromptId } = request;
    let turn = await runTurn(this.session, request, follow);
    while (turn.hasAnswered && !isQuestion(turn.finalText) && this.isWanted()) {
      if (signal.aborted || !(await this.claimContinuation(daemonPromptId ?? '', signal))) break;
      const news = [this.next()];
      const options = { signal, ...(daemonPromptId !== undefined && { daemonPromptId }) };
      turn = await runTurn(
        this.session,
        { ...options, kind: 'automatic', parts: [], news },
        follow,
      );
    }
    return turn;
  }

  private isWanted(): boolean {
    const { config } = this.session;
    if (!config.isTodoWriteEnabled() || config.getApprovalMode() === 'plan') return false;
    if (config.getGoalRuntime()?.getSnapshot().goal?.status === 'active') return false;
    if (this.guard.status.unfinishedCount === 0 || this.chain.isRunning()) return false;
    if (!this.guard.isExhausted()) return true;
    this.reportExhaustion();
    return false;
  }

  private next(): InboxEntry {
    const modelText = this.guard.beginAttempt();
    return { kind: 'prompt', modelText, displayText: modelText };
  }

  private reportExhaustion(): void {
    if (!this.guard.markExhaustionReported()) return;
    const { status } = this.guard;
    const text = `[Todo Stop Guard] Automatic continuation stopped after ${status.maxAttempts} attempts; ${status.unfinishedCount} todo item(s) remain unfinished.`;
    this.session.messages
      .emitNotice(text, 'todo_stop_guard', status)
      .catch(error => logger.warn(`Failed to emit Todo Stop Guard status: ${formatError(error)}`));
  }

  /** A client that keeps prompts itself is asked first. */
  private async claimContinuation(promptId: string, signal: AbortSignal): Promise<boolean> {
    const { client, id: sessionId, settings } = this.session;
    if (!client.offers(TODO_STOP_GUARD_CONTINUATION_CLAIM_METHOD)) return true;
    const claim = { promptId, isReleased: false };
    this.claim = claim;
    try {
      const answer = await client.request(
        TODO_STOP_GUARD_CONTINUATION_CLAIM_METHOD,
        { sessionId, promptId },
        AbortSignal.any([signal, AbortSignal.timeout(CLAIM_TIMEOUT_MS)]),
      );
      const isQueued = readMember(answer, 'hasQueuedPrompt') === true && !claim.isReleased;
      if (isQueued && settings.merged.todoStopGuardQueuedPromptPriority !== false) {
        this.heldBackPromptId = promptId;
        return false;
      }
      return readMember(answer, 'claimed') === true;
    } catch (error) {
      logger.warn(`The client did not say whether to go on: ${formatError(error)}`);
      return false;
    } finally {
      this.claim = undefined;
    }
  }
}

/** The model waits for the user. */
function isQuestion(text: string): boolean {
  return /[?？]\W*$/u.test(text);
}

const CLAIM_TIMEOUT_MS = 5_000;
const logger = createDebugLogger('ACP');
