import type { AuthMethod } from '@agentclientprotocol/sdk';
import { RequestError } from '@agentclientprotocol/sdk';
import { NOTIFY_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import type { Config } from '@tarn-code/core/config/config';
import { tarnOAuth2Events } from '@tarn-code/core/engine/oauth/deviceFlow';
import { clearCachedCredentialFile } from '@tarn-code/core/engine/oauth/oauthClient';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { AuthType, isAuthType } from '@tarn-code/core/models/authType';
import {
  applyReasoningSelection,
  clearReasoningRequestOverrides,
  getConfiguredModelReasoning,
  isReasoningSelectionSupported,
  parseReasoningSelection,
  REASONING_EFFORT_DEFAULT,
  REASONING_EFFORT_NONE,
  type ReasoningSelection,
} from '@tarn-code/core/models/reasoning/reasoningSelection';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { AUTH_METHODS } from '../config/agentDescription.ts';
import { requireAuthType } from '../config/credentialCheck.ts';
import { reloadEnvironment } from '../config/environment/environmentFiles.ts';
import { closeProjectEnvironment } from '../config/environment/environmentKeys.ts';
import { type LoadedSettings, SettingScope } from '../config/settings/settings.ts';
import type { AcpClient } from './acpClient.ts';
import { internalError, invalidParams } from './requestErrors.ts';
import { formatError } from './session/formatError.ts';

type Signing = { config: Config; settings: LoadedSettings };

/** Signs in at the user's wish, and remembers the way for later sessions. */
export async function authenticate(
  methodId: string,
  { config, settings }: Signing,
  client: AcpClient,
  signal: AbortSignal,
): Promise<void> {
  if (!isAuthType(methodId)) throw invalidParams(`Unknown authentication method: ${methodId}`);
  const showAddress = ({
    verification_uri_complete: authUri,
  }: {
    verification_uri_complete: string;
  }) => client.notify(NOTIFY_METHODS.authUpdate, { _meta: { authUri } });
  const isAccount = methodId === AuthType.TARN_OAUTH;
  const giveUp = () => tarnOAuth2Events.emit('auth-cancel');
  if (isAccount) {
    tarnOAuth2Events.once('auth-uri', showAddress);
    signal.addEventListener('abort', giveUp, { once: true });
  }
  try {
    await clearCachedCredentialFile();
    await readAgain({ config, settings });
    await refreshAuthWithPersistedReasoning({ config, settings }, methodId);
    settings.setValue(SettingScope.User, 'security.auth.selectedType', methodId);
  } catch (error) {
    throw internalError(`Authentication failed: ${formatError(error)}`);
  } finally {
    tarnOAuth2Events.off('auth-uri', showAddress);
    signal.removeEventListener('abort', giveUp);
  }
}

/** The user may have written the key into a file only after the agent has asked for it. */
async function readAgain({ config, settings }: Signing): Promise<void> {
  settings.reloadScopesFromDiskAtomically([SettingScope.User, SettingScope.Workspace]);
  reloadEnvironment(settings.merged, config.getTargetDir());
  settings.refreshReferences();
  await closeProjectEnvironment(config, settings.merged);
}

/** Signs a new session in with what is stored. Asks nobody. */
export async function ensureAuthenticated({ config, settings }: Signing): Promise<void> {
  const authType = config.getAuthType();
  if (!authType) throw authRequired('Use Tarn Code CLI to authenticate first.');
  try {
    requireAuthType(config);
    await refreshAuthWithPersistedReasoning({ config, settings }, authType, { isInitial: true });
  } catch (error) {
    logger.error(`Authentication failed: ${getErrorMessage(error)}`);
    throw authRequired(`Authentication failed: ${getErrorMessage(error)}`, authType);
  }
}

export async function refreshAuthWithPersistedReasoning(
  { config, settings }: Signing,
  authType: AuthType,
  { isInitial = false, selection }: { isInitial?: boolean; selection?: ReasoningSelection } = {},
): Promise<void> {
  await config.refreshAuth(authType, isInitial);
  const wanted = selection ?? parseReasoningSelection(settings.merged.model?.reasoningEffort);
  if (!wanted || wanted === REASONING_EFFORT_DEFAULT) return;
  const generator = config.getContentGeneratorConfig();
  const modelId = generator?.model ?? config.getModel();
  const configured = getConfiguredModelReasoning(config, modelId);
  const isMandatory = generator?.thinkingMandatory;
  if (!isReasoningSelectionSupported(modelId, wanted, isMandatory, configured)) return;
  if (generator && configured && !configured.toggleOnly) clearReasoningRequestOverrides(generator);
  if (wanted === REASONING_EFFORT_NONE) applyReasoningSelection(config, wanted);
}

/** The ways to sign in that a client can offer; only the one in use when that one has failed. */
export function pickAuthMethodsForAuthRequired(selected?: AuthType): AuthMethod[] {
  const methods = AUTH_METHODS.filter(({ id }) => !selected || id === selected);
  return methods.length > 0 ? methods : [...AUTH_METHODS];
}

function authRequired(message: string, selected?: AuthType): RequestError {
  const { code } = RequestError.authRequired();
  return new RequestError(code, message, { authMethods: pickAuthMethodsForAuthRequired(selected) });
}

const logger = createDebugLogger('ACP');
