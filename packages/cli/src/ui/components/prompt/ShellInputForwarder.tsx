import { ShellExecutionService } from '@tarn-code/core/shell/execution/shellExecutionService';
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
    const scrolls = key.ctrl && key.shift;
    if (scrolls && key.name === 'up') ShellExecutionService.scrollPty(activeShellPtyId, -1);
    else if (scrolls && key.name === 'down') ShellExecutionService.scrollPty(activeShellPtyId, 1);
    else {
      const bytes = keyToAnsi(key);
      if (bytes) ShellExecutionService.writeToPty(activeShellPtyId, bytes);
    }
  };
  useKeypress(forward, { isActive: focus });
  return null;
}
