/** A service of the user on this machine that is asked before each tool call of a session. */
import { randomUUID } from 'node:crypto';
import { isValidExternalToolGuardDenialReason } from '@tarn-code/core/permissions/toolGuardReasons';
import { EXTERNAL_TOOL_GUARD_TOKEN_ENV } from '@tarn-code/core/runtime/envKeys';
import { waitForAbortable } from '@tarn-code/core/utils/async/waitForAbortable';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { boundedFetch, expectResponse } from '@tarn-code/core/utils/network/boundedFetch';
import type { DaemonToolGuard, ToolGuardDecision } from './guardRequest.ts';

/**
 * Sent with every message and compared exactly in every answer, so a service that speaks another
 * number is turned down.
 */
export const EXTERNAL_TOOL_GUARD_PROTOCOL_VERSION = 1;
export const DEFAULT_EXTERNAL_TOOL_GUARD_TIMEOUT_MS = 5_000;
export const MIN_EXTERNAL_TOOL_GUARD_TIMEOUT_MS = 100;
export const MAX_EXTERNAL_TOOL_GUARD_TIMEOUT_MS = 60_000;
const MAX_TOKEN_CHARS = 8_192;
/**
 * 65,536 bytes, applied to the greeting and to decisions alike.
 */
const MAX_ANSWER_BYTES = 64 * 1024;

/**
 * Exported so that createToolGuard can tell a wrong setting from other failures and report it as
 * an option error.
 */
export class ExternalToolGuardConfigError extends Error {}
class ExternalToolGuardProtocolError extends Error {}

/**
 * Left unknown on purpose of the checks: the normalize functions narrow each value before it is
 * used.
 */
export interface ExternalToolGuardSettings {
  endpoint: unknown;
  token: unknown;
  timeoutMs?: unknown;
}

/** Fails at once when a setting is wrong. The guard itself fails for whatever is no exact answer. */
export function createExternalToolGuard(settings: ExternalToolGuardSettings): DaemonToolGuard {
  const service: Service = {
    endpoint: normalizeEndpoint(settings.endpoint),
    token: normalizeToken(settings.token),
    timeoutMs: normalizeTimeout(settings.timeoutMs),
  };
  // Shared by all calls of this guard. It holds the promise and not its result, so calls that
  // arrive during the greeting wait for the same one.
  let greeting: Promise<void> | undefined;
  return async ({ signal, toolName, args, effectiveCwd, promptId, callId }) => {
    // Gets no signal of a call, because cancelling one call must not end the greeting for the
    // others.
    greeting ??= shakeHands(service);
    // Remembers which greeting this call relied on. If two calls fail and a third has already
    // greeted anew, the later failure finds another promise in place and leaves it alone.
    const current = greeting;
    try {
      await waitForAbortable(current, signal);
      // A fresh id for each question; the answer must repeat it, so an answer to another call
      // can't be taken for this one.
      const requestId = randomUUID();
      const call = { requestId, toolName, args, effectiveCwd, promptId, callId };
      return validatePrepareResponse(await exchange(service, 'prepare', call, signal), requestId);
    } catch (error) {
      // Behind the address there may be another service by now. A call that the user cancels says nothing.
      if (!signal.aborted && greeting === current) greeting = undefined;
      throw error;
    }
  };
}

