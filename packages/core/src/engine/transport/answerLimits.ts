/** What a server may send before we stop listening: a broken one would fill the memory. */
import type { StreamWatcher } from './sseReader.ts';

export class AnswerTooLongError extends Error {
  override name = 'AnswerTooLongError';

  constructor() {
    super(
      'The server did not stop sending: its answer was far longer than any model writes. It was cut off, and nothing of it is kept.',
    );
  }
}

/** Counts what the events of one answer hold. The frame around it is the same in each. */
export class AnswerSize {
  private length = 0;
  private lengthSinceEvent = 0;
  private shortestEvent = Number.POSITIVE_INFINITY;

  /** Told of everything that comes. An endless line, or endless blanks, make no event. */
  addText(length: number): void {
    this.lengthSinceEvent += length;
    if (this.lengthSinceEvent > MAX_ANSWER_LENGTH) throw new AnswerTooLongError();
  }

  addEvent(length: number): void {
    this.lengthSinceEvent = 0;
    this.shortestEvent = Math.min(this.shortestEvent, length);
    this.length += Math.max(LEAST_COUNTED, length - this.shortestEvent);
    if (this.length > MAX_ANSWER_LENGTH) throw new AnswerTooLongError();
  }
}

/** The whole text of an answer that comes in one piece. Any byte counts as a sign of life. */
export async function readWholeAnswer(
  { body }: Response,
  watcher: Pick<StreamWatcher, 'wait'>,
): Promise<string> {
  if (!body) return '';
  const reader = body.getReader();
  const decoder = new TextDecoder();
  let text = '';
  for (;;) {
    const { done, value } = await watcher.wait(() => reader.read());
    text += decoder.decode(value, { stream: !done });
    if (done) return text;
    if (text.length <= MAX_ANSWER_LENGTH) continue;
    reader.cancel().catch(() => {});
    throw new AnswerTooLongError();
  }
}

/** A picture may be this large, and a million pieces of text. */
const MAX_ANSWER_LENGTH = 32 * 1024 * 1024;
const LEAST_COUNTED = 32;

/** The client libraries read the whole body of a refusal, whatever its size and however slow it is. */
export function limitErrorBody(response: Response): Response {
  const { body, status, statusText, headers } = response;
  if (response.ok || !body) return response;
  const reader = body.getReader();
  const timeLimit = AbortSignal.timeout(MAX_ERROR_BODY_MS);
  const isOver = new Promise<{ done: true; value?: undefined }>(resolve => {
    timeLimit.addEventListener('abort', () => resolve({ done: true }), { once: true });
  });
  let rest = MAX_ERROR_BODY_BYTES;
  const limited = new ReadableStream<Uint8Array>({
    async pull(controller) {
      const { done, value } = await Promise.race([reader.read(), isOver]);
      if (value) controller.enqueue(value.subarray(0, rest));
      rest -= value?.length ?? 0;
      if (!done && rest > 0) return;
      controller.close();
      reader.cancel().catch(() => {});
    },
    cancel: reason => reader.cancel(reason),
  });
  return new Response(limited, { status, statusText, headers });
}

const MAX_ERROR_BODY_BYTES = 64 * 1024;
const MAX_ERROR_BODY_MS = 10_000;
