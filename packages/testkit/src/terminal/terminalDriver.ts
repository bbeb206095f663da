import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { spawn } from '@lydell/node-pty';
import { Changes } from '../conditions/changes.ts';
import {
  type ChildProcess,
  endProcesses,
  findChildProcesses,
  findLastingChildren,
} from './childProcesses.ts';
import { watchDeviceSettings } from './deviceSettings.ts';
import { createEmulator } from './emulator.ts';
import { encodeKey } from './keys.ts';
import { encodeClick, type MouseButton } from './mouse.ts';
import { readScreen, type Screen } from './screen.ts';
import { MODERN_TERMINAL, type TerminalTraits } from './terminalTraits.ts';

export interface TerminalOptions {
  cwd?: string;
  /** The whole environment, but for what a terminal itself sets. Left out: this process's own. */
  env?: Record<string, string | undefined>;
  columns?: number;
  rows?: number;
  terminal?: Partial<TerminalTraits>;
}

export interface TerminalDriver {
  pid: number;
  /** Presses one key after the other; a line feed is the Enter key. */
  type(text: string): Promise<void>;
  /** "enter", "ctrl+c", "shift+tab", "f5", "a". */
  press(key: string): void;
  paste(text: string): void;
  /** Where the text stands, or at a row and a column, both from 0. */
  click(place: string | { row: number; column: number }, button?: MouseButton): void;
  /** Sends bytes that no key has. */
  write(data: string | Buffer): void;
  /** Sends them cut at these places, each piece in a read of its own. */
  writeInPieces(data: string | Buffer, cuts: readonly number[]): Promise<void>;
  resize(columns: number, rows: number): void;
  /** From now on it takes no more output than fits into the line to it. */
  stall(): void;
  /** As when its window is closed. */
  hangUp(): void;
  screen(): Screen;
  /** Everything the program has written. */
  output(): Buffer;
  waitForText(text: string | RegExp, limitMs?: number): Promise<void>;
  /** Gives the first value that is neither undefined nor false. Looks whenever the screen changes. */
  waitUntil<T>(condition: (screen: Screen) => T | undefined | false, limitMs?: number): Promise<T>;
  /** Processes that the program started and that are alive now. */
  childProcesses(): ChildProcess[];
  kill(signal?: NodeJS.Signals): void;
  /** Waits for the program's end. */
  exit(limitMs?: number): Promise<ExitReport>;
  /** Ends whatever still runs. For the end of a test. */
  close(): Promise<void>;
}

export interface ExitReport {
  code: number;
  /** The number of the signal that ended it, or 0. */
  signal: number;
  /** What is not as the program found it: "cursor hidden", "mouse", "terminal setting -echo". */
  modesLeft: string[];
  /** What still runs half a second later. */
  childrenLeft: ChildProcess[];
}

