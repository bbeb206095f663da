/*
 * Wraps a `fetch` that only records its arguments, and compares the headers that would go out.
 * Captured terminal output is emptied after each test, but the wrapper's module remembers the
 * header names it has warned of across tests, so a test that expects a warning needs names not yet
 * warned of.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { expandDynamicHeaders, wrapFetchWithSessionId } from './outboundHeaders.ts';

const stderr: string[] = [];
beforeEach(() => {
  vi.stubEnv('TARN_LUMERI_BASE_URL', undefined);
  // `push` gives the new length, so the comparison yields the `true` that `write` returns.
  vi.spyOn(process.stderr, 'write').mockImplementation(text => stderr.push(String(text)) > 0);
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  stderr.length = 0;
});

/**
 * Parsing lower-cases the host, so the capitals must not prevent a match.
 */
const OWN_HOST = 'https://API.lumeri.example/v1/chat';
const OTHER = 'https://api.example.test/v1';

type Call = Parameters<typeof globalThis.fetch>;

/** What reaches the network when the client sends the custom headers with each request. */
async function send(
  call: Call,
  { sessionId = 's1', isAllowed = false, customHeaders = {} as Record<string, string> } = {},
): Promise<Call> {
  const calls: Call[] = [];
  const config = {
    getSessionId: () => sessionId,
    getOutboundAllowDynamicHeaderValues: () => isAllowed,
  };
  const fetch = wrapFetchWithSessionId(
    async (...sent) => {
      calls.push(sent);
      return new Response();
    },
    config,
    customHeaders,
  );
  await fetch(...call);
  return calls[0]!;
}

/**
 * `Headers` lower-cases names, hence the lower-case keys expected below.
 */
const headersOf = ([, init]: Call) => Object.fromEntries(new Headers(init?.headers));

// The first row meets all three conditions, and each other row breaks one: encryption, host or
// session id.
test.each([
  [OWN_HOST, 's1', { 'x-tarn-session-id': 's1' }],
  [OWN_HOST.replace('https', 'http'), 's1', {}],
  [OTHER, 's1', {}],
  [OWN_HOST, '', {}],
])('to %s in session "%s"', async (url, sessionId, headers) => {
  expect(headersOf(await send([url], { sessionId }))).toEqual(headers);
});

test('a request that needs nothing passes untouched; a changed one leaves its caller alone', async () => {
  const init = { headers: { a: '1' } };
  const untouched = await send([OTHER, init]);
  expect(untouched[1]).toBe(init);

  const request = new Request(OWN_HOST, { headers: { a: '0', b: '2' } });
  // `a` is in both places, and the 1 of `init` wins over the request's 0.
  expect(headersOf(await send([request, init]))).toEqual({
    a: '1',
    b: '2',
    'x-tarn-session-id': 's1',
  });
  expect(init).toEqual({ headers: { a: '1' } });
});

test('placeholders are filled in when the user allows it, and never sent as they are', async () => {
  // Single quotes keep both spellings literal; the second is first rewritten to `${session_id}`,
  // then both become `s1`.
  const customHeaders = { 'X-Run': 'run-${session_id}/${sessionId}', 'X-Team': 'a' };
  const call: Call = [OTHER, { headers: customHeaders }];
  const config = { getSessionId: () => 's1', getOutboundAllowDynamicHeaderValues: () => true };

  const allowed = await send(call, { customHeaders, isAllowed: true });
  expect(headersOf(allowed)).toEqual({ 'x-run': 'run-s1/s1', 'x-team': 'a' });
  expect(expandDynamicHeaders(customHeaders, config)).toEqual({ 'X-Run': 'run-s1/s1' });
  // An empty id removes the whole header, rather than sending `run-/`.
  const withoutSession = await send(call, { customHeaders, isAllowed: true, sessionId: '' });
  expect(headersOf(withoutSession)).toEqual({ 'x-team': 'a' });
  expect(stderr).toEqual([]);

  expect(headersOf(await send(call, { customHeaders }))).toEqual({ 'x-team': 'a' });
  await send(call, { customHeaders });
  // Two wrappers were made with the same names, yet one line is written.
  expect(stderr).toEqual([expect.stringMatching(/^customHeaders X-Run contain a runtime place/)]);
});
