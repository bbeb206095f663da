import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { Socket } from 'node:net';
import { dirname } from 'node:path';
import { StringDecoder } from 'node:string_decoder';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { scrubChildEnvironment } from '../../runtime/envKeys.ts';
import { hideUsedKeys, hideUsedKeysIn } from '../../secrets/usedKeys.ts';
import type { ShellSession } from '../../shell/execution/executionTypes.ts';
import {
  getShellConfiguration,
  type ShellConfiguration,
} from '../../shell/execution/shellConfiguration.ts';
import { buildShellEnvironment } from '../../shell/execution/shellEnvironment.ts';
import type { ProgramStart } from '../../shell/execution/untrustedStart.ts';
import { normalizeError } from '../../utils/errors/errors.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { assertHasPipes } from '../../utils/process/childPipes.ts';
import type {
  CommandHookConfig,
  HookEventName,
  HookExecutionResult,
  HookInput,
  HookOutput,
} from '../hookTypes.ts';
import { LeftBehindError, SURVIVING_HOOK_TIMEOUT_EXIT_CODE } from '../survivingHooks.ts';
import {
  startActivePosixHookProcess,
  terminateHookProcessTree,
  unregisterActivePosixHookProcess,
} from './hookProcessTree.ts';
import {
  EXIT_CODE_SUCCESS,
  getHookTimeout,
  HookCancelledError,
  HookTimeoutError,
  isCutAnswer,
  readExit,
  TOO_LONG_ANSWER,
} from './hookResults.ts';

/** Bytes that are kept of standard output and of standard error, each. */
export const MAX_OUTPUT_LENGTH = 1_048_576;
export const HOOK_CHILD_CLOSE_WAIT_MS = 1_000;

/**
 * Runs one hook in a shell. It gets the event as JSON on its standard input. Never fails: whatever
 * happens becomes a result.
 */
export async function executeCommandHook(
  hook: CommandHookConfig,
  eventName: HookEventName,
  input: HookInput,
  session: ShellSession | undefined,
  startTime = Date.now(),
  signal?: AbortSignal,
  start: ProgramStart = { folder: input.cwd, variables: {} },
): Promise<HookExecutionResult> {
  const texts = { stdout: new KeptText('stdout'), stderr: new KeptText('stderr') };
  const finish = (
    ending: Pick<HookExecutionResult, 'success'> & Partial<HookExecutionResult>,
  ): HookExecutionResult => ({
    hookConfig: hook,
    eventName,
    stdout: texts.stdout.read(),
    stderr: texts.stderr.read(),
    duration: Date.now() - startTime,
    ...ending,
  });
  if (signal?.aborted) return finish({ success: false, error: new HookCancelledError() });

  let run: RunningHook;
  try {
    run = startHook(hook, input, start, session, texts);
  } catch (error) {
    return finish({ success: false, error: normalizeError(error) });
  }
  const timeout = getHookTimeout(hook);
  const end = await waitForEnd(run, timeout, signal);
  switch (end.kind) {
    case 'failed':
      run.release();
      return finish({ success: false, error: end.error });
    case 'exited': {
      // What the hook leaves running in the background may hold its pipes for hours.
      await waitAtMost(run.closed, HOOK_CHILD_CLOSE_WAIT_MS);
      const wasOurs = run.release();
      if (end.exitCode === null) {
        // A guard that is ended with this process must not let the guarded action slip through.
        if (!wasOurs) return finish({ success: false, ...ENDED_WITH_US });
        const error = new Error(`Hook was ended by ${end.signal}`);
        return finish({ success: false, error });
      }
      const { exitCode } = end;
      const said = [texts.stdout.readAsWritten(), texts.stderr.readAsWritten()] as const;
      if (exitCode === EXIT_CODE_SUCCESS && isCutAnswer(said[0], texts.stdout.isCut)) {
        const output = TOO_LONG_ANSWER;
        return finish({ exitCode, success: false, outcome: 'blocking', output });
      }
      const { output, ...verdict } = readExit(hook, eventName, exitCode, ...said);
      return finish({ exitCode, ...verdict, ...(output && { output: hideKeysOfAnswer(output) }) });
    }
    default: {
      await terminateHookProcessTree(run.child);
      if (!(await waitAtMost(run.closed, HOOK_CHILD_CLOSE_WAIT_MS))) {
        log.warn(
          `Hook process ${run.child.pid ?? 'unknown'} did not close within ${HOOK_CHILD_CLOSE_WAIT_MS}ms after cancellation; destroying streams`,
        );
        for (const stream of run.child.stdio) stream?.destroy();
      }
      run.release();
      if (end.kind === 'timed_out') {
        return finish({ success: false, error: new HookTimeoutError(timeout) });
      }
      const cause: unknown = signal?.reason;
      if (!(cause instanceof LeftBehindError)) {
        return finish({ success: false, error: new HookCancelledError() });
      }
      const exitCode = SURVIVING_HOOK_TIMEOUT_EXIT_CODE;
      return finish({ success: false, error: cause, exitCode });
    }
  }
}

/**
 * The arguments of a call stay as the hook gave them. With a mask in the place of a key, the call would do something
 * else and report a success.
 */
function hideKeysOfAnswer(output: HookOutput): HookOutput {
  const { hookSpecificOutput: specific, ...rest } = output;
  if (!specific) return hideUsedKeysIn(output);
  const { decision } = specific;
  return {
    ...hideUsedKeysIn(rest),
    hookSpecificOutput: {
      ...hideKeysBesideArguments(specific),
      ...(isRecord(decision) && { decision: hideKeysBesideArguments(decision) }),
    },
  };
}

