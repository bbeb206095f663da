import { writeSync } from 'node:fs';

/**
 * Everything that a program may have switched on and a shell can't live with. Leaving the alternate
 * screen also moves the cursor to where it was saved last, so its place is saved first: else the
 * shell's prompt would be drawn over old output when there was no alternate screen.
 */
export const RESET_SEQUENCES = [
  // The alternate screen has keyboard flags of its own, which the next program there would find.
  '\x1b[<u',
  '\x1b7',
  '\x1b[?1049l',
  '\x1b[?25h',
  // Long lines go on in the next row.
  '\x1b[?7h',
  // Mouse reports, focus reports, marked pastes.
  '\x1b[?1000l\x1b[?1002l\x1b[?1003l\x1b[?1006l',
  '\x1b[?1004l',
  '\x1b[?2004l',
  // Both protocols that report more keys.
  '\x1b[<u',
  '\x1b[>4;0m',
].join('');

/** For the code that has taken the terminal: `release` runs before anything is reported there. */
export function onTerminalReset(release: () => void): () => void {
  releases.add(release);
  return () => releases.delete(release);
}

const releases = new Set<() => void>();

/** For a process that goes down without having cleaned up. Never fails. */
export function resetTerminalModes(): void {
  for (const release of [...releases]) {
    releases.delete(release);
    try {
      release();
    } catch {
      // What follows resets the terminal all the same.
    }
  }
  try {
    if (process.stdout.isTTY) writeSync(process.stdout.fd, RESET_SEQUENCES);
  } catch {
    // The terminal may be gone.
  }
  leaveRawMode(process.stdin);
}

/** Never fails: the terminal may be gone, or belong to the shell again after the parent was killed. */
export function leaveRawMode(stdin: NodeJS.ReadStream): void {
  try {
    if (stdin.isTTY && stdin.isRaw) stdin.setRawMode(false);
  } catch {
    // Who has the terminal now sets it as he needs it.
  }
}
