import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { afterEach, expect, test } from 'vitest';
import { discoverProviderModels } from './modelDiscovery.ts';

const servers: Server[] = [];
afterEach(() => {
  for (const server of servers.splice(0)) {
    server.closeAllConnections();
    server.close();
  }
});

async function serve(
  answer: (request: IncomingMessage, response: ServerResponse) => void,
): Promise<string> {
  const server = createServer(answer).listen(0, '127.0.0.1');
  servers.push(server);
  await once(server, 'listening');
  const address = server.address();
  return `http://127.0.0.1:${typeof address === 'object' ? address?.port : ''}`;
}

const staticModels = [{ id: 'known', contextWindowSize: 5 }, { id: 'gone' }];
const list = (...ids: unknown[]) => JSON.stringify({ data: ids.map(id => ({ id })) });

test.each([
  [200, list('new', ' known ', 'new', 'two words', 'x'.repeat(201)), 'known new'],
  [200, list('a', 1), undefined],
  [200, list(), undefined],
  [200, '<html>', undefined],
  [401, list('a'), undefined],
  [200, JSON.stringify({ data: [{ id: 'a' }], more: 'x'.repeat(2 ** 20) }), undefined],
])('status %d with %.40s', async (status, body, expected) => {
  const paths: unknown[] = [];
  const url = await serve((request, response) => {
    paths.push(request.url);
    response.writeHead(status).end(body);
  });
  const found = await discoverProviderModels({
    baseUrl: `${url}/v1//`,
    apiKey: ' k ',
    staticModels,
  });
  expect(found?.map(({ id }) => id).join(' ')).toBe(expected);
  expect(paths).toEqual(['/v1/models']);
  await discoverProviderModels({ baseUrl: url, apiKey: '  ', staticModels });
  expect(paths).toHaveLength(1);
});

test('the key stays with its server when a redirect leads elsewhere', async () => {
  const seen: unknown[] = [];
  const other = await serve((request, response) => {
    seen.push(request.headers.authorization);
    response.end(list('a'));
  });
  const url = await serve((request, response) => {
    seen.push(request.headers.authorization);
    const location = request.url === '/models' ? '/moved' : `${other}/models`;
    response.writeHead(302, { location }).end();
  });
  const found = await discoverProviderModels({ baseUrl: url, apiKey: 'k', staticModels });
  expect(found).toEqual([{ id: 'a' }]);
  expect(seen).toEqual(['Bearer k', 'Bearer k', undefined]);

  const circle = await serve((_, response) => response.writeHead(302, { location: '/' }).end());
  expect(
    await discoverProviderModels({ baseUrl: circle, apiKey: 'k', staticModels }),
  ).toBeUndefined();
});
