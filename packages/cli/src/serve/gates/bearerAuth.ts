import { createHash, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import type { Gate, Refusal } from './gate.ts';
import { type ListenerIdentity, listenerIdentityOf } from './listenerIdentity.ts';

export interface Credentials {
  /** Requests through this listener need no token at all. */
  isOpen: (listener: ListenerIdentity) => boolean;
  verify: (candidate: string, listener: ListenerIdentity) => boolean;
}

/** Keeps the digest of the token only. */
export function singleTokenCredentials(token: string | undefined): Credentials {
  const expected = token === undefined ? undefined : hashToken(token);
  return {
    isOpen: ({ kind }) => expected === undefined && kind !== 'local-control',
    verify: (candidate, { kind }) =>
      expected !== undefined &&
      kind !== 'local-control' &&
      timingSafeEqual(hashToken(candidate), expected),
  };
}

export function bearerAuth(credentials: Credentials): Gate {
  return request => {
    const listener = listenerIdentityOf(request);
    if (credentials.isOpen(listener)) return undefined;
    // Scheme, blanks, and the token as it stands: "Bearer abc".
    const [, scheme = '', token = ''] =
      /^([^ ]+) [ \t]*(.*)$/s.exec(request.headers.authorization ?? '') ?? [];
    if (scheme.toLowerCase() !== 'bearer' || !token || !credentials.verify(token, listener)) {
      return UNAUTHORIZED;
    }
    authenticated.add(request);
    return undefined;
  };
}

/** It has shown a credential. One that needed none has not. */
export function isAuthenticated(request: IncomingMessage): boolean {
  return authenticated.has(request);
}

function hashToken(token: string): Buffer {
  return createHash('sha256').update(token).digest();
}

const authenticated = new WeakSet<IncomingMessage>();
const UNAUTHORIZED: Refusal = { status: 401, body: { error: 'Unauthorized' } };
