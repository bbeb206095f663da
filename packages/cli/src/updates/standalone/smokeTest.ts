import { execFile } from 'node:child_process';
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { VERSION_PATTERN } from '../managedInstallation.ts';
import { getEntryPath, getRuntimePath } from './installation.ts';

export interface CapturedRun {
  code: number;
  stdout: string;
  stderr: string;
}

/** Runs a program to its end. Fails when it can't be started, or was ended from outside. */
export function spawnAndCapture(
  program: string,
  args: readonly string[],
  timeoutMs: number,
): Promise<CapturedRun> {
  // This process may have been told which version to run.
  const { TARN_CODE_MANAGED_NPM_PIN: _pin, ...env } = process.env;
  return new Promise((done, reject) => {
    const options = { timeout: timeoutMs, killSignal: 'SIGKILL', windowsHide: true, env } as const;
    const child = execFile(program, args, options, (error, stdout, stderr) => {
      if (!error) return done({ code: 0, stdout, stderr });
      if (child.pid === undefined) return reject(error);
      if (error.killed || error.signal) return reject(new Error('Smoke test timed out'));
      done({ code: typeof error.code === 'number' ? error.code : 1, stdout, stderr });
    });
  });
}

/** Runs a new installation before it is used, and gives the version that it says it has. */
export async function smokeTest(
  newInstallDir: string,
  target: string,
  timeoutMs = 10_000,
): Promise<string> {
  const folder = resolve(newInstallDir);
  const runtime = getRuntimePath(folder, target);
  const entry = getEntryPath(folder);
  for (const [what, path] of [
    ['runtime', runtime],
    ['lib/cli.js', entry],
  ] as const) {
    if (!existsSync(path)) throw new Error(`Smoke test failed: ${what} is missing at ${path}`);
  }
  const { code, stdout, stderr } = await spawnAndCapture(runtime, [entry, '--version'], timeoutMs);
  if (code !== 0) {
    const reason = stderr.trim() && `: ${stderr.trim()}`;
    throw new Error(`Smoke test failed: new binary exited with code ${code}${reason}`);
  }
  const version = stdout.trim();
  if (!VERSION_PATTERN.test(version)) {
    throw new Error(`Smoke test failed: unexpected version output "${version}"`);
  }
  logger.debug(`Smoke test passed: ${version}`);
  return version;
}

const logger = createDebugLogger('UPDATE');
