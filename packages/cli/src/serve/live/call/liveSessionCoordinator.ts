/**
 * The conversation behind a call: the voice model that hears and speaks, and the agent that works for it.
 * There is one call at a time.
 */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ServeDaemon } from '../../app/serveDaemon.ts';
import { conversationRuntime } from '../../conversations/conversationRuntime.ts';
import { buildStartupContext } from '../context/startupContext.ts';
import type { CallIdentity, StopOutcome } from '../host/callLifecycle.ts';
import type { LiveHostCoordinator } from '../host/liveHostCoordinator.ts';
import { resolveLiveProviderCredential } from '../realtime/credential.ts';
import { LiveProviderConfigError } from '../realtime/endpoint.ts';
import { TarnRealtimeError } from '../realtime/realtimeErrors.ts';
import { openTarnRealtimeSession } from '../realtime/realtimeSession.ts';
import { readLastTurns } from '../tasks/threadReading.ts';
import { observeAgent } from './agentObserver.ts';
import { openLiveAudioCapture } from './audioCapture.ts';
import { LiveCallContext, type StartedCall } from './callContext.ts';
import {
  type AgentSession,
  closeAgentSession,
  findRecentCompatibleSession,
  openAgentSession,
} from './coordinatorSession.ts';
import { delegateToAgent } from './delegation.ts';
import { beginGracefulStop, finishGracefulStop, type StopTerms } from './gracefulStop.ts';
import { type CallReactions, createRealtimeCallbacks } from './realtimeCallbacks.ts';
import { queueRealtimeTranscript } from './transcriptWriter.ts';

export interface LiveCallOptions {
  daemon: ServeDaemon;
  host: LiveHostCoordinator;
  /** All of the user's settings, as they are now. */
  loadSettings: () => unknown;
  /**
   * Ten minutes when left out, as `COORDINATOR_TURN_TIMEOUT_MS` says.
   */
  coordinatorTurnTimeoutMs?: number;
  gracefulStopDrainMs?: number;
}

/**
 * Holds at most one call in `active`. `start` sets it and `closeContextNow` alone clears it, so
 * work that comes back from an `await` compares its own context with `active` before it touches
 * the host. What an ended call has still to write hangs in `closing`.
 */
export class LiveSessionCoordinator {
  private readonly options: LiveCallOptions;
  private active: LiveCallContext | undefined;
  /** Calls that have ended may still write into a session that the next one goes on with. */
  private closing: Promise<unknown> = Promise.resolve();

  constructor(options: LiveCallOptions) {
    this.options = options;
  }

  /**
   * Failures of the setup don't reject. They go through `failContext`, which ignores them when
   * another call has taken over meanwhile.
   */
  async start(call: StartedCall): Promise<void> {
    const { daemon, host, loadSettings } = this.options;
    // One that was given up may still wait for its last words.
    this.endAtOnce();
    const context = new LiveCallContext(call);
    this.active = context;
    try {
      const preparing = this.prepareConversationRuntime(context);
      // Reading the credential may throw before `preparing` is awaited. Without this handler, a
      // later rejection would then count as unhandled. The `await` below still sees the failure.
      preparing.catch(() => {});
      const credential = resolveLiveProviderCredential(loadSettings());
      context.credential = credential;
      const instructions = await buildStartupContext(daemon.registry, await preparing);
      const { signal } = context.abort;
      const callbacks = createRealtimeCallbacks(context, host, this.reactions);
      const realtime = await openTarnRealtimeSession(
        { ...credential, instructions, signal },
        callbacks,
      );
      // The call may have ended while the line was being opened. A stop without `realtime` doesn't
      // drain, but its context stays active while the tail is written, so `stopping` is tested as
      // well. Nobody else holds this session yet, so it is closed here.
      if (!this.isActive(context) || context.stopping) {
        realtime.close();
        return;
      }
      context.connect(realtime);
      host.setProviderReachability();
      host.setCallState(context.epoch, 'listening');
    } catch (error) {
      this.failContext(context, getErrorMessage(error), error);
    }
  }

  /** Completes when the call is over. From now on the microphone is off. */
  stop({ epoch, callId }: CallIdentity): Promise<StopOutcome | undefined> | undefined {
    const context = this.active;
    // A second stop gets undefined. It would overwrite `finishStop`, and the promise of the first
    // would never settle.
    if (context?.epoch !== epoch || context.callId !== callId || context.stopping) return undefined;
    return beginGracefulStop(context, this.stopTerms);
  }

