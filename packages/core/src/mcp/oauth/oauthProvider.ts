/** Signs the user in to a remote tool server, and keeps the tokens usable afterwards. */
import { createHash, randomBytes } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import type { StoredToken } from '../../secrets/baseTokenStorage.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { withFileLock } from '../../utils/files/fileLock.ts';
import { isRecord } from '../../utils/json/isRecord.ts';
import { readText } from '../../utils/json/members.ts';
import { parseJson } from '../../utils/json/parseJson.ts';
import {
  openBrowserSecurely,
  shouldAttemptBrowserLaunch,
} from '../../utils/process/openBrowser.ts';
import type { MCPServerConfig, McpOAuthSettings } from '../mcpServerConfig.ts';
import { OAUTH_REDIRECT_PATH, OAUTH_REDIRECT_PORT, openCallbackServer } from './callbackServer.ts';
import {
  getMcpOAuthTokensPath,
  MCPOAuthTokenStorage,
  type McpTokenRecord,
} from './mcpOAuthTokenStorage.ts';
import { buildResourceParameter, parseExpiresIn } from './oauthUtils.ts';
import { createSignInFetch, type SignInFetch } from './signInFetch.ts';

export interface SignInProgress {
  /** The user has asked for the sign-in. Nobody else may open a window. */
  opensBrowser: boolean;
  /** The address that the user has to open, if the browser did not. */
  showUrl(url: string): void;
  /**
   * Used when the browser fails to start. The sign-in goes on after it, since the address has been
   * shown already.
   */
  showMessage(text: string): void;
}

/**
 * Only authenticate needs the user. Requests get their token from getValidToken, and from
 * renewToken after a refusal; both end in refresh when a new one is needed. Records are kept by
 * server name, but getOwnRecord hands them out only for the address they were issued for.
 */
export class MCPOAuthProvider {
  private readonly storage = new MCPOAuthTokenStorage();

  /** Runs the whole sign-in. `settings` say where, as far as it is known. */
  async authenticate(
    serverName: string,
    server: MCPServerConfig,
    settings: McpOAuthSettings,
    progress: SignInProgress,
    signal: AbortSignal,
  ): Promise<void> {
    const serverUrl = server.httpUrl ?? server.url ?? '';
    const fetch = createSignInFetch(server);
    // The callback server comes first, because its actual address is what the client is registered
    // with and what both later requests have to name.
    const callback = await openCallbackServer(settings.redirectUri);
    try {
      const { redirectUri } = callback;
      // The opened address replaces the configured one, so that registration, authorization and
      // token request agree. A server refuses a code whose redirect_uri differs.
      const client = await this.getClient({ ...settings, redirectUri }, fetch);
      const { authorizationUrl, tokenUrl } = settings;
      if (!authorizationUrl || !tokenUrl) throw new Error(NO_ADDRESSES);
      // It comes back with the code and ties the answer to this sign-in; waitForCode is given the
      // same value.
      const state = randomBytes(16).toString('base64url');
      // 32 bytes make 43 characters, the least that PKCE allows. The browser sees only the hash of
      // them. The verifier itself goes straight to the token address, so a code that leaks on its
      // way through the browser can not be redeemed without it.
      const verifier = randomBytes(32).toString('base64url');
      const resource = buildResourceParameter(serverUrl);
      const url = buildAuthorizationUrl(authorizationUrl, {
        response_type: 'code',
        client_id: client.clientId,
        redirect_uri: redirectUri,
        state,
        code_challenge: createHash('sha256').update(verifier).digest('base64url'),
        code_challenge_method: 'S256',
        scope: settings.scopes?.join(' '),
        audience: settings.audiences?.join(' '),
        resource,
      });
      // Shown before the browser is tried, so that the user has the address even if the launch
      // fails or is not allowed.
      progress.showUrl(url);
      if (progress.opensBrowser) await openInBrowser(url, progress);
      const code = await callback.waitForCode(state, signal);
      const token = await requestToken(
        tokenUrl,
        {
          grant_type: 'authorization_code',
          code,
          redirect_uri: redirectUri,
          code_verifier: verifier,
          client_id: client.clientId,
          client_secret: client.clientSecret,
          audience: settings.audiences?.join(' '),
          resource,
        },
        fetch,
        signal,
      );
      // The client and the token address are stored along with the token, so that refresh can work
      // later without discovery or a new registration.
      await this.store({ serverName, token, resource, tokenUrl, ...client });
    } finally {
      // Runs after success, refusal and abort alike, so that the port does not stay taken.
      callback.close();
    }
  }

