import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { writeToTerminal } from '../../terminal/consolePatch.ts';
import { wrapForMultiplexer } from '../../terminal/terminalSize.ts';

/** Asks the terminal, which also works over a remote login. Whether it obeys, nobody can tell. */
export function copyToClipboardViaOsc52(text: string): boolean {
  const bytes = Buffer.from(text);
  if (bytes.length > MAX_COPIED_BYTES || !process.stdout.isTTY) return false;
  try {
    writeToTerminal(wrapForMultiplexer(`\x1b]52;c;${bytes.toString('base64')}\x07`));
    return true;
  } catch (error) {
    logger.warn('copyToClipboardViaOsc52: write failed:', error);
    return false;
  }
}

/** Terminals drop longer ones. */
const MAX_COPIED_BYTES = 75_000;
const logger = createDebugLogger('MCP_DIALOG');
