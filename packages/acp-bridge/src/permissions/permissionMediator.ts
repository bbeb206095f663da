/*
 * Holds the open permission questions of all sessions and settles each one once: by a vote, a
 * withdrawal or the end of its session. `ask` stores a request and waits on its promise, while
 * `vote` checks a response and lets the judge of the current policy decide. Every ending goes
 * through `resolveEntry`, which takes the request out of `pending`, remembers who settled it,
 * wakes `ask` and tells the clients. That removal is the gate that leaves a second ending without
 * effect.
 */
import { randomUUID } from 'node:crypto';
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import {
  CancelSentinelCollisionError,
  InvalidPermissionOptionError,
  PermissionForbiddenError,
} from '../errors/serveErrors.ts';
import type { EventInput } from '../events/eventBus.ts';
import { SESSION_EVENTS } from '../events/eventTypes.ts';
import {
  extractPermissionResponseMetadata,
  type PermissionAnswerMetadata,
} from './permissionAnswer.ts';
import { PermissionAuditRing } from './permissionAuditRing.ts';
import {
  DEFAULT_PERMISSION_POLICY,
  type DecisionReason,
  FORBIDDEN_DETAILS,
  type ForbiddenReason,
  JUDGES,
  type PermissionPolicy,
} from './permissionPolicies.ts';

/** What a session asks, in whose turn. */
export interface PermissionQuestion {
  sessionId: string;
  promptId?: string | undefined;
  originatorClientId?: string | undefined;
  toolCall: unknown;
  options: readonly unknown[];
}

export interface PendingPermission {
  readonly requestId: string;
  readonly question: PermissionQuestion;
  /**
   * Read from the options once, when the question is asked. An option without a readable id is
   * missing here, though clients still see it in the event.
   */
  readonly allowedOptionIds: readonly string[];
  readonly issuedAtMs: number;
  readonly settle: (resolution: PermissionResolution) => void;
}

export interface PermissionVote {
  clientId?: string | undefined;
  /**
   * The cancel sentinel for a cancelled outcome, and an empty string when the response names no
   * option.
   */
  optionId: string;
  metadata?: PermissionAnswerMetadata | undefined;
  fromLoopback: boolean;
}

export type PermissionResolution =
  | { kind: 'option'; optionId: string; metadata?: PermissionAnswerMetadata | undefined }
  | { kind: 'cancelled'; reason: string };

export interface MediatorHost {
  emit: (sessionId: string, event: EventInput) => void;
  log: (line: string) => void;
  /**
   * Read anew at each vote, so a change also governs questions that are already open.
   */
  policy?: PermissionPolicy | undefined;
}

/**
 * Puts each question of an agent to all clients of its session, and takes the first answer that counts.
 * There is no time-out: an agent must not be released by itself in the night.
 */
export class MultiClientPermissionMediator {
  private readonly host: MediatorHost;
  /**
   * By request id, in the order of asking. Entries leave only through `resolveEntry`.
   */
  private readonly pending = new Map<string, PendingPermission>();
  /** The newest questions that were settled, and by whom. */
  private readonly resolved = new Map<string, string | undefined>();
  readonly audit = new PermissionAuditRing();

  constructor(host: MediatorHost) {
    this.host = host;
  }

  /** Completes with what the agent is told. When it takes the question back, `signal` is aborted. */
  async ask(question: PermissionQuestion, signal: AbortSignal): Promise<object> {
    const requestId = randomUUID();
    const { promise, resolve } = createDeferred<PermissionResolution>();
    const request: PendingPermission = {
      requestId,
      question,
      allowedOptionIds: question.options.flatMap(option => readText(option, 'optionId') ?? []),
      issuedAtMs: Date.now(),
      settle: resolve,
    };
    // Must come before the event: a client that votes from within the host's `emit` has to find
    // the question.
    this.pending.set(requestId, request);
    const { sessionId, toolCall, options } = question;
    this.emit(request, SESSION_EVENTS.permissionRequest, {
      requestId,
      sessionId,
      toolCall,
      options,
    });
    const withdraw = () => this.cancel(request, 'withdrawn');
    // A signal that is already aborted fires no further event, so that case is handled directly.
    // Clients then see the question raised and resolved at once.
    if (signal.aborted) withdraw();
    else signal.addEventListener('abort', withdraw, { once: true });
    const resolution = await promise;
    // Otherwise a signal that outlives the question would keep the request in memory through the
    // listener.
    signal.removeEventListener('abort', withdraw);
    return resolutionToAcpResponse(resolution);
  }

