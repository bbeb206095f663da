import { randomUUID } from 'node:crypto';
import { createDeferred } from '@tarn-code/core/utils/async/deferred';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import {
  CancelSentinelCollisionError,
  InvalidPermissionOptionError,
} from '../errors/serveErrors.ts';
import type { EventInput } from '../events/eventBus.ts';
import { SESSION_EVENTS } from '../events/eventTypes.ts';
import {
  extractPermissionResponseMetadata,
  type PermissionAnswerMetadata,
} from './permissionAnswer.ts';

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
  readonly allowedOptionIds: readonly string[];
  readonly issuedAtMs: number;
  readonly settle: (resolution: PermissionResolution) => void;
}

export interface PermissionVote {
  clientId?: string | undefined;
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
}

/**
 * Puts each question of an agent to all clients of its session, and takes the first answer. There is
 * no time-out: an agent must not be released by itself in the night.
 */
export class MultiClientPermissionMediator {
  private readonly host: MediatorHost;
  private readonly pending = new Map<string, PendingPermission>();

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
    this.pending.set(requestId, request);
    const { sessionId, toolCall, options } = question;
    this.emit(request, SESSION_EVENTS.permissionRequest, {
      requestId,
      sessionId,
      toolCall,
      options,
    });
    const withdraw = () => this.cancel(request, 'withdrawn');
    if (signal.aborted) withdraw();
    else signal.addEventListener('abort', withdraw, { once: true });
    const resolution = await promise;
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
    if (request?.question.sessionId !== sessionId) return false;
    const vote = readVote(response, voter);
    if (vote.optionId === CANCEL_VOTE_SENTINEL) {
      if (request.allowedOptionIds.includes(CANCEL_VOTE_SENTINEL)) {
        throw new CancelSentinelCollisionError(requestId, CANCEL_VOTE_SENTINEL);
      }
      this.cancel(request, 'client_cancelled', vote.clientId);
      return true;
    }
    if (!request.allowedOptionIds.includes(vote.optionId)) {
      throw new InvalidPermissionOptionError(requestId, vote.optionId);
    }
    const { optionId, metadata, clientId } = vote;
    this.resolveEntry(request, { kind: 'option', optionId, metadata }, clientId);
    return true;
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
    for (const request of this.listOf(sessionId)) this.cancel(request, 'session_closed');
  }

  private cancel(request: PendingPermission, reason: string, clientId?: string): void {
    this.resolveEntry(request, { kind: 'cancelled', reason }, clientId);
  }

  private resolveEntry(
    request: PendingPermission,
    resolution: PermissionResolution,
    voterClientId: string | undefined,
  ): void {
    const { requestId } = request;
    if (!this.pending.delete(requestId)) return;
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
    try {
      this.host.emit(sessionId, {
        type,
        data,
        ...(promptId !== undefined && { promptId }),
        ...(originatorClientId !== undefined && { originatorClientId }),
      });
    } catch (error) {
      const [session, event] = [sessionId, type].map(text => JSON.stringify(text));
      this.host.log(
        `permissionMediator: emit failed for session=${session} type=${event}: ${error}`,
      );
    }
  }
}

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

const CANCEL_VOTE_SENTINEL = '__tarn_cancel_vote__';
const CANCEL_REASON_META_KEY = 'tarn.daemon.cancelReason';
