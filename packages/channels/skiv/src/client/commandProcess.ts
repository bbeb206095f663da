import { execFile } from 'node:child_process';
import { readMember } from '@tarn-code/core/utils/json/members';
import { skivProcessEnvironment } from './processEnvironment.ts';

export interface SkivProcessResult {
  stdout: string;
  stderr: string;
}

/**
 * "not_run": the program could not be started. "refused": it has said no, and would say it again. "unknown": what
 * was wanted may have been done.
 */
export type SkivOutcome = 'not_run' | 'refused' | 'unknown';

export class SkivCommandError extends Error {
  override readonly name = 'SkivCommandError';
  readonly outcome: SkivOutcome;

  constructor(message: string, outcome: SkivOutcome) {
    super(message);
    this.outcome = outcome;
  }
}

/** Runs a short command line to its end. */
export function runSkivProcess(
  executable: string,
  args: readonly string[],
  signal?: AbortSignal,
): Promise<SkivProcessResult> {
  return new Promise((resolve, reject) => {
    const options = {
      env: skivProcessEnvironment(),
      encoding: 'utf8',
      windowsHide: true,
      maxBuffer: SKIV_MAX_OUTPUT_BYTES,
      timeout: SKIV_PROCESS_TIMEOUT_MS,
      ...(signal && { signal }),
    } as const;
    const child = execFile(executable, args, options, (error, stdout, stderr) => {
      clearTimeout(killing);
      if (!error) return resolve({ stdout, stderr });
      const code = readMember(error, 'code');
      const told = typeof code === 'string' || typeof code === 'number' ? ` (${code})` : '';
      reject(new SkivCommandError(`SKIV command failed${told}.`, classifySkivCommandFailure(code)));
    });
    // It has ignored the first signal.
    const killing = setTimeout(() => {
      if (child.exitCode === null) child.kill('SIGKILL');
    }, SKIV_PROCESS_TIMEOUT_MS + SKIV_PROCESS_FORCE_KILL_DELAY_MS).unref();
    // It has nothing to ask anybody.
    child.stdin?.on('error', () => {}).end();
  });
}

function classifySkivCommandFailure(code: unknown): SkivOutcome {
  if (typeof code === 'number') return 'refused';
  // Names of the system, such as ENOENT. Those of Node.js begin with ERR_, and tell of a program that has run.
  return typeof code === 'string' && /^E(?!RR_)[A-Z0-9]+$/.test(code) ? 'not_run' : 'unknown';
}

const SKIV_MAX_OUTPUT_BYTES = 10 * 1024 * 1024;
const SKIV_PROCESS_TIMEOUT_MS = 60_000;
const SKIV_PROCESS_FORCE_KILL_DELAY_MS = 5_000;
