/** One microphone, one run at a time: from the key that begins it to the text in the prompt. */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../i18n/translate.ts';
import { StateStore } from '../utils/stateStore.ts';
import type { MicrophoneStatus, VoiceRecorder } from './capture/recorderProcess.ts';
import { createVoiceRecorder } from './capture/voiceRecorder.ts';
import { sanitizeVoiceErrorMessage } from './errorRedaction.ts';
import { MAX_BATCH_AUDIO_BYTES, openDictation } from './openDictation.ts';
import type { VoiceStreamSession } from './streams/voiceStream.ts';
import type { VoiceResolverArguments } from './transcriptionConfig.ts';
import { isStreamingVoiceModel } from './voiceModels.ts';

export type VoiceStatus = 'idle' | 'recording' | 'transcribing' | 'refining';

export interface DictationState {
  status: VoiceStatus;
  /** What has been understood so far. */
  interimText: string;
  /** From 0 to 1. */
  audioLevel: number;
}

export interface DictationHost {
  /**
   * Asked once for each run, so a change of settings takes effect with the next dictation.
   */
  getContext: () => VoiceResolverArguments;
  /** Puts the text where the cursor is. */
  insert: (text: string) => void;
  notify: (type: 'info' | 'error', text: string) => void;
  /** Gives a better text, or the same. */
  refine?: (text: string, signal: AbortSignal) => Promise<string>;
  createRecorder?: () => VoiceRecorder;
}

/**
 * One shared object: setting it while already idle is no change to the store, so no listener is
 * called.
 */
export const IDLE: DictationState = { status: 'idle', interimText: '', audioLevel: 0 };

/**
 * Callbacks and awaits keep their own run and compare it with the current one by identity, which
 * is how they notice that it was cancelled or replaced.
 */
interface Run {
  recorder: VoiceRecorder;
  started: Promise<void>;
  /** Ends everything that belongs to the run, also a request that is on its way. */
  controller: AbortController;
  session: Promise<VoiceStreamSession>;
  /** The open session gets the audio at once. Until then it waits here. */
  pump: { push: (audio: Uint8Array) => void };
  maxBytes: number;
  bytes: number;
  isEnding: boolean;
}

/**
 * A run goes from begin through hear to end, which stops the recorder, finishes the session,
 * refines the text and settles. Cancel and fail can cut it short at any await, so code after an
 * await checks that its run is still the current one before it touches state or host.
 */
export class Dictation {
  readonly state = new StateStore<DictationState>(IDLE);
  private readonly host: DictationHost;
  /** Late results of another run are dropped. */
  private run: Run | undefined;
  /**
   * Set by cancel, so that the next begin can wait until the microphone is free.
   */
  private pendingStop: Promise<void> | undefined;
  private isBeginning = false;
  private lastLevelMs = 0;
  private toldStatus: MicrophoneStatus | undefined;

  constructor(host: DictationHost) {
    this.host = host;
  }

  /**
   * The status alone doesn't tell this: it stays idle until the recorder has given its first
   * audio.
   */
  get isActive(): boolean {
    return this.isBeginning || this.run !== undefined;
  }

  async begin(): Promise<void> {
    if (this.isActive) return;
    // Set before the first await, so a second key press during the wait doesn't begin another run.
    this.isBeginning = true;
    await waitForPreviousStop(this.pendingStop);
    // Cancelled in the meantime.
    if (!this.isBeginning) return;
    this.isBeginning = false;
    const run = this.createRun();
    if (!run) return;
    this.run = run;
    try {
      await run.started;
      // If end came while the recorder was starting, the status is already transcribing and must
      // not go back.
      if (this.run === run && !run.isEnding) this.change({ status: 'recording' });
      // Awaited for its failure only: a session that can't be opened ends the run while the user
      // is still speaking.
      await run.session;
    } catch (error) {
      this.fail(run, error);
    }
  }

