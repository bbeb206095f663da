export const MESSAGING_SOCKET_ENV = 'TARN_CODE_MESSAGING_SOCKET';
export const MESSAGING_TOKEN_ENV = 'TARN_CODE_MESSAGING_TOKEN';

let variables: Readonly<Record<string, string>> = {};

/**
 * How a command or a hook can write to the session that runs it. All other children would get them too
 * if they stood in `process.env`.
 */
export function getMessagingVariables(): Readonly<Record<string, string>> {
  return variables;
}

export function setMessagingVariables(address?: { socketPath: string; token: string }): void {
  variables = address
    ? { [MESSAGING_SOCKET_ENV]: address.socketPath, [MESSAGING_TOKEN_ENV]: address.token }
    : {};
}
