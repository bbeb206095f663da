// What the client library of the daemon weighs, and what reading events by it costs.
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { DaemonClient } from '../packages/cli/src/daemonClient/daemonClient.ts';
import { tarnProgram } from '../packages/testkit/src/projectFolder.ts';

const ROUNDS = 41;
/**
 * The event of 5 MB thus arrives in more than 300 pieces, which the client has to put together.
 */
const PIECE_BYTES = 16_384;

/**
 * Reads the built library beside the program, so a build has to come first, or this throws.
 */
const library = readFileSync(join(dirname(tarnProgram), 'dist', 'client.mjs'));
const [size, packed] = [library.length, gzipSync(library).length].map(toKilobytes);
console.log(`daemon client    ${size} KB, ${packed} KB compressed  (goal: 60, 20)`);

/**
 * The blank line ends a frame. JSON.stringify writes line breaks in the text as \n, so the data
 * stays on one line.
 */
const toFrame = (id: number, text: string) => {
  const data = JSON.stringify({ id, v: 1, type: 'session_update', data: { text }, _meta: {} });
  return `id: ${id}\nevent: session_update\ndata: ${data}\n\n`;
};
const large = toFrame(1, 'A line of text with "quotes".\n'.repeat(160_000));
/**
 * The first brace begins the data, as the lines before it have none. The line breaks left at the
 * end don't disturb JSON.parse.
 */
const largeJson = large.slice(large.indexOf('{'));
await compare('event of 5 MB', 3, new TextEncoder().encode(large), 'JSON.parse', async () => {
  JSON.parse(largeJson);
});

const events = Array.from({ length: 10_000 }, (_, index) => toFrame(index + 1, 'some words'));
const smallBytes = new TextEncoder().encode(events.join(''));
await compare('10,000 events', 1.5, smallBytes, 'a plain reading', async () => {
  const text = await new Response(toBody(smallBytes)).text();
  // The text ends with a blank line, so the last part of the split is empty and is passed over.
  // The 6 is the length of "data: ".
  for (const frame of text.split('\n\n')) {
    if (frame) JSON.parse(frame.slice(frame.indexOf('data: ') + 6));
  }
});

/** The two take turns, so that other work on the machine slows both. */
async function compare(
  name: string,
  goal: number,
  body: Uint8Array,
  rival: string,
  runRival: () => Promise<void>,
): Promise<void> {
  const own: number[] = [];
  const others: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    own.push(await measure(() => readByClient(body)));
    others.push(await measure(runRival));
  }
  const ratio = (median(own) / median(others)).toFixed(2);
  console.log(
    `${name.padEnd(16)} ${median(own).toFixed(0).padStart(5)} ms  x ${ratio}  (goal: ${goal} times ${rival})`,
  );
}

async function readByClient(body: Uint8Array): Promise<void> {
  // The fetch given here answers from memory, so no network is in the time.
  const client = new DaemonClient({ baseUrl: '', fetch: async () => new Response(toBody(body)) });
  let count = 0;
  // The loop ends when the body closes. The count shows that events really came through, since
  // reading nothing would look very quick.
  for await (const _event of client.subscribeEvents('s')) count++;
  if (count === 0) throw new Error('No event has come.');
}

function toBody(bytes: Uint8Array): ReadableStream<Uint8Array> {
  let start = 0;
  return new ReadableStream({
    // Gives one piece whenever the reader wants more. A piece is a view and no copy, and subarray
    // stops at the end, so the last one may be shorter.
    pull(controller) {
      if (start >= bytes.length) return controller.close();
      controller.enqueue(bytes.subarray(start, start + PIECE_BYTES));
      start += PIECE_BYTES;
    },
  });
}

async function measure(run: () => Promise<void>): Promise<number> {
  const startedAt = performance.now();
  await run();
  return performance.now() - startedAt;
}

function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
}

function toKilobytes(bytes: number): string {
  return (bytes / 1024).toFixed(1);
}
