/*
 * Checks the telemetry parts without a collector: endpoint addresses, resource attributes, the
 * turning of records into spans, session trace ids and the hiding of used keys. Functions that map
 * one value to another are mostly run from tables. Where the library is involved, real providers
 * from the SDK are joined to processors or exporters that keep what they get in memory. The export
 * test holds back the exporter's answer, so that it can look at the state during an export.
 */
import { context, ROOT_CONTEXT, trace } from '@opentelemetry/api';
import { type ExportResult, ExportResultCode } from '@opentelemetry/core';
import { LoggerProvider } from '@opentelemetry/sdk-logs';
import {
  InMemorySpanExporter,
  NodeTracerProvider,
  type ReadableSpan,
  SimpleSpanProcessor,
} from '@opentelemetry/sdk-trace-node';
import { expect, test } from 'vitest';
import { rememberUsedKeys } from '../../secrets/usedKeys.ts';
import {
  createSessionRootContext,
  findSessionId,
  setSessionIdOnContext,
} from '../tracing/sessionContext.ts';
import { parseOtlpEndpoint, resolveHttpOtlpUrl, validateUrl } from './endpoints.ts';
import { toLogAttributes } from './logAttributes.ts';
import { deriveSpanStatus, formatExportError, LogToSpanProcessor } from './logToSpanProcessor.ts';
import {
  coerceStringResourceAttributes,
  parseOtelResourceAttributes,
} from './resourceAttributes.ts';
import { UsedKeysSpanProcessor } from './usedKeysSpanProcessor.ts';

// Over gRPC path and query are cut off; over HTTP the address comes back normalised, with a slash
// after the host. Quotes around a setting are removed. A host and port alone parse as a URL whose
// scheme is the host name, and are expected to be refused.
test.each([
  [`"http://h:4317/path?a=1"`, 'grpc', 'http://h:4317'],
  ['grpc://h:4317', 'grpc', 'grpc://h:4317'],
  ['localhost:4317', 'grpc', undefined],
  ['localhost:4318', 'http', undefined],
  [`'http://h'`, 'http', 'http://h/'],
  ['nonsense', 'http', undefined],
  ['', 'http', undefined],
])('the endpoint %s over %s is %s', (setting, protocol, expected) => {
  expect(parseOtlpEndpoint(setting, protocol)).toBe(expected);
});

test.each([
  ['https://h/v1/traces/', 'https://h/v1/traces/'],
  ['ftp://h', undefined],
  ['h:4318', undefined],
])('the endpoint of a signal, %s, is used as %s', (value, expected) => {
  expect(validateUrl(value)).toBe(expected);
});

// The signal's path is put before the query. A base that already ends in the path for traces stays
// as it is, while one that ends in the path of another signal is treated like any other base.
test.each([
  ['http://h:4318', 'http://h:4318/v1/traces'],
  ['http://h/otlp/?key=1', 'http://h/otlp/v1/traces?key=1'],
  ['http://h/v1/traces/', 'http://h/v1/traces/'],
  ['http://h/v1/logs', 'http://h/v1/logs/v1/traces'],
])('below %s traces go to %s', (base, expected) => {
  expect(resolveHttpOtlpUrl(base, 'traces')).toBe(expected);
});

test('attributes from the environment and the settings', () => {
  const warnings: string[] = [];
  // The piece c has no equals sign and is warned about; =x has no key and vanishes silently; %FF
  // can't be decoded and stays raw; the last a wins.
  const text = 'a=1, b = 2 ,,c,=x,k=x=y,d=a%2Cb,e=%FF,a=3';
  expect(parseOtelResourceAttributes(text, warnings)).toEqual({
    a: '3',
    b: '2',
    k: 'x=y',
    d: 'a,b',
    e: '%FF',
  });
  expect(warnings).toEqual([
    expect.stringContaining('entry: "c"'),
    expect.stringContaining('for key "e", using raw value'),
  ]);

  const complaints: string[] = [];
  // The number and null are among the refused values. The key team loses its blanks, while the
  // text that belongs to it keeps them.
  const given = { ' team ': ' a ', '': 'x', count: 1, none: null };
  expect(coerceStringResourceAttributes(given, complaints)).toEqual({ team: ' a ' });
  expect(complaints).toHaveLength(3);
  expect(complaints[2]).toContain('"none" must be a string (got object)');
  expect(coerceStringResourceAttributes(['a'], complaints)).toEqual({});
});

// The numbers are those of SpanStatusCode: 0 unset, 1 OK, 2 error. The cancelled call has an error
// text and stays unset all the same.
test.each([
  [undefined, 1],
  [{ 'event.name': 'tarn-code.tool_call', status: 'cancelled', error: 'x' }, 0],
  [{ error_type: 'Timeout' }, 2],
  [{ error: '' }, 1],
])('a record with %j becomes a span with status %i', (attributes, code) => {
  expect(deriveSpanStatus(attributes).code).toBe(code);
});

