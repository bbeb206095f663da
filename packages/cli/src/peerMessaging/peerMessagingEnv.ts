import {
  MESSAGING_SOCKET_ENV,
  MESSAGING_TOKEN_ENV,
  setMessagingVariables,
} from '@tarn-code/core/runtime/messagingVariables';

/** Commands and hooks write to this session from now on, and not to the one that has started it. */
export function publishPeerMessagingEnv(socketPath: string, token: string): void {
  clearInheritedPeerMessagingEnv();
  setMessagingVariables({ socketPath, token });
}

/** Whatever is started later gets neither variable. */
export function clearInheritedPeerMessagingEnv(): void {
  setMessagingVariables();
  delete process.env[MESSAGING_SOCKET_ENV];
  delete process.env[MESSAGING_TOKEN_ENV];
}
