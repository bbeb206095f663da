/**
 * An editor gets the terminal, and this process waits for it without hearing anything. Whoever can hear a
 * signal meanwhile has to know which program is to end then.
 */
import { type SpawnSyncOptions, type SpawnSyncReturns, spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { findExecutable, isExecutableFile } from '../utils/process/findExecutable.ts';

/** Gets the name of a file that will hold the number of the process; nothing when that has ended. */
type BorrowerListener = (pidFile: string | undefined) => void;

let tell: BorrowerListener | undefined;

export function followBorrowers(listener: BorrowerListener): () => void {
  tell = listener;
  return () => {
    if (tell === listener) tell = undefined;
  };
}

/** Runs a program that takes the terminal, to its end. */
export function runInTerminal(
  command: string,
  args: readonly string[],
  options: SpawnSyncOptions,
): SpawnSyncReturns<string | Buffer> {
  // A missing program is better reported by the system than by a shell.
  const isFound = findExecutable(command) !== undefined || isExecutableFile(command);
  if (!tell || !isFound || process.platform === 'win32') return spawnSync(command, args, options);
  const folder = mkdtempSync(path.join(tmpdir(), 'tarn-editor-'));
  const pidFile = path.join(folder, 'pid');
  tell(pidFile);
  try {
    return spawnSync('sh', ['-c', TELL_AND_RUN, pidFile, command, ...args], options);
  } finally {
    tell(undefined);
    rmSync(folder, { recursive: true, force: true });
  }
}

/** The shell becomes the program, and keeps its number. */
const TELL_AND_RUN = 'echo "$$" > "$0"; exec "$@"';
