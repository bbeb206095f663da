/** Links and paths as far as strangers may see them. */
import { containsUnredactedHomePath } from './homePaths.ts';
import { normalizeNavigableUrl } from './navigableUrl.ts';

export const LINK_OMITTED = '[link omitted]';
export const TEXT_OMITTED = '[content omitted: export text budget exceeded]';

/** Whether a value may stand as a link in a finished document. */
export function isSafeDisplayUrl(value: unknown): boolean {
  if (value === LINK_OMITTED || value === TEXT_OMITTED) return true;
  if (typeof value !== 'string' || !/^https?:/i.test(value) || !URL.canParse(value)) return false;
  return normalizeNavigableUrl(value) === value && !containsUnredactedHomePath(value, true);
}

/** Its last component, which tells nothing of where it lies. */
export function safePath(text: string): string {
  const path = text
    .replaceAll('\\', '/')
    .replace(/^file:(?:\/\/[^/]+\/|\/\/\/|\/)/i, '/')
    .replace(/(?<!\/)\/+$/, '');
  const isDrive = (part: string | undefined) => /^[a-z]:$/i.test(part ?? '');
  const parts: string[] = [];
  for (const part of path.split('/')) {
    if (part === '' || part === '.') continue;
    if (part !== '..') parts.push(part);
    else if (!(parts.length === 1 && isDrive(parts[0]))) parts.pop();
  }
  const last = parts.at(-1);
  if (last === undefined || (parts.length === 1 && isDrive(last))) return '[path]';
  return /^(?:users|home)$/i.test(parts.at(-2) ?? '') ? '[home]' : last;
}
