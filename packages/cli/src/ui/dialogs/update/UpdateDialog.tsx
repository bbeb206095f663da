/*
 * Shows three choices for a newer version and carries out the one that is taken. Both the list and
 * the escape key end in `decide`, which asks the typing guard first, closes the dialog and only
 * then starts the work of the choice. That work runs on after the dialog has gone, so its failures
 * go into the session's history. An update ends this process with a special exit code and passes
 * on which conversation to reopen.
 */
import { statSync } from 'node:fs';
import type { Config } from '@tarn-code/core/config/config';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { exitForRelaunch, UPDATE_RELAUNCH_EXIT_CODE } from '../../../runtime/waitingParent.ts';
import { skipVersion } from '../../../updates/announceUpdate.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { DescriptiveRadioButtonSelect } from '../parts/DescriptiveRadioButtonSelect.tsx';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { useTypingGuard } from '../parts/useTypingGuard.ts';

type Choice = 'now' | 'later' | 'skip';

/** Offers a newer version. Opens by itself, while the conversation rests. */
export function UpdateDialog({
  session,
  parameters: { current, latest },
  width,
  height,
  onClose,
  onPromptKey = () => {},
}: DialogProps<'update'>): ReactNode {
  // The guard is shared: `takesKeys` gives the list its focus, and `isOpen` decides in `decide`
  // whether a choice counts.
  const guard = useTypingGuard({ isActive: true, takesText: false, onPromptKey });
  const decide = (choice: Choice) => {
    // While the guard is shut a choice is dropped and the dialog stays, for escape as well.
    if (!guard.isOpen()) return;
    onClose();
    const report = (error: unknown) =>
      session.history.addItem({ type: 'error', text: getErrorMessage(error) });
    // "later" matches neither branch, so it does nothing beyond closing.
    if (choice === 'skip') skipVersion(latest).catch(report);
    if (choice === 'now') {
      // The transcript is looked at just before leaving, so that whatever was written until then
      // counts.
      const wish = getRelaunchWish(session.starting.config);
      exitForRelaunch(UPDATE_RELAUNCH_EXIT_CODE, wish).catch(report);
    }
  };
  useKeypress(
    key => {
      if (keyMatchers.escape(key)) decide('later');
    },
    { isActive: true },
  );
  return (
    <DialogFrame
      title={t('Tarn Code {{latest}} is available. This is {{current}}.', { latest, current })}
      width={width}
      height={height}
      hints={describeKeys({ move: true, choose: true })}
    >
      {room => (
        <DescriptiveRadioButtonSelect
          items={getItems()}
          maxRows={room.rows}
          isFocused={guard.takesKeys}
          onSelect={decide}
        />
      )}
    </DialogFrame>
  );
}

function getItems(): Array<{ key: Choice; value: Choice; title: string; description: string }> {
  return [
    {
      key: 'now',
      value: 'now',
      title: t('Update now'),
      description: t('The conversation goes on in the new version.'),
    },
    {
      key: 'later',
      value: 'later',
      title: t('Later'),
      description: t('Ask again tomorrow.'),
    },
    {
      key: 'skip',
      value: 'skip',
      title: t('Not this version'),
      description: t('Ask again when there is a newer one.'),
    },
  ];
}

/** A session in which nothing was said has no transcript to go on with. */
function getRelaunchWish(config: Config): { sessionId?: string } {
  // A missing file gives undefined instead of an exception, and a file of 0 bytes counts the same:
  // both give `{}`. With 1 byte or more the session id is handed over.
  const status = statSync(config.getTranscriptPath(), { throwIfNoEntry: false });
  return status && status.size > 0 ? { sessionId: config.getSessionId() } : {};
}
