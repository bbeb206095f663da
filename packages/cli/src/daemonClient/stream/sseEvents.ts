import { DaemonStreamSilentError, DaemonUnreachableError } from '../daemonClientErrors.ts';
import { toAbortError } from './abortSignals.ts';
import { FrameCollector, readFrameData } from './sseFrames.ts';

export interface FrameStreamOptions {
  signal?: AbortSignal | undefined;
  /** A connection on which nothing comes for so long is dead. Phones and laptops lose them without being told. */
  silenceMs?: number;
}

/**
 * The frames of an answer as they arrive, all of one piece together. A reader that stops closes the
 * connection.
 */
export async function* readFrames(
  body: ReadableStream<Uint8Array>,
  { signal, silenceMs }: FrameStreamOptions = {},
): AsyncGenerator<string[], void> {
  const reader = body.getReader();
  const decoder = new TextDecoder();
  const frames = new FrameCollector();
  const cancel = () => void reader.cancel().catch(() => {});
  const silence = silenceMs === undefined ? undefined : watchSilence(silenceMs, cancel);
  signal?.addEventListener('abort', cancel, { once: true });
  try {
    for (;;) {
      if (signal?.aborted) throw toAbortError(signal);
      silence?.listen();
      const { done, value } = await reader.read();
      silence?.pause();
      if (signal?.aborted) throw toAbortError(signal);
      if (silence?.isOver()) throw new DaemonStreamSilentError(silenceMs ?? 0);
      // What stands behind the last frame is a part of one that will come whole after the next connection.
      if (done) return;
      yield frames.add(decoder.decode(value, { stream: true }));
    }
  } catch (error) {
    if (signal?.aborted) throw toAbortError(signal);
    // So a body says that its connection has failed.
    throw error instanceof TypeError
      ? new DaemonUnreachableError('The connection to the daemon was lost', error)
      : error;
  } finally {
    silence?.end();
    signal?.removeEventListener('abort', cancel);
    cancel();
  }
}

/** What each frame of an answer carries, parsed. */
export async function* parseSseStream(
  body: ReadableStream<Uint8Array>,
  signal?: AbortSignal,
): AsyncGenerator<unknown, void> {
  for await (const frames of readFrames(body, { signal })) {
    for (const frame of frames) {
      const data = readFrameData(frame);
      if (data === undefined) continue;
      let value: unknown;
      try {
        value = JSON.parse(data);
      } catch {
        // One bad frame says nothing about the next.
        continue;
      }
      yield value;
    }
  }
}

/** Only the time in which somebody waits counts: a reader may take as long as it likes for an event. */
function watchSilence(limitMs: number, onSilence: () => void) {
  let since: number | undefined;
  let isOver = false;
  // One timer for the whole stream: setting one for each piece would cost more than reading it.
  const timer = setInterval(() => {
    if (since === undefined || Date.now() - since < limitMs) return;
    isOver = true;
    onSilence();
  }, limitMs / 9);
  return {
    listen() {
      since = Date.now();
    },
    pause() {
      since = undefined;
    },
    isOver: () => isOver,
    end: () => clearInterval(timer),
  };
}
