import type { TestHome } from '../homes/createTestHome.ts';
import { tarnProgram } from '../projectFolder.ts';
import { startTerminal, type TerminalDriver, type TerminalOptions } from './terminalDriver.ts';

/** `env` is added to what the home gives. */
export interface TarnOptions extends TerminalOptions {
  home: TestHome;
  /** Another Node.js than the one that runs the tests. */
  runtime?: string;
}

/** Runs the built program in a terminal, in the home's project unless `cwd` says otherwise. */
export function startTarn(
  programArguments: string[],
  { home, runtime = process.execPath, ...options }: TarnOptions,
): TerminalDriver {
  return startTerminal(runtime, [tarnProgram, ...programArguments], {
    cwd: home.project,
    ...options,
    env: { ...home.env, ...options.env },
  });
}
