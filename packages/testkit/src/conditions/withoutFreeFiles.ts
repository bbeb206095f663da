import { execFileSync } from 'node:child_process';
import { closeSync, openSync } from 'node:fs';

/** Linux can lower the limit of a process that runs: some systems allow a million open files. */
export const CAN_LIMIT_FILES = process.platform === 'linux';

/** Runs something while this process can open no further file, pipe or socket. */
export async function withoutFreeFiles<Result>(work: () => Promise<Result>): Promise<Result> {
  const limitFiles = (limit: string) =>
    execFileSync('prlimit', ['--pid', String(process.pid), `--nofile=${limit}`]).toString();
  const [, usual = ''] =
    /NOFILE.*?(\d+)\s+\d+/.exec(
      execFileSync('prlimit', [
        '--pid',
        String(process.pid),
        '--nofile',
        '--noheadings',
      ]).toString(),
    ) ?? [];
  limitFiles(`${LIMIT}:`);
  const files: number[] = [];
  try {
    for (;;) files.push(openSync('/dev/null', 'r'));
  } catch {
    // Now there are none left.
  }
  try {
    return await work();
  } finally {
    for (const file of files) closeSync(file);
    limitFiles(`${usual}:`);
  }
}

const LIMIT = 1_000;
