/*
 * Lets a leaving user keep the session's worktree, remove it or stay. What a removal would destroy
 * is counted in the background as soon as the dialog opens, and the count decides the path:
 * nothing to lose removes at once, anything else asks for confirmation first. The confirmed losses
 * are handed to the removal as the accepted ones. When it succeeds the session quits; when it
 * fails the dialog stays, shows the error and counts again.
 */
import { getActiveWorktree } from '@tarn-code/core/git/worktrees/activeWorktree';
import type { RemovableWorktree } from '@tarn-code/core/git/worktrees/projectWorktrees';
import type { WorktreeLosses } from '@tarn-code/core/git/worktrees/worktreeLosses';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useEffect, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { ConfirmStep } from '../parts/ConfirmStep.tsx';
import { DescriptiveRadioButtonSelect } from '../parts/DescriptiveRadioButtonSelect.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { describeWorktreeLosses, hasNoLosses } from './worktreeLosses.ts';

/**
 * Undefined is not zero: an unknown count never passes `hasNoLosses`, so a failed count leads to
 * the confirmation, with question marks for the numbers.
 */
const UNKNOWN_LOSSES: WorktreeLosses = {
  changes: undefined,
  commits: undefined,
  ignored: undefined,
};

type Choice = 'keep' | 'remove' | 'stay';

/** Asks what is to become of the session's worktree when its user leaves. */
export function WorktreeExitDialog(props: DialogProps<'worktree-exit'>): ReactNode {
  const { session, width, height, onClose } = props;
  const { config } = session.starting;
  // Read once when the dialog opens, so that later renders keep the same object and the effect
  // does not count again.
  const [worktree] = useState(() => getActiveWorktree(config));
  // Undefined while the count is still running, which is different from a count that has failed.
  const [losses, setLosses] = useState<WorktreeLosses>();
  const [isConfirming, setIsConfirming] = useState(false);
  const [failure, setFailure] = useState<string>();
  useEffect(() => {
    if (worktree) void countLosses(worktree).then(setLosses);
  }, [worktree]);
  // `ConfirmStep` has the keys while it is shown, so escape must not close the whole dialog then.
  useKeypress(
    key => {
      if (keyMatchers.escape(key)) onClose();
    },
    { isActive: !isConfirming },
  );

  const leave = () => session.requests.send({ type: 'quit', messages: [] });
  const remove = async (acceptedLosses?: WorktreeLosses) => {
    // Running work is cancelled before the folder that it may be using is removed.
    session.prompts.cancel();
    try {
      const { leaveUserWorktree } = await import('@tarn-code/core/git/worktrees/userWorktrees');
      // Without a confirmation `acceptedLosses` is undefined, since nothing was found that the
      // user had to accept.
      await leaveUserWorktree(config, { remove: true, acceptedLosses });
      leave();
    } catch (error) {
      // Back to the choices, where the error is shown as status. Another attempt starts from the
      // new count.
      setIsConfirming(false);
      setFailure(getErrorMessage(error));
      // An agent or an editor may have gone on while the question stood there.
      if (worktree) setLosses(await countLosses(worktree));
    }
  };
  // Removing does nothing until the count has arrived; the entry says so in its description
  // meanwhile. Without a worktree there is nothing to remove, so that choice just leaves.
  const choose = (choice: Choice) => {
    if (choice === 'stay') onClose();
    else if (choice === 'keep' || !worktree) leave();
    else if (losses && hasNoLosses(losses)) void remove();
    else if (losses) setIsConfirming(true);
  };

  const name = worktree?.slug ?? '';
  const lost = losses && describeWorktreeLosses(losses);
  return (
    <DialogFrame
      title={t('You are in the worktree "{{name}}"', { name })}
      width={width}
      height={height}
      hints={isConfirming ? [] : describeKeys({ move: true, choose: true, escape: 'close' })}
      {...(failure && { status: { text: failure, isError: true } })}
    >
      {room =>
        isConfirming ? (
          <ConfirmStep
            width={room.width}
            height={room.rows}
            question={t('Delete the worktree "{{name}}" for good? {{lost}}', {
              name,
              lost: lost ?? '',
            })}
            yesLabel={t('Yes, delete it')}
            onAnswer={isConfirmed => {
              // Passes exactly the losses that the question has named.
              if (isConfirmed) void remove(losses);
              else setIsConfirming(false);
            }}
          />
        ) : (
          <DescriptiveRadioButtonSelect<Choice>
            items={[
              {
                key: 'keep',
                value: 'keep',
                title: t('Keep it and leave'),
                description: t('Go on there later with tarn --worktree {{name}}', { name }),
              },
              {
                key: 'remove',
                value: 'remove',
                title: t('Remove it and leave'),
                description: lost ?? t('Looking for changes…'),
              },
              { key: 'stay', value: 'stay', title: t('Stay') },
            ]}
            maxRows={room.rows}
            onSelect={choose}
          />
        )
      }
    </DialogFrame>
  );
}

/**
 * Never rejects, because the import is inside the `try` too. Both callers rely on that and catch
 * nothing themselves.
 */
async function countLosses(worktree: RemovableWorktree): Promise<WorktreeLosses> {
  try {
    const { countWorktreeLosses } = await import('@tarn-code/core/git/worktrees/worktreeLosses');
    return await countWorktreeLosses(worktree);
  } catch {
    return UNKNOWN_LOSSES;
  }
}
