import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { bundleScript } from '../../scripts/build/bundle.mjs';

/**
 * Makes a runnable `.mjs` of a small TypeScript program, so that a test can start it as a process
 * of its own: `spawn(process.execPath, [await buildScript('e2e/support/driver.ts')])`. The path is
 * taken from the project folder. Tests of several files may ask for the same program at once.
 */
export function buildScript(file: string): Promise<string> {
  return bundleScript(file);
}

/** Runs such a program to its end. Each line that it prints is a report in JSON. */
export async function runForReports<Report>(
  file: string,
  programArguments: readonly string[],
  options: { cwd: string; env: NodeJS.ProcessEnv; timeout?: number },
): Promise<Report[]> {
  const run = [await buildScript(file), ...programArguments];
  const { stdout } = await promisify(execFile)(process.execPath, run, options);
  const lines = stdout.split('\n').filter(Boolean);
  return lines.map(line => JSON.parse(line));
}
