import { isInternalSecretEnvVar } from '@tarn-code/core/runtime/envKeys';

/** False leaves a reference as it is written. */
export type EnvResolution = false | 'available' | 'strict';

/** `$NAME` stands for a variable, `$$` for a text that begins with a dollar. */
export function resolveEnvVars(value: string, env: NodeJS.ProcessEnv = process.env): string {
  return resolve(value, env, '');
}

export function resolveConfigEnvVar(value: string, mode: EnvResolution = 'strict'): string {
  if (mode === false) return value;
  const hint = ' Set the variable or remove the $ prefix to use a literal value.';
  return resolve(value, process.env, mode === 'available' ? hint : '');
}

/** Every variable that is named anywhere in an entry. */
export function listReferencedVariables(value: unknown, key = ''): string[] {
  if (typeof value === 'string') {
    if (key === 'secretEnv') return [value.replace(/^\$/, '')];
    return /^\$(?!\$)./.test(value) ? [value.slice(1)] : [];
  }
  if (typeof value !== 'object' || value === null) return [];
  return Object.entries(value).flatMap(([name, inner]) => listReferencedVariables(inner, name));
}

/** No setting of a channel may read what this program keeps for itself. */
export function assertNotInternalSecret(name: string): void {
  if (isInternalSecretEnvVar(name)) {
    throw new Error(`Environment variable ${name} belongs to Tarn Code itself and can't be used.`);
  }
}

function resolve(value: string, env: NodeJS.ProcessEnv, hint: string): string {
  if (value.startsWith('$$')) return value.slice(1);
  if (!value.startsWith('$')) return value;
  const name = value.slice(1);
  assertNotInternalSecret(name);
  const found = env[name];
  if (found === undefined) {
    const dot = hint ? '.' : '';
    throw new Error(
      `Environment variable ${name} is not set (referenced as ${value})${dot}${hint}`,
    );
  }
  if (found === '') {
    throw new Error(`Environment variable ${name} is empty (referenced as ${value})`);
  }
  return found;
}
