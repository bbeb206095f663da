/** Which addresses the user lets HTTP hooks call. An empty list allows all of the web. */
export class UrlValidator {
  private readonly patterns: readonly RegExp[];

  constructor(allowedUrls: readonly string[]) {
    this.patterns = allowedUrls.map(toPattern);
  }

  isAllowed(url: string): boolean {
    if (!URL.canParse(url)) return false;
    const { protocol, href } = new URL(url);
    if (protocol !== 'http:' && protocol !== 'https:') return false;
    return this.patterns.length === 0 || this.patterns.some(pattern => pattern.test(href));
  }
}

/** A host alone stands for all that it serves. In the host, `*` stays inside of the host: else a path could pass for one. */
function toPattern(allowed: string): RegExp {
  if (!allowed.includes('*')) {
    const url = URL.canParse(allowed) ? new URL(allowed) : undefined;
    const isHost = url !== undefined && url.href === `${url.origin}/`;
    return new RegExp(`^${escapeText(url?.href ?? allowed)}${isHost ? '' : '$'}`);
  }
  const [, origin = '', path = ''] = /^([^/]*\/\/[^/]*|[^/]*)([\s\S]*)$/.exec(allowed) ?? [];
  const join = (text: string, wildcard: string) => text.split('*').map(escapeText).join(wildcard);
  return new RegExp(
    `^${join(origin.toLowerCase(), '[^/?#@]*')}${/^\/?$/.test(path) ? '/.*' : join(path, '.*')}$`,
  );
}

function escapeText(text: string): string {
  return text.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&');
}
