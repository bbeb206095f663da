import { randomUUID } from 'node:crypto';
import type { JsonRpcId } from '@tarn-code/acp-bridge/transport/jsonRpcShape';
import { FrameLane, type FrameSink } from './frameLane.ts';
import { CONNECTION_BUDGET, FrameBudget } from './preAttachBudget.ts';
import { SessionBinding } from './sessionBinding.ts';

/** A question of an agent that the client was asked. */
export interface PendingClientRequest {
  sessionId: string;
  bridgeRequestId: string;
}

export interface AcpConnectionOptions {
  /** All frames travel on one socket. Over HTTP each session has a stream of its own. */
  isSocket: boolean;
  fromLoopback: boolean;
  /** It acts with all of the user's rights. */
  isOperator: boolean;
  /** Of all connections together. */
  budget: FrameBudget;
  log: (line: string) => void;
  /** The client has left a session, or all of them with the connection. */
  onLeave: (connection: AcpConnection, binding: SessionBinding) => void;
  onEnd: (connection: AcpConnection) => void;
}

/** One client of `/acp`, with what the daemon has to say to it. */
export class AcpConnection {
  readonly connectionId = randomUUID();
  /** By it the sessions know the client. */
  readonly clientId = randomUUID();
  readonly options: AcpConnectionOptions;
  readonly sessions = new Map<string, SessionBinding>();
  readonly pending = new Map<string, PendingClientRequest>();
  /** Requests of the client that are being answered. */
  readonly requests = new Map<JsonRpcId, AbortController>();
  readonly lane: FrameLane;
  isDestroyed = false;
  private readonly budget: FrameBudget;
  private readonly sessionLanes = new Map<string, FrameLane>();
  /** Sessions whose events the client has missed. It has to load them again. */
  private readonly lostSessions = new Set<string>();
  private graceTimer: NodeJS.Timeout | undefined;

  constructor(options: AcpConnectionOptions) {
    this.options = options;
    this.budget = new FrameBudget(CONNECTION_BUDGET, options.budget);
    this.lane = new FrameLane(this.budget, reason => this.guard(reason));
    this.watchStreams();
  }

  /** The client may use the session from now on. */
  bind(sessionId: string): SessionBinding {
    const known = this.sessions.get(sessionId);
    if (known) return known;
    const binding: SessionBinding = new SessionBinding(sessionId, this.laneOf(sessionId), reason =>
      this.guard(reason, sessionId),
    );
    this.sessions.set(sessionId, binding);
    this.lostSessions.delete(sessionId);
    return binding;
  }

  /** Streams over HTTP come and go. One for a session may come before the session is the client's own. */
  attach(sink: FrameSink, sessionId?: string): void {
    (sessionId === undefined ? this.lane : this.laneOf(sessionId)).attach(sink);
    this.watchStreams();
  }

  detach(sink: FrameSink, sessionId?: string): void {
    const lane = sessionId === undefined ? this.lane : this.sessionLanes.get(sessionId);
    lane?.detach(sink);
    if (sessionId !== undefined && !lane?.isAttached && !this.sessions.has(sessionId)) {
      this.sessionLanes.delete(sessionId);
    }
    this.watchStreams();
  }

  hasLost(sessionId: string): boolean {
    return this.lostSessions.has(sessionId);
  }

  leave(sessionId: string, { keepsStream = false } = {}): void {
    const binding = this.sessions.get(sessionId);
    if (!binding) return;
    this.sessions.delete(sessionId);
    binding.end();
    if (binding.lane !== this.lane && !keepsStream) {
      binding.lane.close();
      this.sessionLanes.delete(sessionId);
    }
    this.options.onLeave(this, binding);
  }

  /** The client doesn't read, or has missed something. The others go on. */
  guard(reason: string, sessionId?: string): void {
    if (this.isDestroyed) return;
    this.options.log(`/acp resource guard: ${reason}`);
    if (sessionId === undefined || this.options.isSocket) {
      this.destroy(reason);
      return;
    }
    this.lostSessions.add(sessionId);
    this.leave(sessionId);
  }

  destroy(reason?: string): void {
    if (this.isDestroyed) return;
    this.isDestroyed = true;
    clearTimeout(this.graceTimer);
    for (const request of this.requests.values()) request.abort();
    this.lane.close(reason);
    for (const sessionId of [...this.sessions.keys()]) this.leave(sessionId);
    for (const lane of this.sessionLanes.values()) lane.close(reason);
    this.pending.clear();
    this.options.onEnd(this);
  }

  private laneOf(sessionId: string): FrameLane {
    if (this.options.isSocket) return this.lane;
    const known = this.sessionLanes.get(sessionId);
    if (known) return known;
    const lane = new FrameLane(this.budget, reason => this.guard(reason, sessionId));
    this.sessionLanes.set(sessionId, lane);
    return lane;
  }

  private watchStreams(): void {
    clearTimeout(this.graceTimer);
    if (this.options.isSocket || this.isDestroyed) return;
    const lanes = [this.lane, ...this.sessionLanes.values()];
    if (lanes.some(({ isAttached }) => isAttached)) return;
    this.graceTimer = setTimeout(() => this.destroy('No stream is open.'), STREAM_GRACE_MS).unref();
  }
}

const STREAM_GRACE_MS = 30_000;
