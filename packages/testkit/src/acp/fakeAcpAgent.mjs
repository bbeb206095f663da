// An agent that does what its last argument says. See fakeAcpAgent.ts for what it can be told.
import { spawn } from 'node:child_process';
import { writeFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { setTimeout as delay } from 'node:timers/promises';

/** @typedef {{ id?: number | string, method?: string, params?: any, result?: unknown, error?: object }} Message */

/** @type {import('./fakeAcpAgent.ts').FakeAgentBehaviour} */
const behaviour = JSON.parse(process.argv.at(-1) ?? '{}');
/**
 * Without `onPrompt`, a prompt still brings one update of ten characters and then its answer.
 */
const { onPrompt = {} } = behaviour;

if (behaviour.failsWith) {
  console.error(behaviour.failsWith);
  process.exit(3);
}
if (behaviour.ignoresSigterm) {
  // A listener, even an empty one, replaces Node's default of ending the process on this signal.
  process.on('SIGTERM', () => {});
  // The end of its input doesn't end it either.
  setInterval(() => {}, 1_000);
}
if (behaviour.helper) {
  // `detached` puts the helper into a process group of its own, so a signal to the agent's group
  // doesn't reach it.
  const { pid } = spawn('sleep', ['600'], { detached: true, stdio: 'ignore' });
  writeFileSync(behaviour.helper, String(pid));
}

const WORK_CATEGORIES = [
  ...['prompt', 'goal', 'cron', 'notification'],
  ...['agent', 'shell', 'monitor', 'workflow', 'history'],
];
const CHUNK_BYTES = 100_000;
/**
 * Gives the session ids their numbers and is also what `only` is compared with, so the first
 * session is 1.
 */
let sessions = 0;
let loads = 0;
let busyTimes = behaviour.activeWork?.busyTimes ?? 0;
let questions = 0;
/** @type {Map<unknown, () => void>} */
const waiting = new Map();

/** @param {Message} message */
const toLine = message => `${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`;

/** @param {string} text */
async function write(text) {
  // A false result means that the buffer is full; waiting for `drain` keeps big outputs from
  // piling up in memory.
  if (!process.stdout.write(text))
    await new Promise(resolve => process.stdout.once('drain', resolve));
}

/** @param {string} sessionId @param {string} text */
const toUpdate = (sessionId, text) =>
  toLine({
    method: 'session/update',
    params: {
      sessionId,
      update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } },
    },
  });

/** @param {string} sessionId */
async function ask(sessionId) {
  const id = `question-${++questions}`;
  // Registered before the question is written, so that the answer finds its entry however fast it
  // comes.
  const answered = new Promise(resolve => waiting.set(id, () => resolve(undefined)));
  const params = { sessionId, toolCall: { toolCallId: id }, options: [] };
  await write(toLine({ id, method: 'session/request_permission', params }));
  await answered;
}

/** @param {import('./fakeAcpAgent.ts').FakeAgentFault} fault */
async function misbehave(fault) {
  if (fault === 'no JSON') return write('{"secret": oops\n');
  if (fault === 'unknown answer') return write(toLine({ id: 4711, result: 'secret' }));
  if (fault === 'one id twice') {
    const line = toLine({ id: 1, method: 'session/request_permission', params: {} });
    return write(line + line);
  }
  const piece = 'secret'.repeat(10_000);
  // No line feed ever follows and the loop has no end, so the prompt is never answered. The other
  // faults return, and the prompt goes on.
  for (;;) await write(piece);
}

/** @param {{ afterMs: number, only?: number }} lateness @param {number} count */
async function delayOnly({ afterMs, only }, count) {
  // With { afterMs: 50, only: 2 } the second call alone is late; without `only`, each one is.
  if (only === undefined || only === count) await delay(afterMs);
}

/** @type {Record<string, (params: any, id: unknown) => Promise<unknown>>} */
const methods = {
  initialize: async () => ({
    protocolVersion: 1,
    agentCapabilities: {},
    ...(behaviour.activeWork && {
      _meta: { 'tarn.daemon.activeWorkCategories': WORK_CATEGORIES },
    }),
  }),
  'tarn/status/ping': async () => ({ v: 1 }),
  'session/new': async (_, id) => {
    const sessionId = `session-${++sessions}`;
    const { newSession, updatesWithNewSession = 0 } = behaviour;
    if (newSession === 'never') return new Promise(() => {});
    if (newSession) await delayOnly(newSession, sessions);
    const updates = Array.from({ length: updatesWithNewSession }, (_, n) =>
      toUpdate(sessionId, `${n}`),
    );
    // One write puts the answer and the updates together, answer first. Returning undefined then
    // keeps the main loop from answering again.
    await write(toLine({ id: Number(id), result: { sessionId } }) + updates.join(''));
    return undefined;
  },
  'session/load': async ({ sessionId }) => {
    loads++;
    await write(toUpdate(sessionId, `load ${loads}`));
    if (behaviour.loadSession) await delayOnly(behaviour.loadSession, loads);
    return {};
  },
  'tarn/control/session/close': async ({ ifIdle }) => {
    await delay(behaviour.activeWork?.closeAfterMs ?? 0);
    if (!ifIdle) return {};
    // With `busyTimes` 2, two closings with `ifIdle` are refused and the third succeeds. A closing
    // without `ifIdle` leaves the count alone.
    return busyTimes-- > 0 ? { closed: false, holds: [] } : { closed: true };
  },
  'session/prompt': async ({ sessionId }) => {
    if (onPrompt.dies) process.exit(9);
    if (onPrompt.says) await misbehave(onPrompt.says);
    const { count, bytes = 10 } = onPrompt.updates ?? { count: 1 };
    const update = toUpdate(sessionId, 'x'.repeat(bytes));
    // Else writing them would take longer than reading them.
    const batch = Math.ceil(CHUNK_BYTES / update.length);
    // An update of 200 characters gives batches of 500, so 1,200 updates go out as 500, 500 and
    // 200. Rounding up keeps a batch at one or more, without which a very long update would never
    // let the loop end.
    for (let left = count; left > 0; left -= batch) {
      await write(update.repeat(Math.min(left, batch)));
    }
    // All questions are started before any is awaited, so they are open at the same time.
    const asked = Array.from({ length: onPrompt.questions ?? 0 }, () => ask(sessionId));
    await Promise.all(asked);
    const filler = 'x'.repeat(onPrompt.answerBytes ?? 0);
    return { stopReason: 'end_turn', _meta: { answered: asked.length, filler } };
  },
};

for (const [method, answers] of Object.entries(behaviour.answers ?? {})) {
  // Replaces a built-in method of the same name. Of [a, b] the calls get a, b, b and so on; an
  // empty list gives undefined, which sends no answer.
  methods[method] = async () => (answers.length > 1 ? answers.shift() : answers[0]);
}

for await (const line of createInterface({ input: process.stdin })) {
  /** @type {Message} */
  const { id, method, params } = JSON.parse(line);
  // A message without a method answers one of the agent's own questions; an unknown id is ignored.
  if (!method) waiting.get(id)?.();
  else if (id !== undefined) {
    const answer = methods[method];
    if (answer) {
      // Not awaited, because a prompt with questions ends only after their answers have been read
      // by this same loop.
      void answer(params, id).then(result => {
        if (result !== undefined) return write(toLine({ id, result }));
      });
    } else void write(toLine({ id, error: { code: -32601, message: `No method ${method}` } }));
  }
}