function hideKeysBesideArguments(answer: Record<string, unknown>): Record<string, unknown> {
  const { updatedInput, ...rest } = answer;
  return { ...hideUsedKeysIn(rest), ...(updatedInput !== undefined && { updatedInput }) };
}

const ENDED_WITH_US = {
  outcome: 'blocking',
  output: { decision: 'deny', reason: 'The program ended before the hook had judged this.' },
} as const;

interface RunningHook {
  child: ChildProcess;
  closed: Promise<unknown>;
  /** False when the end of this process has ended the hook. */
  release(): boolean;
}

function startHook(
  hook: CommandHookConfig,
  input: HookInput,
  { folder, variables }: ProgramStart,
  session: ShellSession | undefined,
  texts: { stdout: KeptText; stderr: KeptText },
): RunningHook {
  const record = `${JSON.stringify(input)}\n`;
  const { executable, args, isVerbatim } = getHookStart(hook);
  const options = {
    cwd: findExistingFolder(folder),
    // The hook's own variables can't bring back what no child may have.
    env: scrubChildEnvironment(buildShellEnvironment({}, session), { ...hook.env, ...variables }),
    detached: process.platform !== 'win32',
    windowsHide: true,
    windowsVerbatimArguments: isVerbatim,
    stdio: 'pipe',
  } as const satisfies SpawnOptions;
  const start = () => spawn(executable, args, options);
  const hasGroup = process.platform !== 'win32';
  const child = hasGroup ? startActivePosixHookProcess(start) : start();
  assertHasPipes(child);
  const { pid, stdin, stdout, stderr } = child;
  stdout.on('data', chunk => texts.stdout.add(chunk));
  stderr.on('data', chunk => texts.stderr.add(chunk));
  // A hook may end without reading what it is told.
  for (const stream of [stdin, stdout, stderr]) stream.on('error', () => {});
  stdin.end(record);
  return {
    child,
    closed: new Promise(resolve => child.once('close', resolve)),
    release() {
      // A program that still writes must not fail for want of a reader, nor keep this process alive.
      for (const stream of [stdin, stdout, stderr]) if (stream instanceof Socket) stream.unref();
      return hasGroup && pid !== undefined ? unregisterActivePosixHookProcess(pid) : true;
    },
  };
}

/** A command may have removed the session's folder, and must not get rid of the guards with it. */
function findExistingFolder(path: string): string {
  let folder = path;
  while (!existsSync(folder) && dirname(folder) !== folder) folder = dirname(folder);
  return folder;
}

function getHookStart(hook: CommandHookConfig) {
  const { executable, argsPrefix, shell } = getShellConfigForHook(hook);
  const isVerbatim = shell === 'cmd';
  return {
    executable,
    args: [...argsPrefix, isVerbatim ? `"${hook.command}"` : hook.command],
    isVerbatim,
  };
}

export function getShellConfigForHook(
  { shell }: Pick<CommandHookConfig, 'shell'>,
  platformShell: ShellConfiguration = getShellConfiguration(),
): ShellConfiguration {
  if (!shell) return platformShell;
  if (shell === 'powershell') return { executable: shell, argsPrefix: ['-Command'], shell };
  const executable = platformShell.shell === 'bash' ? platformShell.executable : 'bash';
  return { executable, argsPrefix: ['-c'], shell: 'bash' };
}

type HookEnd =
  | { kind: 'exited'; exitCode: number | null; signal: NodeJS.Signals | null }
  | { kind: 'failed'; error: Error }
  | { kind: 'timed_out' }
  | { kind: 'cancelled' };

/** Whatever comes first counts. */
function waitForEnd(
  { child }: RunningHook,
  timeout: number,
  signal: AbortSignal | undefined,
): Promise<HookEnd> {
  return new Promise(resolve => {
    const finish = (end: HookEnd) => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', cancel);
      resolve(end);
    };
    const cancel = () => finish({ kind: 'cancelled' });
    const timer = setTimeout(() => finish({ kind: 'timed_out' }), timeout);
    signal?.addEventListener('abort', cancel, { once: true });
    child.on('error', error => finish({ kind: 'failed', error }));
    child.once('exit', (exitCode, name) => finish({ kind: 'exited', exitCode, signal: name }));
  });
}

/** Whether it came in time. */
function waitAtMost(event: Promise<unknown>, ms: number): Promise<boolean> {
  return new Promise(resolve => {
    const timer = setTimeout(() => resolve(false), ms);
    void event.then(() => {
      clearTimeout(timer);
      resolve(true);
    });
  });
}

/** The beginning of a stream. The rest is read and dropped, so that the hook isn't held up. */
class KeptText {
  private readonly name: string;
  private readonly chunks: Buffer[] = [];
  private room = MAX_OUTPUT_LENGTH;
  isCut = false;

  constructor(name: string) {
    this.name = name;
  }

  add(chunk: Buffer): void {
    this.isCut ||= chunk.length > this.room;
    if (this.room === 0) return;
    if (this.isCut) {
      log.warn(`Hook ${this.name} exceeded max length (${MAX_OUTPUT_LENGTH} bytes), truncating`);
    }
    const kept = chunk.subarray(0, this.room);
    this.chunks.push(kept);
    this.room -= kept.length;
  }

  /** The model may read it, so it is treated like the output of any command. */
  read(): string {
    return hideUsedKeys(this.readAsWritten());
  }

  /** Decoded at once, since a character may lie in two chunks; half a one at the end is dropped. */
  readAsWritten(): string {
    return new StringDecoder('utf8').write(Buffer.concat(this.chunks));
  }
}

const log = createDebugLogger('TRUSTED_HOOKS');
