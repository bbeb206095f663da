/** The form in which a link leads to the same page and tells nothing else. Nothing when there is none. */
export function normalizeNavigableUrl(text: string): string | undefined {
  if (text.startsWith('#')) return text;
  const joined = text.trim().replace(/[\t\r\n]/g, '');
  if (/^https?:/i.test(joined) && !/^https?:\/\/[^/?#\\]/i.test(joined)) return undefined;
  if (/^\/(?!\/)/.test(text)) return text.includes('\\') ? undefined : text.replace(/[?#].*$/s, '');
  if (!URL.canParse(text)) return undefined;
  const url = new URL(text);
  if (!['http:', 'https:', 'mailto:'].includes(url.protocol)) return undefined;
  const { username, password, search, hash } = url;
  // An empty query or fragment leaves its sign behind.
  if (!username && !password && !search && !hash && !/[?#]/.test(text)) return text;
  Object.assign(url, { username: '', password: '', search: '', hash: '' });
  return url.href;
}
