import type { KeypressEvent } from './keypressEvent.ts';

type Key = Pick<KeypressEvent, 'name' | 'ctrl' | 'meta' | 'shift' | 'sequence'>;

/** What a terminal would send for a key; nothing when a plain terminal has no bytes for it. */
export function keyToAnsi({ name, ctrl, meta, sequence }: Key): string | undefined {
  if (ctrl && /^[a-z]$/.test(name)) return String.fromCharCode(name.charCodeAt(0) - 96);
  if (Object.hasOwn(NAMED_KEYS, name)) return NAMED_KEYS[name];
  return ctrl || meta ? undefined : sequence || undefined;
}

const NAMED_KEYS: Readonly<Record<string, string>> = {
  up: '\x1b[A',
  down: '\x1b[B',
  right: '\x1b[C',
  left: '\x1b[D',
  escape: '\x1b',
  tab: '\t',
  backspace: '\x7f',
  delete: '\x1b[3~',
  home: '\x1b[H',
  end: '\x1b[F',
  pageup: '\x1b[5~',
  pagedown: '\x1b[6~',
  return: '\r',
};
