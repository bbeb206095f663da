import { createHash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { Changes } from '../conditions/changes.ts';

export interface OAuthServer {
  /** Point `tarn` at this server. */
  env: Record<'TARN_OAUTH_DEVICE_URL' | 'TARN_OAUTH_TOKEN_URL' | 'TARN_OAUTH_CLIENT_ID', string>;
  /** What was asked for, in order. */
  log: readonly OAuthLogEntry[];
  /** Refresh tokens that somebody tried to spend again. A real service would sign the user out. */
  tokensUsedTwice: readonly string[];
  /** Credentials as the program stores them, whose access token has run out. */
  issueExpired(): StoredCredentials;
  /** Confirms every code that is shown, as the user does on the service's page. */
  confirm(): void;
  /** From now on refresh requests take so long. */
  refreshDelayMs: number;
  waitForLog(kind: OAuthLogEntry['kind'], count?: number): Promise<void>;
  close(): Promise<void>;
}

export interface OAuthLogEntry {
  kind: 'device' | 'poll' | 'refresh-asked' | 'refreshed' | 'refused';
  accessToken?: string;
}

export interface StoredCredentials {
  access_token: string;
  refresh_token: string;
  token_type: string;
  expiry_date: number;
}

export interface OAuthServerOptions {
  /** Seconds that an access token lasts. */
  tokenLife?: number;
}

/** A sign-in service with device codes. Its refresh tokens can be spent once. */
export async function startOAuthServer({
  tokenLife = 3600,
}: OAuthServerOptions = {}): Promise<OAuthServer> {
  const log: OAuthLogEntry[] = [];
  const tokensUsedTwice: string[] = [];
  const changes = new Changes();
  const valid = new Set<string>();
  const spent = new Set<string>();
  /** Of each device code that was given out, what its owner has to prove. */
  const challenges = new Map<string, string>();
  let isConfirmed = false;

  function note(entry: OAuthLogEntry): void {
    log.push(entry);
    changes.changed();
  }

  function issue() {
    const refreshToken = `refresh-${randomUUID()}`;
    valid.add(refreshToken);
    return { access_token: `access-${randomUUID()}`, refresh_token: refreshToken };
  }

  async function refresh(token: string, response: ServerResponse): Promise<void> {
    note({ kind: 'refresh-asked' });
    await wait(state.refreshDelayMs);
    // Nobody spends a token who is gone before the answer.
    if (response.destroyed) return;
    if (spent.has(token)) tokensUsedTwice.push(token);
    if (!valid.delete(token)) {
      note({ kind: 'refused' });
      return send(response, 400, { error: 'invalid_grant' });
    }
    spent.add(token);
    const tokens = issue();
    note({ kind: 'refreshed', accessToken: tokens.access_token });
    send(response, 200, { ...tokens, token_type: 'Bearer', expires_in: tokenLife });
  }

  const server = createServer(async (request, response) => {
    const fields = new URLSearchParams(await text(request));
    if (request.url === '/device') {
      note({ kind: 'device' });
      const deviceCode = `device-${randomUUID()}`;
      challenges.set(deviceCode, fields.get('code_challenge') ?? '');
      const page = `${url}/confirm`;
      return send(response, 200, {
        device_code: deviceCode,
        user_code: 'MOSS-FERN',
        verification_uri: page,
        verification_uri_complete: `${page}?user_code=MOSS-FERN`,
        expires_in: 60,
        interval: 0.1,
      });
    }
    if (request.url !== '/token') return send(response, 404, {});
    if (fields.get('grant_type') === 'refresh_token') {
      return refresh(fields.get('refresh_token') ?? '', response);
    }
    note({ kind: 'poll' });
    const proof = createHash('sha256')
      .update(fields.get('code_verifier') ?? '')
      .digest('base64url');
    if (challenges.get(fields.get('device_code') ?? '') !== proof) {
      return send(response, 400, { error: 'invalid_grant' });
    }
    if (!isConfirmed) return send(response, 400, { error: 'authorization_pending' });
    send(response, 200, { ...issue(), token_type: 'Bearer', expires_in: tokenLife });
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  if (address === null || typeof address === 'string') throw new Error('The server has no port.');
  const url = `http://127.0.0.1:${address.port}`;

  const state: OAuthServer = {
    env: {
      TARN_OAUTH_DEVICE_URL: `${url}/device`,
      TARN_OAUTH_TOKEN_URL: `${url}/token`,
      TARN_OAUTH_CLIENT_ID: 'test-client',
    },
    log,
    tokensUsedTwice,
    issueExpired: () => ({ ...issue(), token_type: 'Bearer', expiry_date: Date.now() - 1000 }),
    confirm() {
      isConfirmed = true;
    },
    refreshDelayMs: 0,
    async waitForLog(kind, count = 1) {
      const describe = () => `The sign-in service had: ${log.map(entry => entry.kind).join(', ')}`;
      const hasSeen = () => log.filter(entry => entry.kind === kind).length >= count;
      await changes.until(hasSeen, { describe });
    },
    close: () =>
      new Promise(resolve => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
  return state;
}

function send(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { 'content-type': 'application/json' });
  response.end(JSON.stringify(body));
}
