import type { IncomingMessage, ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import type { ModelRequest, RequestBody } from './scriptTypes.ts';

export async function receiveRequest(incoming: IncomingMessage): Promise<ModelRequest> {
  const bodyText = await text(incoming);
  return {
    method: incoming.method ?? 'GET',
    path: new URL(incoming.url ?? '/', 'http://localhost').pathname,
    headers: incoming.headers,
    body: parseBody(bodyText),
    bodyText,
    time: Date.now(),
    system: '',
    lastMessage: '',
  };
}

/** What is no JSON object reads as an empty one; the checks then name what is missing. */
function parseBody(bodyText: string): RequestBody {
  try {
    const body = JSON.parse(bodyText);
    return typeof body === 'object' && body !== null ? body : {};
  } catch {
    return {};
  }
}

export interface ClientConnection {
  response: ServerResponse;
  /** Aborted when the connection is over, whoever ended it. */
  gone: AbortSignal;
  /** Ends the connection from this side, which must not look as if the client had left. */
  break(how: 'close' | 'reset'): void;
}

export function watchConnection(
  request: ModelRequest,
  response: ServerResponse,
  changed: () => void,
): ClientConnection {
  const gone = new AbortController();
  let brokenHere = false;
  response.on('close', () => {
    if (!response.writableFinished && !brokenHere) request.closedEarlyAt = Date.now();
    gone.abort();
    changed();
  });
  return {
    response,
    gone: gone.signal,
    break(how) {
      brokenHere = true;
      if (how === 'reset') response.socket?.resetAndDestroy();
      else response.socket?.destroy();
    },
  };
}
