import { isLoopbackBind } from '../../gates/listenerIdentity.ts';

/** For the page in the browser: it loads nothing from elsewhere, and no text of a stranger can run in it. */
export function buildWebShellCsp(
  frameAncestors: readonly string[] = [],
  sandboxOrigins: readonly string[] = loopbackSandboxOrigins(),
  scriptHashes: readonly string[] = [],
): string {
  return [
    ...WEB_SHELL_CSP_DIRECTIVES,
    ["script-src 'self'", ...scriptHashes.map(hash => `'${hash}'`)].join(' '),
    ['frame-src', ...sandboxOrigins].join(' '),
    ['frame-ancestors', ...(frameAncestors.length > 0 ? frameAncestors : ["'none'"])].join(' '),
  ].join('; ');
}

/**
 * Under which the same daemon can also be reached from the browser's machine. Apps of tool servers are shown
 * under another name than the page, which makes them strangers to it.
 */
export function loopbackSandboxOrigins(host?: string): string[] {
  const port = portFromHostHeader(host);
  const name = (host ?? '').replace(/:\d*$/, '').toLowerCase();
  const names = new Set(['localhost', '127.0.0.1']);
  if (isLoopbackBind(name) && !name.includes(':')) names.add(name);
  return ['http', 'https'].flatMap(scheme =>
    [...names].map(each => `${scheme}://${each}${port === undefined ? '' : `:${port}`}`),
  );
}

/** Of "localhost:4000" and "[::1]:4000". */
export function portFromHostHeader(host: string | undefined): string | undefined {
  return /^(?:\[[^\]]*\]|[^[\]:]*):(\d+)$/.exec(host ?? '')?.[1];
}

// The terminal in the page colours its text by `style` attributes.
const WEB_SHELL_CSP_DIRECTIVES = [
  "default-src 'none'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "connect-src 'self'",
  "font-src 'self'",
  "base-uri 'none'",
  "form-action 'none'",
];
