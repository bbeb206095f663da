import { isInternalSecretEnvVar } from '../../runtime/envKeys.ts';

/** Puts in the variables that the hook may use. Any other one leaves its place empty. */
export function interpolateEnvVars(
  value: string,
  allowedNames: readonly string[],
  env: NodeJS.ProcessEnv = process.env,
): string {
  const read = (name: string) =>
    allowedNames.includes(name) && !isInternalSecretEnvVar(name) && Object.hasOwn(env, name)
      ? (env[name] ?? '')
      : '';
  const filled = value.replace(/\$\{?([A-Za-z_]\w*)\}?/g, (_, name: string) => read(name));
  return sanitizeHeaderValue(filled);
}

/** A line break would begin a header of its own. */
function sanitizeHeaderValue(value: string): string {
  return value.replace(/[\x00-\x08\x0a-\x1f\x7f]/g, '').trim();
}
