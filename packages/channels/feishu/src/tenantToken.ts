import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { boundedFetch } from '@tarn-code/core/utils/network/boundedFetch';
import type { FeishuConfig } from './feishuConfig.ts';
import { API_PATH } from './platform.ts';

export interface TokenOptions {
  /** Failures are of no interest to the operator. */
  silent?: boolean;
}

/** The token by which the app calls the platform. All who need it at the same time share one request. */
export class TenantToken {
  private readonly config: Pick<FeishuConfig, 'clientId' | 'clientSecret' | 'origin'>;
  private readonly log: (text: string) => void;
  private cache: { token: string; expiresAt: number } | undefined;
  private refresh: Promise<string | undefined> | undefined;
  private hasCoreWaiters = false;
  /** What the platform has said when it refused the app. */
  refusal: string | undefined;

  constructor(
    config: Pick<FeishuConfig, 'clientId' | 'clientSecret' | 'origin'>,
    log: (text: string) => void,
  ) {
    this.config = config;
    this.log = log;
  }

  /** Nothing when there is none to be had. Never fails. */
  async get({ silent = false }: TokenOptions = {}): Promise<string | undefined> {
    if (this.cache && Date.now() < this.cache.expiresAt) return this.cache.token;
    if (!silent) this.hasCoreWaiters = true;
    this.refresh ??= this.request().finally(() => {
      this.refresh = undefined;
      this.hasCoreWaiters = false;
    });
    return this.refresh;
  }

  /** The platform doesn't take it any more. */
  drop(): void {
    this.cache = undefined;
  }

  private async request(): Promise<string | undefined> {
    const { clientId: app_id, clientSecret: app_secret, origin } = this.config;
    const result = await boundedFetch(`${origin}${API_PATH}/auth/v3/tenant_access_token/internal`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ app_id, app_secret }),
      timeoutMs: 15_000,
      maxBytes: 1024 * 1024,
    });
    if (result.kind !== 'response') {
      this.report(`error: ${getErrorMessage(result.error)}`);
      return undefined;
    }
    const answer = parseJson(result.body.toString());
    if (!result.ok) {
      this.report(`failed: HTTP ${result.status}`);
      if (result.status === 401) this.drop();
    }
    const token = readText(answer, 'tenant_access_token');
    if (!result.ok || !token) {
      // The platform refuses with status 200 as well.
      this.refusal = readText(answer, 'msg') ?? `status ${result.status}`;
      if (result.ok) this.report(`failed: ${this.refusal}`);
      return undefined;
    }
    this.refusal = undefined;
    const seconds = Math.max(Number(readMember(answer, 'expire')) || 0, SHORTEST_LIFE_SECONDS);
    this.cache = { token, expiresAt: Date.now() + (seconds - 60) * 1_000 };
    return token;
  }

  private report(text: string): void {
    if (this.hasCoreWaiters) this.log(`getTenantAccessToken ${text}`);
  }
}

const SHORTEST_LIFE_SECONDS = 300;
