/** How the terminal sends keys at the moment, as the program has asked for. */
export interface KeyboardState {
  /** Flags of the kitty protocol; 0 is the old way. Alternate keys and texts are never added. */
  flags: number;
  applicationCursorKeys: boolean;
}

/**
 * The bytes of a key such as "a", "enter", "ctrl+c" or "ctrl+shift+left". The plus sign itself is
 * "plus".
 */
export function encodeKey(wanted: string, state: KeyboardState): string {
  // The last name is the key and the names before it are modifiers. Splitting at the plus sign is
  // why that key needs a name of its own.
  const names = wanted.split('+');
  const name = names.pop() ?? '';
  // A capital stands for Shift and its small letter: "A" gives the shift bit and the character
  // "a". Counting code points rather than code units keeps a character outside the basic plane a
  // single one.
  const isCapital = [...name].length === 1 && name !== name.toLowerCase();
  const modifiers = [...names, ...(isCapital ? ['shift'] : [])].map(readModifier);
  // Joining bits with OR counts a repeated modifier once, so "shift+A" is the same as "A".
  const modifierBits = modifiers.reduce((bits, bit) => bits | bit, 0);

  const key = SEQUENCE_KEYS[name];
  if (key) return encodeSequenceKey(key, modifierBits, state);
  const character = CHARACTER_KEYS[name] ?? name.toLowerCase();
  if ([...character].length !== 1) {
    const known = Object.keys({ ...CHARACTER_KEYS, ...SEQUENCE_KEYS }).join(', ');
    throw new Error(`There is no key "${name}". There are single characters, ${known}.`);
  }
  return state.flags === 0
    ? encodeLegacyCharacter(character, modifierBits)
    : encodeKittyCharacter(character, modifierBits, state.flags);
}

/**
 * Each modifier has a bit of its own, so sums are unambiguous: ctrl and shift give 5. `sequence`
 * and `release` send this sum plus one.
 */
const MODIFIERS: Record<string, number> = { shift: 1, alt: 2, ctrl: 4, super: 8 };
const { shift: SHIFT = 0, alt: ALT = 0, ctrl: CTRL = 0 } = MODIFIERS;

/**
 * Bits to test in `KeyboardState.flags`; several can be set at once.
 */
const DISTINCT_ESCAPES = 1;
const RELEASES = 2;
const ALL_AS_ESCAPES = 8;

const CHARACTER_KEYS: Record<string, string> = {
  enter: '\r',
  tab: '\t',
  escape: '\x1b',
  backspace: '\x7f',
  space: ' ',
  plus: '+',
};

/** Keys that send `CSI number final`, or `SS3 final` where the old way wants it. */
interface SequenceKey {
  /**
   * Left out, it counts as 1, which `sequence` writes only when a modifier follows.
   */
  number?: number;
  final: string;
  ss3?: 'always' | 'in application mode';
}

const SEQUENCE_KEYS: Record<string, SequenceKey> = {
  up: { final: 'A', ss3: 'in application mode' },
  down: { final: 'B', ss3: 'in application mode' },
  right: { final: 'C', ss3: 'in application mode' },
  left: { final: 'D', ss3: 'in application mode' },
  end: { final: 'F', ss3: 'in application mode' },
  home: { final: 'H', ss3: 'in application mode' },
  insert: { number: 2, final: '~' },
  delete: { number: 3, final: '~' },
  pageup: { number: 5, final: '~' },
  pagedown: { number: 6, final: '~' },
  f1: { final: 'P', ss3: 'always' },
  f2: { final: 'Q', ss3: 'always' },
  f3: { final: 'R', ss3: 'always' },
  f4: { final: 'S', ss3: 'always' },
  f5: { number: 15, final: '~' },
  f6: { number: 17, final: '~' },
  f7: { number: 18, final: '~' },
  f8: { number: 19, final: '~' },
  f9: { number: 20, final: '~' },
  f10: { number: 21, final: '~' },
  f11: { number: 23, final: '~' },
  f12: { number: 24, final: '~' },
};

