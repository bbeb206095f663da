/** What pages in a real browser can do with a daemon on the same machine. */
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import type * as Library from '@tarn-code/cli/daemonClient/client';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { hasBrowser } from '@tarn-code/testkit/browser/installBrowser';
import { startBrowser } from '@tarn-code/testkit/browser/startBrowser';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { expect, test } from 'vitest';
import { startDaemon } from './support/daemon.ts';
import { endAfterTest, home, server, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

useModelAndHome();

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

test.skipIf(!hasBrowser)('a page that the operator has named drives a session', async () => {
  const [stranger, allowed] = [await servePage(), await servePage()];
  const token = 'only-for-this-page';
  const daemon = await startDaemon(['--allow-origin', allowed], { TARN_SERVER_TOKEN: token });
  server.addSteps(call('run_shell_command', { command: 'echo hi > greeting.txt' }), {
    text: 'Written.',
  });

  const browser = await startBrowser();
  endAfterTest(() => browser.close());
  const driveFrom = async (address: string) => {
    const page = await browser.newPage();
    await page.goto(address);
    return page.evaluate(
      async options => {
        const { library } = globalThis as unknown as { library: typeof Library };
        const client = new library.DaemonClient(options);
        const session = await library.DaemonSessionClient.createOrAttach(client);
        await session.submitPrompt({ prompt: [{ type: 'text', text: 'Write a greeting' }] });
        let said = '';
        for await (const { type, data } of session.events()) {
          const { update, requestId, options: answers } = data as Frame;
          if (update?.sessionUpdate === 'agent_message_chunk') said += update.content.text;
          if (type === 'permission_request') {
            const { optionId } = answers.find(({ kind }: Frame) => kind === 'allow_once');
            const outcome = { outcome: 'selected', optionId } as const;
            await session.respondToSessionPermission(requestId, { outcome });
          }
          if (type === 'turn_complete' || type === 'turn_error') break;
        }
        return said;
      },
      { baseUrl: daemon.url, token },
    );
  };
  await expect(driveFrom(stranger)).rejects.toThrow(`--allow-origin ${stranger}`);
  expect(await driveFrom(allowed)).toBe('Written.');
  expect(readFileSync(join(home.project, 'greeting.txt'), 'utf8')).toBe('hi\n');
});

/** Gives the address of a page that has the client library at hand. */
async function servePage(): Promise<string> {
  const library = readFileSync(join(dirname(tarnProgram), 'dist', 'client.mjs'));
  const pages = createServer(({ url }, response) => {
    const isLibrary = url === '/client.mjs';
    response.setHeader('Content-Type', isLibrary ? 'text/javascript' : 'text/html');
    response.end(isLibrary ? library : PAGE);
  });
  pages.listen(0, '127.0.0.1');
  await once(pages, 'listening');
  endAfterTest(() => pages.close());
  return `http://127.0.0.1:${(pages.address() as AddressInfo).port}`;
}

const PAGE = `<p>A page.
<script type="module">
  import * as library from '/client.mjs';
  globalThis.library = library;
</script>`;
