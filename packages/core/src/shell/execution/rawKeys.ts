import { coverUsedKeys, hideBegunKeys } from '../../secrets/usedKeys.ts';

/**
 * Keys are taken out of a text where they stand in one piece. What else a command prints may change how they read:
 * after `printf '\033['` a terminal swallows the first letter, with `\033[1A\033[9C#` another one is written over, and
 * a byte-order mark makes Chinese characters of all. So keys are covered in such bytes before a text is made of them.
 *
 * Tells whether there were any.
 */
export function coverKeysInBytes(bytes: Buffer): boolean {
  const text = bytes.toString('latin1');
  if (!MAY_CHANGE_OTHERS.test(text)) return false;
  const covered = coverUsedKeys(text);
  if (covered !== text) bytes.write(covered, 'latin1');
  // Of a key in a line that `ps` has cut there is only the beginning.
  return hideBegunKeys(text) !== text;
}

/** Anything but plain lines. */
const MAY_CHANGE_OTHERS = /\r(?![\r\n])|[^\t\n\r -~]/;
