/**
 * The keys that this process signs in with. Tools may print them, as `env` does; nothing of that may
 * reach a provider, a transcript, a log or a screen.
 */

import { decodeAddressPart, describeForms } from './keyForms.ts';

/** Whoever is about to use a key tells so first. */
export function rememberUsedKeys(...values: Array<string | undefined>): void {
  for (const value of values) if (value && value.length >= MIN_KEY_LENGTH) addKey(value);
}

/** People choose shorter ones. Those of a server for trying out, such as "postgres", are no secret. */
export function rememberUsedPassword(value: string): void {
  if (value.length >= MIN_KEY_LENGTH || CHOSEN_PASSWORD.test(value)) addKey(value);
}

function addKey(key: string): void {
  if (usedKeys.has(key)) return;
  usedKeys.set(key, describeForms(key));
  // In an address some letters are written in another way.
  const plain = decodeAddressPart(key);
  if (plain !== key) usedKeys.set(plain, describeForms(plain));
  // `env | sort` shows a private key line by line, and not in its order.
  for (const line of key.split(/\s+/)) if (line !== key && KEY_LINE.test(line)) addKey(line);
}

/** None of those that say what kind of key it is: they stand in other files, too. */
const KEY_LINE = /^[\w+/=]{16,}$/;

/** `Tr0ub4dor`, `s3cretpw99` and `correcthorse42`, but not `admin123`. */
const CHOSEN_PASSWORD = /^(?=.*\d)(?=.*[a-z])(?:(?=.*[^a-z\d]).{8,}|(?=.*\d[a-z]).{10,}|.{12,})$/;

/**
 * Servers on one's own machine take any word for a key, such as "ollama" or "not-needed". Those occur in
 * texts, where nobody must miss them.
 */
const MIN_KEY_LENGTH = 16;

/** Each with a pattern for all forms in which programs write it. */
const usedKeys = new Map<string, RegExp>();

export function hideUsedKeys(text: string): string {
  return replaceKeys(text, () => MASK);
}

export const MASK = '[redacted]';

/**
 * Also what only begins like one: in a terminal `ps` cuts its lines at the edge, and what stands in front of a key
 * would choose how much of it is left.
 */
export function hideBegunKeys(text: string): string {
  let result = hideUsedKeys(text);
  for (const key of usedKeys.keys()) {
    // Of a private key each line is one by itself, and others begin with the same words.
    if (key.length <= MIN_KEY_LENGTH || /\s/.test(key)) continue;
    const [first = '', ...others] = result.split(key.slice(0, MIN_KEY_LENGTH));
    const rest = key.slice(MIN_KEY_LENGTH);
    const hidden = others.map(piece => MASK + piece.slice(countCommonStart(piece, rest)));
    if (hidden.length > 0) result = first + hidden.join('');
  }
  return result;
}

function countCommonStart(one: string, other: string): number {
  let count = 0;
  while (count < other.length && one[count] === other[count]) count++;
  return count;
}

/** With a sign of the caller's own in the place of each. */
export function replaceUsedKeys(text: string, sign: string): string {
  return replaceKeys(text, () => sign);
}

/** Leaves each other character where it stands, for texts with a layout. */
export function coverUsedKeys(text: string): string {
  return replaceKeys(text, found => MASK.slice(0, found.length).padEnd(found.length));
}

function replaceKeys(text: string, mask: (found: string) => string): string {
  let result = text;
  for (const forms of usedKeys.values()) result = result.replace(forms, mask);
  return result;
}

/**
 * Whether a search for the text may tell something of a key. Letter case does not count, as for `grep -i`.
 *
 * A "yes" tells it as well, also when nothing is searched then. So after a few of them all texts get one: else a key
 * could be asked for letter by letter.
 */
export function maySearchTellKey(text: string): boolean {
  const part = text.toLowerCase();
  const isPart = [...usedKeys.keys()].some(key => key.toLowerCase().includes(part));
  if (isPart && toldParts.size < MAX_TOLD_PARTS) toldParts.add(part);
  return isPart || toldParts.size >= MAX_TOLD_PARTS;
}

const toldParts = new Set<string>();
const MAX_TOLD_PARTS = 5;

/** For a thread of this process, which knows no keys of its own. */
export function getUsedKeys(): ReadonlyMap<string, RegExp> {
  return usedKeys;
}

export function takeUsedKeys(keys: ReadonlyMap<string, RegExp>): void {
  for (const [key, forms] of keys) usedKeys.set(key, forms);
}

/** Hides them in every text of a value. What holds no key comes back as it is, and is not copied. */
export function hideUsedKeysIn<Value>(value: Value): Value;
export function hideUsedKeysIn(value: unknown): unknown {
  if (usedKeys.size === 0) return value;
  if (typeof value === 'string') return hideUsedKeys(value);
  if (Array.isArray(value)) {
    const items = value.map(item => hideUsedKeysIn(item));
    return items.some((item, index) => item !== value[index]) ? items : value;
  }
  if (typeof value !== 'object' || value === null || !isPlain(value)) return value;
  const entries = Object.entries(value);
  const changed = entries.flatMap(([name, item]) => {
    const hidden = hideUsedKeysIn(item);
    return hidden === item ? [] : [[name, hidden] as const];
  });
  return changed.length > 0 ? { ...value, ...Object.fromEntries(changed) } : value;
}

function isPlain(value: object): boolean {
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}