function readModifier(name: string): number {
  const bit = MODIFIERS[name];
  if (bit) return bit;
  throw new Error(
    `There is no modifier "${name}". There are ${Object.keys(MODIFIERS).join(', ')}.`,
  );
}

/**
 * Up is `SS3 A` only without flags, without modifiers and in application mode. Otherwise it is
 * `CSI A`, and with Ctrl `CSI 1;5 A`, since SS3 has no room for modifiers.
 */
function encodeSequenceKey(key: SequenceKey, modifiers: number, state: KeyboardState): string {
  const { ss3 } = key;
  const usesSs3 = ss3 === 'always' || (ss3 !== undefined && state.applicationCursorKeys);
  if (state.flags === 0 && modifiers === 0 && usesSs3) return `\x1bO${key.final}`;
  // `CSI R` also tells where the cursor is, so the newer protocol has another F3.
  const isF3 = state.flags !== 0 && key.final === 'R';
  const { number = 1, final } = isF3 ? { number: 13, final: '~' } : key;
  const press = sequence(number, final, modifiers);
  return state.flags & RELEASES ? press + release(number, final, modifiers) : press;
}

/**
 * Chooses between the old bytes and `CSI code u`. The code is that of the unshifted character,
 * because `encodeKey` has already turned a capital into a small letter and the shift bit.
 */
function encodeKittyCharacter(character: string, modifiers: number, flags: number): string {
  const code = character.codePointAt(0) ?? 0;
  if (flags & ALL_AS_ESCAPES) {
    const press = sequence(code, 'u', modifiers);
    return flags & RELEASES ? press + release(code, 'u', modifiers) : press;
  }
  // These three keep their old form, without a release, so that a shell stays usable after a crash.
  const isShellKey = '\r\t\x7f'.includes(character);
  // Shift alone still makes plain text, as "a" becomes "A". Enter, Tab and Backspace would lose it
  // that way, so with Shift they count as modified: "shift+enter" becomes `CSI 13;2 u`.
  const isPlain = modifiers === 0 || (modifiers === SHIFT && !isShellKey);
  // Escape is excepted because its single byte also begins every sequence; with the first flag it
  // is sent as `CSI 27 u`.
  const keepsOldForm = !(flags & DISTINCT_ESCAPES) || (isPlain && character !== '\x1b');
  const press = keepsOldForm
    ? encodeLegacyCharacter(character, modifiers)
    : sequence(code, 'u', modifiers);
  return flags & RELEASES && !isShellKey ? press + release(code, 'u', modifiers) : press;
}

function sequence(number: number, final: string, modifiers: number): string {
  if (modifiers) return `\x1b[${number};${modifiers + 1}${final}`;
  return `\x1b[${number === 1 ? '' : number}${final}`;
}

/**
 * The event type 3 is part of the modifier field, so number and modifiers are written even where
 * `sequence` leaves them out: Up is released with `CSI 1;1:3 A`.
 */
function release(number: number, final: string, modifiers: number): string {
  return `\x1b[${number};${modifiers + 1}:3${final}`;
}

function encodeLegacyCharacter(character: string, modifiers: number): string {
  if (character === '\t' && modifiers & SHIFT) return '\x1b[Z';
  const shifted = modifiers & SHIFT ? character.toUpperCase() : character;
  // Control takes the unshifted character, since `withControl` knows small letters only. So
  // "ctrl+shift+c" sends the same byte as "ctrl+c".
  const plain = modifiers & CTRL ? withControl(character) : shifted;
  return modifiers & ALT ? `\x1b${plain}` : plain;
}

function withControl(character: string): string {
  if (character === '\x7f') return '\b';
  if (character === ' ') return '\0';
  // Keeps the lowest five bits: "c" is 0x63 and becomes 0x03. Characters without a control code,
  // such as digits, stay as they are.
  return /[a-z[\\\]^_@]/.test(character)
    ? String.fromCharCode(character.charCodeAt(0) & 0x1f)
    : character;
}