  /** Whether the vote was taken. It isn't when the question was answered before, or never asked. */
  vote(
    sessionId: string,
    requestId: string,
    response: unknown,
    voter: { clientId?: string | undefined; fromLoopback?: boolean | undefined },
  ): boolean {
    const request = this.pending.get(requestId);
    const vote = readVote(response, voter);
    // An unknown id gives undefined here, which differs from any session id. A question of another
    // session is thus treated like one that isn't there, and stays open.
    if (request?.question.sessionId !== sessionId) {
      this.noteLateVote(requestId, vote);
      return false;
    }
    // This stands before the policy check, so that a client whose answer would be forbidden can
    // still cancel.
    if (vote.optionId === CANCEL_VOTE_SENTINEL) {
      // If the agent offers an option with this very id, choosing it and cancelling would look the
      // same. The vote fails then, and the question stays open.
      if (request.allowedOptionIds.includes(CANCEL_VOTE_SENTINEL)) {
        throw new CancelSentinelCollisionError(requestId, CANCEL_VOTE_SENTINEL);
      }
      this.cancel(request, 'client_cancelled', vote.clientId);
      return true;
    }
    // A response that names no option arrives as an empty string and normally fails here, too. The
    // question stays pending and the audit gets no entry.
    if (!request.allowedOptionIds.includes(vote.optionId)) {
      throw new InvalidPermissionOptionError(requestId, vote.optionId);
    }
    const { policy = DEFAULT_PERMISSION_POLICY } = this.host;
    const judgement = JUDGES[policy](request.question.originatorClientId, vote);
    // `rejectForbidden` records and announces the vote but only returns the error. The `throw`
    // here is what keeps such a vote from settling the question.
    if ('forbidden' in judgement) throw this.rejectForbidden(request, vote, judgement.forbidden);
    this.resolveWithVote(request, vote, judgement.reason);
    return true;
  }

  private resolveWithVote(
    request: PendingPermission,
    vote: PermissionVote,
    reason: DecisionReason,
  ): void {
    const { optionId, metadata, clientId } = vote;
    // Recorded before the question is settled, so the entry is there when clients hear of the
    // result.
    this.audit.push({ ...toRecord(request, vote), outcome: { kind: 'resolved', reason } });
    this.resolveEntry(request, { kind: 'option', optionId, metadata }, clientId);
  }

  /** The question stays open for the others. */
  private rejectForbidden(
    request: PendingPermission,
    vote: PermissionVote,
    reason: ForbiddenReason,
  ): PermissionForbiddenError {
    const { requestId, question } = request;
    const { sessionId } = question;
    const { clientId } = vote;
    this.audit.push({ ...toRecord(request, vote), outcome: { kind: 'forbidden', reason } });
    this.emit(request, SESSION_EVENTS.permissionForbidden, {
      requestId,
      sessionId,
      ...(clientId !== undefined && { clientId }),
      reason,
    });
    this.host.log(
      `permission ${requestId} (session ${sessionId}): vote rejected (${FORBIDDEN_DETAILS[reason]}) by client ${describeVoter(clientId)}`,
    );
    return new PermissionForbiddenError(requestId, sessionId, reason);
  }

  /** A user who finds that an answer had no effect learns why. */
  private noteLateVote(requestId: string, { clientId }: PermissionVote): void {
    // `has` is needed because a stored undefined is a valid record: the question was settled
    // without a known client. Nothing is logged for an id that was never settled or whose record
    // has been dropped.
    if (!this.resolved.has(requestId)) return;
    // A question that was withdrawn, or closed with its session, has no resolver and shows up as
    // `<anonymous>` as well.
    const [voter, resolver] = [clientId, this.resolved.get(requestId)].map(describeVoter);
    this.host.log(
      `permission ${requestId}: vote of client ${voter} came too late, after that of ${resolver}`,
    );
  }

  private rememberResolved(requestId: string, resolverClientId: string | undefined): void {
    this.resolved.set(requestId, resolverClientId);
    // A `Map` keeps the order of insertion, so its first key is the oldest. Each id is added once,
    // so at 1,001 records one deletion leads back to 1,000.
    const [oldest] = this.resolved.keys();
    if (this.resolved.size > MAX_RESOLVED_PERMISSION_RECORDS && oldest !== undefined) {
      this.resolved.delete(oldest);
    }
  }

  /** For votes that name only the question. */
  peekSessionFor(requestId: string): string | undefined {
    return this.pending.get(requestId)?.question.sessionId;
  }

  listOf(sessionId: string): PendingPermission[] {
    return [...this.pending.values()].filter(({ question }) => question.sessionId === sessionId);
  }

