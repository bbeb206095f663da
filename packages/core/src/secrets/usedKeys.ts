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
}

const CHOSEN_PASSWORD = /^(?=.*\d)(?=.*[a-z])(?=.*[^a-z\d]).{8,}$/;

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

const MASK = '[redacted]';

/** Leaves each other character where it stands, for texts with a layout. */
export function coverUsedKeys(text: string): string {
  return replaceKeys(text, found => MASK.slice(0, found.length).padEnd(found.length));
}

function replaceKeys(text: string, mask: (found: string) => string): string {
  let result = text;
  for (const forms of usedKeys.values()) result = result.replace(forms, mask);
  return result;
}

/** Letter case does not count, as for `grep -i`. */
export function isPartOfUsedKey(text: string): boolean {
  const part = text.toLowerCase();
  return [...usedKeys.keys()].some(key => key.toLowerCase().includes(part));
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
