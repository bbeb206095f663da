/** An editor asks first who is there. It gets its answer before the rest of the program is loaded. */
import { createInterface } from 'node:readline';
import type { Stream } from '@agentclientprotocol/sdk';
import { PARENT_CAPABILITY_ENV } from '@tarn-code/acp-bridge/protocol/metaKeys';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { describeAgent } from '../config/agentDescription.ts';
import { takeStandardOutput } from './protocolOutput.ts';

let answeredId: unknown;

/** Whatever else comes first is left for the agent, as is a client that takes its time. */
export async function answerEarly(): Promise<void> {
  const answered = process.env[ANSWERED_ENV];
  if (answered !== undefined) {
    delete process.env[ANSWERED_ENV];
    answeredId = JSON.parse(answered);
    return;
  }
  // A daemon has to prove itself first.
  if (process.env[PARENT_CAPABILITY_ENV]) return;
  const line = await readFirstLine();
  if (!line) return;
  // The agent reads it, too.
  process.stdin.unshift(line);
  const id = readRequestId(line);
  if (id === undefined) return;
  answeredId = id;
  const answer = { jsonrpc: '2.0', id, result: describeAgent() };
  const writer = takeStandardOutput().getWriter();
  await writer.write(Buffer.from(`${JSON.stringify(answer)}\n`)).catch(() => {});
  writer.releaseLock();
}

/**
 * When no agent comes to be, the first request for a session is told why. Editors show that, and next
 * to nothing of an agent that has just ended.
 */
export async function answerFailedStart(reason: string): Promise<void> {
  const { isTTY, readableEnded, destroyed } = process.stdin;
  if (process.env[PARENT_CAPABILITY_ENV] || isTTY || readableEnded || destroyed) return;
  const writer = takeStandardOutput().getWriter();
  const lines = createInterface({ input: process.stdin });
  for await (const line of lines) {
    const request = parseJson(line);
    if (!isRecord(request) || request['id'] === undefined || !request['method']) continue;
    const { id, method } = request;
    const isFirst = method === 'initialize';
    if (isFirst && id === answeredId) continue;
    const outcome = isFirst
      ? { result: describeAgent() }
      : { error: { code: -32603, message: reason } };
    const answer = `${JSON.stringify({ jsonrpc: '2.0', id, ...outcome })}\n`;
    await writer.write(Buffer.from(answer)).catch(() => lines.close());
    if (!isFirst) lines.close();
  }
}

/** For the agent that serves the client in place of this process, out of a sandbox. */
export function handOverEarlyAnswer(): void {
  if (answeredId !== undefined) process.env[ANSWERED_ENV] = JSON.stringify(answeredId);
}

const ANSWERED_ENV = 'TARN_ACP_ANSWERED_REQUEST';

/** Keeps back the agent's own answer to what was answered early. */
export function withoutSecondAnswer({ readable, writable }: Stream): Stream {
  let id = answeredId;
  if (id === undefined) return { readable, writable };
  const writer = writable.getWriter();
  return {
    readable,
    writable: new WritableStream({
      write(message) {
        if (id === undefined || !('id' in message) || message.id !== id || 'method' in message) {
          return writer.write(message);
        }
        id = undefined;
      },
      close: () => writer.close(),
      abort: reason => writer.abort(reason),
    }),
  };
}

/** With its end. What came behind it stays in the stream. */
function readFirstLine(): Promise<Buffer | undefined> {
  const { stdin } = process;
  let text = Buffer.alloc(0);
  return new Promise(resolve => {
    const settle = (length: number) => {
      clearTimeout(timer);
      stdin.off('readable', read);
      if (text.length > length) stdin.unshift(text.subarray(length));
      resolve(length > 0 ? text.subarray(0, length) : undefined);
    };
    const read = () => {
      for (let end = -1; end < 0; ) {
        const chunk: Buffer | null = stdin.read();
        if (!chunk) return;
        text = Buffer.concat([text, chunk]);
        end = text.indexOf('\n');
        if (end >= 0) settle(end + 1);
      }
    };
    const timer = setTimeout(settle, PATIENCE_MS, 0);
    stdin.on('readable', read);
  });
}

/** Nothing for all but a sound `initialize`: the agent tells clients what is wrong with a request. */
function readRequestId(line: Buffer): unknown {
  try {
    const { id, method, params } = JSON.parse(line.toString('utf8'));
    const { protocolVersion, clientCapabilities = {} } = params;
    const isSound = typeof protocolVersion === 'number' && isRecord(clientCapabilities);
    return method === 'initialize' && isSound ? id : undefined;
  } catch {
    return undefined;
  }
}

const PATIENCE_MS = 20;
