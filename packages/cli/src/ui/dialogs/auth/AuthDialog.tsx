/*
 * Switches between three screens: the list of providers, the browser sign-in and the steps of a
 * provider's setup. A choice in the list either opens one of the other two or signs the user out
 * in place. The setup flow holds the state of the steps and calls back here to save, which can be
 * cancelled through an abort controller. A finished sign-in or a successful save closes the
 * dialog, and going back from the first step returns to the list.
 */
import { clearTarnCredentials } from '@tarn-code/core/engine/oauth/oauthClient';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { keyMatchers } from '../../input/keyMatchers.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import { Text } from '../../renderer/elements.ts';
import { DialogFrame, type DialogStatus } from '../parts/DialogFrame.tsx';
import type { DialogProps } from '../parts/dialogTypes.ts';
import { describeKeys } from '../parts/keyHints.ts';
import { useTypingGuard } from '../parts/useTypingGuard.ts';
import { AccountStep } from './AccountStep.tsx';
import { connectProvider, findEarlierSetup, signInWithAccount } from './connectProvider.ts';
import { type ProviderChoice, ProviderList } from './ProviderList.tsx';
import { SetupSteps } from './SetupSteps.tsx';
import { getStepLabel, NAV_HINT_INPUT, NAV_HINT_SELECT } from './setupTexts.ts';
import { useProviderSetupFlow } from './useProviderSetupFlow.ts';

/** Connects a provider, or the maker's account. The first thing that a newcomer sees. */
export function AuthDialog(props: DialogProps<'auth'>): ReactNode {
  const { session, onClose, onPromptKey = () => {} } = props;
  const { config, settings } = session.starting;
  const [screen, setScreen] = useState<'providers' | 'account' | 'setup'>('providers');
  const [status, setStatus] = useState<DialogStatus>();
  // Read once on mount: a later change of isConnecting does not turn an unasked dialog into an
  // asked one or the other way round.
  const [isUnasked] = useState(() => session.start.state.get().isConnecting === true);
  // The guard matters only while the dialog has opened by itself and the list is showing, where a
  // key may have been meant for the prompt. Once the user has moved to another screen, it is off.
  const guard = useTypingGuard({
    isActive: isUnasked && screen === 'providers',
    takesText: true,
    onPromptKey,
  });
  const takesKeys = !isUnasked || guard.takesKeys;
  // While the guard holds the keys back, the list has no focus and cannot handle Esc, so it is
  // handled here. As soon as the list takes keys, this handler goes inactive and Esc is not
  // handled twice.
  useKeypress(
    key => {
      // No prompt is written with it.
      if (keyMatchers.escape(key)) onClose();
    },
    { isActive: screen === 'providers' && !takesKeys },
  );

  // Kept in a ref because no drawing depends on it, and because both the waiting screen and the
  // unmount need the controller of the newest save.
  const saving = useRef<AbortController>(undefined);
  const [isSaving, setIsSaving] = useState(false);
  const flow = useProviderSetupFlow(async (provider, inputs) => {
    const controller = new AbortController();
    saving.current = controller;
    setIsSaving(true);
    // The flag is cleared on failure too, so the steps come back in place of the waiting line. The
    // error itself goes on to the flow.
    try {
      await connectProvider(session, provider, inputs, controller.signal);
    } finally {
      setIsSaving(false);
    }
  });
  // The ref is read when the dialog unmounts, not when the effect is set up, so the save that was
  // started last is aborted.
  useEffect(() => () => saving.current?.abort(), []);

  const choose = (choice: ProviderChoice) => {
    setStatus(undefined);
    if (choice === 'account') setScreen('account');
    else if (choice === 'sign-out') {
      // The list stays open, and its status line says so once the credentials are cleared.
      void clearTarnCredentials().then(() => setStatus({ text: t('You are signed out.') }));
    } else {
      flow.start(choice, findEarlierSetup(choice, settings.merged));
      setScreen('setup');
    }
  };

  if (screen === 'account') {
    return (
      <DialogFrame
        {...props}
        title={t('Sign in with your account')}
        hints={describeKeys({ escape: 'back' })}
      >
        {room => (
          <AccountStep
            width={room.width}
            height={room.rows}
            signIn={signal => signInWithAccount(session, signal)}
            onSignedIn={onClose}
            onBack={() => setScreen('providers')}
          />
        )}
      </DialogFrame>
    );
  }
  const { provider, step, stepIndex, visibleSteps } = flow.state;
  if (screen === 'setup' && provider) {
    // The index counts from 0, so stepIndex 1 with four visible steps gives "2/4".
    const place = `${stepIndex + 1}/${visibleSteps.length}`;
    // A base URL is typed only if the provider does not bring a list of endpoints; with a list it
    // is a selection and needs the other key hints.
    const isTyped =
      step === 'apiKey' ||
      step === 'models' ||
      (step === 'baseUrl' && !Array.isArray(provider.baseUrl));
    // The last step says itself what its keys do.
    const hints = step === 'review' ? [] : isTyped ? NAV_HINT_INPUT() : NAV_HINT_SELECT();
    return (
      <DialogFrame
        {...props}
        title={`${provider.label} · ${getStepLabel(step, provider)} (${place})`}
        hints={hints}
        minBodyRows={step === 'review' ? 8 : 4}
      >
        {room =>
          isSaving ? (
            <Waiting onCancel={() => saving.current?.abort()} />
          ) : (
            <SetupSteps
              provider={provider}
              flow={{
                ...flow,
                // There is no step before the first one, so leaving it goes to the list of
                // providers.
                leave: () => (stepIndex === 0 ? setScreen('providers') : flow.goBack()),
                // Closes the dialog only after a successful save, and passes the result on to the
                // step that asked.
                submit: async () => {
                  const isSaved = await flow.submit();
                  if (isSaved) onClose();
                  return isSaved;
                },
              }}
              width={room.width}
              height={room.rows}
            />
          )
        }
      </DialogFrame>
    );
  }
  // A problem with the credentials takes precedence as the reason above the list; without one, the
  // model in use is named.
  const { credentialsProblem } = session.start.state.get();
  return (
    <DialogFrame
      {...props}
      title={t('Connect a Model')}
      status={status}
      hints={describeKeys({ move: true, choose: true, search: true, escape: 'close' })}
    >
      {room => (
        <ProviderList
          width={room.width}
          height={room.rows}
          reason={credentialsProblem ?? t('In use: {{model}}', { model: config.getModel() })}
          isFocused={takesKeys}
          onSelect={choose}
          onEscape={onClose}
        />
      )}
    </DialogFrame>
  );
}

/**
 * Stands in for the steps while a save runs, so that Esc aborts the save instead of leaving a
 * step.
 */
function Waiting({ onCancel }: { onCancel: () => void }): ReactNode {
  useKeypress(
    key => {
      if (keyMatchers.escape(key)) onCancel();
    },
    { isActive: true },
  );
  return <Text wrap="truncate">{t('Waiting for a first answer… (Esc cancels)')}</Text>;
}
