import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import express, { type Express, type Response } from 'express';
import { isDocumentNavigation } from '../../gates/webShellPreauth.ts';

/** The page in the browser. It comes without a token, which it then sends with all that it asks for. */
export function mountWebShellPages(app: Express, folder = findWebShell()): void {
  if (!folder) return;
  const index = readFileSync(join(folder, 'index.html'), 'utf8');
  const policy = createContentSecurityPolicy(index);
  const sendIndex = (response: Response) =>
    void response
      .set({
        'Content-Type': 'text/html; charset=utf-8',
        'Content-Security-Policy': policy,
        'Cache-Control': 'no-cache',
        'Referrer-Policy': 'no-referrer',
        'X-Content-Type-Options': 'nosniff',
      })
      .send(index);

  const assets = express.static(join(folder, 'assets'), {
    immutable: true,
    maxAge: '1y',
    index: false,
    redirect: false,
  });
  app.use('/assets', assets, (_request, response) => {
    response.status(404).type('text/plain').send('Not found');
  });
  app.get('/', (_request, response) => sendIndex(response));
  app.get('/session/:id', (request, response, next) =>
    isDocumentNavigation(request) ? sendIndex(response) : next(),
  );
}

/** Nothing runs in the page but its own scripts, and it reaches nothing but its daemon. */
function createContentSecurityPolicy(index: string): string {
  const hashes = Array.from(index.matchAll(/<script>([\s\S]*?)<\/script>/g), ([, script = '']) => {
    return `'sha256-${createHash('sha256').update(script).digest('base64')}'`;
  });
  return [
    "default-src 'none'",
    `script-src 'self' ${hashes.join(' ')}`,
    "style-src 'self' 'unsafe-inline'",
    "img-src 'self' data: blob:",
    "connect-src 'self'",
    "font-src 'self'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ].join('; ');
}

/** Beside the program, and from the sources where the build has put it. */
function findWebShell(): string | undefined {
  const places = ['webShell', '../../../../../../build/package/dist/webShell'];
  return places
    .map(place => fileURLToPath(new URL(place, import.meta.url)))
    .find(place => existsSync(join(place, 'index.html')));
}
