import { DaemonClient } from './daemonClient.ts';
import type { DaemonClientOptions } from './transport/requests.ts';

export interface SentRequest {
  /** "POST /session/s/prompt?x=1" */
  line: string;
  body: unknown;
  headers: Record<string, string>;
}

type Answer = object | Response | Error;

/** A client whose requests are written down and answered by `answer`, in JSON unless it gives a response. */
export function createTestClient(
  answer: (request: SentRequest, signal: AbortSignal) => Answer | Promise<Answer> = () => ({}),
  options: Partial<DaemonClientOptions> = {},
) {
  const sent: SentRequest[] = [];
  const client = new DaemonClient({
    baseUrl: 'http://daemon//',
    async fetch(url, { method = 'GET', body, headers, signal }) {
      const line = `${method} ${url.replace('http://daemon', '')}`;
      const text = typeof body === 'string' ? JSON.parse(body) : body;
      const request = { line, body: text, headers: { ...(headers as Record<string, string>) } };
      sent.push(request);
      const given = await answer(request, signal ?? new AbortController().signal);
      if (given instanceof Error) throw given;
      return given instanceof Response ? given : Response.json(given);
    },
    ...options,
  });
  return { client, sent };
}

/** A refusal as the daemon writes it. */
export function refusal(status: number, code: string, fields: object = {}): Response {
  return Response.json({ error: 'Refused', code, ...fields }, { status });
}