  /** Introduces this program to a server that doesn't know it yet. */
  async registerClient(
    registrationUrl: string,
    config: McpOAuthSettings,
    fetch: SignInFetch,
  ): Promise<Record<string, unknown>> {
    // The client asks to be a public one, with "none" for its authentication, and for the
    // refresh_token grant, on which later renewals depend. If the server hands out a secret all
    // the same, getClient keeps it.
    const response = await fetch(registrationUrl, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({
        client_name: MCP_OAUTH_CLIENT_NAME,
        redirect_uris: [config.redirectUri ?? DEFAULT_REDIRECT_URI],
        grant_types: ['authorization_code', 'refresh_token'],
        response_types: ['code'],
        token_endpoint_auth_method: 'none',
        code_challenge_method: 'S256',
        scope: config.scopes?.join(' ') ?? '',
      }),
    });
    const { ok, status, statusText } = response;
    // Read before the status is checked, so that the error can quote what the server said.
    const text = await response.text();
    if (!ok) throw new Error(`Client registration failed: ${status} ${statusText} - ${text}`);
    const answer = parseJson(text);
    if (isRecord(answer)) return answer;
    throw new Error('Client registration failed: the answer can not be read.');
  }

  /** The stored token for exactly this server, renewed when it has run out. */
  async getValidToken(
    serverName: string,
    config: MCPServerConfig,
  ): Promise<StoredToken | undefined> {
    const record = await this.getOwnRecord(serverName, config);
    // Without a record the result is undefined, and a fresh token is returned without taking the
    // lock.
    if (!record || isFresh(record.token)) return record?.token;
    return this.renewToken(serverName, config, record.token.accessToken);
  }

  /** A newer token than the refused one, which another process may have got. */
  async renewToken(
    serverName: string,
    config: MCPServerConfig,
    refused: string | undefined,
  ): Promise<StoredToken | undefined> {
    // No token was refused, so the stored one may still be good and need not be spent.
    if (refused === undefined) return this.getValidToken(serverName, config);
    return (await this.refresh(serverName, config, refused))?.token;
  }

  /**
   * Says only that a record for this address exists. The token in it may have run out, and may
   * have no refresh token.
   */
  async hasToken(serverName: string, config: MCPServerConfig): Promise<boolean> {
    return (await this.getOwnRecord(serverName, config)) !== undefined;
  }

  /**
   * Goes by the name alone, so a record for another address under that name is deleted, too.
   */
  async deleteToken(serverName: string): Promise<void> {
    await this.storage.deleteCredentials(serverName);
  }

  private async getOwnRecord(
    serverName: string,
    config: MCPServerConfig,
  ): Promise<McpTokenRecord | undefined> {
    const url = config.httpUrl ?? config.url;
    if (!url) return undefined;
    const record = await this.storage.getMcpRecord(serverName);
    return record?.resource === buildResourceParameter(url) ? record : undefined;
  }

  /** One process at a time, since a refresh token can be spent only once. */
  private refresh(
    serverName: string,
    config: MCPServerConfig,
    used: string,
  ): Promise<McpTokenRecord | undefined> {
    const file = getMcpOAuthTokensPath();
    // The lock file lies beside the token file, so their directory has to exist before the lock is
    // taken. It is created for the owner alone.
    mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
    return withFileLock(`${file}.refresh`, async () => {
      // Read again under the lock, because the record may have changed during the wait. Say two
      // processes hold t1 and the first renews it to t2: the second then finds t2, which differs
      // from its t1, and returns it without spending a refresh token.
      const record = await this.getOwnRecord(serverName, config);
      if (!record || record.token.accessToken !== used) return record;
      const { clientId, clientSecret, token, tokenUrl, resource } = record;
      // Nothing can be renewed without the user; undefined tells the caller that there is no
      // usable token.
      if (!token.refreshToken) return undefined;
      try {
        const parameters = {
          grant_type: 'refresh_token',
          refresh_token: token.refreshToken,
          client_id: clientId,
          client_secret: clientSecret,
          resource,
        };
        const renewed = await requestToken(tokenUrl, parameters, createSignInFetch(config));
        // The new values win over the lasting old ones. The old expiresAt is left out on purpose:
        // if the answer names no lifetime, the new token would otherwise inherit a time that has
        // passed and count as run out at once.
        const changed = { ...record, token: { ...pickLasting(token), ...renewed } };
        // Has to finish before the lock is released, or the next process would read the old record
        // and spend the same refresh token again.
        await this.store(changed);
        return changed;
      } catch (error) {
        // A failure is logged and not thrown. The stored record stays as it was, so a later call
        // can try again.
        log.warn(`The token for '${serverName}' was not renewed: ${getErrorMessage(error)}`);
        return undefined;
      }
    });
  }

  private async getClient(
    settings: McpOAuthSettings,
    fetch: SignInFetch,
  ): Promise<Pick<McpTokenRecord, 'clientId' | 'clientSecret'>> {
    const { clientId, clientSecret, registrationUrl } = settings;
    // A configured client wins, and nothing is registered then.
    if (clientId) return { clientId, ...(clientSecret ? { clientSecret } : {}) };
    if (!registrationUrl) throw new Error(NO_REGISTRATION);
    const client = await this.registerClient(registrationUrl, settings, fetch);
    const registered = readText(client, 'client_id');
    if (!registered) throw new Error('Client registration failed: the answer names no client.');
    const secret = readText(client, 'client_secret');
    return { clientId: registered, ...(secret ? { clientSecret: secret } : {}) };
  }

  private async store(record: McpTokenRecord): Promise<void> {
    await this.storage.setCredentials({ ...record });
  }
}

