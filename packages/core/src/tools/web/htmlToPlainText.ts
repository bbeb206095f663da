/**
 * The words of a page that no converter can read. Such a page may be made to keep its reader busy, so
 * each character is looked at once.
 */
export function convertHtmlToPlainText(html: string): string {
  const texts: string[] = [];
  for (let position = 0; ; ) {
    const start = html.indexOf('<', position);
    texts.push(html.slice(position, start < 0 ? undefined : start));
    const end = start < 0 ? -1 : html.indexOf('>', start);
    if (end < 0) break;
    position = end + 1;
    const name = HIDDEN.exec(html.slice(start, start + MAX_NAME_LENGTH))?.[1]?.toLowerCase();
    if (name === undefined) continue;
    const closing = new RegExp(`</${name}\\s*>`, 'gi');
    closing.lastIndex = position;
    if (!closing.test(html)) break;
    position = closing.lastIndex;
  }
  return texts
    .join(' ')
    .replace(/\s+/g, blanks => (blanks.includes('\n') ? '\n' : ' '))
    .trim();
}

const HIDDEN = /^<(script|style|noscript)\b/i;
const MAX_NAME_LENGTH = 12;
