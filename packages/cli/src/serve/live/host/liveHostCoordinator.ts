/**
 * The user's side of a call: the companion program with its microphone, speaker, shortcut and eyes, and what
 * it shows. The conversation behind it is held by others, through `handlers` and the setters.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { WebSocket } from 'ws';
import { ConversationRuntimeOwnershipError } from '../../conversations/conversationRuntimeErrors.ts';
import {
  blockerMessage,
  type ProviderReachability,
  type Readiness,
  resolveBlocker,
  type VuzovudReadiness,
} from './blockers.ts';
import { type CallHandlers, type CallIdentity, CallLifecycle } from './callLifecycle.ts';
import {
  type HostAction,
  type HostResult,
  type InputAudio,
  LIVE_HOST_PROTOCOL_VERSION,
  type MuteChange,
  readScreenResult,
} from './hostFrames.ts';
import { DEFAULT_HOST_TIMES, HostLink, type HostLinkTimes } from './hostLease.ts';
import { HostRequests } from './hostRequests.ts';
import {
  type LiveMode,
  type LivePermission,
  type LiveStatus,
  LiveUnavailableError,
  type LiveWorker,
  projectStatusForHost,
  type TalkState,
} from './liveStatus.ts';

export interface LiveHostOptions {
  daemonInstanceNonce: string;
  handlers?: CallHandlers;
  shortcut?: string | undefined;
  times?: Partial<HostLinkTimes>;
  /** Told after each change, but not of each word that is spoken. */
  onStatus?: (status: LiveStatus) => void;
}

/**
 * Two halves meet here: `link` speaks with the host and `calls` holds the call, and neither is
 * given the other. What the host sends is turned into changes of the call, and changes of the call
 * go out through broadcastState. The epoch ties setters, audio and screen requests to one call, so
 * that what arrives late for an earlier one doesn't touch the present one.
 */
export class LiveHostCoordinator {
  private readonly options: LiveHostOptions;
  private readonly link: HostLink;
  private readonly calls: CallLifecycle;
  private readonly times: HostLinkTimes;
  private readonly vuzovuds = new HostRequests<Record<string, string>>();
  private readonly shortcutChanges = new HostRequests<LiveStatus>();
  /**
   * Asked of the host but not yet confirmed. It moves to `shortcut` only in takeShortcutResult, so
   * the status keeps showing the old one until then.
   */
  private wantedShortcut = '';
  private shortcut: string;
  /**
   * Both mutes belong to the user and not to a call: only setMute changes them, so they carry over
   * into the next call.
   */
  private inputMuted = false;
  private outputMuted = false;
  private provider: ProviderReachability | undefined;
  private vuzovud: VuzovudReadiness = { state: 'unavailable', message: VUZOVUD_UNAVAILABLE };
  /**
   * JSON text of the last status given to onStatus, without the caption. broadcastState compares
   * with it to leave out repeats.
   */
  private toldStatus = '';

  constructor(options: LiveHostOptions) {
    this.options = options;
    this.times = { ...DEFAULT_HOST_TIMES, ...options.times };
    const shortcut = options.shortcut?.trim() ?? '';
    // A configured shortcut that is blank or longer than 128 characters gives way to the default
    // without an error, whereas setShortcut throws for one that is too long.
    const isUsable = shortcut !== '' && shortcut.length <= MAX_SHORTCUT_LENGTH;
    this.shortcut = isUsable ? shortcut : DEFAULT_SHORTCUT;
    this.link = new HostLink(options.daemonInstanceNonce, this.times, {
      onHello: () => this.welcome(),
      onFrame: frame => this.takeFrame(frame),
      onAudio: audio => this.takeAudio(audio),
      onGone: () => this.loseHost(),
    });
    this.calls = new CallLifecycle(options.handlers ?? {}, {
      canStart: () => this.getStatus().available,
      onChange: () => this.broadcastState(),
      onSilence: epoch => this.clearOutput(epoch),
      // Ends only the screen requests of the call that is over. A shortcut change has nothing to
      // do with a call and goes on waiting.
      onEnded: (epoch, reason) => this.vuzovuds.fail(reason, epoch),
    });
  }

