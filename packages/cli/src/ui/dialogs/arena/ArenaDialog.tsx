/*
 * Draws the one arena view that is active and lets the views lead on to each other. The hook
 * begins with the view from the parameters, and a view calls openArenaDialog to have another drawn
 * in its place.
 */
import type { ReactNode } from 'react';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { ArenaLeaveDialog } from './ArenaLeaveDialog.tsx';
import { ArenaSelectDialog } from './ArenaSelectDialog.tsx';
import { ArenaStartDialog } from './ArenaStartDialog.tsx';
import { ArenaStatusDialog } from './ArenaStatusDialog.tsx';
import { useArenaCommand } from './useArenaCommand.ts';

export type ArenaViewProps = DialogProps<'arena'> &
  Pick<ReturnType<typeof useArenaCommand>, 'openArenaDialog'>;

/**
 * The keys are the names by which a view is opened, as in openArenaDialog('status').
 */
const VIEWS = {
  start: ArenaStartDialog,
  status: ArenaStatusDialog,
  select: ArenaSelectDialog,
  leave: ArenaLeaveDialog,
};

/** All that belongs to an arena, from the choice of its models to that of a result. */
export function ArenaDialog(props: DialogProps<'arena'>): ReactNode {
  const arena = useArenaCommand(props.parameters.view, props.onClose);
  const { activeArenaDialog, openArenaDialog, closeArenaDialog } = arena;
  const View = VIEWS[activeArenaDialog];
  // The onClose after the spread replaces the one from props, so the views close through the hook.
  return <View {...props} onClose={closeArenaDialog} openArenaDialog={openArenaDialog} />;
}
