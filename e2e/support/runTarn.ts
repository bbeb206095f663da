/*
 * Starts the built program as a child process with pipes instead of a terminal and gathers what it
 * prints. The caller gets the process at once, to write to it or signal it while it runs, and a
 * promise for how it ended. A program that fails still resolves that promise; only an error event
 * of the process, such as a failed start, rejects it.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import type { TestHome } from '@tarn-code/testkit/homes/createTestHome';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';

export interface TarnRun {
  process: ChildProcessWithoutNullStreams;
  ended: Promise<TarnResult>;
}

export interface TarnResult {
  code: number | null;
  signal: NodeJS.Signals | null;
  stdout: string;
  stderr: string;
}

export interface TarnRunOptions {
  home: TestHome;
  env?: Record<string, string>;
  /** What is piped in. Null leaves the pipe open and empty. */
  input?: string | null;
  /** Else the project. */
  cwd?: string;
}

/** Runs the built program as a script would, with pipes on all sides. */
export function startPipedTarn(
  programArguments: string[],
  { home, env, input = '', cwd = home.project }: TarnRunOptions,
): TarnRun {
  const child = spawn(process.execPath, [tarnProgram, ...programArguments], {
    cwd,
    env: { ...home.env, ...env },
  });
  // The default empty string ends the input at once.
  if (input !== null) child.stdin.end(input);
  const output = { stdout: '', stderr: '' };
  for (const name of ['stdout', 'stderr'] as const) {
    child[name].setEncoding('utf8').on('data', (text: string) => {
      output[name] += text;
    });
  }
  const ended = new Promise<TarnResult>((resolve, reject) => {
    child.once('error', reject);
    // Unlike `exit`, `close` waits for the output streams to end, so both texts are complete when
    // copied.
    child.once('close', (code, signal) => resolve({ code, signal, ...output }));
  });
  return { process: child, ended };
}

export function runTarn(programArguments: string[], options: TarnRunOptions): Promise<TarnResult> {
  return startPipedTarn(programArguments, options).ended;
}