  // For the host and for clients

  attachHost(socket: WebSocket, daemonNonce: string | undefined): void {
    this.link.attach(socket, daemonNonce);
  }

  /**
   * Built anew from the link, the call and the mutes at each reading, so there is no copy to keep
   * in step. Optional fields are left out when they don't apply: a missing `inputMuted` means not
   * muted.
   */
  getStatus(): LiveStatus {
    const { call, lastCallError } = this.calls;
    const readiness = this.readiness;
    const blocker = resolveBlocker(readiness);
    // A present blocker hides the error of the last call, which shows again once the blocker is
    // gone.
    const message = blocker ? blockerMessage(blocker, readiness) : lastCallError;
    const { hello } = this.link;
    return {
      v: 1,
      available: blocker === undefined,
      state: call?.state ?? 'idle',
      shortcut: this.shortcut,
      ...(blocker && { blocker }),
      ...(message && { message }),
      ...(call && { callId: call.callId }),
      ...(call?.coordinator && { sessionId: call.coordinator.sessionId }),
      ...(this.inputMuted && { inputMuted: true }),
      ...(this.outputMuted && { outputMuted: true }),
      ...(call?.caption && { caption: call.caption }),
      ...(call?.statusText && { statusText: call.statusText }),
      ...(call?.pendingPermission && { pendingPermission: call.pendingPermission }),
      ...(call && call.workers.length > 0 && { workers: call.workers }),
      ...(hello && {
        requirements: { permissions: hello.permissions, selfChecks: hello.selfChecks },
        host: { version: hello.hostVersion },
      }),
    };
  }

  /**
   * Preparing takes time, and the host may leave meanwhile, so start() reads the status again
   * afterwards. When prepareStart gives a falsy answer nothing is started and the caller just gets
   * the present status.
   */
  async requestStart(mode: LiveMode): Promise<LiveStatus> {
    return (await this.calls.prepareStart()) ? this.start(mode) : this.getStatus();
  }

  stop(): LiveStatus {
    this.calls.stop();
    return this.getStatus();
  }

  /**
   * A side that is not given keeps its value. Muting the speaker also empties what the host has
   * queued, since dropping new audio alone would let the rest play on.
   */
  setMute({ inputMuted, outputMuted }: MuteChange): LiveStatus {
    this.inputMuted = inputMuted ?? this.inputMuted;
    this.outputMuted = outputMuted ?? this.outputMuted;
    const { call } = this.calls;
    if (outputMuted && call) this.clearOutput(call.epoch);
    this.broadcastState();
    return this.getStatus();
  }

  /** Completes when the host has registered it. */
  async setShortcut(text: string): Promise<LiveStatus> {
    // Blank text asks for the default, so '  ' becomes 'Alt+Space'. The length is checked after
    // trimming.
    const shortcut = text.trim() || DEFAULT_SHORTCUT;
    if (shortcut.length > MAX_SHORTCUT_LENGTH) throw new Error('The Live shortcut is too long.');
    if (shortcut === this.shortcut) return this.getStatus();
    // One change at a time, because `wantedShortcut` holds a single value. A second would
    // overwrite it, and the answer to the first would then be taken for a mismatch.
    if (this.shortcutChanges.size > 0) {
      throw new Error('Another Live shortcut update is already in progress.');
    }
    if (!this.link.isReady) {
      throw new Error('Tarn Live Host must be connected to change the shortcut.');
    }
    // Set before the request goes out, as the answer is compared with it.
    this.wantedShortcut = shortcut;
    return this.shortcutChanges.ask(
      requestId => this.link.send({ type: 'host.set_shortcut', requestId, shortcut }),
      {
        timeoutMs: SHORTCUT_TIMEOUT_MS,
        late: 'Tarn Live Host did not confirm the shortcut change.',
        unreached: 'Tarn Live Host is unavailable for shortcut changes.',
      },
    );
  }