/** Runs a program in a real pseudo-terminal, with an emulator as its screen. */
export function startTerminal(
  command: string,
  commandArguments: string[],
  options: TerminalOptions = {},
): TerminalDriver {
  const { columns = 80, rows = 24 } = options;
  const mark = randomUUID();
  const changes = new Changes();
  const output: Buffer[] = [];
  let exit: Omit<ExitReport, 'childrenLeft'> | undefined;

  const pty = spawn(command, commandArguments, {
    name: 'xterm-256color',
    cols: columns,
    rows,
    cwd: options.cwd ?? process.cwd(),
    env: {
      ...withoutMissing(options.env ?? process.env),
      TERM: 'xterm-256color',
      COLORTERM: 'truecolor',
      TESTKIT_TERMINAL: mark,
    },
    // Bytes as they come: characters may be cut anywhere.
    encoding: null,
  });
  // The library takes bytes too, though its types don't say so.
  const input: { write(data: string | Buffer): void } = pty;
  const write = (data: string | Buffer) => {
    if (!exit) input.write(data);
  };
  const traits = { ...MODERN_TERMINAL, ...options.terminal };
  const { screen, modes, keyboard } = createEmulator({ columns, rows }, traits, write);
  pty.onData(data => {
    const bytes = Buffer.from(data);
    output.push(bytes);
    screen.write(bytes, () => changes.changed());
  });

  let settingsLeft: string[] = [];
  let isClosing = false;
  const isOfInterest = () => !isClosing;
  watchDeviceSettings(pty, isOfInterest, left => {
    settingsLeft = left;
  });
  pty.onExit(({ exitCode, signal = 0 }) => {
    // Behind everything that is still to be drawn.
    screen.write('', () => {
      const keyboardLeft = keyboard.isChanged() ? ['keyboard protocol'] : [];
      const modesLeft = [...modes.changed(), ...keyboardLeft, ...settingsLeft];
      exit = { code: exitCode, signal, modesLeft };
      changes.changed();
    });
  });

  const describe = () => {
    const state = exit ? `ended with ${exit.code}` : 'is running';
    const frame = '-'.repeat(screen.cols);
    return [`${command} ${state}. The screen:`, frame, ...readScreen(screen).lines, frame].join(
      '\n',
    );
  };
  const childProcesses = () => findChildProcesses(mark, pty.pid);
  const press = (key: string) =>
    write(encodeKey(key, { flags: keyboard.current, applicationCursorKeys: modes.has(1) }));

  return {
    pid: pty.pid,
    async type(text) {
      for (const character of text) {
        press(TYPED_NAMES[character] ?? character);
        await wait(KEY_INTERVAL_MS);
      }
    },
    press,
    paste(text) {
      const typed = text.replace(/\r?\n/g, '\r');
      write(modes.has(2004) ? `\x1b[200~${typed}\x1b[201~` : typed);
    },
    click(place, button = 'left') {
      const at = typeof place === 'string' ? findText(readScreen(screen), place) : place;
      if (!at) throw new Error(`No "${place}" to click. ${describe()}`);
      write(encodeClick(at, button, modes));
    },
    write,
    async writeInPieces(data, cuts) {
      const bytes = Buffer.from(data);
      for (const [index, start] of [0, ...cuts].entries()) {
        if (index > 0) await wait(KEY_INTERVAL_MS);
        write(bytes.subarray(start, cuts[index]));
      }
    },
    resize(newColumns, newRows) {
      screen.resize(newColumns, newRows);
      pty.resize(newColumns, newRows);
    },
    stall: () => pty.pause(),
    // Its types leave this one out.
    hangUp: () => (pty as typeof pty & { destroy: () => void }).destroy(),
    screen: () => readScreen(screen),
    output: () => Buffer.concat(output),
    waitForText: async (text, limitMs) => {
      await changes.until(
        () => {
          const shown = readScreen(screen).lines.join('\n');
          if (typeof text === 'string' ? shown.includes(text) : text.test(shown)) return true;
          if (exit) throw new Error(`${text} can't come any more. ${describe()}`);
          return false;
        },
        { limitMs, describe: () => `${text} did not come. ${describe()}` },
      );
    },
    waitUntil: (condition, limitMs) =>
      changes.until(() => condition(readScreen(screen)), { limitMs, describe }),
    childProcesses,
    kill: (signal = 'SIGTERM') => pty.kill(signal),
    async exit(limitMs) {
      const ended = await changes.until(() => exit, { limitMs, describe });
      return { ...ended, childrenLeft: await findLastingChildren(childProcesses, 500) };
    },
    async close() {
      isClosing = true;
      if (!exit) pty.kill('SIGKILL');
      endProcesses(childProcesses());
      await changes.until(() => exit, { describe });
      screen.dispose();
    },
  };
}

const TYPED_NAMES: Record<string, string> = {
  '\n': 'enter',
  '\t': 'tab',
  '+': 'plus',
};

/** Programs take what arrives at once for a paste. */
const KEY_INTERVAL_MS = 5;

function findText({ lines }: Screen, text: string) {
  const row = lines.findIndex(line => line.includes(text));
  return row < 0 ? undefined : { row, column: lines[row]!.indexOf(text) };
}

/** A variable without a value would reach the program as the text "undefined". */
function withoutMissing(env: Record<string, string | undefined>): Record<string, string> {
  return Object.fromEntries(
    Object.entries(env).flatMap(([name, value]) => (value === undefined ? [] : [[name, value]])),
  );
}
