import { bundleScript } from '../../scripts/bundle.mjs';

/**
 * Makes a runnable `.mjs` of a small TypeScript program, so that a test can start it as a process
 * of its own: `spawn(process.execPath, [await buildScript('e2e/support/driver.ts')])`. The path is
 * taken from the project folder. Tests of several files may ask for the same program at once.
 */
export function buildScript(file: string): Promise<string> {
  return bundleScript(file);
}
