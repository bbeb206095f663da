/**
 * A process of its own for one workflow script: a script that hangs, fills the memory or breaks out of
 * its context then finds neither the session nor the user's files. Only text comes in and goes out.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import vm from 'node:vm';
import { type FromSandbox, STUCK_EXIT_CODE, type ToSandbox } from './sandboxMessages.ts';
import { closeContext, closeOuterRealm } from './sandboxWalls.ts';
import { createScriptApi, type Host } from './scriptApi.ts';

const MAX_MESSAGE_CHARS = 16 * 1024 * 1024;
const MAX_KEPT_LINES = 100;
const LINES_DELAY_MS = 50;
const STUCK_AFTER_MS = 1_000;

closeOuterRealm();
process.on('disconnect', () => process.exit());
// A call without `await` fails by itself, and stands in the report.
process.on('unhandledRejection', () => {});
process.on('message', (text: string) => take(JSON.parse(text)));

const flows = new AsyncLocalStorage<unknown>();
// With microtasks of its own, the context is left only when the script waits for something.
const context = vm.createContext(Object.create(null), {
  codeGeneration: { strings: false, wasm: false },
  microtaskMode: 'afterEvaluate',
});
const goOn = new vm.Script('0');
let callLimitMs = 0;
let api: ReturnType<typeof createScriptApi> | undefined;
let lines: string[] = [];
let stuckTimer: NodeJS.Timeout | undefined;

function take(message: ToSandbox): void {
  if (message.type === 'ping') {
    send({ type: 'pong' });
    return;
  }
  if (message.type === 'answer') {
    api?.take(JSON.stringify(message));
    goOnWithScript();
    return;
  }
  callLimitMs = message.callLimitMs;
  enter(new vm.Script(`(${closeContext})()`));
  const create: typeof createScriptApi = enter(new vm.Script(`(${createScriptApi})`));
  api = create(host, JSON.stringify(message.api));
  const body = enter(new vm.Script(message.script, { filename: message.api.fileName }));
  api.run(body);
  goOnWithScript();
}

function goOnWithScript(): void {
  enter(goOn);
  clearTimeout(stuckTimer);
  stuckTimer = setTimeout(() => {
    enter(goOn);
    if (!api?.isStuck()) return;
    sendLines();
    send({ type: 'failed', error: 'The script waits for something that never comes.' });
  }, STUCK_AFTER_MS);
}

/** Also ends a script that spins when there is no session any more that could end it. */
function enter(script: vm.Script) {
  try {
    return script.runInContext(context, { timeout: callLimitMs });
  } catch {
    process.exit(STUCK_EXIT_CODE);
  }
}

const host: Host = (operation, value, work) => {
  if (operation === 'flow') return flows.getStore();
  if (operation === 'run') return void flows.run(value, () => work?.());
  if (typeof value !== 'string') return undefined;
  if (value.length > MAX_MESSAGE_CHARS) {
    return send({
      type: 'failed',
      error: 'The script wants to hand over more than 16 MB at once.',
    });
  }
  const message: FromSandbox = JSON.parse(value);
  if (message.type === 'log') return keepLine(message.line);
  sendLines();
  return send(message);
};

/** A script may write more lines in a moment than a front end could take. Only the last ones are kept. */
function keepLine(line: string): void {
  if (lines.length === 0) setTimeout(sendLines, LINES_DELAY_MS);
  lines.push(line);
  if (lines.length > MAX_KEPT_LINES) lines.shift();
}

function sendLines(): void {
  if (lines.length > 0) send({ type: 'logs', lines });
  lines = [];
}

function send(message: FromSandbox): void {
  process.send?.(JSON.stringify(message));
}