test('what a collector says about its refusal is told in short', () => {
  // The 300 quotes are cut to 200 and then escaped, so the pattern expects 200 pairs of backslash
  // and quote.
  const error = Object.assign(new TypeError(''), { code: 503, data: '"'.repeat(300) });
  const text = formatExportError(error);
  expect(text).toMatch(/^error="TypeError" httpCode=503 data="(?:\\"){200}"$/);
  expect(formatExportError(undefined)).toBe('error="unknown"');
});

test('records become spans: the newest ones when there are too many, in one export at a time', async () => {
  const exports: ReadableSpan[][] = [];
  // The exporter's answers are collected and given by hand, so an export stays in flight until the
  // test ends it.
  const answers: Array<(result: ExportResult) => void> = [];
  const complaints: string[] = [];
  const processor = new LogToSpanProcessor(
    {
      export: (spans, report) => {
        exports.push(spans);
        answers.push(report);
      },
      shutdown: async () => {},
    },
    { maxBufferSize: 2, diagnosticsSink: message => complaints.push(message) },
  );
  const logger = new LoggerProvider({ processors: [processor] }).getLogger('test');
  for (const name of ['first', 'second', 'third', 'fourth']) {
    // The limit of 2 drops first and second. The attributes prompt and stderr are on the list of
    // sensitive names and are absent from the spans below.
    logger.emit({ body: name, attributes: { 'event.name': name, prompt: 'secret', stderr: 'a' } });
  }
  const flush = processor.flush();
  expect(processor.flush()).toBe(flush);
  expect(exports.map(spans => spans.map(span => span.name))).toEqual([['third', 'fourth']]);
  expect(exports[0]?.[0]?.attributes).toEqual({ 'event.name': 'third' });
  answers[0]?.({ code: ExportResultCode.FAILED, error: new Error('refused') });
  // Once this is over the buffer is empty, so shutdown starts no export that would need a second
  // answer.
  await flush;
  // The second drop came too soon after the first to be told by itself.
  await processor.shutdown();
  expect(complaints).toEqual([
    '[LogToSpan] buffer exceeded max size (2); dropped 1 oldest span(s) since last warning, 1 total',
    '[LogToSpan] export failed: code=1 error="refused"',
    '[LogToSpan] buffer exceeded max size (2); dropped 1 oldest span(s) since last warning, 2 total',
  ]);
});

test('a record keeps a structure in which an object stands twice', () => {
  const emitted: unknown[] = [];
  const processor = {
    onEmit: ({ attributes }: { attributes: object }) => void emitted.push(attributes),
    forceFlush: async () => {},
    shutdown: async () => {},
  };
  // One object for two places, with an undefined field that the copy leaves out.
  const todo = { text: 'a', done: undefined };
  const attributes = toLogAttributes({ hook_input: { args: [todo], result: todo }, success: true });
  new LoggerProvider({ processors: [processor] }).getLogger('test').emit({ attributes });
  const expected = { text: 'a' };
  expect(emitted).toEqual([{ hook_input: { args: [expected], result: expected }, success: true }]);
});

test('a session has the same trace id everywhere, and its id goes along with the work', () => {
  const ids = ['a', 'a', 'b'].map(
    id => trace.getSpanContext(createSessionRootContext(id))?.traceId,
  );
  expect(ids[0]).toMatch(/^[0-9a-f]{32}$/);
  expect(ids[1]).toBe(ids[0]);
  expect(ids[2]).not.toBe(ids[0]);
  expect(findSessionId(setSessionIdOnContext(ROOT_CONTEXT, 'own'))).toBe('own');
  expect(findSessionId(context.active())).toBeUndefined();
});

test('no key that the user signs in with reaches a collector', () => {
  const key = 'sign-in-0123456789abcdef';
  rememberUsedKeys(key);
  expect(toLogAttributes({ prompt: `with ${key}`, list: [{ key }] })).toEqual({
    prompt: 'with [redacted]',
    list: [{ key: '[redacted]' }],
  });
  const exporter = new InMemorySpanExporter();
  // The order matters: the keys have to be hidden before the exporter's processor gets the ended
  // span.
  const spanProcessors = [new UsedKeysSpanProcessor(), new SimpleSpanProcessor(exporter)];
  const span = new NodeTracerProvider({ spanProcessors }).getTracer('t').startSpan('s');
  span.setAttributes({ text: `with ${key}`, count: 1 });
  span.addEvent('e', { text: key });
  span.setStatus({ code: 2, message: `refused: ${key}` });
  span.end();
  const [ended] = exporter.getFinishedSpans();
  expect(ended?.attributes).toEqual({ text: 'with [redacted]', count: 1 });
  expect(JSON.stringify([ended?.events, ended?.status])).not.toContain(key);
});
