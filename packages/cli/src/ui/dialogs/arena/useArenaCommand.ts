import { useState } from 'react';
import type { ArenaView } from '../../../slashCommands/model/dialogRequests.ts';

/** Which of the dialogs of an arena is shown: one at a time. */
export function useArenaCommand(
  initial: ArenaView,
  onClose: () => void,
): {
  activeArenaDialog: ArenaView;
  openArenaDialog: (view: ArenaView) => void;
  closeArenaDialog: () => void;
} {
  const [activeArenaDialog, openArenaDialog] = useState(initial);
  return { activeArenaDialog, openArenaDialog, closeArenaDialog: onClose };
}