  /** False when the call is another one, or when the line to the model is too slow. */
  pushAudio({ epoch, callId, pcm16 }: CallIdentity & { pcm16: Buffer }): boolean {
    const context = this.active;
    if (context?.epoch !== epoch || context.callId !== callId || context.stopping) return false;
    context.inputCapture ??= openLiveAudioCapture('daemon-input', callId);
    context.inputCapture?.write(pcm16);
    if (context.realtime) return context.realtime.pushAudio(pcm16);
    // Speech that comes before the line is open is kept and counts as accepted.
    context.keepAudio(pcm16);
    return true;
  }

  /** For the agent of the call, and no other. */
  async speakToUser(callerSessionId: string, message: string): Promise<void> {
    const context = this.active;
    // Before the call has an agent, this is false for every caller.
    const isOwner = context?.agent?.sessionId === callerSessionId;
    if (!context?.realtime || !isOwner || context.stopping) {
      throw new Error('No active Live conversation owns this backend session.');
    }
    if (context.realtime.speakToUser(message)) return;
    throw new Error('The active Live conversation could not speak.');
  }

  /** Waits for what ended calls have still to write. */
  async settle(): Promise<void> {
    // Has to come first: it puts the last writes of the running call into `closing`, which is read
    // afterwards.
    this.endAtOnce();
    await this.closing;
  }

  /**
   * Compares the object itself. It stands before `reactions` because fields are initialised in
   * order and that initialiser reads it at once.
   */
  private readonly isActive = (context: LiveCallContext) => this.active === context;

  private get stopTerms(): StopTerms {
    return {
      drainMs: this.options.gracefulStopDrainMs ?? DEFAULT_GRACEFUL_STOP_DRAIN_MS,
      isActive: this.isActive,
      write: this.write,
      close: context => this.closeContextNow(context),
    };
  }

  private readonly reactions: CallReactions = {
    isActive: this.isActive,
    fail: (context, message, error) => this.failContext(context, message, error),
    checkStop: context => {
      // `finishStop` is there only while a stop still waits. If a turn is pending, the drain timer
      // remains the limit.
      if (context.finishStop && !context.isTurnPending) {
        void finishGracefulStop(context, this.stopTerms);
      }
    },
    write: (context, entries) => {
      this.write(context, entries).catch(error => {
        // A stop reports this itself: later writes fail with the earlier one, so
        // `finishGracefulStop` sees the failure in its own write.
        if (context.stopping) return;
        const reason = getErrorMessage(error);
        this.failContext(
          context,
          `Live Voice could not persist the realtime transcript: ${reason}`,
        );
      });
    },
    delegate: (context, callId, request) => void this.delegate(context, callId, request),
  };

  /**
   * Passes on how to get an agent, not an agent: with no entries, none is opened.
   */
  private readonly write = (
    context: LiveCallContext,
    entries: Parameters<typeof queueRealtimeTranscript>[1],
  ) => queueRealtimeTranscript(context, entries, this.ensureCoordinator);

  /** Gives the last words of the session that the call goes on with. */
  private async prepareConversationRuntime(context: LiveCallContext) {
    // The promise is stored before the first `await`, so `openAgent` can wait for the same runtime
    // even when words come early.
    context.conversations = conversationRuntime(this.options.daemon).ensure();
    const { runtime } = await context.conversations;
    if (context.mode === 'resume') {
      context.resumeCandidate = await findRecentCompatibleSession(runtime);
    }
    // `closeContextNow` aborts this signal, so a call that ended during the search reads no turns.
    context.abort.signal.throwIfAborted();
    const { resumeCandidate } = context;
    return resumeCandidate === undefined ? [] : await readLastTurns(runtime, resumeCandidate, 10);
  }

  /** The agent's session, which begins with the first thing that has to stand in it. */
  private readonly ensureCoordinator = async (context: LiveCallContext): Promise<AgentSession> => {
    const { agent } = context;
    if (agent?.runtime.bridge.hasSession(agent.sessionId)) return agent;
    if (agent) {
      // Its process has ended. The session goes on in another one.
      agent.release();
      context.resumeCandidate = agent.sessionId;
      context.agent = undefined;
    }
    // A transcript write and a delegation may ask at the same time. Both get this one promise,
    // otherwise two sessions would be opened. It is cleared on failure too, so the next request
    // tries again. After a success, `context.agent` answers.
    context.openingAgent ??= this.openAgent(context).finally(() => {
      context.openingAgent = undefined;
    });
    return context.openingAgent;
  };