  private createRun(): Run | undefined {
    const controller = new AbortController();
    const waiting: Uint8Array[] = [];
    try {
      const context = this.host.getContext();
      const isStreaming = isStreamingVoiceModel(context.voiceModel, context.config);
      const recorder = this.host.createRecorder?.() ?? createVoiceRecorder();
      void this.checkMicrophone(recorder);
      // The callbacks below use this constant while it is still being made, so none may be called
      // before the statement is complete.
      const run: Run = {
        recorder,
        controller,
        pump: { push: audio => void waiting.push(audio) },
        maxBytes: isStreaming ? MAX_STREAMED_BYTES : MAX_BATCH_AUDIO_BYTES,
        bytes: 0,
        isEnding: false,
        started: recorder.start({
          onAudio: audio => this.hear(run, audio),
          onEnd: () => void this.end(),
        }),
        session: openDictation(
          context,
          {
            onInterim: interimText => this.run === run && this.change({ interimText }),
            onError: error => this.fail(run, error),
          },
          controller.signal,
        ).then(session => {
          // The waiting audio goes first and in its order. No await separates these steps, so
          // newer audio can't overtake it. The method is then called without its session, so it
          // must not depend on `this`.
          if (controller.signal.aborted) session.abort();
          for (const audio of waiting.splice(0)) session.pushAudio(audio);
          run.pump.push = session.pushAudio;
          return session;
        }),
      };
      // Both are awaited, but one may fail while the other still takes its time.
      run.started.catch(() => {});
      // This only marks a failure as handled; begin and end still get it from their own await.
      run.session.catch(() => {});
      return run;
    } catch (error) {
      this.report(error);
      return undefined;
    }
  }

  /** Tells each thing once. */
  private async checkMicrophone(recorder: VoiceRecorder): Promise<void> {
    const status = await recorder.microphoneStatus?.().catch(() => undefined);
    // An unknown status equals the initial undefined and ends here too. Granted isn't remembered,
    // so denied, granted, denied is told once.
    if (status === this.toldStatus) return;
    if (status === 'denied') {
      this.host.notify(
        'error',
        t(
          'Microphone access is denied. Enable it for your terminal in System Settings → Privacy & Security → Microphone, then restart voice dictation.',
        ),
      );
    } else if (status === 'prompt') {
      this.host.notify(
        'info',
        t(
          'Voice dictation needs microphone access. macOS will ask the first time you record — approve it, then start again. Your first recording may be empty while the dialog is open.',
        ),
      );
    } else return;
    this.toldStatus = status;
  }

  private hear(run: Run, audio: Uint8Array): void {
    if (this.run !== run) return;
    run.bytes += audio.length;
    // The piece that crosses the limit is dropped whole. For a streaming model the limit is
    // 19,200,000 bytes.
    if (run.bytes > run.maxBytes) {
      if (!run.isEnding) {
        this.host.notify('info', t('The recording has reached its longest length and was ended.'));
        void this.end();
      }
      return;
    }
    // Audio is passed on even while the run is ending, because the recorder still delivers its
    // last pieces then. Only the level is held back, to keep it at 0.
    run.pump.push(audio);
    // Each change draws the line anew.
    if (Date.now() - this.lastLevelMs < LEVEL_INTERVAL_MS || run.isEnding) return;
    this.lastLevelMs = Date.now();
    this.change({ audioLevel: measureLevel(audio) });
  }

  /** Ends the recording, and writes the text when it has come. */
  async end(): Promise<void> {
    // With no run yet there is nothing to write, so ending means cancelling.
    if (this.isBeginning) this.cancel();
    const { run } = this;
    // The user, the length limit and a recorder that ends by itself may all come here; the first
    // one counts.
    if (!run || run.isEnding) return;
    run.isEnding = true;
    this.change({ status: 'transcribing', audioLevel: 0 });
    try {
      // The order matters. Stopping a recorder that is still starting would make its start fail,
      // and finishing before the stop or before the session is open would lose the last audio.
      await run.started;
      await run.recorder.stop();
      const session = await run.session;
      const text = await session.finish();
      if (this.run !== run) return;
      this.settle(run, await this.refine(run, text));
    } catch (error) {
      this.fail(run, error);
    }
  }

