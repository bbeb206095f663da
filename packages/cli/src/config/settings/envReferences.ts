import { isInternalSecretEnvVar } from '@tarn-code/core/runtime/envKeys';
import { VARIABLE_REFERENCE } from '../../text/variableReferences.ts';

export type ExtraVariables = Readonly<Record<string, string>>;

/**
 * Replaces `$NAME` and `${NAME}` by the variable's value. What names no variable stays as written,
 * and so do the session's id, which is filled in later, and this program's own secrets.
 */
export function resolveEnvVarsInString(text: string, extra: ExtraVariables = {}): string {
  return text.replace(VARIABLE_REFERENCE, (reference, bare: string | undefined, braced: string) => {
    const name = bare ?? braced;
    if (FILLED_IN_LATER.has(name.toUpperCase()) || isInternalSecretEnvVar(name)) return reference;
    const given = Object.hasOwn(extra, name) ? extra[name] : undefined;
    return given ?? process.env[name] ?? reference;
  });
}

const FILLED_IN_LATER: ReadonlySet<string> = new Set(['SESSION_ID', 'TARN_CODE_SESSION_ID']);

/** The same for every text inside a value. The result is new, the input stays as it was. */
export function resolveEnvVarsInObject<T>(value: T, extra: ExtraVariables = {}): T {
  // Only texts change, and they stay texts.
  return resolveEnvVarsInObjectInternal(value, extra, new Set()) as T;
}

function resolveEnvVarsInObjectInternal(
  value: unknown,
  extra: ExtraVariables,
  containers: Set<object>,
): unknown {
  if (typeof value === 'string') return resolveEnvVarsInString(value, extra);
  if (typeof value !== 'object' || value === null) return value;
  // A cycle ends here.
  if (containers.has(value)) return Array.isArray(value) ? [...value] : { ...value };

  containers.add(value);
  const resolve = (inner: unknown) => resolveEnvVarsInObjectInternal(inner, extra, containers);
  const result = Array.isArray(value)
    ? value.map(resolve)
    : Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, resolve(inner)]));
  containers.delete(value);
  return result;
}
