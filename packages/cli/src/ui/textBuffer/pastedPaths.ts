/** A file that is dragged onto the terminal arrives as its path, pasted. It becomes a mention. */

import { formatMention } from '@tarn-code/core/engine/mentions/mentionSyntax';
import { unescapePath } from '@tarn-code/core/utils/paths/paths';

/** Shared by all segments of one paste. */
export interface NonPathFlag {
  value: boolean;
}

/** The mentions for a paste that is a list of paths, else nothing: no word of it may get lost. */
export function tryExtractFilePaths(
  text: string,
  isValidPath: (path: string) => boolean,
): string[] | undefined {
  const hadNonPathToken: NonPathFlag = { value: false };
  const mentions = text
    .split(/[\r\n]+/)
    .flatMap(segment => extractPathsFromSegment(segment, isValidPath, hadNonPathToken));
  return hadNonPathToken.value || mentions.length === 0 ? undefined : mentions;
}

export function extractPathsFromSegment(
  segment: string,
  isValidPath: (path: string) => boolean,
  hadNonPathToken: NonPathFlag,
): string[] {
  const tokens = segment.split(/\s+/).filter(Boolean);
  const mentions: string[] = [];
  for (let at = 0; at < tokens.length && !hadNonPathToken.value; ) {
    const looksRight = tokens.length === 1 || looksLikePath(tokens[at] ?? '');
    // Names may hold blanks, so the longest run of tokens that is a file counts.
    const found = looksRight ? findLongestPath(tokens, at, isValidPath) : undefined;
    if (!found) {
      hadNonPathToken.value = true;
      break;
    }
    mentions.push(formatMention(found.path));
    at = found.end;
  }
  return mentions;
}

export function looksLikePath(text: string): boolean {
  return /^['"]?(?:[/~.]|[a-z]:[\\/])/i.test(text) || /[\\/]|\.\w+['"]?$/.test(text);
}

function findLongestPath(
  tokens: readonly string[],
  start: number,
  isValidPath: (path: string) => boolean,
): { path: string; end: number } | undefined {
  for (let end = tokens.length; end > start; end--) {
    const candidate = tokens.slice(start, end).join(' ');
    const path = readPastedPath(candidate).find(isValidPath);
    if (path !== undefined) return { path, end };
  }
  return undefined;
}

/** On Windows a backslash most often separates folders, even before a bracket. */
function readPastedPath(candidate: string): string[] {
  const bare = /^'(.*)'$/s.exec(candidate)?.[1] ?? candidate;
  const unescaped = unescapePath(bare);
  if (process.platform !== 'win32') return [unescaped];
  return [/^"(.*)"$/s.exec(bare)?.[1] ?? bare, unescaped];
}
