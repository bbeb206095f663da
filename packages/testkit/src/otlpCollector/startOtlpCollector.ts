/** Takes telemetry as a collector does: over HTTP with JSON, and over gRPC, of which it reads the frame. */
import { once } from 'node:events';
import { createServer as createHttpServer } from 'node:http';
import { createServer as createHttp2Server, type ServerHttp2Session } from 'node:http2';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { gunzipSync } from 'node:zlib';

/**
 * A span flattened for assertions, with its attributes as a plain object and its status reduced to
 * the code.
 */
export interface CollectedSpan {
  name: string;
  traceId: string;
  spanId: string;
  parentSpanId: string | undefined;
  attributes: Record<string, unknown>;
  status: number | undefined;
  /** The ids of other spans. */
  links: string[];
}

export interface OtlpCollector {
  url: string;
  spans(): CollectedSpan[];
  /** Bodies of log records with their attributes. */
  records(): Array<{ body: string; attributes: Record<string, unknown> }>;
  metricNames(): string[];
  /** Everything that has arrived, as text. */
  text(): string;
  headers: Array<Record<string, unknown>>;
  close(): Promise<void>;
}

/**
 * An attribute on the wire. The value is wrapped in an object whose member names its type, as in {
 * stringValue: "a" }.
 */
interface KeyValue {
  key: string;
  value: Record<string, unknown>;
}

/**
 * Keeps the parsed bodies as they came and searches them anew at each call of spans, records or
 * metricNames. A test can therefore call these again while telemetry is still arriving, and gets
 * fresh objects each time.
 */
export async function startOtlpCollector(): Promise<OtlpCollector> {
  const bodies: unknown[] = [];
  const headers: OtlpCollector['headers'] = [];
  const server = createHttpServer(async (request, response) => {
    // Noted before the path is looked at, so requests answered with 404 leave their headers here
    // but not their bodies.
    headers.push(request.headers);
    const body = await json(request);
    if (!/^\/v1\/(?:traces|logs|metrics)$/.test(request.url ?? '')) response.statusCode = 404;
    else bodies.push(body);
    response.setHeader('content-type', 'application/json');
    response.end('{}');
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    headers,
    spans: () =>
      collect(bodies, 'spans').map(span => ({
        name: String(span['name']),
        traceId: String(span['traceId']),
        spanId: String(span['spanId']),
        parentSpanId: span['parentSpanId'] ? String(span['parentSpanId']) : undefined,
        attributes: readAttributes(span['attributes']),
        status: Object(span['status']).code,
        links: collect({ links: span['links'] }, 'links').map(link => String(link['spanId'])),
      })),
    records: () =>
      collect(bodies, 'logRecords').map(record => ({
        body: String(Object(record['body']).stringValue),
        attributes: readAttributes(record['attributes']),
      })),
    metricNames: () => collect(bodies, 'metrics').map(metric => String(metric['name'])),
    text: () => JSON.stringify(bodies),
    async close() {
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}

/** All records under a name, however deep they lie. */
function collect(value: unknown, name: string): Array<Record<string, unknown>> {
  // Plain values end the descent.
  if (typeof value !== 'object' || value === null) return [];
  // A list under the name is taken whole and not searched further. For "spans", { resourceSpans:
  // [{ scopeSpans: [{ spans: [a, b] }] }] } gives [a, b], and lists from several bodies are joined
  // in order of arrival.
  return Object.entries(value).flatMap(([key, each]) =>
    key === name && Array.isArray(each) ? each : collect(each, name),
  );
}

/**
 * Unwraps each value by taking its first member, whatever its type: { key: "n", value: { intValue:
 * "3" } } becomes { n: "3" }, still a string. When a key occurs twice, the last one wins. Anything
 * but a list gives no attributes.
 */
function readAttributes(list: unknown): Record<string, unknown> {
  const entries = (Array.isArray(list) ? list : []) as KeyValue[];
  return Object.fromEntries(entries.map(({ key, value }) => [key, Object.values(value)[0]]));
}

export interface GrpcCollector {
  url: string;
  /** What was called, and whether the message was compressed. */
  calls: Array<{ path: string; encoding: unknown; isCompressed: boolean }>;
  /** Everything that has arrived. The texts in it can be found, whatever stands between them. */
  text(): string;
  close(): Promise<void>;
}

/**
 * A gRPC message is preceded by one byte for compression and four for its length.
 */
const FRAME_HEAD_BYTES = 5;

/**
 * Answers each call with success, whatever its path, and decodes no protobuf: the message is
 * merely unzipped if need be and kept as text. Strings in protobuf are plain UTF-8, which is why a
 * test can search for them.
 */
export async function startGrpcCollector(): Promise<GrpcCollector> {
  const calls: GrpcCollector['calls'] = [];
  const texts: string[] = [];
  // An HTTP/2 server has no method that closes all its connections, so the sessions are remembered
  // for close.
  const sessions = new Set<ServerHttp2Session>();
  const server = createHttp2Server();
  server.on('session', session => sessions.add(session));
  server.on('stream', (stream, headers) => {
    const chunks: Buffer[] = [];
    stream.on('data', (chunk: Buffer) => chunks.push(chunk));
    stream.on('end', () => {
      const path = String(headers[':path']);
      // The first byte of a message says whether it is compressed.
      const body = Buffer.concat(chunks);
      const isCompressed = body[0] === 1;
      // The length in the head is not read: all that follows the first head counts as one message.
      const message = body.subarray(FRAME_HEAD_BYTES);
      texts.push((isCompressed ? gunzipSync(message) : message).toString('utf8'));
      calls.push({ path, encoding: headers['grpc-encoding'], isCompressed });
      // gRPC reports its outcome in trailers after the body, not in the HTTP status. The option
      // makes the stream emit "wantTrailers" once the last data is out, and it then stays open
      // until the trailers are sent.
      stream.respond(
        { ':status': 200, 'content-type': 'application/grpc' },
        { waitForTrailers: true },
      );
      stream.on('wantTrailers', () => stream.sendTrailers({ 'grpc-status': '0' }));
      // An empty answer.
      stream.end(Buffer.alloc(FRAME_HEAD_BYTES));
    });
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    calls,
    text: () => texts.join('\n'),
    async close() {
      // The sessions have to go first, because the server does not finish closing while one is
      // open.
      for (const session of sessions) session.destroy();
      server.close();
      await once(server, 'close');
    },
  };
}
