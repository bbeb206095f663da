import { hideUsedKeys } from '../../secrets/usedKeys.ts';

/**
 * What stands behind the name of a call: "Read File" and "Read file a.ts" say the same twice. Only texts
 * of the tools begin with a capital letter and the words of their name; a command stays as it is.
 */
export function describeBehindName(name: string, description: string): string {
  const wanted = toLetters(name);
  if (!/^\p{Lu}/u.test(description)) return description;
  const words = description.split(' ');
  for (let count = words.length; count > 0; count--) {
    const said = toLetters(words.slice(0, count).join(''));
    const isRepeated = wanted.startsWith(said) || wanted.endsWith(said);
    if (said && isRepeated) return words.slice(count).join(' ');
  }
  return dropWriting(description);
}

/** The same for a caller that puts the name in front by itself. */
export function describeInvocation(invocation: { getDescription(): string }): string {
  return dropWriting(hideUsedKeys(invocation.getDescription()));
}

function dropWriting(description: string): string {
  return description.replace(/^Writing to /, '');
}

function toLetters(text: string): string {
  return text.replace(/\(s\)/g, '').replace(/[ :]/g, '').toLowerCase();
}
