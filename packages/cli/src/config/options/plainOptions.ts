import { TOP_LEVEL_HELP_OPTIONS } from './topLevelOptions.ts';

/**
 * Most command lines hold some options, each once and in its usual form. These are read here, because loading the
 * parser takes a thirtieth of a start. Nothing for all others, also for those that are wrong.
 *
 * @param tokens with the value of an option behind a "="
 */
export function readPlainOptions(
  tokens: readonly string[],
): Record<string, string | true> | undefined {
  const found: Record<string, string | true> = {};
  for (const token of tokens) {
    const [, given, value] = /^(--?[\w-]+)(?:=(.+))?$/s.exec(token) ?? [];
    const [name, definition] =
      TOP_LEVEL_HELP_OPTIONS.find(
        ([long, { alias }]) => given === `--${long}` || (alias && given === `-${alias}`),
      ) ?? [];
    if (name === undefined || definition === undefined || name in found) return undefined;
    const { type, choices, normalize, isValueOptional } = definition;
    if (type === 'boolean' && value === undefined) {
      found[name] = true;
      continue;
    }
    const isPlain = type === 'string' && !choices && !normalize && !isValueOptional;
    // The parser takes off some quotation marks around a value.
    if (!isPlain || value === undefined || /^["']/.test(value)) return undefined;
    found[name] = value;
  }
  return found;
}
