/*
 * Runs prompts against a client whose answers are scripted, to see how each wait for the end of a
 * turn comes out. Most cases call the client directly and differ in their event streams and turn
 * statuses; the others wait on a session's subscription or give up early. Time is faked, so
 * retries and their limit pass without real waiting.
 */
import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DaemonSessionClient } from '../session/daemonSessionClient.ts';
import { createTestClient, refusal, type SentRequest } from '../testFetch.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Answer = object | Response | Error;

/**
 * The turn's events lie behind number 3; the one that ends it has number 9.
 */
const accepted = { promptId: 'p', lastEventId: 3, eventEpoch: 'e' };
const say = { prompt: [{ type: 'text', text: 'x' }] };

/**
 * The body closes after the last event, so a stream without the end of the turn acts as a lost
 * connection.
 */
const stream = (...events: Partial<DaemonEventEnvelope>[]) =>
  new Response(events.map(event => `data: ${JSON.stringify({ v: 1, ...event })}\n\n`).join(''));
const end = { id: 9, type: 'turn_complete', data: { promptId: 'p', stopReason: 'end_turn' } };
/**
 * With this reason the daemon counts as restarted, and a turn that is then said to be `cancelled`
 * is reported as lost, not as a result.
 */
const restart = { type: 'state_resync_required', data: { reason: 'epoch_changed' } };

/** Answers events and questions for the turn from lists, whose last answer stays. */
function createPromptClient(streams: Answer[], statuses: Answer[] = []) {
  // Answers are used up until one is left, and that one repeats: a single `TypeError` fails each
  // new attempt. An empty list gives `{}`.
  const take = (answers: Answer[]) => (answers.length > 1 ? answers.shift() : answers[0]) ?? {};
  return createTestClient(({ line }: SentRequest) => {
    if (line.endsWith('/events')) return take(streams);
    if (line.includes('/turns/')) return take(statuses);
    return line.endsWith('/prompt') ? accepted : {};
  });
}

// Each case lists the streams, then the answers about the turn's status, then members of the
// result or of the error.
test.each<[string, Answer[], Answer[], object]>([
  ['on the first stream', [stream(end)], [], { stopReason: 'end_turn' }],
  [
    'after lost connections',
    [new TypeError('terminated'), stream({ id: 4, type: 'x' }), stream(end)],
    [],
    { stopReason: 'end_turn' },
  ],
  [
    'asked after a restart',
    [stream(restart)],
    [{ state: 'completed', stopReason: 'max_tokens' }],
    { stopReason: 'max_tokens' },
  ],
  [
    'unknown to a new daemon',
    [refusal(404, 'session_not_found')],
    [refusal(404, 'prompt_not_found')],
    {
      name: 'DaemonPromptLostError',
      message: 'The daemon was restarted; the prompt may not have ended.',
    },
  ],
  [
    'cut off by a restart',
    [stream(restart)],
    [{ state: 'cancelled' }],
    { message: 'The daemon was restarted; the prompt was cut off.' },
  ],
  [
    'told as interrupted by the next daemon',
    [stream(restart)],
    [{ state: 'interrupted' }],
    { message: 'The daemon was restarted; the prompt was cut off.' },
  ],
  [
    'never, when nobody answers',
    [new TypeError('fetch failed')],
    [],
    { name: 'DaemonPromptLostError' },
  ],
  [
    'never, when the network shows a page of its own',
    [new Response('<html>', { headers: { 'Content-Type': 'text/html' } })],
    [],
    { name: 'DaemonPromptLostError' },
  ],
  ['refused', [refusal(401, 'unauthorized')], [], { status: 401 }],
])('the end of a turn: %s', async (_name, streams, statuses, expected) => {
  const { client } = createPromptClient(streams, statuses);
  const startedAt = Date.now();
  // The error is caught at once and becomes the outcome. Otherwise it would be an unhandled
  // rejection while the timers run.
  const outcome = client.prompt('s', say).catch(error => error);
  await vi.runAllTimersAsync();
  expect(await outcome).toMatchObject(expected);
  // This is faked time, so it measures the delays between attempts.
  expect(Date.now() - startedAt).toBeLessThan(30_000);
  // Its place is free again.
  for (let count = 0; count < 10; count++) client.reservePromptSlot('s');
});

test('who waits on a subscription learns in time that the daemon has gone', async () => {
  const { client } = createPromptClient([new TypeError('fetch failed')]);
  const record = { sessionId: 's', workspaceCwd: '/p', attached: false };
  const session = new DaemonSessionClient({ client, session: record, lastEventId: 0 });
  const events = session.events();
  // Asking for the first event gets the subscription going before the prompt is sent.
  const next = events.next();
  const outcome = session.prompt(say).catch(error => error);
  // A fixed stretch of time in which the prompt has to be given up, while the subscription is
  // closed only afterwards.
  await vi.advanceTimersByTimeAsync(25_000);
  expect(await outcome).toMatchObject({ name: 'DaemonPromptLostError' });
  await events.return?.();
  expect((await next).done).toBe(true);
});

test('a quick turn may end before its prompt is known', async () => {
  // This stream neither sends anything nor closes, so the end can come only from the event passed
  // in by hand.
  const { client } = createPromptClient([new Response(new ReadableStream())]);
  const record = { sessionId: 's', workspaceCwd: '/p', attached: false };
  const session = new DaemonSessionClient({ client, session: record });
  const events = session.events();
  void events.next();
  // Comes before the prompt is sent, so nobody waits for `p` yet. The session has to remember the
  // end until the daemon's answer names the prompt.
  session._dispatchTurnEvent({ v: 1, _meta: { serverTimestamp: 0 }, ...end });
  expect(await session.prompt(say)).toEqual({ stopReason: 'end_turn' });
  await events.return?.();
});

test('a prompt whose caller gives up is withdrawn, also when its id comes late', async () => {
  const patience = new AbortController();
  const { client, sent } = createTestClient(async ({ line }) => {
    // The caller gives up while the request is being answered, when the client doesn't know the
    // prompt's id yet.
    if (line.endsWith('/prompt')) patience.abort();
    // A 404 for the route, not for the session, makes the withdrawal fall back to `cancel`.
    if (line.startsWith('DELETE')) return refusal(404, 'route_not_found');
    return line.endsWith('/prompt') ? accepted : new Response(null, { status: 204 });
  });
  await expect(client.prompt('s', say, patience.signal)).rejects.toMatchObject({
    name: 'AbortError',
  });
  // The rejection doesn't wait for the withdrawal, so that has to finish before the requests are
  // compared.
  await vi.runAllTimersAsync();
  expect(sent.map(({ line }) => line)).toEqual([
    'POST /session/s/prompt',
    'DELETE /session/s/pending-prompts/p',
    'POST /session/s/cancel',
  ]);
});