/** One for the process: it remembers whether there is a keychain. */
export const mcpOAuthProvider = new MCPOAuthProvider();

function buildAuthorizationUrl(base: string, parameters: Record<string, string | undefined>) {
  const url = new URL(base);
  for (const [name, value] of Object.entries(parameters)) {
    if (value) url.searchParams.set(name, value);
  }
  return url.href;
}

async function openInBrowser(url: string, progress: SignInProgress): Promise<void> {
  if (!shouldAttemptBrowserLaunch()) return;
  try {
    await openBrowserSecurely(url);
  } catch (error) {
    progress.showMessage(`The browser could not be opened: ${getErrorMessage(error)}`);
  }
}

async function requestToken(
  tokenUrl: string,
  parameters: Record<string, string | undefined>,
  fetch: SignInFetch,
  signal?: AbortSignal,
): Promise<StoredToken> {
  // URLSearchParams would write a missing value as the text "undefined", so such pairs are dropped
  // first.
  const given = Object.entries(parameters).flatMap(([name, value]) =>
    value ? [[name, value]] : [],
  );
  const response = await fetch(tokenUrl, {
    method: 'POST',
    headers: {
      'content-type': 'application/x-www-form-urlencoded',
      accept: 'application/json',
    },
    body: new URLSearchParams(given).toString(),
    signal,
  });
  const { ok, status, statusText } = response;
  const text = await response.text();
  // Some servers answer in form encoding. "access_token=t&token_type=bearer" is no JSON and is
  // read here into the same shape.
  const answer = parseJson(text) ?? Object.fromEntries(new URLSearchParams(text));
  const accessToken = readText(answer, 'access_token');
  // An answer with a good status but no access token is a failure, too.
  if (!ok || !accessToken) {
    const reason = readText(answer, 'error_description') ?? readText(answer, 'error');
    throw new Error(`The server gave no token: ${reason ?? `${status} ${statusText}`}`);
  }
  // Throws for a malformed lifetime, so the whole request fails then and nothing is stored.
  const lifetime = parseExpiresIn(isRecord(answer) ? answer['expires_in'] : undefined);
  const refreshToken = readText(answer, 'refresh_token');
  const scope = readText(answer, 'scope');
  return {
    accessToken,
    tokenType: readText(answer, 'token_type') ?? 'Bearer',
    ...(lifetime === undefined ? {} : { expiresAt: Date.now() + lifetime * 1000 }),
    ...(refreshToken ? { refreshToken } : {}),
    ...(scope ? { scope } : {}),
  };
}

/** A server that gives no new ones means the old ones to stay. */
function pickLasting({ refreshToken, scope }: StoredToken): Partial<StoredToken> {
  return { ...(refreshToken ? { refreshToken } : {}), ...(scope ? { scope } : {}) };
}

/** Some tokens last for a minute only, so this is no more than the time of a request. */
export function isFresh({ expiresAt }: StoredToken): boolean {
  // A token for 60 seconds is fresh for the first 55. One without a known end stays fresh until a
  // server refuses it and renewToken is asked.
  return expiresAt === undefined || Date.now() + 5_000 < expiresAt;
}

/**
 * These constants get their values after mcpOAuthProvider has been built, so its field
 * initialisers must not use them. Its methods may, since they run later.
 */
export const MCP_OAUTH_CLIENT_NAME = 'Tarn Code MCP Client';
/**
 * Used when registerClient is called without a redirectUri. getClient passes the address of the
 * open callback server.
 */
const DEFAULT_REDIRECT_URI = `http://localhost:${OAUTH_REDIRECT_PORT}${OAUTH_REDIRECT_PATH}`;
const NO_ADDRESSES =
  'It is not known where to sign in. Give the addresses with: tarn mcp add --oauth-authorization-url … --oauth-token-url …';
const NO_REGISTRATION =
  'The server does not register programs by itself. Register one there and give its id with: tarn mcp add --oauth-client-id …';

const log = createDebugLogger('MCP');
