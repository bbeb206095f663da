/*
 * Plays one scripted step on an open HTTP connection, either a fixed response or an answer in the
 * form of a protocol. An answer is first finished into a list of pieces; the protocol turns the
 * content among them into text, and a byte writer sends it in order. Rests, comments and broken
 * endings are handled here, between and after those writes. The gone signal of the connection ends
 * endless sending and scripted waits when the client leaves.
 */
import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import { setImmediate as nextRound, setTimeout as wait } from 'node:timers/promises';
import { finishAnswer, isContent } from './answer.ts';
import type { ClientConnection } from './clientConnection.ts';
import type { Protocol } from './protocol.ts';
import type { AnswerEnding, AnswerStep, ModelRequest, ResponseStep } from './scriptTypes.ts';

export interface AnswerTools {
  newId: () => string;
  /** Settles when the hold is released; fails when the client has gone. */
  released: (hold: string) => Promise<unknown> | undefined;
}

export async function sendResponse(
  protocol: Protocol,
  step: ResponseStep,
  connection: ClientConnection,
): Promise<void> {
  const { response } = connection;
  // A step with nothing but status 503 becomes an error object with the message "Scripted status
  // 503".
  const { status, headers = {}, error = { message: `Scripted status ${status}` } } = step;
  const body = step.body ?? protocol.errorBody(error, status);
  const isText = typeof body === 'string';
  const type = isText
    ? body.trimStart().startsWith('<')
      ? 'text/html'
      : 'text/plain'
    : 'application/json';
  // The headers of the step come last, so that a content-type among them replaces the one derived
  // from the body.
  response.writeHead(status, { 'content-type': type, ...headers });
  const text = isText ? body : JSON.stringify(body);
  if (step.isEndless) await sendEndlessly(text, connection);
  else response.end(text);
}

/** As fast as the client reads. */
async function sendEndlessly(text: string, { response, gone }: ClientConnection): Promise<void> {
  // Keeps short texts from costing one write each: 100 characters are repeated 164 times, which
  // makes 16400. A text longer than the limit is written once per round.
  const many = text.repeat(Math.ceil(SENT_AT_ONCE / text.length));
  while (!gone.aborted) {
    // Without the wait for drain a slow client would make the buffer grow without end. The signal
    // makes the wait fail when the client goes, since drain may never come then.
    if (!response.write(many)) await once(response, 'drain', { signal: gone });
  }
}

const SENT_AT_ONCE = 16_384;

/** Plays one answer. It is done when the script's part is, even if the connection stays open. */
export async function sendAnswer(
  protocol: Protocol,
  request: ModelRequest,
  step: AnswerStep,
  connection: ClientConnection,
  { newId, released }: AnswerTools,
): Promise<void> {
  const answer = finishAnswer(step, request.bodyText, newId);
  const { response, gone } = connection;
  const { ending } = step;
  // Has to come before the head is written, so that a lone "reset" breaks the connection before
  // any header. An error object goes on, as it needs a response to stand in.
  if (typeof ending === 'string' && answer.pieces.length === 0) {
    return breakOff(connection, ending);
  }
  if (!protocol.wantsStream(request)) {
    return sendWhole(protocol, protocol.writeWhole(answer, request), ending, connection);
  }

  const send = byteWriter(response, step.splitBytes);
  const stream = protocol.writeStream(answer, request);
  response.writeHead(200, { 'content-type': 'text/event-stream', 'cache-control': 'no-cache' });
  await send(stream.begin());
  for (const piece of answer.pieces) {
    if (isContent(piece)) await send(stream.piece(piece));
    else if ('comment' in piece) await send(`: ${piece.comment}\n\n`);
    else if ('hold' in piece) await released(piece.hold);
    else await wait(piece.waitMs, undefined, { signal: gone });
    // The client may have left during a write or a rest; the other pieces and the ending are
    // dropped then.
    if (gone.aborted) return;
  }
  // Comments and rests are not repeated. If there is no content at all, "endless" goes on to
  // breakOff, which just leaves the connection open.
  const last = answer.pieces.findLast(isContent);
  if (ending === 'endless' && last) return sendEndlessly(stream.piece(last), connection);
  if (typeof ending === 'string') return breakOff(connection, ending);
  // Only an error object or no ending is left by now. The error takes the place of the regular
  // end.
  await send(ending ? stream.error(ending.error) : stream.end());
  response.end();
}

async function sendWhole(
  protocol: Protocol,
  answer: object,
  ending: AnswerEnding | undefined,
  connection: ClientConnection,
): Promise<void> {
  const { response } = connection;
  const body = typeof ending === 'object' ? protocol.errorBody(ending.error, 500) : answer;
  const text = JSON.stringify(body);
  // The head says 200 even when the body is an error made for 500, just as with an error inside a
  // stream.
  response.writeHead(200, { 'content-type': 'application/json' });
  if (typeof ending !== 'string') {
    response.end(text);
    return;
  }
  // Half of an object's JSON cannot be parsed, so the client meets a broken answer even if the
  // response ends in good order. Of 25 characters 12 are sent.
  response.write(text.slice(0, text.length / 2));
  await breakOff(connection, ending);
}

async function breakOff(
  connection: ClientConnection,
  ending: Extract<AnswerEnding, string>,
): Promise<void> {
  const { response } = connection;
  if (ending === 'silence' || ending === 'endless') return;
  if (ending === 'unfinished') {
    response.end();
    return;
  }
  // A client drops what it has not read yet when its connection breaks. What the script sent
  // shall be seen first, and nothing tells when it was.
  if (response.headersSent) await wait(TIME_TO_READ_MS);
  connection.break(ending);
}

const TIME_TO_READ_MS = 50;

/**
 * With 3 bytes at a time a fish emoji, which has 4, arrives in two slices, so the client has to
 * join bytes before it decodes them.
 */
function byteWriter(response: ServerResponse, splitBytes: number | undefined) {
  return async (text: string): Promise<void> => {
    if (!splitBytes) {
      // A full buffer costs one round of the event loop and no wait for drain, so a client that
      // does not read cannot stop the script here.
      if (text && !response.write(text)) await nextRound();
      return;
    }
    const bytes = Buffer.from(text);
    for (let at = 0; at < bytes.length; at += splitBytes) {
      response.write(bytes.subarray(at, at + splitBytes));
      // Each slice travels alone.
      await nextRound();
    }
  };
}