  /** The session has ended with its questions still open. */
  forgetSession(sessionId: string): void {
    // `listOf` returns a new array, so `cancel` can delete from `pending` while the loop runs.
    for (const request of this.listOf(sessionId)) this.cancel(request, 'session_closed');
  }

  /**
   * Leaves no audit entry. The reason goes to the agent; the event for the clients says only that
   * the question was cancelled.
   */
  private cancel(request: PendingPermission, reason: string, clientId?: string): void {
    this.resolveEntry(request, { kind: 'cancelled', reason }, clientId);
  }

  private resolveEntry(
    request: PendingPermission,
    resolution: PermissionResolution,
    voterClientId: string | undefined,
  ): void {
    const { requestId } = request;
    // `delete` is false for a request that is already settled. An abort just after a vote
    // therefore changes no record and sends no second event.
    if (!this.pending.delete(requestId)) return;
    this.rememberResolved(requestId, voterClientId);
    // This only schedules the rest of `ask`, so the event below is emitted before the agent's
    // answer is built.
    request.settle(resolution);
    const outcome =
      resolution.kind === 'option'
        ? { outcome: 'selected', optionId: resolution.optionId }
        : { outcome: 'cancelled' };
    this.emit(request, SESSION_EVENTS.permissionResolved, {
      requestId,
      outcome,
      ...(voterClientId !== undefined && { voterClientId }),
    });
  }

  private emit({ question }: PendingPermission, type: string, data: object): void {
    const { sessionId, promptId, originatorClientId } = question;
    // A host that throws must not break the flow around it: `ask` would fail and leave its request
    // pending, and `vote` would fail although the question was settled.
    try {
      this.host.emit(sessionId, {
        type,
        data,
        ...(promptId !== undefined && { promptId }),
        ...(originatorClientId !== undefined && { originatorClientId }),
      });
    } catch (error) {
      // Quoting escapes line breaks, so an odd session id can't split the log line.
      const [session, event] = [sessionId, type].map(text => JSON.stringify(text));
      this.host.log(
        `permissionMediator: emit failed for session=${session} type=${event}: ${error}`,
      );
    }
  }
}

/**
 * The metadata stands beside `outcome` and has no key of that name, so it can't replace the
 * choice. Spreading undefined adds nothing.
 */
export function resolutionToAcpResponse(resolution: PermissionResolution): object {
  return resolution.kind === 'option'
    ? {
        outcome: { outcome: 'selected', optionId: resolution.optionId },
        ...resolution.metadata,
      }
    : {
        outcome: { outcome: 'cancelled' },
        _meta: { [CANCEL_REASON_META_KEY]: resolution.reason },
      };
}

/** A client cancels by an outcome without an option. Within the daemon that is an option, too. */
function readVote(
  response: unknown,
  { clientId, fromLoopback = false }: Pick<Partial<PermissionVote>, 'clientId' | 'fromLoopback'>,
): PermissionVote {
  const outcome = readMember(response, 'outcome');
  const isCancelled = readText(outcome, 'outcome') === 'cancelled';
  return {
    clientId,
    optionId: isCancelled ? CANCEL_VOTE_SENTINEL : (readText(outcome, 'optionId') ?? ''),
    metadata: extractPermissionResponseMetadata(response),
    fromLoopback,
  };
}

/**
 * `at` is the time of the vote and `issuedAtMs` that of the question, so their difference is how
 * long the question had waited. The caller adds the outcome.
 */
function toRecord(
  { requestId, question, allowedOptionIds, issuedAtMs }: PendingPermission,
  { clientId: voterClientId, optionId, fromLoopback }: PermissionVote,
) {
  const { sessionId, promptId, originatorClientId } = question;
  return {
    at: Date.now(),
    requestId,
    sessionId,
    ...(promptId && { promptId }),
    originatorClientId,
    allowedOptionIds,
    issuedAtMs,
    voterClientId,
    fromLoopback,
    optionId,
  };
}

/**
 * The quotes keep a client whose id is the text `<anonymous>` apart from one without an id.
 */
function describeVoter(clientId: string | undefined): string {
  return clientId === undefined ? '<anonymous>' : JSON.stringify(clientId);
}

const MAX_RESOLVED_PERMISSION_RECORDS = 1_000;
/**
 * Lets a cancellation travel as an option id from `readVote` to `vote`. It isn't passed on to the
 * agent.
 */
const CANCEL_VOTE_SENTINEL = '__tarn_cancel_vote__';
const CANCEL_REASON_META_KEY = 'tarn.daemon.cancelReason';
