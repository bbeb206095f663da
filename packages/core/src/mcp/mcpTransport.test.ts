import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import type { MCPServerConfig } from './mcpServerConfig.ts';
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

test.each(['httpUrl', 'url'])(
  'a server at "%s" gets no look at others by a redirect',
  async key => {
    const asked: string[] = [];
    const inner = createServer((request, response) => {
      asked.push(`${request.method} ${request.url}`);
      response.writeHead(200, { 'content-type': 'text/event-stream' }).end('data: secret\n\n');
    }).listen(0, '127.0.0.1');
    await once(inner, 'listening');
    const { port: innerPort } = inner.address() as AddressInfo;
    const server = createServer((request, response) => {
      asked.push(`${request.url}`);
      const isMoved = request.url === '/new';
      const location = isMoved ? `http://127.0.0.1:${innerPort}/secret` : '/new';
      response.writeHead(isMoved ? 303 : 307, { location }).end();
    }).listen(0, '127.0.0.1');
    await once(server, 'listening');
    const { port } = server.address() as AddressInfo;
    const transport = await createMcpTransport('notes', { [key]: `http://127.0.0.1:${port}` });
    const connect = async () => {
      await transport.start();
      await transport.send({ jsonrpc: '2.0', id: 7, method: 'tools/call' });
    };
    await expect(connect()).rejects.toThrow(`http://127.0.0.1:${innerPort}/secret not followed`);
    await transport.close();
    for (const each of [server, inner]) each.close();
    expect(asked).toEqual(['/', '/new']);
  },
);

const UNREADABLE = { code: -32603, message: expect.stringContaining('can not be read') };

test.each<[string, object]>([
  ['{"jsonrpc":"2.0","id":7,"result":null}', { error: UNREADABLE }],
  ['{"jsonrpc":"2.0","id":7,"error":"broken"}', { error: UNREADABLE }],
  ['[{"jsonrpc":"2.0","id":7,"result":{}}]', { result: {} }],
  ['\ufeff{"jsonrpc":"2.0","id":7,"result":{}}', { result: {} }],
])('no call waits in vain for the answer %s', async (answer, taken) => {
  const server = createServer((_request, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' }).end(`data: ${answer}\n\n`);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const program = `console.log('a remark'); console.log(${JSON.stringify(answer)})`;
  const servers = [
    { command: process.execPath, args: ['-e', program] },
    { httpUrl: `http://127.0.0.1:${port}` },
  ];
  for (const config of servers) expect(await ask(config)).toMatchObject({ id: 7, ...taken });
  server.close();
});

test('a stream that ends without an answer is one', async () => {
  const server = createServer((_request, response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' }).end('data: hello\n\n');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const answer = await ask({ httpUrl: `http://127.0.0.1:${port}` });
  expect(answer).toMatchObject({ id: 7, error: { message: expect.stringContaining('ended') } });
  server.close();
});

test.each([
  [200, 'longer than'],
  [500, 'Error POSTing'],
])('an answer with status %s that never ends is given up', async (status, message) => {
  const block = Buffer.alloc(1 << 20, 32);
  const server = createServer((_request, response) => {
    response.writeHead(status, { 'content-type': 'application/json' });
    const pump = () => {
      while (!response.destroyed && response.write(block));
    };
    response.on('drain', pump);
    pump();
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const transport = await createMcpTransport('notes', { httpUrl: `http://127.0.0.1:${port}` });
  await transport.start();
  const sent = transport.send({ jsonrpc: '2.0', id: 7, method: 'tools/call' });
  await expect(sent).rejects.toThrow(message);
  await transport.close();
  server.closeAllConnections();
  server.close();
});

async function ask(config: MCPServerConfig): Promise<unknown> {
  const transport = await createMcpTransport('notes', config);
  const answer = new Promise(resolve => {
    transport.onmessage = resolve;
  });
  await transport.start();
  // One that has said all it has to may be gone by now.
  await transport.send({ jsonrpc: '2.0', id: 7, method: 'tools/call' }).catch(() => {});
  try {
    return await answer;
  } finally {
    await transport.close();
  }
}
