import { stripMessagePrefix } from '@tarn-code/channel-base/inbound/messagePrefix';

/**
 * Removes the names by which a message calls the bot, so that a command stands at its beginning. What looks
 * like a name but stands behind the prefix of the channel stays.
 */
export function stripLeadingMentionNames(
  text: string,
  names: readonly string[],
  prefix?: string,
): string {
  // The longest first: "@Bot2" is no mention of "Bot".
  const tokens = [...new Set(names.filter(Boolean))]
    .map(name => `@${name}`)
    .sort((a, b) => b.length - a.length);
  let rest = text.trimStart();
  while (!prefix || !beginsWithPrefix(rest, prefix)) {
    const token = tokens.find(each => rest.startsWith(each));
    if (token === undefined) break;
    rest = rest.slice(token.length).trimStart();
  }
  return rest;
}

function beginsWithPrefix(text: string, prefix: string): boolean {
  return (
    text.toLowerCase().startsWith(prefix.toLowerCase()) &&
    stripMessagePrefix(text, prefix) !== undefined
  );
}
