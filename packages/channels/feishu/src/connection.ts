/*
 * Holds one WebSocket line to the platform and answers the events that arrive on it. A POST with
 * the app's credentials yields the address and the ping interval; after that, incoming frames are
 * decoded, joined into whole events and passed to the host, whose reply goes back in a frame with
 * the same headers. Pings and incoming messages share one flag that reveals a silent line. The
 * promise settles when the line ends, so opening a new one is up to the caller.
 */
import { once } from 'node:events';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { boundedFetch, expectResponse } from '@tarn-code/core/utils/network/boundedFetch';
import { openWebSocket } from '@tarn-code/core/utils/network/openWebSocket';
import type { FeishuConfig } from './feishuConfig.ts';
import { decodeFrame, encodeFrame, type Frame } from './frames.ts';
import { DEFAULT_PING_SECONDS, FrameMethod, LINE_PATH } from './platform.ts';

export interface ConnectionHost {
  /**
   * A rejected `onEvent` does not end the connection; it is logged and answered with code 500.
   */
  config: FeishuConfig;
  /** The answer goes back to the platform, which waits three seconds for it. */
  onEvent: (event: unknown) => Promise<object>;
  onOpen: () => void;
  log: (text: string) => void;
}

/**
 * Opens the long connection, and hands over events until it ends. A connection that ends at once is a
 * failure.
 */
export async function runConnection(host: ConnectionHost, signal: AbortSignal): Promise<void> {
  const { url, pingSeconds } = await findLine(host.config, signal);
  const socket = await openWebSocket(url, { signal });
  const openedAt = Date.now();
  // Every ping carries this number from the address. Without the parameter it is 0.
  const service = Number(new URL(url).searchParams.get('service_id'));
  const pieces = new PieceJoiner();
  let isAlive = true;
  // Each tick checks whether anything came since the last ping. With an interval of 60 seconds, a
  // line silent from the start is pinged at 60 and terminated at 120, which emits the close
  // awaited below.
  const ping = () => {
    // The end of a line that has died silently is told by nobody else.
    if (!isAlive) return socket.terminate();
    isAlive = false;
    socket.send(encodeFrame({ ...EMPTY_FRAME, service, headers: new Map([['type', 'ping']]) }));
  };
  const pinging = setInterval(ping, pingSeconds * 1_000).unref();
  socket.on('message', data => {
    // Any message proves that the line lives, even one that is unreadable or not an event.
    isAlive = true;
    const frame = readFrame(Buffer.isBuffer(data) ? data : Buffer.alloc(0), host);
    if (frame?.method !== FrameMethod.DATA || frame.headers.get('type') !== 'event') return;
    const whole = pieces.add(frame);
    // Not awaited, so a slow handler does not hold up later frames, and answers may leave in
    // another order than the events came. The empty callback absorbs the error of sending on a
    // line that has closed meanwhile.
    if (whole) void answerEvent(whole, frame, host).then(answer => socket.send(answer, () => {}));
  });
  host.onOpen();
  try {
    // `once` also rejects if the socket emits an error first; the `finally` stops the pings either
    // way.
    await once(socket, 'close');
  } finally {
    clearInterval(pinging);
  }
  // A line closed after 4 seconds throws, one closed after 4 minutes returns normally. An end
  // after the abort is no failure, however early.
  if (!signal.aborted && Date.now() - openedAt < STEADY_MS) {
    throw new Error('Feishu has closed the connection.');
  }
}

async function findLine({ origin, clientId, clientSecret }: FeishuConfig, signal: AbortSignal) {
  const result = await boundedFetch(origin + LINE_PATH, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', locale: 'zh' },
    body: JSON.stringify({ AppID: clientId, AppSecret: clientSecret }),
    timeoutMs: 15_000,
    maxBytes: 1024 * 1024,
    signal,
  });
  const { status, body } = expectResponse(result);
  const answer = parseJson(body.toString());
  const data = readMember(answer, 'data');
  const url = readText(data, 'URL');
  // A refusal is recognised by the missing address, whatever the HTTP status. The platform's own
  // message is preferred as the reason.
  if (!url) {
    const reason = readText(answer, 'msg') ?? `status ${status}`;
    throw new Error(`Feishu opens no connection for this app: ${reason}`);
  }
  const seconds = Number(readMember(readMember(data, 'ClientConfig'), 'PingInterval'));
  // A missing interval becomes NaN, which fails the comparison just as zero does, so the timer
  // never gets an unusable period.
  return { url, pingSeconds: seconds > 0 ? seconds : DEFAULT_PING_SECONDS };
}

function readFrame(data: Buffer, { log }: ConnectionHost): Frame | undefined {
  try {
    return decodeFrame(data);
  } catch (error) {
    log(`an unreadable frame: ${getErrorMessage(error)}`);
    return undefined;
  }
}

/** The same frame, with the answer in it. After code 500 the platform tells of the event again. */
async function answerEvent(whole: Buffer, frame: Frame, host: ConnectionHost): Promise<Buffer> {
  let answer: object;
  try {
    const given = await host.onEvent(parseJson(whole.toString()));
    // The host's reply is wrapped twice: as JSON in base64 under `data`, and then in the JSON of
    // the payload.
    answer = { code: 200, data: Buffer.from(JSON.stringify(given)).toString('base64') };
  } catch (error) {
    host.log(`an event could not be taken: ${getErrorMessage(error)}`);
    answer = { code: 500 };
  }
  return encodeFrame({ ...frame, payload: Buffer.from(JSON.stringify(answer)) });
}

/** Long events come in several frames. */
class PieceJoiner {
  private readonly open = new Map<string, Buffer[]>();

  add({ headers, payload }: Frame): Buffer | undefined {
    const [sum, seq] = [Number(headers.get('sum') ?? 1), Number(headers.get('seq') ?? 0)];
    // Also true for NaN, so a frame with an unreadable count is taken as a whole event.
    if (!(sum > 1)) return payload;
    // The numbers come from the wire. Pieces outside the range are dropped, and no answer is sent
    // for them.
    if (sum > MAX_PIECES || !(seq >= 0 && seq < sum)) return undefined;
    const id = headers.get('message_id') ?? '';
    const pieces = this.open.get(id) ?? [];
    pieces[seq] = payload;
    // Those that never become whole must not pile up.
    const [oldest] = this.open.keys();
    if (oldest !== undefined && this.open.size >= MAX_OPEN_EVENTS) this.open.delete(oldest);
    this.open.set(id, pieces);
    // Counts filled places, not the array's length: if piece 2 of 3 comes first, the length is
    // already 3 but only one key exists. A repeated piece overwrites its own place and is not
    // counted twice.
    if (Object.keys(pieces).length < sum) return undefined;
    this.open.delete(id);
    return Buffer.concat(pieces);
  }
}

const EMPTY_FRAME: Frame = {
  seqId: 0n,
  logId: 0n,
  service: 0,
  method: FrameMethod.CONTROL,
  headers: new Map(),
  payload: Buffer.alloc(0),
};
const MAX_PIECES = 1_000;
const MAX_OPEN_EVENTS = 20;
const STEADY_MS = 10_000;
