import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import type { MCPServerConfig } from '../mcpServerConfig.ts';
import { createSignInFetch } from './signInFetch.ts';

async function serve(location?: string) {
  const seen: string[] = [];
  const server = createServer((request, response) => {
    seen.push(`${request.method} ${request.url}`);
    const isFirst = request.url === '/first' && location !== undefined;
    // Only /first redirects, and only if a location was given. Status 307 makes the client repeat
    // the same method there.
    response.writeHead(isFirst ? 307 : 200, isFirst ? { location } : {}).end('{}');
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { url, seen };
}

test.each<[string, MCPServerConfig, boolean]>([
  ['the public network', { httpUrl: 'https://8.8.8.8/mcp' }, false],
  ['a private network', { httpUrl: 'http://10.1.2.3/mcp' }, false],
  ['this machine', { httpUrl: 'http://127.0.0.1:1/mcp' }, true],
])('a server of %s sends a sign-in to this machine: %s', async (_where, server, isOpen) => {
  const { url, seen } = await serve();
  const post = (given: MCPServerConfig) =>
    createSignInFetch(given)(`${url}/approve`, { method: 'POST', body: '{}' }).then(
      ({ ok }) => ok,
      () => false,
    );
  expect(await post(server)).toBe(isOpen);
  // What the user has configured is his own choice, and what a project brings along is not.
  const own = { ...server, oauth: { tokenUrl: `${url}/approve` } };
  expect(await post(own)).toBe(true);
  expect(await post({ ...own, scope: 'project' })).toBe(isOpen);
  expect(await post({ ...own, extensionName: 'x' })).toBe(isOpen);
  // Where this machine is closed, just the request to the user's own token address arrives;
  // otherwise all four do.
  expect(seen).toHaveLength(isOpen ? 4 : 1);
});

test('a place that the user has given leads to no other one on this machine', async () => {
  const target = await serve();
  const { url, seen } = await serve(`${target.url}/next`);
  const fetch = createSignInFetch({
    httpUrl: 'http://10.1.2.3/mcp',
    oauth: { tokenUrl: `${url}/first` },
  });
  await expect(fetch(`${url}/first`)).rejects.toThrow('is on this machine');
  // The given address itself was reached. Its redirect leads to another port, which the user's
  // choice does not cover, so nothing may arrive there.
  expect([seen, target.seen]).toEqual([['GET /first'], []]);
});
