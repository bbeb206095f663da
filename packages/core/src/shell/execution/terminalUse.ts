import { spawn } from 'node:child_process';
import { closeSync, constants, openSync, readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { text } from 'node:stream/consumers';

/** How programs use the terminal they run in. */
export interface TerminalUse {
  /** Keys reach the program one by one and not as edited lines: it expects a user who presses them. */
  takesEachKey: boolean;
  /** A program waits in the middle of reading from the terminal. */
  isReading: boolean;
}

/**
 * `leader` is the first process in the terminal. Where the system doesn't tell, both are false. A
 * program that shows nothing to answer expects no keys, so that a silent one costs next to nothing.
 */
export async function readTerminalUse(
  leader: number,
  path: string | undefined,
  showsSomething: boolean,
): Promise<TerminalUse> {
  if (path === undefined || process.platform === 'win32') {
    return { takesEachKey: false, isReading: false };
  }
  return {
    takesEachKey: showsSomething && (await takesEachKey(path)),
    isReading: isReadBy(leader, path, 0),
  };
}

async function takesEachKey(path: string): Promise<boolean> {
  let terminal: number;
  try {
    terminal = openSync(path, constants.O_RDWR | constants.O_NOCTTY);
  } catch {
    return false;
  }
  try {
    const child = spawn('stty', ['-a'], { stdio: [terminal, 'pipe', 'ignore'], timeout: 1_000 });
    child.on('error', () => {});
    return child.stdout !== null && /(?:^|\s)-icanon\b/.test(await text(child.stdout));
  } catch {
    // There is no such program here.
    return false;
  } finally {
    closeSync(terminal);
  }
}

/**
 * Only Linux tells in which call a process waits. One with several threads may work in the others, as
 * the clients of containers do.
 */
function isReadBy(pid: number, path: string, depth: number): boolean {
  const readCall = READ_CALLS.get(process.arch);
  if (process.platform !== 'linux' || readCall === undefined || depth > MAX_DEPTH) return false;
  const folder = `/proc/${pid}`;
  try {
    const children = readFileSync(`${folder}/task/${pid}/children`, 'utf8').split(' ');
    if (children.some(child => child && isReadBy(Number(child), path, depth + 1))) return true;
    const [call, file] = readFileSync(`${folder}/syscall`, 'utf8').split(' ');
    if (call !== readCall || readdirSync(`${folder}/task`).length > 1) return false;
    return [path, '/dev/tty'].includes(readlinkSync(`${folder}/fd/${Number(file)}`));
  } catch {
    // It has just ended, or belongs to another user.
    return false;
  }
}

const READ_CALLS: ReadonlyMap<string, string> = new Map([
  ['x64', '0'],
  ['arm64', '63'],
]);
const MAX_DEPTH = 10;
