import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { ConfirmStep } from '../parts/ConfirmStep.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';

/** Stands before a change of the session that ends a goal, reminders or repeated prompts. */
export function LeaveSessionDialog(props: DialogProps<'leave-session'>): ReactNode {
  const { session, parameters, width, height, onClose } = props;
  const { ending, sessionId, finish, stay } = parameters;
  const leave = async () => {
    const { addItem } = session.history;
    try {
      // A reminder may have come while the question stood there.
      if (!session.turns.isIdle()) {
        throw new Error(t('The session can only be changed when the agent is not working.'));
      }
      await session.changeSession(sessionId);
      // The record of the command was written before this answer.
      const text = finish?.(item => session.recordDialogResult('/restore', item));
      if (text) addItem({ type: 'info', text });
    } catch (error) {
      addItem({ type: 'error', text: getErrorMessage(error) });
    }
  };
  return (
    <DialogFrame title={t('Leave this session?')} width={width} height={height} hints={[]}>
      {room => (
        <ConfirmStep
          width={room.width}
          height={room.rows}
          question={[t('This ends with it:'), ...ending.map(line => `- ${line}`)].join('\n')}
          yesLabel={t('Yes, leave it')}
          onAnswer={isConfirmed => {
            onClose();
            if (isConfirmed) void leave();
            else stay?.();
          }}
        />
      )}
    </DialogFrame>
  );
}
