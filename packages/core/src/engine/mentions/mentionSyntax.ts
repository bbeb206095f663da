/**
 * What a mention looks like in a prompt: `@` at the start or behind white space or an opening
 * bracket, then everything up to white space that no backslash escapes. Highlighting, completion,
 * pasting and resolving all ask here, so that they agree.
 */
import { escapePath, unescapePath } from '../../utils/paths/paths.ts';

export const SESSION_MENTION_PREFIX = 'session:';
export const MCP_SERVER_MENTION_PREFIX = 'mcp:';
export const EXTENSION_MENTION_PREFIX = 'ext:';

export interface Mention {
  /** Index of the "@", in the units of `String.slice`. */
  start: number;
  end: number;
  /** What was typed behind the "@". */
  raw: string;
}

/** For other patterns to build on. The only group holds what stands behind the "@". */
export const MENTION_PATTERN = /(?<=^|[\s([{<])@(?!@)((?:\\[^\n]|[^\s\\])+)/.source;

export function findMentions(text: string): Mention[] {
  return Array.from(text.matchAll(new RegExp(MENTION_PATTERN, 'gm')), match => ({
    start: match.index,
    end: match.index + match[0].length,
    raw: match[1] ?? '',
  }));
}

/**
 * What a mention may name, the likeliest first: marks at its end belong to the sentence around it
 * unless something has that very name.
 */
export function getMentionTargets(raw: string): string[] {
  const forms = [raw];
  for (let form = raw; forms.length < MAX_FORMS && TRAILING_MARK.test(form); ) {
    form = form.slice(0, -1);
    if (form) forms.push(form);
  }
  forms.push(getMentionCore(raw));
  return [...new Set(forms.flatMap(readTarget))];
}

/** Each is looked for on the disk, and a text may hold `@)))…`. */
const MAX_FORMS = 10;

/** How much of a mention is surely no part of the sentence. */
export function getMentionCore(raw: string): string {
  return raw.replace(TRAILING_MARKS, '') || raw;
}

const TRAILING_MARK = /(?<!\\)[.,;:!?)\]}>'"`。，；：！？）]$/;
export const TRAILING_MARKS =
  /(?:(?<![\\.,;:!?)\]}>'"`。，；：！？）])|(?<=\\[^\\]))[.,;:!?)\]}>'"`。，；：！？）]+$/;

/** On Windows a typed backslash may just as well separate folders. */
function readTarget(form: string): string[] {
  const target = unescapePath(form);
  return process.platform === 'win32' ? [target, form] : [target];
}

/** Writes a path, or any other target, so that `getMentionTargets` reads it back. */
export function formatMention(target: string): string {
  return `@${escapeMentionTarget(target)}`;
}

/** Without the "@". */
export function escapeMentionTarget(target: string, platform = process.platform): string {
  // A special character behind a separating backslash would count as escaped already.
  const escaped = escapePath(platform === 'win32' ? target.replaceAll('\\', '/') : target);
  // Two of them are no mention: diffs are full of that.
  return escaped.startsWith('@') ? `./${escaped}` : escaped;
}

/** One server's name can begin with that of another one: the longest counts. */
export function matchMcpServerPrefix(
  input: string,
  serverNames: readonly string[],
): { serverName: string; rest: string } | undefined {
  const [serverName] = serverNames
    .filter(name => input.startsWith(`${name}:`))
    .sort((one, other) => other.length - one.length);
  return serverName === undefined
    ? undefined
    : { serverName, rest: input.slice(serverName.length + 1) };
}
