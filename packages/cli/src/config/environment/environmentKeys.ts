import { rememberUsedKeys } from '@tarn-code/core/secrets/usedKeys';
import { dotEnvSourcedKeys } from './environment.ts';

/**
 * `env` would show the model whatever the user's shell holds for other programs. What the project keeps
 * in a file stays as it is there, or the agent could not change that file.
 */
export function rememberEnvironmentKeys(): void {
  const keys = Object.entries(process.env)
    .filter(([name]) => KEY_NAME.test(name) && !dotEnvSourcedKeys.has(name))
    .map(([, value = '']) => value);
  rememberUsedKeys(...keys.filter(value => KEY_VALUE.test(value)));
}

const KEY_NAME = /(?:TOKEN|SECRET|PASSWORD|PASSWD|API_?KEY|(?:ACCESS|PRIVATE|SECRET)_KEY)(?:_|$)/i;
/** No path, no address and no sentence. */
const KEY_VALUE = /^(?=.*\d)(?![/~.]|\w+:\/\/|[a-z]:\\)\S+$/i;
