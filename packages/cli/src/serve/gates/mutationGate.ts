import type { IncomingMessage } from 'node:http';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { isAuthenticated } from './bearerAuth.ts';
import type { Gate, Refusal } from './gate.ts';
import { isFromContainer } from './hostGate.ts';
import { isLoopbackBind, listenerIdentityOf } from './listenerIdentity.ts';
import { isOwnOrigin } from './originGate.ts';
import { isFromOtherUser } from './otherUsers.ts';

export interface OperatorRules {
  tokenConfigured: boolean;
  /** The daemon listens on a loopback address only. */
  trustedLoopbackMode: boolean;
  requireAuth: boolean;
}

/** In front of routes that act with all of the user's rights. */
export function createMutationGate(
  rules: OperatorRules,
): (options?: { isStrict?: boolean }) => Gate {
  return ({ isStrict = false } = {}) =>
    request =>
      !isStrict || requestHasOperatorAuthority(request, rules) ? undefined : TOKEN_REQUIRED;
}

export function requestHasOperatorAuthority(
  request: IncomingMessage,
  { tokenConfigured, trustedLoopbackMode, requireAuth }: OperatorRules,
): boolean {
  if (tokenConfigured || isAuthenticated(request)) return true;
  return trustedLoopbackMode && !requireAuth && isTrustedLoopbackCaller(request);
}

/**
 * A program of this machine's user. Behind a proxy on the same machine every stranger comes from
 * 127.0.0.1, but the proxy says so.
 */
export function isTrustedLoopbackCaller(request: IncomingMessage): boolean {
  const { headers, socket } = request;
  const { origin } = headers;
  return (
    listenerIdentityOf(request).kind === 'primary' &&
    isLoopbackBind(socket.remoteAddress ?? '') &&
    (origin === undefined || isOwnOrigin(request, origin)) &&
    !Object.keys(headers).some(name => SIGN_OF_PROXY.test(name)) &&
    !isFromContainer(request) &&
    !isFromOtherUser(request)
  );
}

const SIGN_OF_PROXY = /^(?:forwarded|via|x-real-ip|x-forwarded-.*)$/;

/** Thrown by routes that find out late who has to ask. */
export class OperatorRequiredError extends ServeError {
  override readonly name = 'OperatorRequiredError';

  constructor() {
    super(TOKEN_REQUIRED_MESSAGE, { status: 401, code: 'token_required' });
  }
}

const TOKEN_REQUIRED_MESSAGE =
  'This route requires the daemon to be configured with a bearer token. Set TARN_SERVER_TOKEN or pass --token to enable bearer auth.';
const TOKEN_REQUIRED: Refusal = {
  status: 401,
  body: { error: TOKEN_REQUIRED_MESSAGE, code: 'token_required' },
};
