import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import type {
  ChannelBridge,
  PermissionOption,
  PermissionRequestEvent,
  PermissionResponse,
} from '../bridge/channelBridge.ts';
import type { ChannelEnvelope } from '../inbound/envelope.ts';
import type { SessionTarget } from '../routing/sessionTarget.ts';

/** The member for whom the agent works. Only he can answer. */
export interface AskedMember extends SessionTarget {
  senderName?: string;
  /** Of his message that the agent works on. */
  messageId?: string;
  /** Stands before the question where he has several tasks. */
  sourceLabel?: string;
}

/**
 * Why a request has ended: it was refused or given up, its turn was cancelled, or it was answered, here or by
 * another client.
 */
export type SettlementReason = 'cancelled' | 'run_cancelled' | 'resolved_outside_presenter';

/** A request of the agent that waits for an answer from the chat. */
export class PendingPermission {
  readonly requestId: string;
  readonly sessionId: string;
  readonly promptId: string | undefined;
  readonly toolCall: unknown;
  readonly options: readonly PermissionOption[];
  readonly member: AskedMember;
  /** By which members name it while several are open in their chat. */
  readonly number: number;
  settled: SettlementReason | undefined;
  /** The answer on its way to the agent. Only the first one counts. */
  answering: Promise<boolean> | undefined;
  private readonly listeners = new Set<(reason: SettlementReason) => void>();

  constructor(event: PermissionRequestEvent, member: AskedMember, number: number) {
    this.requestId = event.requestId;
    this.sessionId = event.sessionId;
    this.promptId = event.promptId;
    this.toolCall = event.toolCall;
    this.options = event.options;
    this.member = member;
    this.number = number;
  }

  /** Called once. Gives what takes the listener away again. */
  onSettled(listener: (reason: SettlementReason) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  settle(reason: SettlementReason): void {
    if (this.settled) return;
    this.settled = reason;
    const listeners = [...this.listeners];
    this.listeners.clear();
    for (const listener of listeners) {
      try {
        listener(reason);
      } catch (error) {
        const id = sanitizeLogText(this.requestId, 128);
        writeStderrLineSafe(
          `[${sanitizeLogText(this.member.channelName, 64)}] user input settlement listener failed for request ${id}: ${sanitizeLogText(getErrorMessage(error), 512)}`,
        );
      }
    }
  }
}

export type PermissionLookup =
  | { kind: 'found'; pending: PendingPermission }
  | { kind: 'none' }
  | { kind: 'ambiguous'; numbers: number[] };

/** All requests that wait in the chats of a channel, oldest first. */
export class PendingPermissions {
  private readonly open = new Map<string, PendingPermission>();
  private readonly getBridge: () => Pick<ChannelBridge, 'respondToPermission'>;

  constructor(getBridge: () => Pick<ChannelBridge, 'respondToPermission'>) {
    this.getBridge = getBridge;
  }

  add(event: PermissionRequestEvent, member: AskedMember): PendingPermission {
    const taken = new Set(this.listInChat(member).map(({ number }) => number));
    let number = 1;
    while (taken.has(number)) number++;
    const pending = new PendingPermission(event, member, number);
    this.open.set(event.requestId, pending);
    return pending;
  }

  get(requestId: string): PendingPermission | undefined {
    return this.open.get(requestId);
  }

  listInChat({
    chatId,
    threadId,
  }: Pick<SessionTarget, 'chatId' | 'threadId'>): PendingPermission[] {
    return [...this.open.values()].filter(
      ({ member }) => member.chatId === chatId && member.threadId === threadId,
    );
  }

  hasOf(sessionId: string): boolean {
    return [...this.open.values()].some(pending => pending.sessionId === sessionId);
  }

  /** The one that the member means. The selector is its number or the id of the request. */
  find(envelope: ChannelEnvelope, selector: string): PermissionLookup {
    const own = this.listInChat(envelope).filter(
      ({ member }) => member.senderId === envelope.senderId,
    );
    const meant = selector
      ? own.filter(({ number, requestId }) => String(number) === selector || requestId === selector)
      : own;
    const [pending] = meant;
    if (!pending) return { kind: 'none' };
    if (meant.length === 1) return { kind: 'found', pending };
    return { kind: 'ambiguous', numbers: meant.map(({ number }) => number) };
  }

  /** Whether this very answer has reached the agent. */
  async respond(pending: PendingPermission, response: PermissionResponse): Promise<boolean> {
    if (pending.answering) {
      await pending.answering;
      return false;
    }
    if (this.open.get(pending.requestId) !== pending) return false;
    // Bridges tell the end of a request while they take its answer, so it has to be known before.
    pending.answering = Promise.resolve().then(() =>
      this.getBridge().respondToPermission(pending.requestId, response),
    );
    try {
      const isAccepted = await pending.answering;
      this.remove(pending.requestId, isAccepted ? describeOutcome(pending, response) : 'cancelled');
      return isAccepted;
    } catch (error) {
      this.remove(pending.requestId, 'cancelled');
      throw error;
    }
  }

  /** Every end of a request comes here, from whatever side. */
  remove(requestId: string, reason: SettlementReason): void {
    const pending = this.open.get(requestId);
    this.open.delete(requestId);
    pending?.settle(reason);
  }

  /** With a prompt, those stay that are known to belong to another one. */
  removeOf(sessionId: string, reason: SettlementReason, promptId?: string): void {
    for (const pending of [...this.open.values()]) {
      const isOfOther = promptId !== undefined && (pending.promptId ?? promptId) !== promptId;
      if (pending.sessionId === sessionId && !isOfOther) this.remove(pending.requestId, reason);
    }
  }

  clear(): void {
    for (const requestId of [...this.open.keys()]) this.remove(requestId, 'cancelled');
  }
}

function describeOutcome(
  { options }: PendingPermission,
  { outcome }: PermissionResponse,
): SettlementReason {
  if (outcome.outcome === 'cancelled') return 'cancelled';
  const option = options.find(({ optionId }) => optionId === outcome.optionId);
  const isRefusal =
    option?.kind === 'reject_once' || (outcome.optionId === 'cancel' && !option?.kind);
  return isRefusal ? 'cancelled' : 'resolved_outside_presenter';
}