  // For the conversation behind the call

  /** Only for the agent of the call: others have no business on the user's screen. */
  async captureScreenContext(callerSessionId: string): Promise<Record<string, string>> {
    const { call } = this.calls;
    const { permissions, selfChecks } = this.link.hello ?? {};
    // Read from the latest hello, so a permission taken away counts from the host's next hello on.
    // Without a hello both parts are undefined and the host is not ready.
    const isReady =
      this.link.isReady &&
      permissions?.accessibility === 'granted' &&
      permissions.screenRecording === 'granted' &&
      selfChecks?.vuzovud;
    if (!call || call.coordinator?.sessionId !== callerSessionId || !isReady) {
      throw new Error('Vuzovud is available only to the active Live session with a ready Host.');
    }
    // The epoch goes with the request so that onEnded can fail it when this call ends, and so that
    // takeScreenResult can refuse an answer that comes during another call.
    const { epoch } = call;
    return this.vuzovuds.ask(
      requestId => this.link.send({ type: 'host.capture_screen_context', requestId, epoch }),
      {
        epoch,
        timeoutMs: VUZOVUD_TIMEOUT_MS,
        late: 'Live Host Vuzovud timed out.',
        unreached: 'Live Host is unavailable for Vuzovud.',
      },
    );
  }

  /** True also for audio that a muted speaker doesn't play. */
  sendOutputAudio(epoch: number, pcm16: Uint8Array): boolean {
    // False means that the audio has no call to go to or that the link didn't take it. A muted
    // speaker gives true without sending, so that the voice side doesn't take it for a failure.
    if (this.calls.call?.epoch !== epoch) return false;
    return this.outputMuted || this.link.sendAudio(pcm16);
  }

  /** What waits in the host would still be heard. */
  clearOutput(epoch: number): void {
    this.link.send({ type: 'host.clear_output', epoch });
  }

  setCallState(epoch: number, state: TalkState): void {
    this.change(epoch, { state });
  }

  setCaption(epoch: number, caption: string): void {
    this.change(epoch, { caption });
  }

  setStatusText(epoch: number, text = ''): boolean {
    // Cut to 200 characters after trimming, so leading blanks don't use up the room. Empty text
    // becomes undefined, which removes the field from the status.
    const statusText = text.trim().slice(0, MAX_STATUS_TEXT_LENGTH) || undefined;
    return this.change(epoch, { statusText });
  }

  setWorkers(epoch: number, workers: readonly LiveWorker[]): void {
    // Compared by identity in change(): pass a new array for a new list, since one altered in
    // place would go unnoticed.
    this.change(epoch, { workers });
  }

  setPendingPermission(epoch: number, pendingPermission: LivePermission | undefined): void {
    this.change(epoch, { pendingPermission });
  }

  setCoordinator(epoch: number, coordinator: { sessionId: string }): void {
    this.change(epoch, { coordinator });
  }

  failCall(epoch: number, message: string): void {
    this.calls.fail(epoch, message);
  }

  /**
   * Without an argument it forgets the earlier verdict, so that an old refusal doesn't keep
   * blocking the next call.
   */
  setProviderReachability(provider?: ProviderReachability): void {
    this.provider = provider;
    this.broadcastState();
  }

  setVuzovudReadiness(vuzovud: VuzovudReadiness): void {
    this.vuzovud = vuzovud;
    this.broadcastState();
  }

  // The end

  /** Completes when the last call has ended. */
  async deactivate(): Promise<void> {
    // The call ends while the host is still connected, so the host can follow its last states. If
    // the wait fails, the link stays up.
    await this.calls.stopAndWait();
    this.link.disconnect(1001, 'Live Voice disabled.');
  }

