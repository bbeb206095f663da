/*
 * Runs the retry loop against a local model server that plays scripted steps, with the real OpenAI
 * client in between, so that status codes, headers and broken connections take the real path. The
 * helper that asks starts the server, sends one question through the loop and gives back the
 * outcome together with the number of requests the server saw. That number tells whether a failure
 * was tried again. Waits are skipped by default, and tests about waiting bring their own listener.
 */
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { OpenAI } from 'openai';
import { afterEach, expect, test } from 'vitest';
import { apiActivityTracker } from '../../telemetry/usage/apiActivityTracker.ts';
import { isAbortError } from '../../utils/errors/errors.ts';
import type { RetryInfo } from '../client/turnEvents.ts';
import { buildRuntimeFetchOptions } from '../transport/runtimeFetch.ts';
import { type RetryOptions, retryModelCall } from './retryLoop.ts';

let server: ModelServer;
// One variable holds the server, so a test may ask only once; a second server would replace the
// first, which then stays open.
afterEach(() => server.close());

const config: RetryOptions['config'] = {
  getSessionId: () => 's',
  getTelemetryLogPromptsEnabled: () => false,
  getTelemetrySettings: () => ({ usageStatistics: false }),
  getCliVersion: () => undefined,
  getAuthType: () => undefined,
  getModel: () => 'test-model',
  getContentGeneratorConfig: () => undefined,
};

/** Asks with the real client; waits are skipped unless `onRetry` says otherwise. */
async function ask(
  steps: ModelStep[],
  options: Partial<RetryOptions> & { onRetry?: (notice: RetryInfo) => void } = {},
) {
  server = await startModelServer(steps);
  // With `maxRetries: 0` the client does not retry by itself, so each request counted is an
  // attempt of the loop.
  const client = new OpenAI({
    ...buildRuntimeFetchOptions(undefined),
    baseURL: server.baseUrl,
    apiKey: 'test-key',
    maxRetries: 0,
  });
  // A failure is returned instead of thrown, so a test can look at the error and the request count
  // together.
  const result = await retryModelCall(
    async () => {
      const answer = await client.chat.completions.create(
        { model: 'test-model', messages: [{ role: 'user', content: 'hello' }] },
        { signal: options.signal },
      );
      return answer.choices[0]?.message.content;
    },
    {
      config,
      model: 'test-model',
      // The options are spread after this line, so a test's own `onRetry` replaces the skipping,
      // and the wait is then real.
      onRetry: notice => notice.skipDelay(),
      ...options,
    },
  ).catch((error: unknown) => error);
  return { result, requests: server.requests.length };
}

/**
 * `error` is spread last, so a case can replace the message 'No.' or add a code.
 */
const failure = (status: number, error: object = {}, headers = {}): ModelStep => ({
  status,
  headers,
  error: { message: 'No.', ...error },
});
const answer: ModelStep = { text: 'hi' };

test('waits as long as a throttled provider asks for, and tells so', async () => {
  const notices: RetryInfo[] = [];
  const startedAt = performance.now();
  const steps = [failure(429, {}, { 'retry-after': '1' }), answer];
  const { result, requests } = await ask(steps, { onRetry: notice => notices.push(notice) });
  expect({ result, requests }).toEqual({ result: 'hi', requests: 2 });
  // The listener only collects notices and skips nothing, so the second really has to pass.
  expect(performance.now() - startedAt).toBeGreaterThanOrEqual(1_000);
  expect(notices).toMatchObject([{ attempt: 1, maxRetries: 6, delayMs: 1_000 }]);
  expect(notices[0]?.message).toContain('No (HTTP 429)');
});

// The number is the count of requests: 2 means tried again and answered, 1 means given up at once.
// An hour is 3,600,000 ms, above the 300,000 ms that the loop is willing to wait.
test.each<[string, ModelStep, number]>([
  ['a server error', failure(503), 2],
  ['a reset connection', { ending: 'reset' }, 2],
  ['a 429 in the body of a 400', failure(400, { code: 429 }), 2],
  ['a wrong key', failure(401), 1],
  ['a prompt that is too long', failure(500, { message: 'Maximum context length is 8 tokens' }), 1],
  ['a wait of an hour', failure(429, {}, { 'retry-after': '3600' }), 1],
  ['a spent quota', failure(429, { code: 'insufficient_quota' }), 1],
  ['a spent balance', failure(429, { code: '1113', message: 'Insufficient balance.' }), 1],
])('after %s', async (_, step, count) => {
  const { result, requests } = await ask([step, answer]);
  expect(requests).toBe(count);
  if (count === 1) expect(result).toBeInstanceOf(Error);
  else expect(result).toBe('hi');
});

test('a spent quota is explained in the words of the provider', async () => {
  const { result } = await ask([failure(429, { code: 'insufficient_quota', message: 'Pay up.' })]);
  expect(result).toMatchObject({
    message: expect.stringMatching(/^Quota exhausted: Pay up\.\n\n/),
  });
});

test('attempts of several calls count together, from a failure after the first one on', async () => {
  const budget = { attempts: 2 };
  const previousFailure = Object.assign(new Error('terminated'), { code: 'ECONNRESET' });
  // The tracker is shared by all tests of this module, so retries left by earlier ones are emptied
  // out first.
  apiActivityTracker.drain();
  const steps = [failure(500), failure(502), answer];
  // The budget starts at 2 of 4. The earlier failure causes a wait, attempt 3 gets the 500 and
  // causes another, and attempt 4 gets the 502 and ends it. That makes two requests and two
  // retries, and the answer is never fetched.
  const { result, requests } = await ask(steps, { budget, previousFailure, maxAttempts: 4 });
  expect(result).toMatchObject({ status: 502 });
  expect(requests).toBe(2);
  expect(apiActivityTracker.drain().retries).toBe(2);
});

test('an abort ends the wait', async () => {
  const controller = new AbortController();
  const { result, requests } = await ask([failure(500), answer], {
    signal: controller.signal,
    // The wait after a first failure lasts about a second, so an abort after 5 ms falls into it.
    onRetry: () => void setTimeout(() => controller.abort(), 5),
  });
  expect(isAbortError(result)).toBe(true);
  expect(requests).toBe(1);
});