export function normalizeEndpoint(value: unknown): URL {
  // Checked with `canParse` so that a bad string ends in a config error and not in a TypeError.
  // `localhost:9000` does parse, with `localhost:` as its protocol, and fails further down.
  const url = typeof value === 'string' && URL.canParse(value) ? new URL(value) : undefined;
  if (!url) {
    throw new ExternalToolGuardConfigError(
      'Invalid external tool guard endpoint: expected an absolute loopback HTTP(S) origin.',
    );
  }
  // The parser drops a lone question mark or hash from what it shows.
  const isOrigin = url.pathname === '/' && !/[?#]/.test(url.href) && !url.username && !url.password;
  if (!isOrigin || !/^https?:$/.test(url.protocol) || !LOOPBACK_HOSTS.has(url.hostname)) {
    throw new ExternalToolGuardConfigError(
      'Invalid external tool guard endpoint: expected an origin-only loopback HTTP(S) URL.',
    );
  }
  return url;
}

const LOOPBACK_HOSTS: ReadonlySet<string> = new Set(['127.0.0.1', 'localhost', '[::1]']);

export function normalizeToken(value: unknown): string {
  const token = typeof value === 'string' ? value.trim() : '';
  // Looks at the value before trimming, which would hide a line break at its end.
  const isUnsafe = containsUnsafeExternalToolGuardControlCharacter(value);
  if (isUnsafe || token === '' || token.length > MAX_TOKEN_CHARS) {
    throw new ExternalToolGuardConfigError(
      `Invalid ${EXTERNAL_TOOL_GUARD_TOKEN_ENV}: expected a non-blank token without control characters.`,
    );
  }
  return token;
}

function containsUnsafeExternalToolGuardControlCharacter(value: unknown): boolean {
  return typeof value === 'string' && /[\0-\x1f\x7f-\x9f\u2028\u2029]/.test(value);
}

/**
 * The default stands in for undefined alone; null is refused like any other value that is no
 * integer.
 */
export function normalizeTimeout(value: unknown = DEFAULT_EXTERNAL_TOOL_GUARD_TIMEOUT_MS): number {
  const min = MIN_EXTERNAL_TOOL_GUARD_TIMEOUT_MS;
  const max = MAX_EXTERNAL_TOOL_GUARD_TIMEOUT_MS;
  if (typeof value === 'number' && Number.isInteger(value) && value >= min && value <= max) {
    return value;
  }
  throw new ExternalToolGuardConfigError(
    `Invalid external tool guard timeout: expected an integer in [${min}, ${max}] ms.`,
  );
}

/**
 * Returns nothing and throws on a mismatch. The repeated nonce ties the answer to this greeting.
 * Unknown keys fail too, at both levels.
 */
export function validateHandshakeResponse(answer: unknown, nonce: string): void {
  const isCompatible =
    isRecord(answer) &&
    hasExactly(answer, ['protocolVersion', 'nonce', 'capabilities']) &&
    answer['protocolVersion'] === EXTERNAL_TOOL_GUARD_PROTOCOL_VERSION &&
    answer['nonce'] === nonce &&
    isRecord(answer['capabilities']) &&
    hasExactly(answer['capabilities'], ['prepare']) &&
    answer['capabilities']['prepare'] === true;
  if (!isCompatible) {
    throw new ExternalToolGuardProtocolError(
      'External tool guard handshake response is incompatible.',
    );
  }
}

export function validatePrepareResponse(answer: unknown, requestId: string): ToolGuardDecision {
  const keys = ['protocolVersion', 'requestId', 'allowed'];
  // Presence counts and not the value: `reason: null` beside a yes is refused.
  const hasReason = isRecord(answer) && Object.hasOwn(answer, 'reason');
  if (
    !isRecord(answer) ||
    !hasExactly(answer, hasReason ? [...keys, 'reason'] : keys) ||
    answer['protocolVersion'] !== EXTERNAL_TOOL_GUARD_PROTOCOL_VERSION ||
    answer['requestId'] !== requestId ||
    typeof answer['allowed'] !== 'boolean'
  ) {
    throw new ExternalToolGuardProtocolError('External tool guard prepare response is invalid.');
  }
  const { allowed, reason } = answer;
  if (allowed) {
    if (!hasReason) return { allowed: true };
    throw new ExternalToolGuardProtocolError(
      'External tool guard allow response contains a reason.',
    );
  }
  if (!hasReason) return { allowed: false };
  // A no with an unfit reason becomes an error and not a no without a reason, so the text is not
  // passed on.
  if (isValidExternalToolGuardDenialReason(reason)) return { allowed: false, reason };
  throw new ExternalToolGuardProtocolError(
    'External tool guard denial response contains an unsafe reason.',
  );
}

function hasExactly(value: Record<string, unknown>, keys: readonly string[]): boolean {
  // Equal length and presence of each key together mean the same set, as long as `keys` has no
  // duplicates.
  return Object.keys(value).length === keys.length && keys.every(key => Object.hasOwn(value, key));
}

interface Service {
  endpoint: URL;
  token: string;
  timeoutMs: number;
}

async function shakeHands(service: Service): Promise<void> {
  const nonce = randomUUID();
  // Without a signal, only the service's time limit bounds the greeting.
  validateHandshakeResponse(await exchange(service, 'handshake', { nonce }), nonce);
}

/** Goes to the service itself: nothing on this machine is reached through a proxy. */
async function exchange(
  { endpoint, token, timeoutMs }: Service,
  path: 'handshake' | 'prepare',
  message: object,
  signal?: AbortSignal,
): Promise<unknown> {
  // The endpoint's path is `/`, so 'prepare' resolves to `/prepare` directly below the origin.
  const result = await boundedFetch(new URL(path, endpoint), {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    body: JSON.stringify({ protocolVersion: EXTERNAL_TOOL_GUARD_PROTOCOL_VERSION, ...message }),
    timeoutMs,
    maxBytes: MAX_ANSWER_BYTES,
    signal,
  });
  if (result.kind === 'too-large') {
    throw new ExternalToolGuardProtocolError('External tool guard answer is too long.');
  }
  const { status, body } = expectResponse(result);
  // Nothing but 200 will do: a redirect such as 307 or an empty 204 is an error.
  if (status !== 200) {
    throw new ExternalToolGuardProtocolError(`External tool guard answered ${status}.`);
  }
  // With `fatal`, broken UTF-8 throws and is not patched with replacement characters. Text that is
  // no JSON throws as well, and both make the guard fail.
  return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(body));
}
