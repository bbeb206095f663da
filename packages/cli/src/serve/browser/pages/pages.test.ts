/*
 * Checks the two content policies and their helpers as plain functions, with no server or browser
 * involved. A host header, a query text or a piece of HTML goes in, and the finished origins,
 * hashes or policy text are compared. For apps, parsing and building are run together, so an entry
 * that slipped past the filter would show in the final policy.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import {
  buildWebShellCsp,
  loopbackSandboxOrigins,
  portFromHostHeader,
} from './contentSecurityPolicy.ts';
import { buildMcpAppCsp, parseMcpAppCsp } from './mcpAppSandbox.ts';
import { hashInlineScripts } from './webShellPages.ts';

test.each([
  ['localhost:4000', '4000'],
  ['[::1]:4000', '4000'],
  ['[::1]', undefined],
  ['localhost', undefined],
  ['localhost:abc', undefined],
  [undefined, undefined],
])('the port of %s: %s', (host, port) => {
  expect(portFromHostHeader(host)).toBe(port);
});

test('apps are shown under the other names of this machine', () => {
  const hosts = (host: string) =>
    loopbackSandboxOrigins(host).flatMap(origin =>
      origin.startsWith('http:') ? origin.slice(7) : [],
    );
  expect(hosts('127.0.0.2:8080')).toEqual(['localhost:8080', '127.0.0.1:8080', '127.0.0.2:8080']);
  // A name that isn't loopback is left out, yet its port 80 is carried over to the two fixed
  // names.
  expect(hosts('evil.example:80')).toEqual(['localhost:80', '127.0.0.1:80']);
  expect(buildWebShellCsp()).toMatch(/; frame-ancestors 'none'$/);
  expect(buildWebShellCsp(['https://a', 'https://b'])).toMatch(
    /; frame-ancestors https:\/\/a https:\/\/b$/,
  );
});

test('only scripts within the page are named by their texts', () => {
  // The first script has a `src` and gets no hash; the other two show that line breaks count and
  // that case and a space in the end tag don't.
  const html =
    '<script src="a.js"></script><script type="module">\nrun()\n</script><SCRIPT>1</SCRIPT >';
  const expected = ['\nrun()\n', '1'].map(
    text => `sha256-${createHash('sha256').update(text).digest('base64')}`,
  );
  expect(hashInlineScripts(html)).toEqual(expected);
});

const STRICTEST =
  "default-src 'self' 'unsafe-inline'; script-src 'self' 'unsafe-inline' 'unsafe-eval' blob: data:; style-src 'self' 'unsafe-inline' blob: data:; img-src 'self' data: blob:; font-src 'self' data: blob:; media-src 'self' data: blob:; connect-src 'self'; worker-src 'self' blob:; frame-src 'none'; form-action 'none'; object-src 'none'; base-uri 'none'";

// The long text fails by its length alone, before parsing. The last one parses, but its entries
// are dropped one by one, and a bare string is no list.
test.each([
  undefined,
  'null',
  'no JSON',
  `{"resourceDomains":["${'a'.repeat(8_192)}"]}`,
  // Whatever could end a directive or begin another one.
  JSON.stringify({
    resourceDomains: ['x; script-src *', 'a b', "'unsafe-eval'", 'a,b', '*', 'https:', 7],
    connectDomains: 'example.com',
  }),
])('a declaration that says nothing useful allows the least: %s', query => {
  expect(buildMcpAppCsp(parseMcpAppCsp(query))).toBe(STRICTEST);
});

test('each list stands where it belongs', () => {
  const query = { resourceDomains: ['https://*.r.example'], connectDomains: ['c.example:8443'] };
  const lines = buildMcpAppCsp(parseMcpAppCsp(JSON.stringify(query))).split('; ');
  const naming = (name: string) =>
    lines.filter(line => line.includes(name)).map(line => line.split('-')[0]);
  expect(naming('r.example')).toEqual(['script', 'style', 'img', 'font', 'media', 'worker']);
  expect(naming('c.example')).toEqual(['connect']);
});
