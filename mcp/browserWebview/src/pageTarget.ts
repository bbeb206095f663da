import { connect } from 'node:net';
import { dechunk } from './chunkedBody.ts';

export interface Endpoint {
  host: string;
  port: number;
}

interface Target {
  id: string;
  type: string;
  /** Of a web view a JSON text that tells, among other things, whether it is visible. */
  description?: string;
}

const ANSWER_TIMEOUT_MS = 8000;

/** The WebSocket address of the page that the user sees. */
export async function findPageAddress({ host, port }: Endpoint): Promise<string> {
  const targets: Target[] = JSON.parse(await getText({ host, port }, '/json/list'));
  const pages = targets.filter(({ type }) => type === 'page');
  const page = pages.find(isVisible) ?? pages[0];
  if (!page) throw new Error('No page is open');
  // The address in the list is written for another host when the endpoint is forwarded.
  return `ws://${joinAddress({ host, port })}/devtools/page/${page.id}`;
}

export function joinAddress({ host, port }: Endpoint): string {
  return `${host}:${port}`;
}

function isVisible({ description }: Target): boolean {
  return /"visible"\s*:\s*true/.test(description ?? '');
}

/** Reads what the endpoint sends as it is: that of a web view keeps to HTTP only roughly. */
function getText(endpoint: Endpoint, path: string): Promise<string> {
  return new Promise((resolve, reject) => {
    const socket = connect(endpoint);
    const pieces: Buffer[] = [];
    const finish = () => {
      const body = readBody(Buffer.concat(pieces));
      if (body) resolve(body.toString());
      else reject(new Error('The answer is not complete'));
      socket.destroy();
    };
    socket.setTimeout(ANSWER_TIMEOUT_MS, finish);
    socket.on('connect', () => {
      const host = joinAddress(endpoint);
      socket.write(`GET ${path} HTTP/1.1\r\nHost: ${host}\r\nConnection: close\r\n\r\n`);
    });
    socket.on('data', piece => {
      pieces.push(piece);
      if (isComplete(Buffer.concat(pieces))) finish();
    });
    socket.on('end', finish);
    socket.on('error', reject);
  });
}

function readBody(answer: Buffer): Buffer | undefined {
  const { headers, body } = splitAnswer(answer);
  if (!headers) return undefined;
  return isChunked(headers) ? dechunk(body) : body;
}

/** Some endpoints leave the connection open after their answer. */
function isComplete(answer: Buffer): boolean {
  const { headers, body } = splitAnswer(answer);
  if (!headers) return false;
  if (isChunked(headers)) return /(?:^|\r\n)0\r\n\r\n$/.test(body.toString('latin1'));
  const [, length] = /^content-length:\s*(\d+)/im.exec(headers) ?? [];
  return length !== undefined && body.length >= Number(length);
}

function splitAnswer(answer: Buffer): { headers?: string; body: Buffer } {
  const end = answer.indexOf('\r\n\r\n');
  if (end < 0) return { body: answer };
  return { headers: answer.toString('latin1', 0, end), body: answer.subarray(end + 4) };
}

function isChunked(headers: string): boolean {
  return /^transfer-encoding:.*chunked/im.test(headers);
}
