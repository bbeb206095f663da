/** When a call begins and ends. There is one at a time, and each has an epoch that names it on all lines. */
import { randomUUID } from 'node:crypto';
import { createDeferred, type Deferred } from '@tarn-code/core/utils/async/deferred';
import type { LiveMode, LivePermission, LiveWorker, TalkState } from './liveStatus.ts';

export interface LiveCall {
  readonly epoch: number;
  readonly callId: string;
  readonly mode: LiveMode;
  state: 'starting' | 'stopping' | TalkState;
  caption?: string;
  statusText?: string | undefined;
  pendingPermission?: LivePermission | undefined;
  workers: readonly LiveWorker[];
  /** The agent's session, once there is one. */
  coordinator?: { sessionId: string };
}

export type CallIdentity = Pick<LiveCall, 'epoch' | 'callId'>;

export interface StopOutcome {
  error?: string;
}

/** Those who hold the conversation behind the call. */
export interface CallHandlers {
  /** Before a start that was asked for. What it throws is the reason why there is none. */
  beforeStart?: () => Promise<void>;
  onStart?: (call: CallIdentity & { mode: LiveMode }) => unknown;
  onStop?: (call: CallIdentity) => StopOutcome | undefined | Promise<StopOutcome | undefined>;
  /** False when the audio could not be taken. */
  onInputAudio?: (frame: CallIdentity & { pcm16: Buffer }) => boolean;
}

export interface CallSurroundings {
  canStart: () => boolean;
  /** Something has changed that is shown. */
  onChange: () => void;
  /** The user hears nothing more of the call. */
  onSilence: (epoch: number) => void;
  onEnded: (epoch: number, reason: string) => void;
}

export class CallLifecycle {
  call: LiveCall | undefined;
  lastCallError: string | undefined;
  private nextEpoch = 0;
  /** A start that has waited does nothing when something else was asked for meanwhile. */
  private actionGeneration = 0;
  private pendingStartMode: LiveMode | undefined;
  private inactive: Deferred<void> | undefined;
  private readonly handlers: CallHandlers;
  private readonly surroundings: CallSurroundings;

  constructor(handlers: CallHandlers, surroundings: CallSurroundings) {
    this.handlers = handlers;
    this.surroundings = surroundings;
  }

  get epoch(): number {
    return this.call?.epoch ?? this.nextEpoch;
  }

  /** The call of this epoch, unless it ends. */
  find(epoch: number): LiveCall | undefined {
    const { call } = this;
    return call?.epoch === epoch && call.state !== 'stopping' ? call : undefined;
  }

  /** False when another action has come in between. */
  async prepareStart(): Promise<boolean> {
    const generation = this.supersede();
    try {
      await this.handlers.beforeStart?.();
    } catch (error) {
      if (generation === this.actionGeneration) throw error;
    }
    return generation === this.actionGeneration;
  }

  start(mode: LiveMode): void {
    const { call } = this;
    if (!call) this.startCall(mode);
    else if (mode === 'new') {
      this.pendingStartMode = mode;
      this.beginStop(call);
    }
  }

  /** Whatever was about to begin doesn't begin any more. */
  stop(): void {
    this.supersede();
    if (this.call) this.beginStop(this.call);
  }

  async stopAndWait(): Promise<void> {
    this.stop();
    if (!this.call) return;
    this.inactive ??= createDeferred();
    await this.inactive.promise;
  }

  /** Ends the call of this epoch at once, with a reason for the user. */
  fail(epoch: number, message: string): void {
    const call = this.find(epoch);
    if (!call) return;
    this.lastCallError = message;
    this.endNow(call);
  }

  dispose(): void {
    this.supersede();
    if (this.call) this.endNow(this.call);
  }

  private supersede(): number {
    this.pendingStartMode = undefined;
    return ++this.actionGeneration;
  }

  private startCall(mode: LiveMode): void {
    const call: LiveCall = {
      epoch: ++this.nextEpoch,
      callId: randomUUID(),
      mode,
      state: 'starting',
      workers: [],
    };
    const { epoch, callId } = call;
    this.call = call;
    this.lastCallError = undefined;
    this.surroundings.onChange();
    const fail = () => this.fail(epoch, 'Live Voice failed to start.');
    try {
      Promise.resolve(this.handlers.onStart?.({ epoch, callId, mode })).catch(fail);
    } catch {
      fail();
    }
  }

  private beginStop(call: LiveCall): void {
    if (call.state === 'stopping') return;
    call.state = 'stopping';
    this.surroundings.onChange();
    this.surroundings.onSilence(call.epoch);
    const fail = () => this.finishStop(call, { error: 'Live Voice failed to stop safely.' });
    try {
      const outcome = this.handlers.onStop?.(call);
      if (outcome instanceof Promise) outcome.then(given => this.finishStop(call, given), fail);
      else this.finishStop(call, outcome);
    } catch {
      fail();
    }
  }

  private finishStop(call: LiveCall, { error }: StopOutcome = {}): void {
    if (this.call !== call || call.state !== 'stopping') return;
    if (error !== undefined) {
      this.lastCallError = error;
      this.pendingStartMode = undefined;
    }
    const mode = this.pendingStartMode;
    this.pendingStartMode = undefined;
    this.forget(call, error);
    if (mode && this.surroundings.canStart()) this.startCall(mode);
    else this.surroundings.onChange();
  }

  private endNow(call: LiveCall): void {
    this.pendingStartMode = undefined;
    call.state = 'stopping';
    this.surroundings.onSilence(call.epoch);
    this.forget(call);
    try {
      Promise.resolve(this.handlers.onStop?.(call)).catch(() => {});
    } catch {
      // The call has ended already, and its reason is known.
    }
    this.surroundings.onChange();
  }

  private forget({ epoch }: LiveCall, reason = CALL_ENDED): void {
    this.call = undefined;
    this.nextEpoch++;
    this.inactive?.resolve();
    this.inactive = undefined;
    this.surroundings.onEnded(epoch, reason);
  }
}

const CALL_ENDED = 'The Live call ended before Vuzovud completed.';