  private async refine(run: Run, text: string): Promise<string> {
    const { refine } = this.host;
    if (!refine) return text;
    // The whole text is stored as interim text, so fail can still insert it if refining goes
    // wrong.
    this.change({ status: 'refining', interimText: text });
    return await refine(text, run.controller.signal);
  }

  private settle(run: Run, text: string): void {
    if (this.run !== run) return;
    // Cleared before the abort, so that errors caused by the abort find no current run and aren't
    // reported.
    this.run = undefined;
    run.controller.abort();
    this.state.set(IDLE);
    if (text.trim()) this.host.insert(text);
    else this.host.notify('info', t('Nothing was understood.'));
  }

  /** What was understood until then isn't lost. */
  private fail(run: Run, error: unknown): void {
    if (this.run !== run) return;
    // Read before cancel, which resets the state.
    const { interimText } = this.state.get();
    this.cancel();
    this.report(error);
    if (!interimText.trim()) return;
    this.host.insert(interimText);
    this.host.notify('info', t('The dictated text may be incomplete.'));
  }

  private report(error: unknown): void {
    this.host.notify('error', sanitizeVoiceErrorMessage(getErrorMessage(error)));
  }

  /** Throws the recording away. */
  readonly cancel = (): void => {
    const { run } = this;
    this.isBeginning = false;
    this.run = undefined;
    this.state.set(IDLE);
    if (!run) return;
    run.controller.abort();
    // A session that is still opening is aborted as soon as it is there.
    run.session.then(session => session.abort()).catch(() => {});
    // The stop waits until the start has succeeded or failed. Errors are caught along the way, so
    // this promise doesn't reject.
    const stop = run.started
      .catch(() => {})
      .then(() => run.recorder.stop())
      .catch(error => debugLogger.warn('[voice] the recorder did not stop:', error))
      .finally(() => {
        // A later cancel may have put its own stop here, which must stay.
        if (this.pendingStop === stop) this.pendingStop = undefined;
      });
    this.pendingStop = stop;
  };

  private change(change: Partial<DictationState>): void {
    this.state.set({ ...this.state.get(), ...change });
  }
}

/** Two programs can't always listen to one microphone. */
async function waitForPreviousStop(stop: Promise<void> | undefined): Promise<void> {
  if (!stop) return;
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<void>(resolve => {
    timer = setTimeout(resolve, PREVIOUS_STOP_MS);
  });
  // After two seconds the new recording begins even if the old recorder hasn't ended.
  await Promise.race([stop.catch(() => {}), limit]);
  clearTimeout(timer);
}

/**
 * The level is the root mean square of the chosen samples, times 6 and capped at 1. Samples that
 * are all 3,277 give about 0.1, so 0.6. Empty audio gives 0.
 */
function measureLevel(audio: Uint8Array): number {
  // The audio may be a slice of a larger buffer, so its offset has to be passed on.
  const view = new DataView(audio.buffer, audio.byteOffset, audio.length);
  let sum = 0;
  let count = 0;
  // A sixteenth of the samples tells as much.
  for (let index = 0; index + 1 < audio.length; index += 32, count++) {
    sum += (view.getInt16(index, true) / 32_768) ** 2;
  }
  // Speech has a tenth of the highest level.
  return Math.min(1, Math.sqrt(sum / Math.max(1, count)) * 6);
}

const PREVIOUS_STOP_MS = 2000;
/**
 * The level changes at most about ten times a second.
 */
const LEVEL_INTERVAL_MS = 100;
/** Ten minutes. */
const MAX_STREAMED_BYTES = 10 * 60 * 32_000;
const debugLogger = createDebugLogger('VOICE');
