/*
 * Asks a user who is about to leave what is to become of the open arena. One choice leads back to
 * it, the other cleans up the arena and then asks the session to quit. Escape closes the dialog
 * and does neither.
 */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { DescriptiveRadioButtonSelect } from '../parts/DescriptiveRadioButtonSelect.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import { describeKeys } from '../parts/keyHints.ts';
import type { ArenaViewProps } from './ArenaDialog.tsx';

/** Whoever leaves takes nothing over, and perhaps has only forgotten to. */
export function ArenaLeaveDialog(props: ArenaViewProps): ReactNode {
  const { session, width, height, onClose, openArenaDialog } = props;
  const { config } = session.starting;
  // Only words the description of the second choice. Without arena settings it says that the
  // worktrees are removed.
  const { arena } = config.getAgentsSettings();
  // Without a manager the arena counts as not running, so the first choice offers the comparison.
  const isRunning = config.getArenaManager()?.isRunning() ?? false;
  useKeypress(
    key => {
      if (keyMatchers.escape(key)) onClose();
    },
    { isActive: true },
  );
  // Only here the results are given up: any other end of the session leaves them.
  const leave = async () => {
    // Awaited, so that the cleanup has ended before the request to quit goes out. A failure is
    // only logged: it must not keep the user from leaving.
    await config.cleanupArenaRuntime(false).catch(error => logger.warn(LEFT_BEHIND, error));
    session.requests.send({ type: 'quit', messages: [] });
  };
  const hints = describeKeys({ move: true, choose: true, escape: 'close' });
  return (
    <DialogFrame title={t('An arena is still open')} {...{ width, height, hints }}>
      {room => (
        <DescriptiveRadioButtonSelect<'look' | 'leave'>
          items={[
            {
              key: 'look',
              value: 'look',
              title: isRunning ? t('Show how far it is') : t('Compare the results'),
            },
            {
              key: 'leave',
              value: 'leave',
              title: t('Leave and take nothing over'),
              description: arena?.preserveArtifacts
                ? t('The worktrees stay.')
                : t('The worktrees are removed.'),
            },
          ]}
          maxRows={room.rows}
          onSelect={choice => {
            // Decided by the same isRunning as the title of the choice, so that "Show how far it
            // is" opens the status and "Compare the results" the selection.
            if (choice === 'look') openArenaDialog(isRunning ? 'status' : 'select');
            else void leave();
          }}
        />
      )}
    </DialogFrame>
  );
}

/**
 * Both constants may stand below the component, because they are read only when the user leaves,
 * long after the module has been evaluated.
 */
const LEFT_BEHIND = 'The worktrees of the arena could not be removed:';
const logger = createDebugLogger('ARENA');
