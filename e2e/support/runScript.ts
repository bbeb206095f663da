import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { driverPath } from './driverPrograms.ts';

/**
 * Gives the runnable form of a program of this folder, so that a test can start it as a process of
 * its own: `spawn(process.execPath, [buildScript('e2e/support/driver.ts')])`. All of them are built
 * before the first scenario.
 */
export function buildScript(file: string): string {
  return driverPath(file);
}

/** Runs such a program to its end. Each line that it prints is a report in JSON. */
export async function runForReports<Report>(
  file: string,
  programArguments: readonly string[],
  options: { cwd: string; env: NodeJS.ProcessEnv; timeout?: number },
): Promise<Report[]> {
  const run = [buildScript(file), ...programArguments];
  const { stdout } = await promisify(execFile)(process.execPath, run, options);
  const lines = stdout.split('\n').filter(Boolean);
  return lines.map(line => JSON.parse(line));
}