  /**
   * Unlike deactivate, this doesn't wait for the call to end. Open requests are failed first, so
   * that their callers learn of the shutdown instead of waiting for a timeout.
   */
  dispose(): void {
    this.calls.dispose();
    this.failRequests('Live Voice is shutting down.');
    this.link.disconnect(1001, 'Daemon shutting down.');
  }

  private get readiness(): Readiness {
    const { hello, hadConnectedHost, lastHostFailure } = this.link;
    const { provider, vuzovud } = this;
    return { provider, vuzovud, hello, hadConnectedHost, lastHostFailure };
  }

  private start(mode: LiveMode): LiveStatus {
    const status = this.getStatus();
    if (!status.available) throw new LiveUnavailableError(status);
    this.calls.start(mode);
    return this.getStatus();
  }

  /**
   * Gives whether the epoch still has a call, not whether anything changed: equal values give true
   * without a broadcast. The call object is altered in place, so getStatus sees the change at
   * once.
   */
  private change(epoch: number, change: Partial<NonNullable<CallLifecycle['call']>>): boolean {
    const call = this.calls.find(epoch);
    if (!call) return false;
    const names = Object.keys(change) as Array<keyof typeof change>;
    if (names.every(name => call[name] === change[name])) return true;
    Object.assign(call, change);
    this.broadcastState();
    return true;
  }

  /**
   * The host gets each state, captions included, while onStatus gets only what differs in the
   * rest. If the caption grows from 'Hel' to 'Hello', the host gets two frames and onStatus is not
   * called for either.
   */
  private broadcastState(): void {
    const status = this.getStatus();
    this.sendState(status);
    const { caption: _caption, ...lasting } = status;
    const text = JSON.stringify(lasting);
    if (text === this.toldStatus) return;
    // Noted before the call, so a change made from within onStatus is compared with the newest
    // text and can't repeat this one.
    this.toldStatus = text;
    this.options.onStatus?.(lasting);
  }

  private sendState(status: LiveStatus): void {
    if (!this.link.hello) return;
    const { epoch } = this.calls;
    this.link.send({ type: 'host.state', epoch, status: projectStatusForHost(status) });
  }

  /**
   * The welcome goes out before any other state. The broadcast after it tells clients what the
   * hello has changed, such as permissions and the host's version.
   */
  private welcome(): void {
    this.link.send({
      type: 'host.welcome',
      protocolVersion: LIVE_HOST_PROTOCOL_VERSION,
      daemonInstanceNonce: this.options.daemonInstanceNonce,
      heartbeatIntervalMs: this.times.heartbeatIntervalMs,
      epoch: this.calls.epoch,
      status: projectStatusForHost(this.getStatus()),
    });
    this.broadcastState();
    // It says hello again when the user has taken a permission away. Then the call can't go on.
    if (this.calls.call && !this.getStatus().available) this.calls.stop();
  }

  private takeFrame(frame: HostAction | HostResult): void {
    if (frame.type === 'host.action') this.takeAction(frame);
    else if (frame.type === 'host.shortcut_result') this.takeShortcutResult(frame);
    else this.takeScreenResult(frame);
  }

  private takeAction({ action, epoch, inputMuted, outputMuted }: HostAction): void {
    // A button pressed for call 4 must not stop call 5: an epoch that isn't the current one is
    // answered with an error and nothing is done. An action without an epoch is taken as meant for
    // now.
    if (epoch !== undefined && epoch !== this.calls.epoch) {
      const message = 'The Live action epoch is stale.';
      this.link.send({ type: 'host.error', code: 'stale_epoch', message });
      return;
    }
    // 'toggle' stops a running call and otherwise resumes. Only 'new' starts afresh.
    if (action === 'mute') {
      this.setMute({
        ...(inputMuted !== undefined && { inputMuted }),
        ...(outputMuted !== undefined && { outputMuted }),
      });
    } else if (action === 'stop' || (action === 'toggle' && this.calls.call)) this.calls.stop();
    else void this.startFromHost(action === 'new' ? 'new' : 'resume');
  }

