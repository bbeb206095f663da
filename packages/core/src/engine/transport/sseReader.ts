/** Reads server-sent events, in the form that model providers and the gateways before them send. */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { sanitizeLogText } from '../../utils/text/sanitizeText.ts';
import { AnswerSize } from './answerLimits.ts';

export interface ServerSentEvent {
  event?: string;
  data: string;
}

/** Watches over the reading, such as a `StreamGuard`. */
export interface StreamWatcher {
  /** Runs one read. Any byte ends it, also that of a comment. */
  wait<T>(read: () => Promise<T>): Promise<T>;
  chunkReceived(): void;
  /** The server has said that nothing more comes, as opposed to a connection that just ends. */
  endMarkReceived?(): void;
}

/** The provider answered a streaming request with something else, often a page of a proxy. */
export class NonSSEResponseError extends Error {
  override name = 'NonSSEResponseError';
  readonly contentType: string;
  readonly httpStatus: number;
  readonly bodyPrefix: string;
  readonly requestId: string | undefined;
  readonly status: number;
  readonly request_id: string | undefined;

  constructor(contentType: string, httpStatus: number, bodyPrefix: string, requestId?: string) {
    const ending = bodyPrefix ? ` Body prefix: ${bodyPrefix}` : '';
    super(
      `Streaming request received a non-SSE response (HTTP ${httpStatus}, Content-Type: ${contentType || 'unknown'}).${ending}`,
    );
    this.contentType = contentType || 'unknown';
    this.httpStatus = httpStatus;
    this.bodyPrefix = bodyPrefix;
    this.requestId = requestId;
    this.status = httpStatus;
    this.request_id = requestId;
  }
}

/**
 * Gives the events of a response up to its end, its end mark `[DONE]` or the event that a protocol
 * ends with. The connection is closed when the reader stops before that.
 */
export async function* readServerSentEvents(
  response: Response,
  watcher: StreamWatcher = UNWATCHED,
  isLast: (event: ServerSentEvent) => boolean = () => false,
): AsyncGenerator<ServerSentEvent, void, undefined> {
  if (!response.body) throw notAnEventStream(response, '');
  const reader: ByteReader = response.body.getReader();
  const decoder = new TextDecoder();
  const parser = new EventParser();
  const size = new AnswerSize();
  // Some servers name no type, or a wrong one. Then the first characters tell.
  let unsure = isEventStreamType(response) ? undefined : '';
  let isFinished = false;
  let sliceStart = performance.now();
  try {
    while (!isFinished) {
      const { done, value } = await watcher.wait(() => reader.read());
      isFinished = done;
      let text = done ? decoder.decode() : decoder.decode(value, { stream: true });
      size.addText(text.length);
      if (unsure !== undefined) {
        unsure = (unsure + text).trimStart();
        const verdict = looksLikeEvents(unsure, done);
        if (verdict === false) {
          const prefix = done ? unsure : await readPrefix(unsure, reader, decoder, watcher);
          throw notAnEventStream(response, prefix);
        }
        if (verdict === undefined) continue;
        text = unsure;
        unsure = undefined;
      }
      for (const event of done ? parser.end(text) : parser.push(text)) {
        if (event.data === END_MARK) {
          watcher.endMarkReceived?.();
          isFinished = true;
          if (!done) void readRest(reader);
          return;
        }
        watcher.chunkReceived();
        size.addEvent(event.data.length);
        const endsHere = isLast(event);
        if (endsHere) {
          isFinished = true;
          if (!done) void readRest(reader);
        }
        yield event;
        if (endsHere) return;
        // What has arrived is there at once, so without this no key and no timer would get a turn.
        if (performance.now() - sliceStart >= TIME_SLICE_MS) {
          await nextTurn();
          sliceStart = performance.now();
        }
      }
    }
  } finally {
    if (!isFinished) reader.cancel().catch(() => {});
  }
}

const TIME_SLICE_MS = 8;

const END_MARK = '[DONE]';

const UNWATCHED: StreamWatcher = { wait: read => read(), chunkReceived() {} };

interface ByteReader {
  read(): Promise<{ done: boolean; value?: Uint8Array }>;
  cancel(): Promise<void>;
}

