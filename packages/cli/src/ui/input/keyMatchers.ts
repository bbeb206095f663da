/*
 * Builds one predicate per command from the binding table; a key triggers a command as soon as one
 * of its bindings fits.
 */
import { DEFAULT_KEY_BINDINGS, type KeyBinding, type KeyCommand } from './keyBindings.ts';
import type { KeypressEvent } from './keypressEvent.ts';

type Key = Pick<KeypressEvent, 'name' | 'sequence'> & Partial<KeypressEvent>;

/** For each command, whether a key triggers it: `keyMatchers.submit(key)`. */
export const keyMatchers = Object.fromEntries(
  Object.entries(DEFAULT_KEY_BINDINGS).map(([command, bindings]) => [
    command,
    (key: Key) => bindings.some(binding => matchKeyBinding(binding, key)),
  ]),
) as Record<KeyCommand, (key: Key) => boolean>;

export function matchKeyBinding(binding: KeyBinding, key: Key): boolean {
  const { ctrl = false, shift = false, meta = false, paste = false } = key;
  // `sequence` counts only when the binding has no `key`.
  const isKey =
    binding.key !== undefined
      ? key.name === binding.key
      : binding.sequence !== undefined && key.sequence === binding.sequence;
  // A modifier the binding omits falls back to the key's own value and so equals itself. `meta`
  // and `command` both test Alt.
  return (
    isKey &&
    (binding.ctrl ?? ctrl) === ctrl &&
    (binding.shift ?? shift) === shift &&
    (binding.paste ?? paste) === paste &&
    (binding.meta ?? meta) === meta &&
    (binding.command ?? meta) === meta
  );
}
