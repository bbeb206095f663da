/*
 * Turns speech into text in two layers. `Microphone` holds the state that the page watches and at
 * most one current `Dictation`; each `Dictation` serves for one recording and owns its sound
 * stream and its socket. Samples go from the worklet through `send` to the daemon, and wait in a
 * list until the socket is open. The daemon's frames come back through `hear`, and whatever ends a
 * recording by itself goes through `end`, which reports once.
 */
import { readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import type { DaemonClient } from '../../daemonClient/daemonClient.ts';
import { urlEncode } from '../../daemonClient/queryStrings.ts';
import { t } from '../../i18n/translate.ts';
import { Changes } from '../parts/changes.ts';
import workletPath from './speech.worklet.js';

export interface MicrophoneEvents {
  onText: (text: string) => void;
  onTrouble: (error: unknown) => void;
}

/** Sends what is said to the daemon, which answers with the words. One dictation at a time. */
export class Microphone extends Changes {
  state: 'off' | 'listening' | 'finishing' = 'off';
  /** What was understood so far. */
  interim = '';
  /**
   * Also tells current from outdated: callbacks of a dictation that is no longer this one are
   * ignored.
   */
  private dictation: Dictation | undefined;
  private readonly events: MicrophoneEvents;

  constructor(events: MicrophoneEvents) {
    super();
    this.events = events;
  }

  start(client: DaemonClient, workspaceCwd: string): void {
    if (this.dictation) return;
    const dictation = new Dictation({
      onInterim: text => this.change(dictation, 'listening', text),
      onEnd: (text, error) => {
        // Thrown away meanwhile: whatever still comes of it is not wanted.
        if (this.dictation !== dictation) return;
        // Before the events, so that the state is already 'off' when their receivers look at it.
        this.abort();
        if (text) this.events.onText(text);
        if (error === undefined) return;
        // With some text the user learns that it may be incomplete; with none, the error itself
        // says more.
        const isBroken = new Error(t('The dictation has broken off. Its text may be incomplete.'));
        this.events.onTrouble(text ? isBroken : error);
      },
    });
    // Must come before `change`, which ignores any dictation but the current one.
    this.dictation = dictation;
    this.change(dictation, 'listening');
    void dictation.run(client, workspaceCwd);
  }

  /** The words come when the last one was understood. */
  finish(): void {
    if (!this.dictation || this.state !== 'listening') return;
    // Before `finish` below, which may end everything at once and set the state to 'off'. The
    // interim text is passed on because it would otherwise be emptied.
    this.change(this.dictation, 'finishing', this.interim);
    this.dictation.finish();
  }

  /** Throws away what was said. */
  abort(): void {
    const { dictation } = this;
    this.dictation = undefined;
    dictation?.close();
    // Set directly, because `change` would hold on to 'finishing'.
    this.state = 'off';
    this.interim = '';
    this.announce();
  }

  private change(dictation: Dictation, state: Microphone['state'], interim = ''): void {
    if (this.dictation !== dictation) return;
    // The last words may still be understood while the end is waited for.
    this.state = this.state === 'finishing' ? 'finishing' : state;
    this.interim = interim;
    this.announce();
  }
}

interface DictationEvents {
  onInterim: (text: string) => void;
  /** Once. With an error, the text is what was understood before it. */
  onEnd: (text: string, error?: unknown) => void;
}

class Dictation {
  private readonly events: DictationEvents;
  private readonly endings: (() => void)[] = [];
  /** Said before the daemon was ready to listen. */
  private waiting: (ArrayBuffer | string)[] = [];
  private socket: WebSocket | undefined;
  private interim = '';
  private isHearing = false;
  /**
   * Never goes back to false. It stops sending and keeps `end` from reporting twice.
   */
  private isClosed = false;

  constructor(events: DictationEvents) {
    this.events = events;
  }

  async run(client: DaemonClient, workspaceCwd: string): Promise<void> {
    try {
      // Nothing is sent before the user has allowed the microphone.
      await this.listen();
      // The user may have given up while the browser was asking, or, below, while the socket was
      // opening.
      if (this.isClosed) return;
      const path = `/workspaces/${urlEncode(workspaceCwd)}/voice/stream`;
      const socket = await client.openSocket(path, opening => this.hear(opening));
      if (this.isClosed) return socket.close();
      this.socket = socket;
      // No `await` stands between setting the socket and this loop, so newer samples can't
      // overtake the waiting ones.
      for (const message of this.waiting.splice(0)) socket.send(message);
    } catch (error) {
      this.end(describeRefusal(error));
    }
  }

  finish(): void {
    // The browser may still be asking the user.
    if (!this.isHearing) this.end();
    // Does nothing if `end` has just closed the dictation. Without a socket it waits behind the
    // samples, so the daemon still gets all sound before the stop. The socket stays open for the
    // final text.
    this.send(JSON.stringify({ type: 'stop' }));
    this.releaseMicrophone();
  }

  /** The daemon frees its place when the socket closes. */
  close(): void {
    this.isClosed = true;
    this.releaseMicrophone();
    this.socket?.close();
  }

  private async listen(): Promise<void> {
    const stream = await navigator.mediaDevices.getUserMedia({
      audio: { channelCount: 1, echoCancellation: true, noiseSuppression: true },
    });
    // The worklet gathers 1,600 samples for a message, which at this rate is 0.1 s, or 3,200
    // bytes.
    const context = new AudioContext({ sampleRate: 16_000 });
    // Registered before the next wait, so that `close` can switch the microphone off during it.
    this.endings.push(
      () => {
        for (const track of stream.getTracks()) track.stop();
      },
      () => void context.close(),
    );
    await context.audioWorklet.addModule(new URL(workletPath, import.meta.url));
    // If `close` came while the browser was asking, it found no endings yet. They are run here.
    if (this.isClosed) return this.releaseMicrophone();
    const node = new AudioWorkletNode(context, 'speech');
    node.port.onmessage = ({ data }) => this.send(data);
    context.createMediaStreamSource(stream).connect(node);
    this.isHearing = true;
  }

  private hear(socket: WebSocket): void {
    socket.addEventListener('message', ({ data }) => {
      const frame = parseJson(String(data));
      const text = readText(frame, 'text') ?? '';
      switch (readText(frame, 'type')) {
        case 'interim':
          // Replaces the text and does not add to it: after 'mend' and then a final 'mend it', the
          // result is 'mend it'.
          this.interim = text;
          return this.events.onInterim(text);
        case 'final':
          this.interim = text;
          return this.end();
        case 'error':
          return this.end(new Error(readText(frame, 'message')));
      }
    });
    // Also comes after a regular end, but `end` then returns at once. Only an unexpected closing
    // is reported as an error.
    socket.addEventListener('close', ({ reason }) =>
      this.end(new Error(reason || t('The connection was lost while you were speaking.'))),
    );
  }

  private send(message: ArrayBuffer | string): void {
    if (this.isClosed) return;
    if (this.socket) this.socket.send(message);
    else this.waiting.push(message);
  }

  private end(error?: unknown): void {
    if (this.isClosed) return;
    // Closes first, so that nothing triggered by `onEnd` can end this dictation a second time.
    this.close();
    this.events.onEnd(this.interim, error);
  }

  private releaseMicrophone(): void {
    // `splice` empties the list, so each ending runs once however often this is called.
    for (const end of this.endings.splice(0)) end();
  }
}

/**
 * Puts the two common refusals of the browser into words for the user; other errors pass
 * unchanged.
 */
function describeRefusal(error: unknown): unknown {
  const name = error instanceof DOMException ? error.name : '';
  if (name === 'NotAllowedError') return new Error(t('The browser may not use the microphone.'));
  return name === 'NotFoundError' ? new Error(t('There is no microphone.')) : error;
}
