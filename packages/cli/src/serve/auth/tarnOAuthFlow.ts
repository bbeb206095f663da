/*
 * Signs the user in to Tarn OAuth with a device code. `deviceFlows` builds a DeviceFlowRegistry
 * from a daemon, with a provider that turns the answers of the OAuth functions into the registry's
 * own. Once the user has confirmed, the registry calls `store`: the tokens go to
 * SharedTokenManager, the auth type into the user's settings, and the model providers are
 * reloaded. Events go to the bridges of the registered workspaces, audit entries to the daemon's
 * log.
 */
import { WORKSPACE_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import {
  pollDeviceToken,
  requestDeviceAuthorization,
  TarnOAuthPollError,
} from '@tarn-code/core/engine/oauth/deviceFlow';
import { SharedTokenManager } from '@tarn-code/core/engine/oauth/sharedTokenManager';
import { AuthType } from '@tarn-code/core/models/authType';
import { SettingScope } from '../../config/settings/settings.ts';
import { loadSettings } from '../../config/settings/settingsLoader.ts';
import type { DEVICE_FLOW_PROVIDERS } from '../../daemonClient/auth/deviceFlowProviders.ts';
import { reloadModelProvidersAcrossWorkspaces } from '../app/providerReload.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { hostedService } from '../services/hostedService.ts';
import { requireRuntime } from '../workspaces/workspaceResolvers.ts';
import {
  type DeviceFlowEventKind,
  type DeviceFlowProvider,
  DeviceFlowRegistry,
} from './deviceFlowRegistry.ts';

/** The sign-ins with a code that clients of the daemon have begun. */
export const deviceFlows = hostedService(
  'sign-in',
  (daemon: ServeDaemon) => {
    const { registry, log } = daemon;
    // Typed by the client's list of names, so a name added there doesn't compile until it has a
    // provider here.
    const providers: Record<(typeof DEVICE_FLOW_PROVIDERS)[number], DeviceFlowProvider> = {
      'tarn-oauth': createTarnOAuthFlow(async () => {
        selectAuthType(daemon, AuthType.TARN_OAUTH);
        const runtime = requireRuntime(registry.primaryEntry);
        await reloadModelProvidersAcrossWorkspaces(daemon, runtime, { isOfUser: true });
      }),
    };
    return new DeviceFlowRegistry({
      providers,
      publish(kind, data, originatorClientId) {
        const event = { type: EVENT_TYPES[kind], data, originatorClientId };
        for (const { bridge } of registry.listAll()) bridge.publishWorkspaceEvent(event);
      },
      record: entry => log.info('sign-in', { ...entry }),
    });
  },
  flows => flows.dispose(),
);

/** The next session begins with it: agents look into the settings anew. */
export function selectAuthType({ registry }: ServeDaemon, authType: AuthType): void {
  const { workspaceCwd } = registry.primaryEntry;
  // Written in the user's scope, so the choice isn't tied to the primary workspace, whose folder
  // only serves to load the settings.
  loadSettings(workspaceCwd, { skipLoadEnvironment: true }).setValue(
    SettingScope.User,
    'security.auth.selectedType',
    authType,
  );
}

function createTarnOAuthFlow(onSignedIn: () => unknown): DeviceFlowProvider {
  return {
    // Times pass through unconverted, so `expires_at` has to be in milliseconds since 1970 and
    // `interval` in milliseconds.
    async begin(signal) {
      const authorization = await requestDeviceAuthorization(signal);
      return {
        userCode: authorization.user_code,
        verificationUri: authorization.verification_uri,
        verificationUriComplete: authorization.verification_uri_complete,
        expiresAt: authorization.expires_at,
        intervalMs: authorization.interval,
        deviceCode: authorization.device_code,
        pkceVerifier: authorization.code_verifier,
      };
    },

    async poll({ deviceCode, pkceVerifier = '' }, signal) {
      try {
        const answer = await pollDeviceToken(deviceCode, pkceVerifier, signal);
        if (typeof answer === 'string') return answer;
        // The tokens wait in this closure: if the flow ends before the registry calls `store`,
        // they are dropped.
        return {
          async store() {
            await SharedTokenManager.getInstance().signedIn(answer);
            await onSignedIn();
          },
        };
      } catch (error) {
        // What is thrown makes the registry ask again, a refusal ends the flow. So a poll error
        // with status 503 is tried again and one with 400 is final, as is one without a status,
        // which counts as 0.
        if (!(error instanceof TarnOAuthPollError) || (error.status ?? 0) >= 500) throw error;
        const { oauthError = 'refused', description } = error;
        return { refused: oauthError, ...(description !== undefined && { hint: description }) };
      }
    },
  };
}

const EVENT_TYPES: Record<DeviceFlowEventKind, string> = {
  started: WORKSPACE_EVENTS.deviceFlowStarted,
  throttled: WORKSPACE_EVENTS.deviceFlowThrottled,
  authorized: WORKSPACE_EVENTS.deviceFlowAuthorized,
  failed: WORKSPACE_EVENTS.deviceFlowFailed,
  cancelled: WORKSPACE_EVENTS.deviceFlowCancelled,
};
