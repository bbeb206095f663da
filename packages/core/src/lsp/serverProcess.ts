/** The process of a language server, from its start to all that it leaves behind. */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import spawn from 'cross-spawn';
import { createDebugLogger } from '../log/debugLogger.ts';
import {
  activeChildProcesses,
  endProcessGroup,
  releaseCommand,
} from '../shell/execution/runningProcesses.ts';
import { getErrorMessage, hasErrorCode } from '../utils/errors/errors.ts';
import { cutTextStart } from '../utils/text/formatters.ts';
import { sanitizeMultilineForDisplay } from '../utils/text/sanitizeText.ts';
import { raceStartupAbort } from './abortableWaits.ts';
import type { LspServerConfig } from './lspTypes.ts';
import { buildCommandProbeEnv, buildProcessEnv, resolveServerCommand } from './serverCommand.ts';

/** What is known of a server's process, also after its end. */
export interface LspProcessDiagnostics {
  exitCode?: number | null;
  signal?: NodeJS.Signals | null;
  /** The end of what it wrote to its error output, which mostly says why it does not work. */
  errorOutput: string;
}

/** Fails only when there is no such command: many servers don't know the option. */
export async function probeCommand(config: LspServerConfig, signal: AbortSignal): Promise<void> {
  const command = resolveServerCommand(config);
  const child = spawn(command, ['--version'], {
    cwd: config.workspaceFolder,
    env: buildCommandProbeEnv(config.env),
    stdio: 'ignore',
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
  const end = () => endProcess(child, PROBE_GRACE_MS);
  const timer = setTimeout(end, PROBE_LIMIT_MS);
  if (child.pid !== undefined) activeChildProcesses.add(child.pid);
  try {
    await raceStartupAbort(once(child, 'exit'), signal);
  } catch (error) {
    if (hasErrorCode(error, 'ENOENT')) {
      throw new Error(`command not found: ${command} (started in ${config.workspaceFolder})`);
    }
    if (signal.aborted) {
      end();
      throw error;
    }
    log.debug(`${command} --version failed:`, error);
  } finally {
    clearTimeout(timer);
    if (child.pid !== undefined) releaseCommand(child.pid);
  }
}

export function startProcess(
  name: string,
  config: LspServerConfig,
): { process: ChildProcess; diagnostics: LspProcessDiagnostics } {
  const child = spawn(resolveServerCommand(config), config.args ?? [], {
    cwd: config.workspaceFolder,
    env: buildProcessEnv(config.env),
    stdio: config.transport === 'stdio' ? 'pipe' : ['ignore', 'ignore', 'pipe'],
    // A group of its own: the keys that end a program in the terminal are not meant for it, and
    // whatever it starts can be ended with it.
    detached: process.platform !== 'win32',
    windowsHide: true,
  });
  const diagnostics: LspProcessDiagnostics = { errorOutput: '' };
  const { pid } = child;
  if (pid !== undefined) activeChildProcesses.add(pid);
  child.on('error', error => log.warn(`LSP server ${name}:`, error));
  child.stderr?.on('error', () => {});
  child.stderr?.on('data', chunk => {
    const text = String(chunk);
    diagnostics.errorOutput = cutTextStart(diagnostics.errorOutput + text, ERROR_OUTPUT_CHARS);
    log.debug(`[${name}] ${cutTextStart(text.trimEnd(), ERROR_OUTPUT_CHARS)}`);
  });
  child.once('exit', (exitCode, signal) => {
    Object.assign(diagnostics, { exitCode, signal });
    // What it has started would work on without a purpose.
    if (pid !== undefined) endProcess(child, CHILDREN_GRACE_MS);
  });
  return { process: child, diagnostics };
}

/** Ends a process with all that it has started. */
export function endProcess(child: ChildProcess, graceMs: number): void {
  if (child.pid === undefined) return;
  endProcessGroup(child.pid, { graceMs, killDirectly: () => child.kill('SIGKILL') });
  activeChildProcesses.delete(child.pid);
}

export interface ExitWatcher {
  /** Rejects when the process ends. */
  failure: Promise<never>;
  dispose(): void;
}

export function watchExit(
  child: ChildProcess,
  explain: (code: number | null, signal: NodeJS.Signals | null) => string,
): ExitWatcher {
  let onExit: (code: number | null, signal: NodeJS.Signals | null) => void = () => {};
  const failure = new Promise<never>((_, reject) => {
    onExit = (code, signal) => reject(new Error(explain(code, signal)));
    if (hasExited(child)) onExit(child.exitCode, child.signalCode);
    else child.once('exit', onExit);
  });
  // A caller that no longer waits has learned it in another way.
  failure.catch(() => {});
  return { failure, dispose: () => child.off('exit', onExit) };
}

export function hasExited({ exitCode, signalCode }: ChildProcess): boolean {
  return exitCode !== null || signalCode !== null;
}

/** Why a server does not work, with what it has written last. */
export function explainFailure(error: unknown, diagnostics?: LspProcessDiagnostics): Error {
  const lines = sanitizeMultilineForDisplay(diagnostics?.errorOutput ?? '')
    .trim()
    .split('\n')
    .slice(-ERROR_LINES);
  const output = lines.join('\n').trim();
  const message = getErrorMessage(error);
  return new Error(output ? `${message}\nIt wrote last: ${output}` : message, { cause: error });
}

const PROBE_LIMIT_MS = 1_000;
const PROBE_GRACE_MS = 200;
const CHILDREN_GRACE_MS = 500;
const ERROR_OUTPUT_CHARS = 4_000;
const ERROR_LINES = 5;
const log = createDebugLogger('LSP');
