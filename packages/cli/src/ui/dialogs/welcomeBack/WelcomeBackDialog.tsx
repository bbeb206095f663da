/*
 * Offers the summary of earlier work in a project, and turns a "go on" into a prompt that mentions
 * the summary's path. The typing guard watches the keys: one that belongs to the prompt is passed
 * on and closes the dialog, while a choice counts only when the guard is open. Escape closes
 * without asking the guard.
 */
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { DescriptiveRadioButtonSelect } from '../parts/DescriptiveRadioButtonSelect.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { useTypingGuard } from '../parts/useTypingGuard.ts';

/** Offers to go on from the summary that an earlier session has left. */
export function WelcomeBackDialog({
  session,
  parameters: { summary },
  width,
  height,
  onClose,
  onPromptKey = () => {},
}: DialogProps<'welcome-back'>): ReactNode {
  const guard = useTypingGuard({
    isActive: true,
    takesText: false,
    // The key is handed on before the dialog closes, so the first letter of what the user types is
    // not lost.
    onPromptKey: key => {
      onPromptKey(key);
      // He has something else in mind, and wants to see it.
      onClose();
    },
  });
  const choose = (choice: 'go-on' | 'restart') => {
    // A choice that the guard holds back leaves the dialog as it is, so the user can choose again.
    if (!guard.isOpen()) return;
    onClose();
    if (choice === 'restart') return;
    const text = t('@{{path}} Go on with the work from this summary.', { path: summary.path });
    // The text goes into the input and is not sent to the model from here, so the user can still
    // change it.
    session.requests.send({ type: 'restore_prompt', text });
  };
  useKeypress(
    key => {
      if (keyMatchers.escape(key)) onClose();
    },
    { isActive: true },
  );
  return (
    <DialogFrame
      title={t('Welcome back! There is a summary of your last work here.')}
      width={width}
      height={height}
      hints={describeKeys({ move: true, choose: true, escape: 'close' })}
    >
      {room => (
        <DescriptiveRadioButtonSelect
          items={[
            {
              key: 'go-on',
              value: 'go-on' as const,
              title: t('Go on from the summary'),
              description: t('Puts a prompt that mentions it into the input'),
            },
            {
              key: 'restart',
              value: 'restart' as const,
              title: t('Begin anew'),
            },
          ]}
          isFocused={guard.takesKeys}
          maxRows={room.rows}
          onSelect={choice => choose(choice)}
        />
      )}
    </DialogFrame>
  );
}
