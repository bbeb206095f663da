import type { IncomingMessage } from 'node:http';

/**
 * Whether a request is for the page in the browser and nothing else. It is loaded without a token, which it
 * then sends with all that it asks for.
 */
export function isPreAuthWebShellRequest(request: IncomingMessage): boolean {
  if (request.method !== 'GET' && request.method !== 'HEAD') return false;
  const [path = ''] = (request.url ?? '').toLowerCase().split('?');
  if (PAGES.has(path) || path.startsWith('/assets/')) return true;
  return /^\/session\/[^/]+\/?$/.test(path) && isDocumentNavigation(request);
}

/** The user has opened an address. Programs and pages ask in other ways. */
export function isDocumentNavigation({ headers }: IncomingMessage): boolean {
  return (
    headers['sec-fetch-mode'] === 'navigate' ||
    headers['sec-fetch-dest'] === 'document' ||
    (headers.accept ?? '').trim().toLowerCase().startsWith('text/html')
  );
}

const PAGES: ReadonlySet<string> = new Set(['/', '//', '/assets', '/mcp-app-sandbox']);
