import { type ExecFileOptions, execFile } from 'node:child_process';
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
    const child = execFile(executable, args, settings, (error, stdout, stderr) => {
      const hasStarted = child.pid !== undefined;
      if (!error) resolve({ stdout, stderr, code: 0 });
      else if (!preserveOutputOnError || !hasStarted)
        reject(Object.assign(error, { stdout, stderr }));
      else resolve({ stdout, stderr, code: typeof error.code === 'number' ? error.code : 1 });
    });
  });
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
