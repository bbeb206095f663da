/** What pages in a real browser can do with a daemon on the same machine. */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { startBrowser } from '@tarn-code/testkit/browser/startBrowser';
import { expect, test } from 'vitest';
import { startDaemon } from './support/daemon.ts';
import { endAfterTest, server, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

useModelAndHome();

// The browser of the tests is there for this system only.
const hasBrowser = process.platform === 'linux' && process.arch === 'x64';

test.skipIf(!hasBrowser)('a page that the user happens to visit changes nothing', async () => {
  const [stranger, allowed] = [await servePage(), await servePage()];
  const daemon = await startDaemon(['--allow-origin', allowed]);
  const { body: session } = await daemon.call('POST', '/session', { approvalMode: 'yolo' });
  server.addSteps(call('run_shell_command', { command: 'echo begun; sleep 600' }));
  const path = `/session/${session.sessionId}`;
  await daemon.call('POST', `${path}/prompt`, { prompt: [{ type: 'text', text: 'Sleep' }] });
  await expect.poll(() => server.requests.length).toBe(1);

  const browser = await startBrowser();
  endAfterTest(() => browser.close());
  const tryFrom = async (address: string) => {
    const page = await browser.newPage();
    await page.goto(address);
    // The first is a simple request, which a browser sends without asking before.
    return page.evaluate(
      async (url, cancel) => {
        const attempts: [string, RequestInit][] = [
          [cancel, { method: 'POST', mode: 'no-cors' }],
          ['/session', { method: 'POST', mode: 'no-cors', body: '{}' }],
          ['/capabilities', {}],
          [cancel.replace('/cancel', ''), { method: 'DELETE' }],
        ];
        const results: string[] = [];
        for (const [target, init] of attempts) {
          results.push(
            await fetch(url + target, init).then(
              response => `${response.type} ${response.status}`,
              () => 'refused',
            ),
          );
        }
        return results;
      },
      daemon.url,
      `${path}/cancel`,
    );
  };
  expect(await tryFrom(stranger)).toEqual(['opaque 0', 'opaque 0', 'refused', 'refused']);
  const status = await daemon.call('GET', `${path}/status`);
  expect(status.body).toMatchObject({ hasActivePrompt: true });
  // The same attempts do succeed where the operator wants them to.
  expect((await tryFrom(allowed)).slice(2)).toEqual(['cors 200', 'cors 204']);
  expect((await daemon.call('GET', `${path}/status`)).status).toBe(404);
});

async function servePage(): Promise<string> {
  const pages = createServer((_request, response) => {
    response.setHeader('Content-Type', 'text/html').end('<p>A page.');
  });
  pages.listen(0, '127.0.0.1');
  await once(pages, 'listening');
  endAfterTest(() => pages.close());
  return `http://127.0.0.1:${(pages.address() as AddressInfo).port}`;
}
