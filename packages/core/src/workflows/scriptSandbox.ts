import { type ChildProcess, fork } from 'node:child_process';
import { realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { findWorkerFile } from '../runtime/workerFiles.ts';
import {
  type AgentAnswer,
  type AgentCall,
  parseFromSandbox,
  type ScriptSettings,
  STUCK_EXIT_CODE,
  type ToSandbox,
} from './sandboxMessages.ts';

/** What a script may ask for. */
export interface SandboxHost {
  /** Never fails. */
  callAgent(call: AgentCall): Promise<Omit<AgentAnswer, 'id'>>;
  startPhase(title: string): void;
  log(lines: readonly string[]): void;
}

export interface SandboxScript extends ScriptSettings {
  /** From `compileWorkflowScript`. */
  script: string;
  /** After so long without a sign of life the script is ended. */
  silenceLimitMs?: number;
}

/** Gives what the script returns. Fails when it fails, and when the signal ends it. */
export async function runInSandbox(
  { script, silenceLimitMs = SILENCE_LIMIT_MS, ...api }: SandboxScript,
  host: SandboxHost,
  signal: AbortSignal,
): Promise<unknown> {
  signal.throwIfAborted();
  const child = await startSandbox();
  const send = (message: ToSandbox) => {
    // It may have ended just now; the listener below tells how.
    if (child.connected) child.send(JSON.stringify(message), () => {});
  };
  // Not by the clock: while the whole machine sleeps, or is too busy for this process, no script answers.
  let silentPulses = 0;
  let calls = 0;
  const pulse = setInterval(() => {
    if (silentPulses >= LONGEST_SILENCE) return child.kill('SIGKILL');
    silentPulses += 1;
    send({ type: 'ping' });
  }, silenceLimitMs / LONGEST_SILENCE);
  try {
    return await new Promise((resolve, reject) => {
      signal.addEventListener('abort', () => reject(signal.reason), { once: true });
      child.on('error', reject);
      child.on('exit', (code, endedBy) => {
        const isSilent = code === STUCK_EXIT_CODE || silentPulses >= LONGEST_SILENCE;
        const isFull = endedBy === 'SIGABRT' || code === ABORT_EXIT_CODE;
        const reason = isSilent
          ? describeSilence(silenceLimitMs)
          : isFull
            ? OUT_OF_MEMORY
            : `The process of the script has ended by itself (${endedBy ?? code}).`;
        reject(new Error(reason));
      });
      child.on('message', text => {
        silentPulses = 0;
        const message = parseFromSandbox(String(text));
        if (!message) reject(new Error('The process of the script says what nobody understands.'));
        else if (message.type === 'done') resolve(message.result);
        else if (message.type === 'failed') reject(new Error(message.error));
        else if (message.type === 'phase') host.startPhase(message.title);
        else if (message.type === 'logs') host.log(message.lines);
        else if (message.type === 'agent') {
          const { id } = message;
          // The script is told so before; this is for one that gets around it.
          if (++calls > api.maxAgents)
            return reject(new Error('The script calls too many agents.'));
          void host.callAgent(message).then(answer => send({ type: 'answer', id, ...answer }));
        }
      });
      send({ type: 'start', script, api, callLimitMs: silenceLimitMs });
    });
  } finally {
    clearInterval(pulse);
    child.kill('SIGKILL');
  }
}

async function startSandbox(): Promise<ChildProcess> {
  // Node.js follows links before it looks at what may be read.
  const file = await realpath(await findWorkerFile('workflowSandbox'));
  const permission = process.allowedNodeEnvironmentFlags.has('--permission')
    ? '--permission'
    : '--experimental-permission';
  return fork(file, [], {
    execArgv: [
      permission,
      `--allow-fs-read=${file}`,
      `--max-old-space-size=${MEMORY_LIMIT_MB}`,
      '--disallow-code-generation-from-strings',
    ],
    env: {},
    // What a crash leaves must not lie between the user's files.
    cwd: tmpdir(),
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
}

const SILENCE_LIMIT_MS = 30_000;
/** In pulses. */
const LONGEST_SILENCE = 10;
const MEMORY_LIMIT_MB = 256;
/** How Node.js ends when there is no memory left, where that is no signal. */
const ABORT_EXIT_CODE = 134;
const OUT_OF_MEMORY = `The script was ended: it needs more than ${MEMORY_LIMIT_MB} MB of memory.`;

function describeSilence(limitMs: number): string {
  return `The script was ended: it did not answer for ${limitMs / 1000} seconds. It may hold a loop that never ends.`;
}
