import { constants } from 'node:os';
import type { ShellExit } from './executionTypes.ts';

/** What Node.js tells of a process that has ended. */
export function toShellExit(code: number | null, signal: NodeJS.Signals | null): ShellExit {
  if (signal) return { signal: constants.signals[signal] };
  return code === null ? {} : { exitCode: code };
}

/** `SIGTERM` for 15. */
export function getSignalName(signal: number): string {
  const names = Object.entries(constants.signals);
  return names.find(([, number]) => number === signal)?.[0] ?? `signal ${signal}`;
}
