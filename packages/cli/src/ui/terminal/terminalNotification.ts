/** Desktop notifications through the terminal, where it knows how to show them. */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { parseAllowedTerminalSequences } from './allowedSequences.ts';
import { writeToTerminal } from './consolePatch.ts';
import type { TerminalKind } from './detectTerminal.ts';
import { osc } from './osc.ts';
import { wrapForMultiplexer } from './terminalSize.ts';

export interface NotificationOptions {
  message: string;
  title?: string;
}

export type NotificationResult =
  'disabled' | 'iterm2' | 'kitty' | 'ghostty' | 'terminal_bell' | 'error';

const DEFAULT_TITLE = 'Tarn Code';

/** Never fails: a notification that does not appear is no reason to stop anything. */
export function sendNotification(
  { message, title = DEFAULT_TITLE }: NotificationOptions,
  terminal: TerminalKind,
  enabled: boolean,
  writeRaw: (data: string) => void = writeToTerminal,
): NotificationResult {
  if (!enabled || !process.stdout.isTTY) return 'disabled';
  const writer = buildTerminalNotification(writeRaw);
  try {
    switch (terminal) {
      case 'iTerm.app':
        writer.notifyITerm2({ message, title });
        return 'iterm2';
      case 'kitty':
        writer.notifyKitty({ message, title, id: generateKittyId() });
        return 'kitty';
      case 'ghostty':
        writer.notifyGhostty({ message, title });
        return 'ghostty';
      default:
        writer.notifyBell();
        return 'terminal_bell';
    }
  } catch (error) {
    logger.warn('Failed to send notification:', error);
    return 'error';
  }
}

export interface TerminalNotification {
  notifyITerm2(options: NotificationOptions): void;
  notifyKitty(options: NotificationOptions & { id: number }): void;
  notifyGhostty(options: NotificationOptions): void;
  notifyBell(): void;
  /** For sequences of others. False when they hold anything that is not allowed. */
  writeTerminalSequence(sequence: string): boolean;
}

export function buildTerminalNotification(writeRaw: (data: string) => void): TerminalNotification {
  const write = (sequence: string) => writeRaw(wrapForMultiplexer(sequence));
  return {
    notifyITerm2: ({ message, title = '' }) => write(oscITerm2Notify(title, message)),
    notifyKitty: ({ message, title = '', id }) => {
      for (const sequence of oscKittyNotify(title, message, id)) write(sequence);
    },
    notifyGhostty: ({ message, title = '' }) => write(oscGhosttyNotify(title, message)),
    // A multiplexer passes the bell on by itself, or marks the window.
    notifyBell: () => writeRaw('\x07'),
    writeTerminalSequence: sequence => emitTerminalSequence(sequence, writeRaw),
  };
}

function oscITerm2Notify(title: string, message: string): string {
  return osc(9, title ? `${title}: ${message}` : message);
}

/** Title and text come apart and are shown when the last part says that it is the last. */
function oscKittyNotify(title: string, message: string, id: number): string[] {
  return [osc(99, `i=${id}:d=0:p=title`, title), osc(99, `i=${id}:d=1:p=body`, message)];
}

function oscGhosttyNotify(title: string, message: string): string {
  // The title ends at the first semicolon.
  return osc(777, 'notify', title.replaceAll(';', ','), message);
}

function generateKittyId(): number {
  return Math.floor(Math.random() * 10_000) + 1;
}

/** Whole or not at all. */
export function emitTerminalSequence(sequence: string, writeRaw: (data: string) => void): boolean {
  const tokens = parseAllowedTerminalSequences(sequence);
  if (!tokens) {
    logger.debug('A sequence of a hook is not allowed:', JSON.stringify(sequence));
    return false;
  }
  for (const token of tokens) writeRaw(token === '\x07' ? token : wrapForMultiplexer(token));
  return true;
}

const logger = createDebugLogger('NOTIFICATION');
