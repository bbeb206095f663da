/** Where a URL that stands in running text ends at the latest. */
export const BARE_URL_BREAK_PATTERN =
  /[\s"'`<>“”‘’«»\u3001-\u3003\u3008-\u301f\uff01-\uff0f\uff1a-\uff20\uff3b-\uff40\uff5b-\uff65]/;

/**
 * Takes the punctuation of the surrounding sentence off the end of a URL. Closing brackets stay as
 * long as the URL itself has opened them.
 */
export function trimTrailingUrlPunctuation(url: string, nextCharacter = ''): string {
  const surplus = new Map<string, number>(
    BRACKETS.map(([open, close]) => [close, countOf(url, close) - countOf(url, open)]),
  );
  let end = url.length;
  // The second half of _emphasis_ around the URL.
  if (url.endsWith('_') && BARE_URL_BREAK_PATTERN.test(nextCharacter)) end--;
  for (; end > 0; end--) {
    const last = url.charAt(end - 1);
    const closings = surplus.get(last) ?? 0;
    if (closings > 0) surplus.set(last, closings - 1);
    else if (!SENTENCE_MARKS.includes(last)) break;
  }
  return url.slice(0, end);
}

const BRACKETS = [
  ['(', ')'],
  ['[', ']'],
  ['{', '}'],
] as const;

const SENTENCE_MARKS = '.,;:!?\'"`>';

function countOf(text: string, character: string): number {
  return text.split(character).length - 1;
}

/** The host that a link leads to, in lower case. A relative link has none. */
export function targetHostname(url: string): string | undefined {
  if (!URL.canParse(url)) return undefined;
  const { protocol, pathname, hostname } = new URL(url);
  if (protocol !== 'mailto:') return hostname.toLowerCase() || undefined;
  const at = pathname.lastIndexOf('@');
  return (at >= 0 && pathname.slice(at + 1).toLowerCase()) || undefined;
}

/** Whether the label of a link could make the reader believe that it leads somewhere else. */
export function labelMayDeceive(label: string, url: string): boolean {
  if (label === url) return false;
  if (label.includes('://') || /^[a-z][a-z0-9+.-]*:/i.test(label.trim())) return true;
  const named = [...label.matchAll(HOST_LIKE_RE), ...label.matchAll(IPV4_LIKE_RE)];
  const host = named.length > 0 ? targetHostname(url) : undefined;
  return named.some(([word]) => word.toLowerCase() !== host);
}

/** Names joined by dots whose last one could be a top-level domain. */
const HOST_LIKE_RE =
  /(?<![\p{L}\p{N}-]\.?)[\p{L}\p{N}-]+(?:\.[\p{L}\p{N}-]+)*\.(?:xn--[\p{L}\p{N}-]+|\p{L}{2,})(?![\p{L}\p{N}])/gu;

const IPV4_LIKE_RE = /(?<!\d\.?)\d{1,3}(?:\.\d{1,3}){3}(?!\.?\d)/g;