  /**
   * Only an active call waits for `closing`. For an ended one that would be a deadlock: `closing`
   * waits for its transcript, the transcript waits for this agent, and the agent would wait for
   * `closing`.
   */
  private async openAgent(context: LiveCallContext): Promise<AgentSession> {
    const { daemon, host } = this.options;
    // A call that has ended keeps its own agent open for its last words.
    if (this.isActive(context)) await this.closing;
    const conversations = await context.conversations;
    if (!conversations) throw new Error('Live conversation session is unavailable.');
    const agent = await openAgentSession(daemon, conversations, context);
    context.agent = agent;
    host.setCoordinator(context.epoch, { sessionId: agent.sessionId });
    // Not awaited: the agent can be used at once, and a failure here costs only the display.
    observeAgent(context, agent, host).catch(error =>
      logger.warn('the work of the agent is not shown:', error),
    );
    return agent;
  }

  private async delegate(context: LiveCallContext, callId: string, request: string): Promise<void> {
    const { host, coordinatorTurnTimeoutMs = COORDINATOR_TURN_TIMEOUT_MS } = this.options;
    // Counted before the first `await`, so a response that ends right after its request doesn't
    // set the host back to 'listening'.
    context.delegatesInFlight++;
    const terms = { ensureAgent: this.ensureCoordinator, turnTimeoutMs: coordinatorTurnTimeoutMs };
    const result = await delegateToAgent(context, request, terms);
    context.delegatesInFlight--;
    // The agent may have worked for minutes. A call that is over or stopping takes no result any
    // more.
    if (!this.isActive(context) || context.stopping) return;
    host.setStatusText(context.epoch);
    context.realtime?.completeDelegation(callId, result);
  }

  /**
   * Only the first failure of a call counts. Outside a stop, `endAtOnce` clears `active`, and
   * later ones return at the first line.
   */
  private failContext(context: LiveCallContext, message: string, error?: unknown): void {
    if (!this.isActive(context)) return;
    const { host } = this.options;
    // Whoever waits for the stop gets the message as its outcome, ahead of any failure to write.
    // The host isn't told of a failed call.
    if (context.stopping) void finishGracefulStop(context, this.stopTerms, { error: message });
    else {
      this.endAtOnce();
      host.failCall(context.epoch, message);
    }
    // Only a wrong configuration marks the provider as unavailable. Other errors make the same
    // call without a state as a successful start.
    const isConfiguration =
      error instanceof LiveProviderConfigError ||
      (error instanceof TarnRealtimeError && error.kind === 'configuration');
    host.setProviderReachability(
      isConfiguration ? { state: 'unavailable', blocker: 'provider_config', message } : undefined,
    );
  }

  /** Waits for no answer any more. */
  private endAtOnce(): void {
    const context = this.active;
    if (!context) return;
    context.stopping = true;
    // The tail is taken before `closeContextNow` disconnects the line, and queued before that
    // method collects `transcriptPersistence`. In another order the last words would be missing
    // from `closing`.
    const tail = context.realtime?.takeTranscriptTail() ?? [];
    this.write(context, tail).catch(() => {});
    // A stop that still waits is answered with undefined, or its caller would hang.
    context.finishStop?.();
    this.closeContextNow(context);
  }

  /** The call is over at once. What was said before reaches its session all the same. */
  private closeContextNow(context: LiveCallContext): void {
    // A graceful stop may arrive here after `endAtOnce` has already closed the call.
    if (!this.isActive(context)) return;
    // Cleared before the abort and the disconnect, so events that these set off find no active
    // call.
    this.active = undefined;
    clearTimeout(context.stopDrainTimer);
    context.inputCapture?.close('context_closed');
    context.outputCapture?.close('context_closed');
    context.abort.abort(new DOMException('Live call ended.', 'AbortError'));
    context.disconnect();
    const earlier = this.closing;
    // `allSettled`, so that a failed write doesn't keep the agent's session from being closed.
    // `earlier` makes a chain: with calls A and B, B's agent is closed only after A's has been
    // dealt with.
    this.closing = Promise.allSettled([
      earlier,
      context.transcriptPersistence,
      context.delegations,
    ]).then(async () => {
      // Read only now, because the last write may have opened the agent or replaced it.
      if (context.agent) await closeAgentSession(this.options.daemon, context.agent);
    });
    // Only logs. `settle` awaits the promise itself and still sees the rejection.
    this.closing.catch(error => logger.warn('a call did not end in order:', error));
  }
}

const COORDINATOR_TURN_TIMEOUT_MS = 10 * 60_000;
/**
 * With the defaults a stop takes about 13 seconds at most: 8 for the answer, then up to 5 in
 * `finishGracefulStop` for writing.
 */
const DEFAULT_GRACEFUL_STOP_DRAIN_MS = 8_000;
const logger = createDebugLogger('LIVE');