function isEventStreamType(response: Response): boolean {
  return response.headers.get('content-type')?.toLowerCase().includes('text/event-stream') ?? false;
}

/** Nothing while the text is too short to tell. */
function looksLikeEvents(text: string, isWhole: boolean): boolean | undefined {
  const start = text.trimStart();
  if (EVENT_BEGINNINGS.some(beginning => start.startsWith(beginning))) return true;
  const mayStillCome = EVENT_BEGINNINGS.some(beginning => beginning.startsWith(start));
  return mayStillCome && !isWhole ? undefined : false;
}

const EVENT_BEGINNINGS = ['data:', 'event:', ':'];

async function readPrefix(
  start: string,
  reader: ByteReader,
  decoder: InstanceType<typeof TextDecoder>,
  watcher: StreamWatcher,
): Promise<string> {
  let text = start;
  while (text.length < MAX_PREFIX_SOURCE) {
    const { done, value } = await watcher.wait(() => reader.read());
    if (done) break;
    text += decoder.decode(value, { stream: true });
  }
  return text;
}

const MAX_PREFIX_LENGTH = 300;
/** Sanitising makes a text shorter. */
const MAX_PREFIX_SOURCE = 2 * MAX_PREFIX_LENGTH;

function notAnEventStream(response: Response, body: string): NonSSEResponseError {
  const { headers, status } = response;
  return new NonSSEResponseError(
    headers.get('content-type') ?? '',
    status,
    sanitizeLogText(body, MAX_PREFIX_LENGTH),
    headers.get('x-request-id') ?? headers.get('request-id') ?? undefined,
  );
}

/** Only a response that was read to its end leaves a connection that the next request can use. */
async function readRest(reader: ByteReader): Promise<void> {
  const timer = setTimeout(() => reader.cancel().catch(() => {}), MAX_REST_MS);
  try {
    while (!(await reader.read()).done);
  } catch {
    // The answer is complete; what becomes of the connection doesn't matter.
  } finally {
    clearTimeout(timer);
  }
}

const MAX_REST_MS = 1_000;

/** Lines end with LF, CR LF or CR, and may arrive in any pieces. */
class EventParser {
  private partialLine = '';
  private endedOnCarriageReturn = false;
  private event: string | undefined;
  private data: string | undefined;

  *push(text: string): Generator<ServerSentEvent> {
    let start = this.endedOnCarriageReturn && text.startsWith('\n') ? 1 : 0;
    if (text !== '') this.endedOnCarriageReturn = false;
    for (;;) {
      const end = findLineEnd(text, start);
      if (end === -1) break;
      const line = this.partialLine + text.slice(start, end);
      this.partialLine = '';
      start = end + 1;
      if (text[end] === '\r') {
        if (start === text.length) this.endedOnCarriageReturn = true;
        else if (text[start] === '\n') start++;
      }
      const event = this.takeLine(line);
      if (event) yield event;
    }
    this.partialLine += text.slice(start);
  }

  /** Many servers leave out the empty line behind the last event. */
  *end(text: string): Generator<ServerSentEvent> {
    yield* this.push(text);
    if (this.partialLine) this.takeLine(this.partialLine);
    const last = this.takeLine('');
    if (last) yield last;
  }

  private takeLine(line: string): ServerSentEvent | undefined {
    if (line === '') {
      const { event, data } = this;
      this.event = undefined;
      this.data = undefined;
      return data === undefined ? undefined : { ...(event && { event }), data };
    }
    const colon = line.indexOf(':');
    const name = colon === -1 ? line : line.slice(0, colon);
    const value = colon === -1 ? '' : line.slice(line[colon + 1] === ' ' ? colon + 2 : colon + 1);
    if (name === 'data') this.data = this.data === undefined ? value : `${this.data}\n${value}`;
    else if (name === 'event') this.event = value;
    return undefined;
  }
}

function findLineEnd(text: string, start: number): number {
  LINE_END.lastIndex = start;
  return LINE_END.test(text) ? LINE_END.lastIndex - 1 : -1;
}

const LINE_END = /[\r\n]/g;
