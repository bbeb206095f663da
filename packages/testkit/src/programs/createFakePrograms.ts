import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { projectFolder } from '../projectFolder.ts';
import { BASH, writeShellPlayer } from './shellPlayer.ts';

export interface FakeBehaviour {
  stdout?: string;
  stderr?: string;
  exitCode?: number;
  delayMs?: number;
  /** An editor: leaves this text in the file that its last argument names. */
  writesFile?: string;
  /** Reads its input to the end and records it. */
  recordsStdin?: boolean;
  recordsEnv?: boolean;
  /**
   * Prints the lines that are added to this file, until a signal comes. Each line is printed once, whichever process
   * takes it, as with the events of a platform.
   */
  streamsFile?: string;
  /** Keeps its input, a JSON value, or else its options, under this name for later calls. */
  keeps?: string;
  /** Prints what was kept, or the items of one of its lists: each on a line, with members added. */
  prints?: {
    kept: string;
    member?: string;
    with?: object;
    asList?: boolean;
    /** Other names for some members. */
    names?: Record<string, string>;
  };
  /**
   * Other behaviour for calls whose arguments, joined by blanks, fit the pattern. The first that fits
   * counts; one with `times` only for so many calls.
   */
  answers?: Array<{ pattern: string; times?: number } & Omit<FakeBehaviour, 'answers'>>;
  /** Answered at once to `--help`, by which callers find out what a version can do. */
  help?: string;
}

export interface FakeCall {
  name: string;
  pid: number;
  arguments: string[];
  cwd: string;
  startedAt: number;
  /** Missing while it runs, and when it was killed hard. */
  endedAt?: number;
  /** The signal that ended it. */
  signal?: string;
  stdin?: string;
  env?: Record<string, string>;
}

export interface FakePrograms {
  /** The `PATH` under which the fake programs are found before all others. */
  path: string;
  /** Adds a program, or changes what it does from now on. */
  add(name: string, behaviour?: FakeBehaviour): void;
  /** What was called, in the order of the starts. */
  calls(name?: string): FakeCall[];
  remove(): void;
}

/** Stand-ins for editor, browser opener, clipboard, container tool and the like, which record their calls. */
export function createFakePrograms(): FakePrograms {
  const folder = mkdtempSync(join(tmpdir(), 'fake-programs-'));
  const programs = join(folder, 'bin');
  mkdirSync(programs);
  const player = join(projectFolder, 'packages/testkit/src/programs/fakeProgram.mjs');
  return {
    path: [programs, process.env['PATH']].join(delimiter),
    add(name, behaviour = {}) {
      writeFileSync(join(folder, `${name}.json`), JSON.stringify(behaviour));
      const command = [process.execPath, player, folder, name].map(part => `"${part}"`).join(' ');
      const script = existsSync(BASH)
        ? writeShellPlayer(folder, name, behaviour, command)
        : `#!/bin/sh\nexec ${command} "$@"\n`;
      // A call that is just beginning reads the old one to its end, or the new one.
      writeFileSync(join(folder, `${name}.new`), script, { mode: 0o755 });
      renameSync(join(folder, `${name}.new`), join(programs, name));
      if (process.platform === 'win32') {
        writeFileSync(join(programs, `${name}.cmd`), `@${command} %*\r\n`);
      }
    },
    calls(name) {
      const calls = readCalls(join(folder, 'calls.jsonl'));
      return name === undefined ? calls : calls.filter(call => call.name === name);
    },
    remove: () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }),
  };
}

/** Every call has a line for its start and later ones that add to it. */
function readCalls(file: string): FakeCall[] {
  const calls = new Map<number, FakeCall>();
  const lines = existsSync(file) ? readFileSync(file, 'utf8').split('\n').filter(Boolean) : [];
  for (const line of lines) {
    const members: FakeCall = JSON.parse(line);
    calls.set(members.pid, { ...calls.get(members.pid), ...members });
  }
  return [...calls.values()];
}
