import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { keyMatchers } from '../../input/keyMatchers.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import { keyToAnsi } from '../../input/keyToAnsi.ts';
import { useKeypress } from '../../input/useKeypress.ts';

interface ShellInputForwarderProps {
  /** The process id of the command that has a terminal. */
  activeShellPtyId: number | undefined;
  focus?: boolean;
}

/** Lets the user type into a running command. Draws nothing. */
export function ShellInputForwarder({
  activeShellPtyId,
  focus = true,
}: ShellInputForwarderProps): null {
  const forward = (key: KeypressEvent) => {
    if (activeShellPtyId === undefined || keyMatchers.toggleShellInputFocus(key)) return;
    typeIntoCommand(activeShellPtyId, key);
  };
  useKeypress(forward, { isActive: focus });
  return null;
}

/** One key after the other, whoever passes it on: it may be a password. */
export function typeIntoCommand(ptyId: number, key: KeypressEvent): void {
  typing = typing
    .then(() => passKey(ptyId, key))
    .catch(error => logger.warn('A key did not reach the command:', error));
}

let typing = Promise.resolve();

async function passKey(ptyId: number, key: KeypressEvent): Promise<void> {
  // It is large, and there with the first command that runs.
  const { ShellExecutionService } = await import(
    '@tarn-code/core/shell/execution/shellExecutionService'
  );
  const scrolls = key.ctrl && key.shift;
  if (scrolls && key.name === 'up') ShellExecutionService.scrollPty(ptyId, -1);
  else if (scrolls && key.name === 'down') ShellExecutionService.scrollPty(ptyId, 1);
  else {
    const bytes = keyToAnsi(key);
    if (bytes) ShellExecutionService.writeToPty(ptyId, bytes);
  }
}

const logger = createDebugLogger('INTERFACE');
