/** What pages in a real browser can do with a daemon on the same machine. */
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join } from 'node:path';
import type * as Library from '@tarn-code/cli/daemonClient/client';
import type { Frame } from '@tarn-code/testkit/acp/acpClient';
import { hasBrowser } from '@tarn-code/testkit/browser/installBrowser';
import { startBrowser } from '@tarn-code/testkit/browser/startBrowser';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { readEvents, startDaemon } from './support/daemon.ts';
import { buildScript } from './support/runScript.ts';
import { endAfterTest, home, server, useModelAndHome } from './support/scenario.ts';
import { call } from './support/steps.ts';

// Opens pages in a real browser and checks what they can make a daemon do. Three tests compare a
// stranger's page with one named in --allow-origin; servePage serves both from ports of their own,
// so their origins differ. The last test shares a tab with the agent over a socket, with the test
// playing the browser extension. Functions given to page.evaluate run inside the browser: they see
// their arguments and the client library on globalThis, but no variables of the test. Browsers and
// page servers are closed through endAfterTest.
useModelAndHome({ git: false });

test.skipIf(!hasBrowser)('a page that the user happens to visit changes nothing', async () => {
  const [stranger, allowed] = [await servePage(), await servePage()];
  const daemon = await startDaemon(['--allow-origin', allowed]);
  const { body: session } = await daemon.call('POST', '/session', { approvalMode: 'yolo' });
  // The command sleeps for ten minutes, so the turn is still active while the pages try to end it.
  server.addSteps(call('run_shell_command', { command: 'echo begun; sleep 600' }));
  const path = `/session/${session.sessionId}`;
  await daemon.call('POST', `${path}/prompt`, { prompt: [{ type: 'text', text: 'Sleep' }] });
  // The turn must be under way first, or there would be nothing to cancel.
  await expect.poll(() => server.requests.length).toBe(1);

  const browser = await startBrowser();
  endAfterTest(() => browser.close());
  const tryFrom = async (address: string) => {
    const page = await browser.newPage();
    await page.goto(address);
    // The first is a simple request, which a browser sends without asking before.
    return page.evaluate(
      async (url, cancel) => {
        // The two no-cors POSTs are sent without a preflight. The GET needs the daemon's
        // permission before the page may read its answer, and the DELETE needs it before it is
        // sent at all.
        const attempts: [string, RequestInit][] = [
          [cancel, { method: 'POST', mode: 'no-cors' }],
          ['/session', { method: 'POST', mode: 'no-cors', body: '{}' }],
          ['/capabilities', {}],
          [cancel.replace('/cancel', ''), { method: 'DELETE' }],
        ];
        const results: string[] = [];
        // One after the other, because the last attempt deletes the session that the first one
        // cancels.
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
  // An opaque answer has status 0 whatever the daemon did, so the first two results prove nothing
  // alone. The session's status below settles it.
  expect(await tryFrom(stranger)).toEqual(['opaque 0', 'opaque 0', 'refused', 'refused']);
  // Links and pictures ask without an origin, and this address would start an agent.
  const [, visited] = await browser.pages();
  // The wait begins before the navigation, which could otherwise be over before anybody listens.
  const answered = visited?.waitForNavigation();
  await visited?.evaluate(url => location.assign(url), `${daemon.url}/standalone/session-options`);
  expect((await answered)?.status()).toBe(403);
  const status = await daemon.call('GET', `${path}/status`);
  // The prompt is still active, so neither the cancel nor the delete has taken effect.
  expect(status.body).toMatchObject({ hasActivePrompt: true });
  // The same attempts do succeed where the operator wants them to.
  expect((await tryFrom(allowed)).slice(2)).toEqual(['cors 200', 'cors 204']);
  // The 204 was real: the session is gone.
  expect((await daemon.call('GET', `${path}/status`)).status).toBe(404);
});

test.skipIf(!hasBrowser)('a page that the operator has named drives a session', async () => {
  const [stranger, allowed] = [await servePage(), await servePage()];
  const token = 'only-for-this-page';
  // Both pages are given the right token, so the origin alone decides between them.
  const daemon = await startDaemon(['--allow-origin', allowed], { TARN_SERVER_TOKEN: token });
  // The command needs a permission here, which the page itself has to give before the second step
  // is reached.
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
        // The script in PAGE has put the library there. Page.goto waits for the load event, and
        // module scripts run before it.
        const { library } = globalThis as unknown as { library: typeof Library };
        const client = new library.DaemonClient(options);
        const session = await library.DaemonSessionClient.createOrAttach(client);
        await session.submitPrompt({ prompt: [{ type: 'text', text: 'Write a greeting' }] });
        let said = '';
        for await (const { type, data } of session.events()) {
          // Events differ in shape, so a field that an event lacks is simply undefined. The
          // options are renamed because the name is taken by the parameter.
          const { update, requestId, options: answers } = data as Frame;
          if (update?.sessionUpdate === 'agent_message_chunk') said += update.content.text;
          if (type === 'permission_request') {
            // Chosen by kind, so the test does not depend on how the ids are spelled.
            const { optionId } = answers.find(({ kind }: Frame) => kind === 'allow_once');
            const outcome = { outcome: 'selected', optionId } as const;
            await session.respondToSessionPermission(requestId, { outcome });
          }
          // The loop has to end itself when the turn does. A failed turn ends it too, and then
          // shows as a wrong text instead of a timeout.
          if (type === 'turn_complete' || type === 'turn_error') break;
        }
        return said;
      },
      { baseUrl: daemon.url, token },
    );
  };
  // The message names the flag with the page's own address, so an operator can copy it.
  await expect(driveFrom(stranger)).rejects.toThrow(`--allow-origin ${stranger}`);
  expect(await driveFrom(allowed)).toBe('Written.');
  // The newline comes from echo; the file shows that the permitted command really ran.
  expect(readFileSync(join(home.project, 'greeting.txt'), 'utf8')).toBe('hi\n');
});

