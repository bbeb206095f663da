/*
 * Checks how a proxy is read from its setting and which one an address gets. These are pure
 * questions: nothing connects, and no test sets the proxy of the process, so `findProxy` goes by
 * the environment alone.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { findProxy, normalizeProxyUrl, resolveProxyUrl } from './proxy.ts';

// A blank value counts as none. The scheme is recognised in any case but returned as written.
test.each([
  [undefined, undefined],
  ['  ', undefined],
  [' proxy.corp:8080 ', 'http://proxy.corp:8080'],
  ['HTTPS://proxy.corp', 'HTTPS://proxy.corp'],
])('%j becomes %j', (value, url) => {
  expect(normalizeProxyUrl(value)).toBe(url);
});

test('SOCKS is refused with the reason; the command line goes before the settings', () => {
  expect(() => normalizeProxyUrl('Socks5h://localhost:1080')).toThrow(
    /^SOCKS proxy is not supported\./,
  );
  expect(resolveProxyUrl('a:1', 'b:2')).toBe('http://a:1');
  // A blank command line becomes undefined, so the settings get their turn.
  expect(resolveProxyUrl(' ', 'b:2')).toBe('http://b:2');
});

type Row = [address: string, environment: Record<string, string>, proxy: string | undefined];

// An exception has to match whole labels and the port. For api.example.test, `example.test` holds
// since the host ends with `.example.test`, while `ample.test` doesn't. `api.example.test:80`
// fails too, because an https address without a port counts as 443.
test.each<Row>([
  ['https://api.example.test/', {}, undefined],
  ['https://api.example.test/', { HTTPS_PROXY: 'a:1', HTTP_PROXY: 'b:2' }, 'http://a:1'],
  ['wss://api.example.test/', { HTTPS_PROXY: 'a:1', HTTP_PROXY: 'b:2' }, 'http://a:1'],
  ['ws://api.example.test/', { HTTPS_PROXY: 'a:1' }, undefined],
  // One for all.
  ['https://api.example.test/', { HTTP_PROXY: 'http://b:2' }, 'http://b:2'],
  ...['localhost', 'app.localhost', '127.1.2.3', '[::1]', '0.0.0.0', 'host.docker.internal'].map(
    (host): Row => [`http://${host}:8080/`, { HTTP_PROXY: 'b:2' }, undefined],
  ),
  ...['*', 'example.test', '.example.test, x', '*.example.test', 'api.example.test:443'].map(
    (NO_PROXY): Row => ['https://api.example.test/', { HTTP_PROXY: 'b:2', NO_PROXY }, undefined],
  ),
  ...['ample.test', 'api.example.test:80', 'v1.api.example.test'].map(
    (NO_PROXY): Row => ['https://api.example.test/', { HTTP_PROXY: 'b:2', NO_PROXY }, 'http://b:2'],
  ),
  ['http://[2001:db8::1]/', { HTTP_PROXY: 'b:2', NO_PROXY: '2001:db8::1' }, undefined],
])('to %s with %j: %s', (address, environment, proxy) => {
  for (const name of ['HTTP_PROXY', 'HTTPS_PROXY', 'NO_PROXY']) {
    // Cleared before the row's own values are set; a lower-case variable left over would win over
    // them.
    vi.stubEnv(name, undefined);
    vi.stubEnv(name.toLowerCase(), undefined);
  }
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value);
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(findProxy(address)).toBe(proxy);
});
