import type { Conversations } from '../../conversations/conversationRuntime.ts';
import type { CallIdentity, StopOutcome } from '../host/callLifecycle.ts';
import type { LiveMode, LiveWorker } from '../host/liveStatus.ts';
import type { LiveCredential } from '../realtime/credential.ts';
import type { CaptionSource } from '../realtime/realtimeProtocol.ts';
import { REALTIME_SAMPLE_RATE } from '../realtime/realtimeProtocol.ts';
import type { RealtimeVoiceSession } from '../realtime/realtimeSession.ts';
import type { RealtimeTranscriptEntry } from '../realtime/spokenOrder.ts';
import type { LiveAudioCapture } from './audioCapture.ts';
import type { AgentSession } from './coordinatorSession.ts';

export type StartedCall = CallIdentity & { mode: LiveMode };

/** All that belongs to one call. A later call has another one, so late events of this one change nothing. */
export class LiveCallContext {
  readonly epoch: number;
  readonly callId: string;
  readonly mode: LiveMode;
  /** Ends what is being opened, and what is observed. */
  readonly abort = new AbortController();

  conversations: Promise<Conversations> | undefined;
  /** The session that the call goes on with. */
  resumeCandidate: string | undefined;
  credential: LiveCredential | undefined;
  realtime: RealtimeVoiceSession | undefined;
  /** The agent's session: absent until something was said that it has to hold. */
  agent: AgentSession | undefined;
  openingAgent: Promise<AgentSession> | undefined;

  /** Where the user and the model are with each other. */
  speechInProgress = false;
  inputCommitPending = false;
  inputAwaitingResponse = false;
  responseInFlight = false;

  caption: { responseId: string; text: string; source?: CaptionSource } = {
    responseId: '',
    text: '',
  };
  delegatesInFlight = 0;
  /** Prompts whose result the voice model gets as the answer to its request. */
  readonly awaitedPrompts = new Set<string>();
  /** The user was told that a result comes later. */
  isResultOwed = false;
  /** Requests reach the agent one after the other. */
  delegations: Promise<unknown> = Promise.resolve();
  /** One write after the other. After a failure, none is tried any more. */
  transcriptPersistence: Promise<unknown> = Promise.resolve();
  /** What the agent's model hasn't heard yet. */
  unheard: RealtimeTranscriptEntry[] = [];
  workers: readonly LiveWorker[] = [];
  readonly pendingWorkerIds = new Set<string>();

  stopping = false;
  /** There while a stop waits for the last words. */
  finishStop: ((outcome?: StopOutcome) => void) | undefined;
  stopDrainTimer: NodeJS.Timeout | undefined;
  inputCapture: LiveAudioCapture | undefined;
  outputCapture: LiveAudioCapture | undefined;
  private waitingAudio: Buffer[] = [];

  constructor({ epoch, callId, mode }: StartedCall) {
    this.epoch = epoch;
    this.callId = callId;
    this.mode = mode;
  }

  /** The user hears and sees what comes from the model. */
  get isInteractive(): boolean {
    return this.realtime !== undefined && !this.stopping;
  }

  get isTurnPending(): boolean {
    return (
      this.speechInProgress ||
      this.inputCommitPending ||
      this.inputAwaitingResponse ||
      this.responseInFlight
    );
  }

  /** The microphone runs from the first moment, and the model listens a second later. */
  keepAudio(pcm16: Buffer): void {
    this.waitingAudio.push(pcm16);
    let size = this.waitingAudio.reduce((sum, { length }) => sum + length, 0);
    while (size > MAX_WAITING_AUDIO_BYTES) size -= this.waitingAudio.shift()?.length ?? size;
  }

  connect(realtime: RealtimeVoiceSession): void {
    this.realtime = realtime;
    for (const pcm16 of this.waitingAudio.splice(0)) realtime.pushAudio(pcm16);
  }

  disconnect(): void {
    const { realtime } = this;
    this.realtime = undefined;
    this.waitingAudio = [];
    this.speechInProgress = false;
    this.inputCommitPending = false;
    this.inputAwaitingResponse = false;
    this.responseInFlight = false;
    realtime?.close();
  }
}

/** Two seconds. */
const MAX_WAITING_AUDIO_BYTES = 2 * 2 * REALTIME_SAMPLE_RATE;
