/**
 * What a reader sees of a text, and where each character of it stands in the full one. Whoever looks for
 * a footer in it can't be fooled by comments, tags, invisible characters or character references.
 */
import MarkdownIt from 'markdown-it';

export interface Projection {
  text: string;
  /** Where each character begins in the full text, and where it ends. */
  starts: number[];
  ends: number[];
}

/** What becomes of a comment that is never closed: it hides the rest, or is text like any other. */
export type UnclosedOpener = 'swallow' | 'keep';

export function projectVisible(full: string, unclosed: UnclosedOpener = 'swallow'): Projection {
  const projection: Projection = { text: '', starts: [], ends: [] };
  const show = (shown: string, start: number, end: number) => {
    projection.text += shown;
    for (let unit = 0; unit < shown.length; unit++) {
      projection.starts.push(start);
      projection.ends.push(end);
    }
  };
  let hasNoEnd = false;
  for (let at = 0; at < full.length; ) {
    if (!hasNoEnd && full.startsWith('<!--', at)) {
      const end = full.indexOf('-->', at + 4);
      if (end >= 0) {
        at = end + 3;
        continue;
      }
      if (unclosed === 'swallow') break;
      hasNoEnd = true;
    }
    const hidden = matchAt(HIDDEN, full, at);
    if (hidden !== '') {
      at += hidden.length;
      continue;
    }
    const length = matchAt(REFERENCE, full, at).length || 1;
    const raw = full.slice(at, at + length);
    show(length > 1 ? decode(raw) : raw, at, at + length);
    at += length;
  }
  return projection;
}

const INVISIBLE =
  '[\\u00ad\\u061c\\u180e\\u200b-\\u200f\\u202a-\\u202e\\u2060-\\u206f\\ufeff]|\\udb40[\\udc00-\\udc7f]';
const HIDDEN = new RegExp(`</?[a-z][^<>]{0,500}>|(?:${INVISIBLE})+`, 'iy');
const REFERENCE = /&(?:#\d{1,7}|#x[\da-f]{1,6}|[a-z][a-z\d]{1,31});/iy;
const LEADING_INVISIBLE = new RegExp(`^(?:${INVISIBLE}|\\s)+`);

export function trimLeadingInvisible(text: string): string {
  return text.replace(LEADING_INVISIBLE, '');
}

function matchAt(pattern: RegExp, text: string, at: number): string {
  pattern.lastIndex = at;
  return pattern.exec(text)?.[0] ?? '';
}

function decode(reference: string): string {
  return markdown.utils.unescapeAll(reference);
}

const markdown = new MarkdownIt();

/** Takes out each match that a reader sees in the line. */
export function stripByProjection(line: string, pattern: RegExp): string {
  const { text, starts, ends } = projectVisible(line, 'keep');
  let [kept, from] = ['', 0];
  for (const { index, 0: match } of text.matchAll(pattern)) {
    if (match === '') continue;
    kept += line.slice(from, starts[index]);
    from = ends[index + match.length - 1] ?? line.length;
  }
  return from === 0 && kept === '' ? line : kept + line.slice(from);
}
