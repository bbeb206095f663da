import { createHash, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Gate, Refusal } from './gate.ts';
import { isFromContainer } from './hostGate.ts';
import { type ListenerIdentity, listenerIdentityOf } from './listenerIdentity.ts';
import { isFromOtherUser } from './otherUsers.ts';

export interface Credentials {
  /** Requests through this listener need no token at all. */
  isOpen: (listener: ListenerIdentity) => boolean;
  verify: (candidate: string, listener: ListenerIdentity) => boolean;
}

/**
 * Keeps the digest of the token only. It counts on the daemon's first listener; one for paired devices has a
 * secret of its own.
 */
export function singleTokenCredentials(token: string | undefined): Credentials {
  const expected = token === undefined ? undefined : hashToken(token);
  return {
    isOpen: ({ kind }) => expected === undefined && kind !== 'local-control',
    verify: (candidate, { kind, secretDigest }) => {
      const wanted = kind === 'local-control' ? secretDigest : expected;
      return wanted !== undefined && timingSafeEqual(hashToken(candidate), wanted);
    },
  };
}

export function bearerAuth(credentials: Credentials): Gate {
  return createBearerGate(credentials, ({ headers }) => {
    // Scheme, blanks, and the token as it stands: "Bearer abc".
    const [, scheme = '', token = ''] =
      /^([^ ]+) [ \t]*(.*)$/s.exec(headers.authorization ?? '') ?? [];
    return scheme.toLowerCase() === 'bearer' ? token : undefined;
  });
}

export function createBearerGate(
  credentials: Credentials,
  readToken: (request: IncomingMessage) => string | undefined,
): Gate {
  return request => {
    const listener = listenerIdentityOf(request);
    if (credentials.isOpen(listener)) {
      return isFromContainer(request) || isFromOtherUser(request) ? OTHER_USER : undefined;
    }
    const token = readToken(request);
    if (!token || !credentials.verify(token, listener)) return UNAUTHORIZED;
    authenticated.add(request);
    return undefined;
  };
}

/** It has shown a credential. One that needed none has not. */
export function isAuthenticated(request: IncomingMessage): boolean {
  return authenticated.has(request);
}

export function hashToken(token: string): Buffer {
  return createHash('sha256').update(token).digest();
}

const authenticated = new WeakSet<IncomingMessage>();
const OTHER_USER: Refusal = {
  status: 403,
  body: {
    error:
      'Without a token, this daemon works for the user who has started it only. Set TARN_SERVER_TOKEN for it to let others in.',
    code: 'other_user',
  },
};
const UNAUTHORIZED: Refusal = { status: 401, body: { error: 'Unauthorized' } };
