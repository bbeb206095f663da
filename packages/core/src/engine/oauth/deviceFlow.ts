/**
 * Signs the user in on another device or in a browser: the program shows a code, the user confirms it
 * on the service's page, and the program asks until that has happened.
 */
import { createHash, randomBytes } from 'node:crypto';
import { EventEmitter } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getOAuthService } from '../../models/serviceHosts.ts';
import {
  openBrowserSecurely,
  shouldAttemptBrowserLaunch,
} from '../../utils/process/openBrowser.ts';
import type { OAuthCredentials } from './oauthCredentials.ts';
import { type OAuthAnswer, postOAuthForm, readText, toCredentials } from './oauthService.ts';
import { SharedTokenManager } from './sharedTokenManager.ts';

/** What the user needs to see. */
export interface SignInNotice {
  user_code: string;
  verification_uri: string;
  /** Holds the code already. */
  verification_uri_complete: string;
  /** Milliseconds since 1970; the code is worthless afterwards. */
  expires_at: number;
}

export interface DeviceAuthorization extends SignInNotice {
  device_code: string;
  /** Milliseconds between two polls. */
  interval: number;
  /** Proves that the program that polls is the one that asked. */
  code_verifier: string;
}

/** Tells front ends how signing in goes. Emitting "auth-cancel" ends all that is under way. */
export const tarnOAuth2Events = new EventEmitter<{
  'auth-uri': [SignInNotice];
  'auth-cancel': [];
}>();

export class TarnOAuthPollError extends Error {
  override name = 'TarnOAuthPollError';
  readonly status: number | undefined;
  readonly oauthError: string | undefined;
  readonly description: string | undefined;

  constructor(details: { status?: number; oauthError?: string; description?: string } = {}) {
    const { status, oauthError, description } = details;
    super(
      `Device token poll failed: ${oauthError || 'Unknown error'} - ${description || '(no description)'}`,
    );
    this.status = status;
    this.oauthError = oauthError;
    this.description = description;
  }
}

export async function requestDeviceAuthorization(
  signal?: AbortSignal,
): Promise<DeviceAuthorization> {
  const verifier = randomBytes(32).toString('base64url');
  const answer = await postOAuthForm(
    'deviceUrl',
    {
      scope: getOAuthService().scope,
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
      code_challenge_method: 'S256',
    },
    signal,
  );
  return { ...readAuthorization(answer), code_verifier: verifier };
}

function readAuthorization({
  ok,
  status,
  body,
}: OAuthAnswer): Omit<DeviceAuthorization, 'code_verifier'> {
  const deviceCode = readText(body['device_code']);
  const userCode = readText(body['user_code']);
  const uri = readText(body['verification_uri']);
  if (!ok || !deviceCode || !userCode || !uri) {
    const reason = readText(body['error_description']) ?? readText(body['error']);
    const message = `The sign-in service gave no code (HTTP ${status})${reason ? `: ${reason}` : ''}.`;
    throw Object.assign(new Error(message), ok ? {} : { status });
  }
  return {
    device_code: deviceCode,
    user_code: userCode,
    verification_uri: uri,
    verification_uri_complete: readText(body['verification_uri_complete']) ?? uri,
    expires_at: Date.now() + readSeconds(body['expires_in'], 600),
    interval: readSeconds(body['interval'], 5),
  };
}

function readSeconds(value: unknown, fallback: number): number {
  const seconds = Number(value);
  return (seconds > 0 ? seconds : fallback) * 1000;
}

/** One question whether the user has confirmed the code. */
export async function pollDeviceToken(
  deviceCode: string,
  codeVerifier: string,
  signal?: AbortSignal,
): Promise<OAuthCredentials | 'pending' | 'slow down'> {
  const fields = {
    grant_type: 'urn:ietf:params:oauth:grant-type:device_code',
    device_code: deviceCode,
    code_verifier: codeVerifier,
  };
  const { ok, status, body } = await postOAuthForm('tokenUrl', fields, signal);
  if (ok) return toCredentials(body);
  const oauthError = readText(body['error']);
  if (oauthError === 'authorization_pending') return 'pending';
  if (oauthError === 'slow_down') return 'slow down';
  throw new TarnOAuthPollError({
    status,
    oauthError,
    description: readText(body['error_description']),
  });
}

/** Done when the user has confirmed and the credentials are stored. */
export async function signIn(signal?: AbortSignal): Promise<OAuthCredentials> {
  const cancel = new AbortController();
  const onCancel = () => cancel.abort();
  tarnOAuth2Events.once('auth-cancel', onCancel);
  const either = signal ? AbortSignal.any([signal, cancel.signal]) : cancel.signal;
  try {
    const authorization = await requestDeviceAuthorization(either);
    const { device_code: _code, code_verifier: _verifier, interval: _, ...notice } = authorization;
    tarnOAuth2Events.emit('auth-uri', notice);
    if (shouldAttemptBrowserLaunch()) void openPage(notice);
    const credentials = await waitForConfirmation(authorization, either);
    await SharedTokenManager.getInstance().signedIn(credentials);
    return credentials;
  } finally {
    tarnOAuth2Events.off('auth-cancel', onCancel);
  }
}

async function openPage({ verification_uri_complete: uri }: SignInNotice): Promise<void> {
  try {
    await openBrowserSecurely(uri);
  } catch {
    // The user sees the address too. The error would put the code into the log.
    logger.warn('The sign-in page could not be opened in a browser.');
  }
}

async function waitForConfirmation(
  { device_code: code, code_verifier: verifier, expires_at: end, interval }: DeviceAuthorization,
  signal: AbortSignal,
): Promise<OAuthCredentials> {
  let delayMs = interval;
  while (Date.now() + delayMs < end) {
    await sleep(delayMs, undefined, { signal });
    try {
      const answer = await pollDeviceToken(code, verifier, signal);
      if (typeof answer === 'object') return answer;
      if (answer === 'slow down') delayMs += SLOW_DOWN_MS;
    } catch (error) {
      if (signal.aborted || isRefusal(error)) throw error;
      // The user may be at the page already: a network that fails for a moment must not undo it.
      delayMs *= 2;
    }
  }
  throw new TarnOAuthPollError({
    oauthError: 'expired_token',
    description: 'The code was not confirmed in time. Please sign in again.',
  });
}

const SLOW_DOWN_MS = 5_000;

function isRefusal(error: unknown): boolean {
  return error instanceof TarnOAuthPollError && (error.status ?? 0) < 500;
}

const logger = createDebugLogger('OAUTH');
