/*
 * Fetches the access token of a QQ bot and keeps a current one at hand. `get` gives the stored
 * token or waits for a first one, and each successful fetch sets a timer for the next renewal.
 * Callers and timer share one running request. The abort signal ends both the request and the
 * timer.
 */
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { boundedFetch, expectResponse } from '@tarn-code/core/utils/network/boundedFetch';
import type { BotCredentials } from './credentials.ts';
import { TOKEN_URL } from './platform.ts';

export interface AccessToken {
  accessToken: string;
  /** In seconds. */
  expiresIn: number;
}

export async function fetchAccessToken(
  { appId, appSecret }: BotCredentials,
  signal?: AbortSignal,
): Promise<AccessToken> {
  const { ok, status, body } = expectResponse(
    await boundedFetch(TOKEN_URL, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ appId, clientSecret: appSecret }),
      timeoutMs: 10_000,
      maxBytes: 64 * 1024,
      signal,
    }),
  );
  if (!ok) throw new Error(`QQ Bot token request failed (HTTP ${status})`);
  const answer = parseJson(body.toString('utf8'));
  const accessToken = readText(answer, 'access_token');
  if (!accessToken) {
    // A wrong secret is answered in this way, too.
    const reason = readText(answer, 'message');
    throw new Error(`QQ Bot token response missing access_token${reason ? `: ${reason}` : ''}`);
  }
  // A lifetime that is missing, zero or not a number counts as 7200 seconds, while a string such
  // as "3600" is converted.
  return { accessToken, expiresIn: Number(readMember(answer, 'expires_in') ?? 7200) || 7200 };
}

/** Renewed early, so that no message meets an old one. */
export class TokenKeeper {
  private readonly credentials: BotCredentials;
  private readonly signal: AbortSignal;
  private readonly onProblem: (error: unknown) => void;
  private token: string | undefined;
  private renewing: Promise<string> | undefined;
  private timer: NodeJS.Timeout | undefined;

  constructor(
    credentials: BotCredentials,
    signal: AbortSignal,
    onProblem: (error: unknown) => void,
  ) {
    this.credentials = credentials;
    this.signal = signal;
    this.onProblem = onProblem;
    signal.addEventListener('abort', () => clearTimeout(this.timer), { once: true });
  }

  async get(): Promise<string> {
    return this.token ?? (await this.renew());
  }

  /** Also after a refusal: then the platform has forgotten the old one. */
  renew(): Promise<string> {
    // Whoever asks during a request gets the same promise. It is cleared on failure too, or every
    // later call would receive the old error.
    this.renewing ??= this.fetch().finally(() => {
      this.renewing = undefined;
    });
    return this.renewing;
  }

  private async fetch(): Promise<string> {
    const { accessToken, expiresIn } = await fetchAccessToken(this.credentials, this.signal);
    this.token = accessToken;
    // 7200 seconds give 7,200,000 - 300,000 = 6,900,000 ms, so renewal comes after 115 minutes.
    // For 200 seconds the difference is negative, and the 30 seconds of `RETRY_MS` apply.
    this.schedule(Math.max(RETRY_MS, expiresIn * 1_000 - EARLY_MS));
    return accessToken;
  }

  private schedule(milliseconds: number): void {
    clearTimeout(this.timer);
    // A fetch may finish after the abort, when the listener has already cleared the timer; a new
    // one would then stay.
    if (this.signal.aborted) return;
    const renew = () =>
      this.renew().catch(error => {
        this.onProblem(error);
        this.schedule(RETRY_MS);
      });
    // Node turns a longer delay into 1 ms, which would renew without pause. `unref` lets the
    // process end while the timer waits.
    this.timer = setTimeout(renew, Math.min(milliseconds, LONGEST_TIMER_MS)).unref();
  }
}

const EARLY_MS = 5 * 60_000;
const RETRY_MS = 30_000;
const LONGEST_TIMER_MS = 2 ** 31 - 1;
