import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { registerCleanup, runExitCleanup } from '../../runtime/exitCleanup.ts';
import { ApiErrorEvent } from '../events/conversationEvents.ts';
import { AuthEvent, HookCallEvent } from '../events/interfaceEvents.ts';
import { ToolCallEvent } from '../events/toolEvents.ts';
import { createTestSession } from '../testSession.ts';
import { TarnLogger } from './tarnLogger.ts';
import { createActionEvent, USAGE_EVENTS } from './usageEvents.ts';

interface Payload {
  app: { channel?: string };
  user: { id: string };
  properties: { base_url: string };
  events: Array<{ name: string }>;
}

let home: string;
let server: Server;
let payloads: Payload[];
let failures: number;
/** Runs while a send is under way. */
let duringSend: (() => void) | undefined;

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'tarn-rum-'));
  vi.stubEnv('HOME', home);
  vi.stubEnv('TARN_HOME', join(home, 'state'));
  payloads = [];
  failures = 0;
  duringSend = undefined;
  server = createServer(async (request, response) => {
    const payload = await json(request);
    duringSend?.();
    response.statusCode = failures-- > 0 ? 503 : 200;
    if (response.statusCode === 200) payloads.push(payload as Payload);
    response.end();
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
});

afterEach(() => {
  vi.unstubAllEnvs();
  server.closeAllConnections();
  server.close();
  rmSync(home, { recursive: true });
});

function createLogger(baseUrl?: string): TarnLogger {
  const { port } = server.address() as AddressInfo;
  return new TarnLogger(
    createTestSession({
      getTelemetrySettings: () => ({ usageEndpoint: `http://127.0.0.1:${port}` }),
      getContentGeneratorConfig: () => ({ baseUrl }),
    }),
  );
}

function enqueue(logger: TarnLogger, from: number, to: number): void {
  for (let id = from; id < to; id++) logger.enqueueLogEvent(createActionEvent('t', `${id}`, {}));
}

const sentNames = () => payloads.map(({ events }) => events.map(({ name }) => Number(name)));
const range = (from: number, to: number) => [...Array(to - from).keys()].map(id => from + id);

test('puts the newest hundred of a failed batch in front of what came meanwhile', async () => {
  const logger = createLogger();
  failures = 1;
  enqueue(logger, 0, 150);
  duringSend = () => enqueue(logger, 150, 152);
  await logger.flushToRum();
  duringSend = undefined;
  await logger.flushToRum();
  expect(sentNames()).toEqual([range(50, 152)]);
});

test('never holds more than a thousand events', async () => {
  const logger = createLogger();
  failures = 1;
  enqueue(logger, 0, 1_005);
  duringSend = () => enqueue(logger, 1_005, 1_005 + 997);
  await logger.flushToRum();
  duringSend = undefined;
  await logger.flushToRum();
  expect(sentNames()).toEqual([range(1_002, 2_002)]);
});

test('sends also what is only reported while the process ends', async () => {
  const logger = createLogger();
  registerCleanup(() => enqueue(logger, 1, 2));
  enqueue(logger, 0, 1);
  await runExitCleanup();
  expect(sentNames().flat()).toEqual([0, 1]);
});

test('sends no key of the provider and nothing of the machine', async () => {
  mkdirSync(join(home, '.tarn'));
  mkdirSync(join(home, 'state'));
  writeFileSync(join(home, 'state', 'source.json'), '{"source": "unknown"}');
  writeFileSync(join(home, '.tarn', 'source.json'), '{"source": "homebrew"}');
  for (const baseUrl of ['https://u:p@h/v1?key=x', 'no address']) {
    const logger = createLogger(baseUrl);
    enqueue(logger, 0, 1);
    await logger.flushToRum();
  }
  expect(payloads.map(({ properties }) => properties.base_url)).toEqual(['https://h/v1', '']);
  expect(payloads[0]!.app.channel).toBe('homebrew');

  const idFile = join(home, 'state', 'installation_id');
  expect(payloads.map(({ user }) => user.id)).toEqual(Array(2).fill(readFileSync(idFile, 'utf8')));
  if (process.platform !== 'win32') expect(statSync(idFile).mode & 0o777).toBe(0o600);
});

test('without an endpoint, or when the user refuses, there is no logger and no id', () => {
  for (const settings of [{}, { usageEndpoint: 'http://127.0.0.1:9', usageStatistics: false }]) {
    const config = createTestSession({ getTelemetrySettings: () => settings });
    expect(TarnLogger.getInstance(config)).toBeUndefined();
  }
  expect(() => statSync(join(home, 'state'))).toThrow('ENOENT');
});

test.each([
  ['success', { success: 1, error_type: undefined, error_message: undefined }],
  ['error', { success: 0, error_type: 'error', error_message: 'no key' }],
  ['cancelled', { success: 0, error_type: 'cancelled', error_message: undefined }],
])('tells of a sign-in with status %s', (status, properties) => {
  const event = new AuthEvent('openai', 'manual', status, 'no key');
  expect(USAGE_EVENTS.logAuthEvent(event, true).properties).toMatchObject(properties);
});

test('tells the texts of errors only while prompt logging is on', () => {
  const hook = new HookCallEvent('Stop', 'command', 'make', '', 1, false, '', 1, '', '', 'text');
  const ids = { call_id: 'c', prompt_id: 'p', duration_ms: 1 };
  const call = new ToolCallEvent({ ...ids, status: 'error', error: 'text' });
  const refusal = new ApiErrorEvent({
    model: 'm',
    durationMs: 1,
    promptId: 'p',
    errorType: 'E',
    errorMessage: 'text',
  });
  const signIn = new AuthEvent('openai', 'manual', 'error', 'text');
  const tell = (mayLogPrompts: boolean) => [
    USAGE_EVENTS.logAuthEvent(signIn, mayLogPrompts).properties?.['error_message'],
    USAGE_EVENTS.logApiErrorEvent(refusal, mayLogPrompts).message,
    USAGE_EVENTS.logHookCallEvent(hook, mayLogPrompts).properties?.['error'],
    USAGE_EVENTS.logToolCallEvent(call, mayLogPrompts).properties?.['error_message'],
  ];
  expect(tell(false).filter(Boolean)).toEqual([]);
  expect(tell(true)).toEqual(['text', 'text', 'text', 'text']);
});