test.skipIf(!hasBrowser)(
  'sockets are for allowed pages, and an app in its frame reaches nobody',
  async () => {
    const [stranger, allowed] = [await servePage(), await servePage()];
    // The ü lies outside ASCII, so the token cannot be the name of a WebSocket subprotocol as it
    // stands. The client has to bring it through the handshake all the same.
    const token = 'ü-token';
    const daemon = await startDaemon(['--allow-origin', allowed], { TARN_SERVER_TOKEN: token });
    // A second daemon without a token and without any named origin.
    const open = await startDaemon();
    const browser = await startBrowser();
    endAfterTest(() => browser.close());
    const connectFrom = async (address: string) => {
      const page = await browser.newPage();
      await page.goto(address);
      return page.evaluate(
        async (options, openUrl) => {
          const { library } = globalThis as unknown as { library: typeof Library };
          const client = new library.DaemonClient(options);
          const first = await client.openSocket('/acp').then(
            ({ protocol }) => protocol,
            () => 'refused',
          );
          // Without asking before, at a daemon that wants no token.
          const socket = new globalThis.WebSocket(`${openUrl.replace('http', 'ws')}/acp`);
          // A browser does not tell a page why a handshake failed; it closes the socket with 1006.
          // The first of the two events settles the promise.
          const second = await new Promise(resolve => {
            socket.onopen = () => resolve('open');
            socket.onclose = ({ code }) => resolve(code);
          });
          return [first, second];
        },
        { baseUrl: daemon.url, token },
        open.url,
      );
    };
    expect(await connectFrom(stranger)).toEqual(['refused', 1006]);
    // The allowed page is named at the first daemon alone, so the second one turns it away as
    // well.
    expect(await connectFrom(allowed)).toEqual(['tarn', 1006]);

    // The page shows the app under the other name of this machine.
    const page = await browser.newPage();
    // This runs in every frame before its own scripts, so the check for the top window keeps it
    // out of the sandbox and the app.
    await page.evaluateOnNewDocument(() => {
      // Only then does a first visit begin no session to learn what can be chosen.
      if (top === globalThis.window) {
        const option = { id: 'x', name: 'x', currentValue: '', options: [] };
        localStorage.setItem('tarn-usual-options', JSON.stringify([option]));
      }
    });
    await page.goto(open.url);
    // Six attempts, where anything that throws or rejects counts as refused. After reporting, the
    // app still tries to start a session blindly and to move its own frame to the stranger.
    const app = `<script>(async () => {
    const attempt = async work => { try { return String(await work()) } catch { return 'refused' } };
    const results = [
      await attempt(() => parent.document.title),
      await attempt(() => top.document.title),
      await attempt(() => localStorage.length),
      await attempt(() => fetch('${open.url}/capabilities').then(answer => answer.status)),
      await attempt(() => fetch('${open.url}/session', { method: 'POST', body: '{}' })),
      await attempt(() => { top.location = '${stranger}'; return 'gone' }),
    ];
    await attempt(() => fetch('${open.url}/session', { method: 'POST', mode: 'no-cors' }));
    parent.postMessage({ results }, '*');
    location = '${stranger}';
  })()</script>`;
    // The page plays the host of the app. The first message from the sandbox says that it is ready
    // and is answered with the HTML; a later one carries the results.
    const results = await page.evaluate(
      (sandbox, html) =>
        new Promise(resolve => {
          const frame = document.createElement('iframe');
          frame.src = sandbox;
          addEventListener('message', ({ data, origin }) => {
            if (origin !== new URL(sandbox).origin) return;
            if (data.results) resolve(data.results);
            else {
              const method = 'ui/notifications/sandbox-resource-ready';
              frame.contentWindow?.postMessage(
                { jsonrpc: '2.0', method, params: { html } },
                origin,
              );
            }
          });
          // The listener is in place before the frame loads, so the ready message cannot be
          // missed.
          document.body.append(frame);
        }),
      `${open.url.replace('127.0.0.1', 'localhost')}/mcp-app-sandbox`,
      app,
    );
    expect(results).toEqual(Array(6).fill('refused'));
    // The last two attempts come after the results were posted and need a moment to show an
    // effect.
    await page.evaluate(() => new Promise(resolve => setTimeout(resolve, 300)));
    expect(page.frames().filter(frame => frame.url().startsWith(stranger))).toEqual([]);
    const { body: runtime } = await open.call('GET', '/workspace/runtime/status');
    // No agent was started, so neither attempt to open a session had an effect. This holds because
    // the stored options spare the page a session of its own.
    expect(runtime).toMatchObject({ runtimeLive: false });
  },
);

