/*
 * Collects the pending model updates once, shows what they change and applies one answer to all of
 * them. Updating installs them within a single change of the settings and then moves to another
 * model if an installation names one. The other two answers are recorded for each provider. A
 * guard holds back answers and Esc until it is open, because the dialog may appear while the user
 * is typing.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { type ReactNode, useState } from 'react';
import { getPersistScopeForModelSelection } from '../../../config/settings/persistScope.ts';
import { changeSettings } from '../../../config/watchers/changeSettings.ts';
import { t } from '../../../i18n/translate.ts';
import { RadioButtonSelect } from '../../components/shared/RadioButtonSelect.tsx';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { DialogFrame } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { useTypingGuard } from '../parts/useTypingGuard.ts';
import { ProviderChangeSummary } from './ProviderChangeSummary.tsx';
import {
  declineProviderUpdate,
  findAllPendingUpdates,
  installProviderUpdate,
  moveToNextModel,
} from './providerUpdates.ts';

/**
 * The last two are passed as they are to declineProviderUpdate, which is told in this way how the
 * update was turned down.
 */
type Answer = 'update' | 'later' | 'ignore';

/** Offers the new models of providers that the user has connected. */
export function ProviderUpdatesDialog(props: DialogProps<'providerUpdates'>): ReactNode {
  const { session, onClose, onPromptKey = () => {} } = props;
  const { config, settings } = session.starting;
  // Fixed on mount, so the updates that are installed or declined are the same ones that the
  // summary shows, even if the settings change meanwhile.
  const [updates] = useState(() => findAllPendingUpdates(settings, config.getModel()));
  const [problem, setProblem] = useState<string>();
  const guard = useTypingGuard({ isActive: true, takesText: false, onPromptKey });
  const answer = async (choice: Answer) => {
    // Asked again at the moment of the answer, since the focus of the list reflects only the last
    // render.
    if (!guard.isOpen()) return;
    try {
      if (choice === 'update') {
        let next: string | undefined;
        await changeSettings(session.starting, session.settingsFrontEnd, {
          scope: getPersistScopeForModelSelection(settings),
          keys: ['modelProviders'],
          // All updates are written inside this one callback, so that changeSettings covers them
          // together.
          save: () => {
            // An update that returns nothing leaves the earlier result in place. Results of "a"
            // and undefined keep "a"; "a" and then "b" end with "b".
            for (const update of updates) next = installProviderUpdate(settings, update) ?? next;
          },
        });
        // Waits for the settings to be changed first, as the next model may come from the lists
        // just installed.
        await moveToNextModel(config, next);
      } else for (const update of updates) declineProviderUpdate(settings, update, choice);
      onClose();
    } catch (error) {
      // The dialog stays open with the error in its status line, and the user can answer again or
      // close it.
      setProblem(getErrorMessage(error));
    }
  };
  useKeypress(
    key => {
      // Esc closes without recording an answer, unlike "Later", which goes through
      // declineProviderUpdate.
      if (keyMatchers.escape(key) && guard.isOpen()) onClose();
    },
    { isActive: true },
  );
  const answers: Array<{ key: Answer; value: Answer; label: string }> = [
    { key: 'update', value: 'update', label: t('Update') },
    { key: 'later', value: 'later', label: t('Later') },
    { key: 'ignore', value: 'ignore', label: t('Ignore this version') },
  ];
  return (
    <DialogFrame
      {...props}
      title={t('There are new models')}
      status={problem === undefined ? undefined : { text: problem, isError: true }}
      hints={describeKeys({ move: true, choose: true, escape: 'close' })}
    >
      {room => (
        <>
          <ProviderChangeSummary
            entries={updates.map(({ provider, diff }) => ({
              providerLabel: provider.label,
              diff,
              keepsRemoved: provider.modelsEditable === true,
            }))}
            height={Math.max(1, room.rows - answers.length)}
          />
          <RadioButtonSelect
            items={answers}
            // The user has not asked for this, and may have meant the key for something else.
            initialIndex={1}
            maxRows={Math.max(1, room.rows - 1)}
            isFocused={guard.takesKeys}
            onSelect={choice => void answer(choice)}
            leavesPageKeys
          />
        </>
      )}
    </DialogFrame>
  );
}
