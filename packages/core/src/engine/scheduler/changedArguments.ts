import { isDeepStrictEqual } from 'node:util';
import { hideUsedKeysIn } from '../../secrets/usedKeys.ts';

/**
 * The model takes a call for done as it had proposed it, so it hears of what the user has changed.
 * Nothing when the arguments are the same.
 */
export function describeChangedArguments(
  proposed: Record<string, unknown>,
  run: Record<string, unknown>,
): string | undefined {
  const names = [...new Set([...Object.keys(proposed), ...Object.keys(run)])];
  const changed = names.filter(name => !isDeepStrictEqual(proposed[name], run[name]));
  if (changed.length === 0) return undefined;
  const lines = changed.map(name => `- ${name}: ${describeArgument(run[name])}`);
  return `The user has changed this call before it ran. It ran with:\n${lines.join('\n')}`;
}

function describeArgument(value: unknown): string {
  const text = JSON.stringify(hideUsedKeysIn(value));
  if (text === undefined) return '(left out)';
  return text.length > MAX_CHARACTERS ? `(other text, ${text.length} characters)` : text;
}

/** A file that was written can be read. */
const MAX_CHARACTERS = 2_000;
