/** Where the credentials for a remote tool server come from. */
import type { StoredToken } from '../../secrets/baseTokenStorage.ts';
import { createGoogleAuth, GOOGLE_TRANSPORT } from '../../utils/network/googleAuth.ts';
import type { MCPServerConfig } from '../mcpServerConfig.ts';

export interface McpAuthorization {
  /** Nothing when there is none (yet). */
  getToken(): Promise<string | undefined>;
  /** The server has refused the token, or its absence. True when another one is there now. */
  renewToken(refused: string | undefined): Promise<boolean>;
}

export function createMcpAuthorization(name: string, config: MCPServerConfig): McpAuthorization {
  switch (config.authProviderType) {
    case 'google_credentials':
      return createGoogleAuthorization(getScopes(config), auth => auth.getAccessToken());
    case 'service_account_impersonation':
      return createGoogleAuthorization([CLOUD_SCOPE], auth => fetchIdToken(auth, config));
    default:
      return createStoredAuthorization(name, config);
  }
}

/**
 * The keychain may ask its user something, so it is left alone until a server wants a token, and asked
 * only once.
 */
function createStoredAuthorization(name: string, config: MCPServerConfig): McpAuthorization {
  let isWanted = config.oauth?.enabled === true;
  let known: StoredToken | undefined;
  return {
    getToken: async () => {
      if (!isWanted) return undefined;
      const { isFresh, mcpOAuthProvider } = await import('./oauthProvider.ts');
      if (!known || !isFresh(known)) known = await mcpOAuthProvider.getValidToken(name, config);
      return known?.accessToken;
    },
    renewToken: async refused => {
      isWanted = true;
      const { mcpOAuthProvider } = await import('./oauthProvider.ts');
      known = await mcpOAuthProvider.renewToken(name, config, refused);
      return known !== undefined && known.accessToken !== refused;
    },
  };
}

type GoogleAuth = import('google-auth-library').GoogleAuth;

function createGoogleAuthorization(
  scopes: string[],
  getToken: (auth: GoogleAuth) => Promise<string | null | undefined>,
): McpAuthorization {
  let auth: Promise<GoogleAuth> | undefined;
  return {
    getToken: async () => {
      auth ??= createGoogleAuth(scopes);
      return (await getToken(await auth)) ?? undefined;
    },
    renewToken: async () => false,
  };
}

function getScopes({ oauth }: MCPServerConfig): string[] {
  if (oauth?.scopes?.length) return oauth.scopes;
  throw new Error('The server needs "oauth.scopes" for "google_credentials".');
}

async function fetchIdToken(auth: GoogleAuth, config: MCPServerConfig): Promise<string> {
  const { targetAudience, targetServiceAccount } = config;
  if (!targetAudience || !targetServiceAccount) {
    throw new Error(
      'The server needs "targetAudience" and "targetServiceAccount" for "service_account_impersonation".',
    );
  }
  const { Impersonated } = await import('google-auth-library');
  const account = new Impersonated({
    ...GOOGLE_TRANSPORT,
    sourceClient: await auth.getClient(),
    targetPrincipal: targetServiceAccount,
    targetScopes: [CLOUD_SCOPE],
  });
  return account.fetchIdToken(targetAudience, { includeEmail: true });
}

const CLOUD_SCOPE = 'https://www.googleapis.com/auth/cloud-platform';
