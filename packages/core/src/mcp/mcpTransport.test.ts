import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { createMcpTransport } from './mcpTransport.ts';

test('a name and password in the address of a server reach it', async () => {
  const seen: Array<string | undefined> = [];
  const server = createServer((request, response) => {
    seen.push(request.headers.authorization, request.url);
    response.writeHead(202).end();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const httpUrl = `http://ann:p%40ss%@127.0.0.1:${port}/mcp`;
  const transport = await createMcpTransport('notes', { httpUrl });
  await transport.start();
  await transport.send({ jsonrpc: '2.0', method: 'notifications/initialized' });
  await transport.close();
  server.close();
  expect(seen.slice(0, 2)).toEqual([`Basic ${btoa('ann:p@ss%')}`, '/mcp']);
});
