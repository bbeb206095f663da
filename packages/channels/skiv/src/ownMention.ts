/**
 * Takes the mention out that has called the agent, so that "@Agent /cancel" and "@Agent yes" are understood. Where
 * several people are mentioned, all of them stay: who is meant belongs to the request.
 */
export function withoutOwnMention(text: string): string {
  const words = text.trim();
  const mentions = words.match(/(?<!\S)@\S+/g) ?? [];
  return mentions.length === 1 ? words.replace(/^@\S+\s+/, '') : words;
}