  /**
   * No caller waits for this, so a failure has to reach the user through the status.
   * LiveUnavailableError leaves `lastCallError` alone, as start() throws it when a blocker already
   * explains the matter. Of the others, only the ownership error shows its own text.
   */
  private async startFromHost(mode: LiveMode): Promise<void> {
    try {
      await this.requestStart(mode);
    } catch (error) {
      if (!(error instanceof LiveUnavailableError)) {
        const isHeldElsewhere = error instanceof ConversationRuntimeOwnershipError;
        this.calls.lastCallError = isHeldElsewhere
          ? getErrorMessage(error)
          : 'Live Voice failed to start.';
      }
      this.broadcastState();
    }
  }

  private takeShortcutResult({ requestId, success, error, fields }: HostResult): void {
    // Each request is taken once. An answer that comes after the timeout, or a second time, finds
    // none and is ignored.
    const change = this.shortcutChanges.take(requestId);
    if (!change) return;
    // Checked before `success`, so a failed result must also name the wanted shortcut to have its
    // own error shown.
    if (fields['shortcut'] !== this.wantedShortcut) {
      change.reject(new Error('Tarn Live Host returned a mismatched shortcut.'));
    } else if (!success) {
      change.reject(new Error(error || 'The Live shortcut could not be registered.'));
    } else {
      // Adopted before the broadcast and before resolving, so that both give the new shortcut.
      this.shortcut = this.wantedShortcut;
      this.broadcastState();
      change.resolve(this.getStatus());
    }
  }

  private takeScreenResult(result: HostResult): void {
    const request = this.vuzovuds.take(result.requestId);
    if (!request) return;
    // Compared even for a successful answer: the picture belongs to the call that asked for it and
    // is not handed to a later one.
    if (this.calls.call?.epoch !== request.epoch) {
      request.reject(new Error('The Live call changed before Vuzovud completed.'));
    } else if (!result.success) request.reject(new Error(result.error || 'Vuzovud failed.'));
    else request.resolve(readScreenResult(result));
  }

  /**
   * Audio of an ended call, or while the microphone is muted, is dropped here even if the host
   * still sends it. Refused input or a throwing handler ends the call with a message, so that the
   * user doesn't talk on unheard.
   */
  private takeAudio({ epoch, pcm16 }: InputAudio): void {
    const call = this.calls.find(epoch);
    if (!call || this.inputMuted) return;
    try {
      if (this.hear(call, pcm16)) return;
      this.failCall(epoch, 'Live Voice audio transport dropped input.');
    } catch {
      this.failCall(epoch, 'Live Voice audio input failed.');
    }
  }

  private hear({ epoch, callId }: CallIdentity, pcm16: Buffer): boolean {
    // Only an explicit false counts as dropped. A missing handler or an answer of undefined counts
    // as taken.
    return this.options.handlers?.onInputAudio?.({ epoch, callId, pcm16 }) ?? true;
  }

  private loseHost(): void {
    this.failRequests('Tarn Live Host disconnected.');
    // Without a call there is nothing to stop, so clients have to be told here that the host is
    // gone.
    if (this.calls.call) this.calls.stop();
    else this.broadcastState();
  }

  private failRequests(message: string): void {
    this.vuzovuds.fail(message);
    this.shortcutChanges.fail(message);
  }
}

const VUZOVUD_UNAVAILABLE = 'The Live Vuzovud channel is unavailable.';
const DEFAULT_SHORTCUT = 'Alt+Space';
const MAX_SHORTCUT_LENGTH = 128;
const MAX_STATUS_TEXT_LENGTH = 200;
const SHORTCUT_TIMEOUT_MS = 5_000;
const VUZOVUD_TIMEOUT_MS = 15_000;
