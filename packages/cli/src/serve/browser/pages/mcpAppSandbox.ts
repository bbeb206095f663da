import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import type { Router } from 'express';
import { MCP_APP_SANDBOX_PAGE } from './mcpAppSandboxPage.ts';

/** From where an app of a tool server may load things, as its server has declared it. */
export interface McpAppCsp {
  connectDomains: string[];
  resourceDomains: string[];
  frameDomains: string[];
  baseUriDomains: string[];
}

/** The page in which the web shell runs such an app. It needs no token, and holds nothing of the user. */
export function mountMcpAppSandbox(router: Router): void {
  router.get('/mcp-app-sandbox', ({ query }, response) => {
    response
      .set({
        'Content-Security-Policy': buildMcpAppCsp(parseMcpAppCsp(query['csp'])),
        'Cache-Control': 'no-cache, no-store, must-revalidate',
        'X-Content-Type-Options': 'nosniff',
        'Referrer-Policy': 'strict-origin-when-cross-origin',
      })
      .type('html')
      .send(MCP_APP_SANDBOX_PAGE);
  });
}

/** A declaration that can't be read counts as none, which allows the least. */
export function parseMcpAppCsp(query: unknown): McpAppCsp | undefined {
  if (typeof query !== 'string' || query.length > MAX_CSP_QUERY_LENGTH) return undefined;
  const given = parseJson(query);
  if (!isRecord(given)) return undefined;
  return {
    connectDomains: sanitizeCspDomains(given['connectDomains']),
    resourceDomains: sanitizeCspDomains(given['resourceDomains']),
    frameDomains: sanitizeCspDomains(given['frameDomains']),
    baseUriDomains: sanitizeCspDomains(given['baseUriDomains']),
  };
}

export function buildMcpAppCsp(given?: McpAppCsp): string {
  const resources = given?.resourceDomains ?? [];
  const directive = (start: string, domains: readonly string[] = []) =>
    [start, ...domains].join(' ');
  const orNone = (name: string, domains: readonly string[] = []) =>
    directive(name, domains.length > 0 ? domains : ["'none'"]);
  return [
    "default-src 'self' 'unsafe-inline'",
    directive("script-src 'self' 'unsafe-inline' 'unsafe-eval' blob: data:", resources),
    directive("style-src 'self' 'unsafe-inline' blob: data:", resources),
    directive("img-src 'self' data: blob:", resources),
    directive("font-src 'self' data: blob:", resources),
    directive("media-src 'self' data: blob:", resources),
    directive("connect-src 'self'", given?.connectDomains),
    directive("worker-src 'self' blob:", resources),
    orNone('frame-src', given?.frameDomains),
    "form-action 'none'",
    "object-src 'none'",
    orNone('base-uri', given?.baseUriDomains),
  ].join('; ');
}

/** Names of hosts and nothing else: an entry must neither end its directive nor add one. */
export function sanitizeCspDomains(given: unknown): string[] {
  if (!Array.isArray(given)) return [];
  return given.filter(entry => typeof entry === 'string' && CSP_DOMAIN.test(entry));
}

// Matches "https://*.example.com:8443/maps/" and "example.com".
const CSP_DOMAIN =
  /^(?:(?:https?|wss?):\/\/)?(?:\*\.)?[a-z\d](?:[a-z\d.-]*[a-z\d])?(?::(?:\d{1,5}|\*))?(?:\/[\w./~%-]*)?$/i;
const MAX_CSP_QUERY_LENGTH = 8_192;
