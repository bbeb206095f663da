import { spawnSync } from 'node:child_process';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { writeToTerminal } from './consolePatch.ts';
import { wrapForMultiplexer } from './terminalSize.ts';

/** Longer texts get lost in many terminals, without a word. */
export const MAX_OSC52_BYTES = 75_000;

/** Copies a text through the terminal, which also works over a connection to another machine. */
export function writeOsc52(text: string): boolean {
  if (process.env['TMUX'] && copyThroughTmux(text)) return true;
  const bytes = Buffer.from(text);
  if (bytes.length > MAX_OSC52_BYTES) {
    logger.warn(`writeOsc52: text too large (${bytes.length} bytes), skipping`);
    return false;
  }
  if (!process.stdout.isTTY) {
    logger.warn('OSC 52 clipboard requires a TTY; stdout/stderr not connected to terminal');
    return false;
  }
  const sequence = `\x1b]52;c;${bytes.toString('base64')}\x07`;
  // By its settings tmux lets either the wrapped one through or copies by itself.
  try {
    writeToTerminal(wrapForMultiplexer(sequence) + (process.env['TMUX'] ? sequence : ''));
    return true;
  } catch (error) {
    logger.warn('writeOsc52 failed:', error);
    return false;
  }
}

/**
 * As it is installed, tmux drops the sequences of the programs inside. Older ones than 3.2 can't pass a
 * buffer on to the terminal.
 */
function copyThroughTmux(text: string): boolean {
  const { status, error, stderr } = spawnSync('tmux', ['load-buffer', '-w', '-'], {
    input: text,
    timeout: 1_000,
  });
  if (status === 0) return true;
  logger.warn('tmux does not take the text:', error ?? String(stderr));
  return false;
}

const logger = createDebugLogger('CLIPBOARD');
