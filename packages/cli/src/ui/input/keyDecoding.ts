import { emitKeypressEvents, type Key } from 'node:readline';
import { PassThrough } from 'node:stream';
import type { KeypressEvent } from './keypressEvent.ts';

type Modifiers = Pick<KeypressEvent, 'ctrl' | 'meta' | 'shift'>;

/**
 * Turns the bytes of one key into its event. Nothing for sequences that belong to no key, such as
 * the release of one: typed into a prompt they would be rubbish.
 */
export class KeyDecoder {
  readonly #legacy = new LegacyDecoder();

  decode(sequence: string): KeypressEvent | undefined {
    if (!sequence.startsWith('\x1b')) return this.#decodePlain(sequence);
    if (sequence === '\x1b') return createKey('escape', sequence);
    const kitty = parseKittyKey(sequence) ?? this.#decodeModified(sequence);
    if (kitty) return kitty === 'no key' ? undefined : kitty;
    // Everything longer is an answer of the terminal.
    if (/^\x1b(?:O|\[\[?\d{0,2}).$/.test(sequence)) return this.#decodePlain(sequence);
    if (/^\x1b\[./.test(sequence)) return undefined;
    // Alt puts an escape character before what the key sends by itself.
    const key = this.decode(sequence.slice(1));
    return key && { ...key, meta: true, sequence };
  }

  #decodePlain(sequence: string): KeypressEvent | undefined {
    const controlKey = CONTROL_KEYS[sequence];
    if (controlKey) return createKey(controlKey, sequence, { ctrl: true });
    const key = this.#legacy.decode(sequence);
    if (!key || key.name === 'undefined') return undefined;
    const { name = '', ctrl = false, meta = false, shift = false } = key;
    return createKey(name, sequence, { ctrl, meta, shift });
  }

  /** `ESC [ 1 ; 5 A` is the arrow key of `ESC [ A` with its modifiers. */
  #decodeModified(sequence: string): KeypressEvent | 'no key' | undefined {
    const parts = /^\x1b\[(\d+);(\d+)(?::(\d+))?([A-Z~])$/.exec(sequence);
    if (!parts) return undefined;
    const [, number, modifier, action, final] = parts;
    // With other numbers it is an answer, such as the place of the cursor.
    if (action === RELEASE || (final !== '~' && number !== '1')) return 'no key';
    const key = this.#decodePlain(`\x1b[${final === '~' ? number : ''}${final}`);
    return key ? { ...key, ...readModifiers(modifier), sequence } : 'no key';
  }
}

/** What the old decoder doesn't know, or knows by another name. */
const CONTROL_KEYS: Readonly<Record<string, string>> = {
  '\0': 'space',
  '\n': 'j',
  '\x1c': '\\',
  '\x1d': ']',
  '\x1e': '^',
  '\x1f': '_',
};

function createKey(
  name: string,
  sequence: string,
  modifiers: Partial<Modifiers> = {},
): KeypressEvent {
  return { name, ctrl: false, meta: false, shift: false, paste: false, sequence, ...modifiers };
}

/**
 * A key as the kitty protocol reports it, `ESC [ code ; modifier u`, or in xterm's older way,
 * `ESC [ 27 ; modifier ; code ~`.
 */
export function parseKittyKey(sequence: string): KeypressEvent | 'no key' | undefined {
  const kitty = KITTY_KEY.exec(sequence);
  const xterm = /^\x1b\[27;(\d+);(\d+)~$/.exec(sequence);
  if (!kitty && !xterm) return undefined;
  const { latin, modifier = xterm?.[1], action } = kitty?.groups ?? {};
  const modifiers = readModifiers(modifier);
  if (action === RELEASE) return 'no key';
  // On a Greek or Cyrillic keyboard, Ctrl+C is the key that has a C on a Latin one.
  const isChord = modifiers.ctrl || modifiers.meta;
  const code = Number((isChord && latin) || (kitty ? kitty[1] : xterm?.[2]));

  const name = KITTY_KEYS[code];
  if (name) return createKey(name, sequence, modifiers);
  const keypadText = KEYPAD_TEXTS[code - FIRST_KEYPAD_CODE];
  // The private range holds keys without a text, such as those that change the volume.
  const isPrivate = code >= 0xe000 && code <= 0xf8ff;
  if (code < 32 || code > 0x10ffff || (isPrivate && !keypadText)) return 'no key';
  // Cmd+B is for the system or the terminal, and no B.
  if (kitty && (Number(modifier || 1) - 1) & SUPER_OR_HYPER) return 'no key';
  const character = keypadText ?? String.fromCodePoint(code);
  return createCharacterKey(character, sequence, modifiers);
}

/** Key, the same with Shift, the letter of a Latin keyboard in its place; modifiers and action; text. */
const KITTY_KEY =
  /^\x1b\[(\d+)(?::\d*(?::(?:(?<latin>9[7-9]|1[01]\d|12[0-2])|\d*))?)?(?:;(?<modifier>\d*)(?::(?<action>\d+))?)?(?:;[\d:]*)?u$/;
const SUPER_OR_HYPER = 8 | 16;

/** Without Ctrl and Alt it is a text, and consumers write the `sequence` of a text. */
function createCharacterKey(
  character: string,
  sequence: string,
  modifiers: Modifiers,
): KeypressEvent {
  const isText = !modifiers.ctrl && !modifiers.meta;
  const shift = modifiers.shift || /^[A-Z]$/.test(character);
  const hasName = !isText || /^[a-z\d ]$/i.test(character);
  return createKey(
    hasName ? character.toLowerCase().replace(' ', 'space') : '',
    isText && shift ? character.toUpperCase() : isText ? character : sequence,
    { ...modifiers, shift },
  );
}

function readModifiers(parameter: string | undefined): Modifiers {
  const bits = Number(parameter || 1) - 1;
  return { shift: Boolean(bits & 1), meta: Boolean(bits & 2), ctrl: Boolean(bits & 4) };
}

/** The third kind of key event, after press and repeat. */
const RELEASE = '3';

const KITTY_KEYS: Readonly<Record<number, string>> = {
  9: 'tab',
  13: 'return',
  27: 'escape',
  127: 'backspace',
  57414: 'return',
  57417: 'left',
  57418: 'right',
  57419: 'up',
  57420: 'down',
  57421: 'pageup',
  57422: 'pagedown',
  57423: 'home',
  57424: 'end',
  57425: 'insert',
  57426: 'delete',
};

const FIRST_KEYPAD_CODE = 57399;
const KEYPAD_TEXTS: readonly string[] = [...'0123456789./*-+', '', '=', ','];

/**
 * The decoder of Node.js, which knows the keys of many terminals. It is fed one key at a time on a
 * stream of its own: left alone with the input it takes answers of the terminal for typed text.
 */
class LegacyDecoder {
  #key: Key | undefined;
  #stream = this.#createStream();

  decode(sequence: string): Key | undefined {
    this.#key = undefined;
    this.#stream.emit('data', sequence);
    const key = this.#key;
    // It waits for more of this sequence, and would take the next key for it.
    if (!key) this.#stream = this.#createStream();
    return key;
  }

  #createStream(): PassThrough {
    const stream = new PassThrough();
    emitKeypressEvents(stream);
    stream.on('keypress', (_character: unknown, key: Key) => {
      this.#key = key;
    });
    return stream;
  }
}
