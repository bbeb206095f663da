import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import express, { type RequestHandler, type Response, type Router } from 'express';
import { isDocumentNavigation } from '../../gates/webShellPreauth.ts';
import type { DaemonLog } from '../../log/daemonLog.ts';
import { buildWebShellCsp, loopbackSandboxOrigins } from './contentSecurityPolicy.ts';

export interface WebShellPages {
  /** Where the built page lies. */
  folder: string;
  /** Origins that may show the page in a frame. */
  frameAncestors: readonly string[];
  log: DaemonLog;
}

/** Beside the running program. */
export const WEB_SHELL_FOLDER = fileURLToPath(new URL('webShell', import.meta.url));

/** The files of the page, and the page itself where a browser opens it. */
export function mountWebShellAssets(
  router: Router,
  { folder, log }: Pick<WebShellPages, 'folder' | 'log'>,
  sendIndex: RequestHandler,
): void {
  // Their names change with what is in them.
  const files = express.static(join(folder, 'assets'), {
    immutable: true,
    maxAge: '1y',
    index: false,
    redirect: false,
  });
  router.use('/assets', files, ({ originalUrl }, response) => {
    log.debug(`Web Shell asset not found: ${originalUrl}`);
    response.status(404).type('text/plain').send('Not found');
  });
  router.get('/', sendIndex);
  router.get('/session/:id', (request, response, next) =>
    isDocumentNavigation(request) ? sendIndex(request, response, next) : next(),
  );
}

/** Mounted behind all routes: the page finds out itself what an address means. */
export function mountWebShellSpaFallback(
  router: Router,
  log: DaemonLog,
  sendIndex: RequestHandler,
): void {
  router.use((request, response, next) => {
    const { method, originalUrl } = request;
    const isLooking = method === 'GET' || method === 'HEAD';
    if (!isLooking || !isDocumentNavigation(request)) return next();
    log.debug(`Web Shell SPA fallback served for ${method} ${originalUrl}`);
    return sendIndex(request, response, next);
  });
}

/** The file is read once. */
export function createSendIndex({
  folder,
  frameAncestors,
}: Omit<WebShellPages, 'log'>): RequestHandler {
  const file = join(folder, 'index.html');
  const html = existsSync(file) ? readFileSync(file, 'utf8') : PAGE_WITHOUT_SHELL;
  const hashes = hashInlineScripts(html);
  return (request, response) => {
    const origins = loopbackSandboxOrigins(request.headers.host);
    sendPage(response, html, buildWebShellCsp(frameAncestors, origins, hashes));
  };
}

export function sendPage(response: Response, html: string, policy: string): void {
  response
    .set({
      'Content-Security-Policy': policy,
      'Cache-Control': 'no-cache',
      'X-Content-Type-Options': 'nosniff',
      'Referrer-Policy': 'no-referrer',
      // Browsers look up the hosts of all links, also of one that the model was talked into writing.
      'X-DNS-Prefetch-Control': 'off',
    })
    .type('html')
    .send(html);
}

/** As a policy names them: "sha256-…". */
export function hashInlineScripts(html: string): string[] {
  const scripts = html.matchAll(/<script(?![^<>]*\ssrc\s*=)[^<>]*>(.*?)(?:<\/script\s*>|$)/gis);
  return Array.from(
    scripts,
    ([, text = '']) => `sha256-${createHash('sha256').update(text).digest('base64')}`,
  );
}

const PAGE_WITHOUT_SHELL = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<meta name="color-scheme" content="light dark">
<title>Tarn Code</title>
<style>body { font: 1rem/1.5 system-ui, sans-serif; max-width: 40rem; margin: 3rem auto; padding: 0 1rem }</style>
<h1>Tarn Code</h1>
<p>This is a daemon, started with <code>tarn serve</code>. It serves the sessions of a project to programs of yours.</p>
<p>Editors reach it at <code>/acp</code>, programs with the client of the package.</p>
</html>
`;
