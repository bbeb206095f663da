import {
  type ChildProcess,
  type ExecFileException,
  type ExecFileOptions,
  execFile,
} from 'node:child_process';
import { accessSync, constants } from 'node:fs';
import { normalizeError } from '../errors/errors.ts';

export interface ExecResult {
  stdout: string;
  stderr: string;
  code: number;
}

export interface ExecCommandOptions extends ExecFileOptions {
  /** A program that fails gives its output and exit code instead of an error. */
  preserveOutputOnError?: boolean;
}

/** Runs a program without a shell. */
export function execCommand(
  executable: string,
  args: readonly string[],
  { preserveOutputOnError = false, ...options }: ExecCommandOptions = {},
): Promise<ExecResult> {
  return new Promise((resolve, reject) => {
    const settings = { windowsHide: true, ...options, encoding: 'utf8' } as const;
    const child = execFile(executable, args, settings, (failure, stdout, stderr) => {
      const hasStarted = child.pid !== undefined;
      const error = failure ?? (isCutOff(child) ? createCutOffError(executable) : null);
      if (!error) resolve({ stdout, stderr, code: 0 });
      else if (!preserveOutputOnError || !hasStarted)
        reject(Object.assign(error, { stdout, stderr }));
      else resolve({ stdout, stderr, code: typeof error.code === 'number' ? error.code : 1 });
    });
  });
}

/**
 * When this process was busy until the time limit, Node.js drops the output of a program that has ended well, and
 * reports success. No answer would then look like an empty one: no changes, no files.
 */
function isCutOff({ stdout, stderr }: ChildProcess): boolean {
  return [stdout, stderr].some(stream => stream !== null && !stream.readableEnded);
}

function createCutOffError(executable: string): ExecFileException {
  const error = new Error(`The output of ${executable} was not read within its time limit.`);
  return Object.assign(error, { killed: true });
}

export interface ResolvedCommand {
  /** Empty when there is no such program. */
  path: string;
  error?: Error;
}

/** Asks the platform's shell where a program lies. Never fails. */
export async function resolveCommandPath(command: string): Promise<ResolvedCommand> {
  try {
    if (process.platform === 'win32')
      return { path: await readProgramAnswer('where.exe', [command]) };
    // Android has no /bin/sh.
    const shell = process.platform === 'android' ? 'sh' : '/bin/sh';
    const path = await readProgramAnswer(shell, ['-c', `command -v ${quoteForShell(command)}`]);
    if (path) accessSync(path, constants.X_OK);
    return { path };
  } catch (error) {
    return { path: '', error: normalizeError(error) };
  }
}

async function readProgramAnswer(program: string, args: string[]): Promise<string> {
  const { stdout, code } = await execCommand(program, args, { preserveOutputOnError: true });
  return code === 0 ? stdout.trim() : '';
}

export function quoteForShell(text: string): string {
  return `'${text.replaceAll("'", "'\\''")}'`;
}
