import { rememberKeysIn } from '@tarn-code/core/secrets/namedKeys';
import { dotEnvSourcedKeys } from './environment.ts';

/**
 * `env` would show the model whatever the user's shell holds for other programs. What the project keeps
 * in a file stays as it is there, or the agent could not change that file.
 */
export function rememberEnvironmentKeys(): void {
  const own = Object.entries(process.env).filter(([name]) => !dotEnvSourcedKeys.has(name));
  for (const [name, value] of own) rememberKeysIn(value, name);
}
