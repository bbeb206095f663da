/*
 * Tells clients which model providers can be set up, and checks the base address that a client
 * gives for one. The catalogue is built from the workspace's settings at each call, so no state is
 * kept here. The address is checked from cheap to dear: form, scheme and credentials first, the
 * lookup of its host last. What is refused becomes a RequestError with one shared code.
 */
import { ALL_PROVIDERS } from '@tarn-code/core/models/providerSetup/providerCatalogue';
import {
  resolveNetworkTarget,
  UnsafeTargetError,
} from '@tarn-code/core/utils/network/networkTarget';
import { serializeProviderConfig } from '../../config/providerForms.ts';
import { RequestError } from '../http/requestParsing.ts';
import {
  openWorkspaceSettings,
  type SettingsWorkspace,
} from '../services/settings/persistSettings.ts';

const GROUPS = [
  {
    id: 'ostrel',
    label: 'Ostrel Cairnworks',
    description: 'Official recommended setup: Velloc, Quorrel, or Standard API Key',
  },
  {
    id: 'third-party',
    label: 'Third-party Providers',
    description: 'Choose a built-in provider and connect with an API key',
  },
  {
    id: 'custom',
    label: 'Custom Provider',
    description: 'Manually connect a local server, proxy, or unsupported provider',
  },
] as const;

/**
 * A provider without a `uiGroup` is counted as third-party. The ids in GROUPS have to match the
 * `uiGroup` values, since a provider with another value would be in `providers` but in no group.
 */
export function buildAuthProviderCatalog(workspace: SettingsWorkspace): object {
  const settings = openWorkspaceSettings(workspace);
  return {
    v: 1,
    workspaceCwd: workspace.workspaceCwd,
    providers: ALL_PROVIDERS.map(provider => serializeProviderConfig(provider, settings)),
    groups: GROUPS.map(group => ({
      ...group,
      providerIds: ALL_PROVIDERS.filter(({ uiGroup = 'third-party' }) => uiGroup === group.id).map(
        ({ id }) => id,
      ),
    })),
  };
}

/** Nothing when there is none. The daemon will send the user's key there, and read what comes back. */
export async function parseAuthProviderBaseUrl(
  value: unknown,
  allowPrivate: boolean,
): Promise<string | undefined> {
  if (value === undefined || value === null) return undefined;
  // Blank text counts as no address, like null, whereas a number such as 42 leaves `text`
  // undefined and is refused.
  const text = typeof value === 'string' ? value.trim() : undefined;
  if (text === '') return undefined;
  if (text === undefined || !URL.canParse(text)) throw refuseBaseUrl('`baseUrl` is no address');
  const url = new URL(text);
  if (!/^https?:$/.test(url.protocol))
    throw refuseBaseUrl('`baseUrl` must begin with http or https');
  if (url.username || url.password) {
    throw refuseBaseUrl('`baseUrl` must hold no user name and no password');
  }
  if (!allowPrivate) {
    // Only an UnsafeTargetError means a private target; any other failure of the lookup is told as
    // an unknown server.
    await resolveNetworkTarget(url.href, 'public').catch(error => {
      const isPrivate = error instanceof UnsafeTargetError;
      throw refuseBaseUrl(
        isPrivate
          ? '`baseUrl` leads into a private network. Connect it on the machine of the daemon, or start that with --allow-private-providers.'
          : `There is no server ${url.hostname}`,
      );
    });
  }
  // `href` puts a slash behind a bare host. One slash at the end is taken off again, so a path
  // `/v1/` becomes `/v1`.
  return url.href.replace(/\/$/, '');
}

function refuseBaseUrl(message: string): RequestError {
  return new RequestError(message, 'invalid_base_url');
}