test.skipIf(!hasBrowser)('the agent uses the one tab that the user has shared', async () => {
  const adapter = join(home.home, 'browser-adapter');
  const script = buildScript('e2e/support/browserAdapter.ts');
  // A small shell script runs the built adapter with the current Node. It must be executable, as
  // the daemon is given its path as a command.
  writeFileSync(adapter, `#!/bin/sh\nexec "${process.execPath}" "${script}" "$@"\n`, {
    mode: 0o755,
  });
  const daemon = await startDaemon([], { TARN_BROWSER_MCP_COMMAND: adapter });
  const address = daemon.url.replace('http', 'ws');
  // Gives the HTTP status with which the handshake is refused. If it were accepted, the awaited
  // event would not come and the test would time out. The empty error listener stays after once
  // has finished, since an error event without a listener throws.
  const knock = async (headers: Record<string, string>) => {
    const socket = new WebSocket(`${address}/cdp`, { headers });
    const [, answer] = await once(
      socket.on('error', () => {}),
      'unexpected-response',
    );
    return answer.statusCode;
  };
  expect(await knock({})).toBe(403);

  const browser = await startBrowser();
  endAfterTest(() => browser.close());
  const page = await browser.newPage();
  // A click changes Empty to Bought, which can be checked both in the agent's messages and in the
  // tab.
  await page.setContent(
    `<title>Shop</title><p>Empty</p><button onclick="document.querySelector('p').textContent = 'Bought'">Buy</button>`,
  );
  // As an extension does it: the tab's own DevTools session behind the frames of the daemon.
  const tab = await page.createCDPSession();
  const extension = new WebSocket(`${address}/acp`);
  await once(extension, 'open');
  const send = (frame: object) => extension.send(JSON.stringify(frame));
  // Answers the daemon's frames under the id they came with: attaching gives the title, and a
  // command is passed on to the tab.
  extension.on('message', async data => {
    const { type, id, method, params } = JSON.parse(String(data));
    if (type === 'cdp_attach') {
      // A closed tab is reported as an error instead of silence; the end of the test relies on
      // this.
      const answer = page.isClosed()
        ? { error: { message: 'The tab is closed.' } }
        : { title: 'Shop' };
      send({ type: 'cdp_attached', id, ...answer });
    }
    if (type !== 'cdp_command') return;
    // A command that fails becomes an answer too, so the daemon is not left waiting for it.
    const outcome = await tab.send(method, params).then(
      result => ({ result }),
      ({ message }) => ({ error: { message } }),
    );
    send({ type: 'cdp_result', id, ...outcome });
  });
  // The wildcard listener gets the name of the event first and its data second, which fits these
  // two parameters.
  const forward = (method: string, params: object) => send({ type: 'cdp_event', method, params });
  tab.on('*', forward as never);
  // Registered last, when the handlers for commands and events are in place.
  send({ type: 'cdp_register' });
  // Even the daemon's own address as the origin does not open this socket, now that a tab is
  // shared.
  await expect.poll(() => knock({ Origin: daemon.url })).toBe(403);

  const { body: session } = await daemon.call('POST', '/session', { approvalMode: 'yolo' });
  const click = call('mcp__browser-automation__click', { selector: 'button' });
  // Queues its two steps on each call, because polling repeats the whole turn until the tool can
  // be used.
  const prompt = async () => {
    server.addSteps(click, { text: 'Done.' });
    const path = `/session/${session.sessionId}`;
    const text = { prompt: [{ type: 'text', text: 'Buy it' }] };
    const { body } = await daemon.call('POST', `${path}/prompt`, text);
    const hasEnded = ({ type }: { type: string }) => type.startsWith('turn_');
    // Reads on from the event id given with the answer, so the end of an earlier turn is not taken
    // for this one.
    await readEvents(
      daemon,
      session.sessionId,
      { 'Last-Event-ID': `${body.lastEventId}` },
      hasEnded,
    );
    // The last request follows the click, so its final two messages contain the tool's result.
    return JSON.stringify(server.requests.at(-1)?.body.messages?.slice(-2));
  };
  // The program that drives the tab takes a moment to start.
  await expect.poll(prompt).toContain('Shop: Bought');
  // Read from the tab itself, so the click has really happened there.
  expect(await page.$eval('p', ({ textContent }) => textContent)).toBe('Bought');

  await page.close();
  // The extension is still connected here and reports the closed tab itself. The adapter already
  // runs, so one prompt is enough.
  expect(await prompt()).toContain('The tab is closed.');
  // Without the extension there is no tab to offer. The daemon may notice this a little later,
  // hence the polling.
  extension.close();
  await expect.poll(prompt).toContain('which is not available');
});

/** Gives the address of a page that has the client library at hand. */
async function servePage(): Promise<string> {
  const library = readFileSync(join(dirname(tarnProgram), 'dist', 'client.mjs'));
  const pages = createServer(({ url }, response) => {
    // Any other address gets the page, so its root can be opened directly.
    const isLibrary = url === '/client.mjs';
    response.setHeader('Content-Type', isLibrary ? 'text/javascript' : 'text/html');
    response.end(isLibrary ? library : PAGE);
  });
  // Port 0 lets the system choose a free one. It is known once the server listens, so that event
  // is awaited before the address is read.
  pages.listen(0, '127.0.0.1');
  await once(pages, 'listening');
  endAfterTest(() => pages.close());
  return `http://127.0.0.1:${(pages.address() as AddressInfo).port}`;
}

/**
 * Names in a module are not visible to page.evaluate, so the script puts the library on
 * globalThis.
 */
const PAGE = `<p>A page.
<script type="module">
  import * as library from '/client.mjs';
  globalThis.library = library;
</script>`;
