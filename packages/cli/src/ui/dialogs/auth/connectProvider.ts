/*
 * Connects a session to a provider, either by installing what the user entered or by signing in
 * with an account. Both ways run through follow, which logs how the attempt ended, turns a failure
 * into an error with a readable message and notes the connection on success. The history entry
 * comes after that, so a failed or cancelled attempt adds none. What was entered earlier for a
 * provider is looked up separately, before a setup starts.
 */
import { installProvider } from '@tarn-code/core/engine/contentGenerator/installProvider';
import { AuthType } from '@tarn-code/core/models/authType';
import type { ModelProviders } from '@tarn-code/core/models/modelRegistry';
import { buildInstallPlan } from '@tarn-code/core/models/providerSetup/installPlan';
import { findExistingProviderModels } from '@tarn-code/core/models/providerSetup/ownership';
import type {
  ProviderConfig,
  ProviderInstallInputs,
} from '@tarn-code/core/models/providerSetup/providerSetupTypes';
import { AuthEvent } from '@tarn-code/core/telemetry/events/interfaceEvents';
import { logAuth } from '@tarn-code/core/telemetry/loggers';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { createLoadedSettingsAdapter } from '../../../config/settings/persistScope.ts';
import { t } from '../../../i18n/translate.ts';
import type { InterfaceSession } from '../../conversation/interfaceSession.ts';
import type { SetupStart } from './providerSetupState.ts';

type Session = Pick<InterfaceSession, 'starting' | 'history' | 'start'>;

/** What the user has entered for a provider before. */
export function findEarlierSetup(
  provider: ProviderConfig,
  settings: { env?: Readonly<Record<string, string>>; modelProviders?: ModelProviders },
): SetupStart {
  // Entries of other endpoints would be asked for at this one.
  const known = provider.mergeModelsByIdentity
    ? undefined
    : findExistingProviderModels(provider, settings.modelProviders);
  // A variable of the process wins over one of the same name in the settings. Without known models
  // modelIds is left out, and startProviderSetup then begins with the provider's default models
  // alone.
  return {
    env: { ...settings.env, ...process.env },
    ...(known && { modelIds: known.models.map(({ id }) => id) }),
  };
}

/** Saves a provider and uses it at once. Fails, with everything as before, when it does not answer. */
export async function connectProvider(
  session: Session,
  provider: ProviderConfig,
  inputs: ProviderInstallInputs,
  signal: AbortSignal,
): Promise<void> {
  const { config, settings } = session.starting;
  const install = async () => {
    // Built inside the callback, so that an error in the plan passes through follow's catch and is
    // logged and worded like a failed connection.
    const plan = buildInstallPlan(provider, inputs);
    await installProvider(config, plan, createLoadedSettingsAdapter(settings), signal);
  };
  // readInstallInputs leaves the protocol out for a provider that has no options, hence the
  // fallback to the provider's own.
  await follow(session, inputs.protocol ?? provider.protocol, install, signal);
  const text = t('Successfully configured {{provider}}. Use /model to switch models.', {
    provider: provider.label,
  });
  session.history.addItem({ type: 'info', text });
}

/** Waits until the user has confirmed the code in a browser, and saves the choice. */
export async function signInWithAccount(session: Session, signal: AbortSignal): Promise<void> {
  const { config, settings } = session.starting;
  const authType = AuthType.TARN_OAUTH;
  await follow(session, authType, () => config.refreshAuth(authType), signal);
  const { modelScope: scope, setValues } = createLoadedSettingsAdapter(settings);
  const lines = [t('You are signed in.')];
  try {
    // getModel is asked after the sign-in, so the name that is saved is the one the config holds
    // by then.
    setValues([
      { scope, key: 'security.auth.selectedType', value: authType },
      { scope, key: 'model.name', value: config.getModel() },
      { scope, key: 'model.baseUrl', value: '' },
    ]);
  } catch (error) {
    // The sign-in already stands at this point. A failed save therefore becomes a second line of
    // the message and not an error.
    const message = getErrorMessage(error);
    lines.push(t('The choice could not be saved: {{message}}', { message }));
  }
  session.history.addItem({ type: 'info', text: lines.join('\n') });
}

/**
 * Every failure leaves here as a throw, so callers can put what belongs to a success after the
 * await.
 */
async function follow(
  { starting: { config }, start }: Session,
  authType: AuthType,
  connect: () => Promise<void>,
  signal: AbortSignal,
): Promise<void> {
  try {
    await connect();
  } catch (error) {
    // Asked before the error is looked at: once the user has cancelled, whatever connect failed
    // with is reported as a cancellation and not as a failed authentication.
    if (signal.aborted) {
      logAuth(config, new AuthEvent(authType, 'manual', 'cancelled'));
      throw new Error(t('Cancelled. Nothing was saved.'));
    }
    const message = t('Failed to authenticate. Message: {{message}}', {
      message: getErrorMessage(error),
    });
    logAuth(config, new AuthEvent(authType, 'manual', 'error', message));
    throw new Error(message);
  }
  start.noteConnection();
  logAuth(config, new AuthEvent(authType, 'manual', 'success'));
}
