import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { inspect } from 'node:util';
import type { ModelStep } from '@tarn-code/testkit/modelServer/scriptTypes';
import {
  type ModelServer,
  startModelServer,
} from '@tarn-code/testkit/modelServer/startModelServer';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Config } from '../../config/config.ts';
import { runExitCleanup } from '../../runtime/exitCleanup.ts';
import {
  setTelemetryExport,
  type TelemetryAttributes,
  type TelemetryExport,
} from '../../telemetry/sdk/telemetrySdk.ts';
import type { GenerateContentRequest } from '../contentGenerator/contentGenerator.ts';
import type { ContentGeneratorConfig } from '../contentGenerator/contentGeneratorConfig.ts';
import { OpenAIContentGenerator } from '../openaiContentGenerator/openaiContentGenerator.ts';
import { LoggingContentGenerator } from './loggingContentGenerator.ts';

let folder: string;
let server: ModelServer;
let records: TelemetryAttributes[];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tarn-logging-'));
  vi.stubEnv('TARN_HOME', join(folder, 'home'));
  records = [];
  const installed: Partial<TelemetryExport> = {
    emit: (_body, attributes) => void records.push(attributes),
    commonAttributes: () => ({}),
    recordApiResponseMetrics() {},
    recordApiErrorMetrics() {},
  };
  setTelemetryExport(installed as TelemetryExport);
});

afterEach(async () => {
  // Waits for the record of what the answers have used.
  await runExitCleanup();
  setTelemetryExport(undefined);
  vi.unstubAllEnvs();
  await server.close();
  rmSync(folder, { recursive: true, force: true });
});

async function createGenerator(
  steps: ModelStep[],
  options: {
    logPrompts?: boolean;
    proxy?: string;
    generator?: Partial<ContentGeneratorConfig>;
  } = {},
): Promise<LoggingContentGenerator> {
  server = await startModelServer(steps);
  const { logPrompts, proxy } = options;
  const owner = new Config({
    targetDir: folder,
    proxy,
    telemetrySettings: { logPrompts },
  });
  const config: ContentGeneratorConfig = {
    authType: 'openai',
    model: 'm',
    apiKey: 'k',
    baseUrl: server.baseUrl,
    ...options.generator,
  };
  return new LoggingContentGenerator(new OpenAIContentGenerator(config, owner), owner, config);
}

const REQUEST: GenerateContentRequest = { model: 'm', contents: 'QUESTION' };

async function read(generator: LoggingContentGenerator, request = REQUEST): Promise<void> {
  for await (const _chunk of await generator.generateContentStream(request, 's########1'));
}

const names = () => records.map(record => String(record['event.name']).replace('tarn-code.', ''));

test('an answer is reported with its figures; its text only when the user agreed', async () => {
  const answer = { text: ['ANS', 'WER'], usage: { input: 7, output: 3 } };
  await read(await createGenerator([answer]));
  expect(names()).toEqual(['api_request', 'api_response']);
  expect(records[1]).toMatchObject({ input_token_count: 7, output_token_count: 3, model: 'm' });
  expect(records[1]?.['ttft_ms']).toBeTypeOf('number');
  expect(JSON.stringify(records)).not.toMatch(/QUESTION|ANSWER/);

  await server.close();
  records = [];
  const contents = `${'x'.repeat(100_000)}QUESTION`;
  await read(await createGenerator([answer], { logPrompts: true }), { model: 'm', contents });
  expect(records[0]?.['request_text']).toMatch(/^x{60000,70000}QUESTION"$/);
  expect(records[1]?.['response_text']).toBe('ANSWER');
});

test('a failure is reported, what the user cancelled is not', async () => {
  const generator = await createGenerator([
    { status: 500, headers: { 'x-request-id': 'r1' }, error: { message: 'Broken' } },
    { text: 'a', ending: 'silence', times: 2 },
  ]);
  await expect(read(generator)).rejects.toThrow('Broken');
  expect(records[1]).toMatchObject({ response_id: 'r1', status_code: 500 });
  expect(JSON.stringify(records)).not.toContain('Broken');

  const stop = new AbortController();
  const reading = read(generator, { ...REQUEST, config: { abortSignal: stop.signal } });
  await server.waitForRequest(2);
  stop.abort();
  await expect(reading).rejects.toThrow();
  for await (const _chunk of await generator.generateContentStream(REQUEST, 'p')) break;
  expect(names()).toEqual(['api_request', 'api_error', 'api_request', 'api_request']);
});

test('no text of a failure holds the password of the proxy', async () => {
  // Gateways quote the address they were reached by.
  const error = { message: 'No route through http://u:secret@proxy.test:8080' };
  const steps = [
    { status: 400, error },
    { text: 'a', ending: { error } },
  ];
  const quoting = await createGenerator(steps, { logPrompts: true });
  const failures = [
    await quoting.generateContent(REQUEST, 'p').catch(reason => reason),
    await read(quoting).catch(reason => reason),
  ];
  await server.close();
  const unreachable = await createGenerator([], {
    proxy: 'http://u:secret@127.0.0.1:1',
    logPrompts: true,
  });
  failures.push(await read(unreachable).catch(reason => reason));

  expect(records.filter(record => record['error_message'])).toHaveLength(3);
  expect(JSON.stringify(records)).not.toContain('secret');
  for (let failure of failures) {
    expect(failure).toBeInstanceOf(Error);
    for (; failure; failure = failure.cause) {
      expect(`${failure.message}${failure.stack}`).not.toContain('secret');
    }
  }
});

test('no text of a failure holds the key of the request', async () => {
  const apiKey = 'own-key-without-a-known-form';
  const generator = await createGenerator(
    [{ status: 401, error: { message: `Incorrect API key provided: ${apiKey}` } }],
    { generator: { apiKey }, logPrompts: true },
  );
  const failure = await read(generator).catch(reason => reason);
  expect(failure).toMatchObject({ status: 401, message: expect.stringContaining('Incorrect') });
  expect(inspect(failure, { depth: 9 }) + JSON.stringify(records)).not.toContain(apiKey);
});

test('captures show the request as it was sent, and nobody else can read them', async () => {
  const generator = await createGenerator(
    [{ thoughts: 'Hm', text: ['A', 'B'], toolCalls: [{ id: 'c', name: 'x' }] }, { status: 400 }],
    { generator: { enableOpenAILogging: true, extra_body: { top_k: 3 } } },
  );
  await read(generator);
  await expect(read(generator)).rejects.toThrow('400');
  const captures = join(folder, 'logs', 'openai');
  const list = () => readdirSync(captures).filter(name => name.endsWith('.json'));
  const [first, second] = await vi.waitFor(() => {
    expect(list()).toHaveLength(2);
    return list().map(name => JSON.parse(readFileSync(join(captures, name), 'utf8')));
  });
  expect(first).toMatchObject({
    context: { sessionId: 's' },
    request: server.requests[0]?.body,
    response: {
      choices: [
        {
          message: { content: 'AB', reasoning_content: 'Hm', tool_calls: [{ id: 'c' }] },
          finish_reason: 'stop',
        },
      ],
    },
  });
  expect(second.error.status).toBe(400);
  expect(statSync(join(captures, list()[0]!)).mode & 0o077).toBe(0);
});
