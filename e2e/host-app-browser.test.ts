/*
 * Drives the built browser tool server against a real web view: once through the whole agent with
 * a scripted model, and in the other tests by calling the tools directly. Tests serve their own
 * pages with startService, and the tool server finds the web view by the port in its environment.
 * The web view is shared, and one test closes it and puts a new one in its place, so later code
 * has to read the variable afresh. Without a browser the tests are skipped and no web view is
 * started.
 */
import { join } from 'node:path';
import { hasBrowser } from '@tarn-code/testkit/browser/installBrowser';
import { startService } from '@tarn-code/testkit/hostApp/startService';
import { startWebView, type WebView } from '@tarn-code/testkit/hostApp/startWebView';
import { startToolServer } from '@tarn-code/testkit/mcp/startToolServer';
import type { ScriptedToolCall } from '@tarn-code/testkit/modelServer/scriptTypes';
import { projectFolder } from '@tarn-code/testkit/projectFolder';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { runTarn } from './support/runTarn.ts';
import { home, server as model, useModelAndHome } from './support/scenario.ts';
import { call, DONE } from './support/steps.ts';

const program = join(projectFolder, 'build', 'host-app', 'mcp', 'browser-webview-mcp.mjs');
/**
 * Each part of the page serves a check: the tall block pushes the controls out of view, the hidden
 * button must not be offered, the button in the frame changes the title of the outer page, and
 * Once removes itself when clicked. Pay opens a dialog and adds its thanks 700 ms after that is
 * closed.
 */
const SHOP = `<!DOCTYPE html><meta charset="utf-8"><title>Shop</title>
<h1>商店</h1>
<div style="height: 2000px"></div>
<input aria-label="Name">
<div hidden><button>Nothing</button></div>
<iframe srcdoc="<button onclick='parent.document.title = 1'>Inner</button>"></iframe>
<button onclick="alert('付款吗?'); setTimeout(() => document.body.append('谢谢'), 700)"><b>Pay</b></button>
<button id="once" onclick="this.remove()">Once</button>`;

let webView: WebView;

if (hasBrowser) {
  useModelAndHome();
  beforeAll(async () => {
    webView = await startWebView();
  });
  // Looks the variable up only at the end, so it closes the web view that is current then.
  afterAll(() => webView.close());
}

test.runIf(hasBrowser)('the agent orders in a shop, with a dialog on the way', async () => {
  const shop = await startService({ '/': { body: SHOP } });
  onTestFinished(shop.close);
  home.write(join(home.tarnHome, 'settings.json'), {
    mcpServers: {
      browser: {
        command: process.execPath,
        args: [program],
        env: { BROWSER_CDP_PORT: String(webView.port) },
      },
    },
  });
  // The server is registered under the name browser, which becomes part of each tool's name for
  // the model.
  const use = (name: string, args?: object) => call(`mcp__browser__browser_${name}`, args);
  const names = ['navigate', 'snapshot', 'click', 'get_text', 'handle_dialog', 'wait_for'];
  // The six tools are fetched by name in one search before their first use, and the limit of 10
  // leaves room for them.
  const select = names.map(name => `mcp__browser__browser_${name}`).join(',');
  model.addSteps(
    call('tool_search', { query: `select:${select}`, max_results: 10 }),
    use('navigate', { url: shop.url }),
    use('snapshot'),
    {
      // The model reads the name of the button in the snapshot.
      get toolCalls(): ScriptedToolCall[] {
        // Runs only when the step's calls are read, by which time the snapshot is in the latest
        // request. From a line like e12 button "Pay" it takes e12; the optional backslash allows
        // for quotes that were escaped in the message.
        const [uid] =
          /e\d+(?= button \\?"Pay)/.exec(model.requests.at(-1)?.lastMessage ?? '') ?? [];
        return [{ name: 'mcp__browser__browser_click', arguments: { uid } }];
      },
    },
    use('get_text'),
    use('handle_dialog', { action: 'accept' }),
    use('wait_for', { text: '谢谢' }),
    use('get_text'),
    DONE,
  );
  const result = await runTarn(['-p', 'Order what I had last week.', '--yolo'], {
    home,
    env: model.env,
  });
  expect(result).toMatchObject({ code: 0 });
  // The first two messages are skipped: they hold the prompt and the result of the tool search.
  // From then on each message is the result of the call before it.
  const [, , navigated, snapshot, clicked, blocked, accepted, waited, text] = model.requests.map(
    ({ lastMessage }) => lastMessage,
  );
  expect(navigated).toContain(`已导航到: ${shop.url} (frameId: `);
  expect(snapshot).toMatch(/e\d+ heading "商店"/);
  expect(snapshot).toMatch(/e\d+ textbox "Name"/);
  expect(snapshot).not.toContain('Nothing');
  // The label sits in a nested element, and must not be listed a second time beside its button.
  expect(snapshot?.match(/Pay/g)).toHaveLength(1);
  expect(clicked).toMatch(/已点击 <button> "Pay" at \(\d+, \d+\)[\s\S]*付款吗/);
  // While the dialog is open the page can't be read, so the answer names the tool that has to come
  // first.
  expect(blocked).toContain('browser_handle_dialog');
  expect(accepted).toContain('已接受 alert dialog: "付款吗?"');
  // The timer is set only after the alert returns, so the text can't appear before the dialog was
  // accepted.
  expect(waited).toMatch(/文本 "谢谢" 已出现 \(耗时 \d+ms\)/);
  expect(text).toContain('谢谢');
});

test.runIf(hasBrowser)(
  'the tools of the browser, and a browser that dies and comes back',
  async () => {
    const other = await startService({ '/': { body: '<p>There</p>' } });
    const shop = await startService({ '/': { body: SHOP } });
    const server = startToolServer(program, { BROWSER_CDP_PORT: String(webView.port) });
    onTestFinished(async () => {
      await Promise.all([server.end(), shop.close(), other.close()]);
    });
    const use = (name: string, values?: object) => server.call(`browser_${name}`, values);
    await use('navigate', { url: shop.url });

    // Pairs of an expression and the exact text expected for it. Values that JSON can't express
    // have a form of their own, a promise is awaited, and an error comes back as text.
    const evaluations = [
      ['null', 'null'],
      ['undefined', '(undefined)'],
      ['0 / 0', 'NaN'],
      ['Promise.resolve({ a: 1 })', '{\n  "a": 1\n}'],
      ['missing', '执行错误: Uncaught ReferenceError: missing is not defined'],
    ];
    for (const [expression, answer] of evaluations) {
      expect(await use('evaluate', { expression })).toBe(answer);
    }

    const once = await use('query_selector', { selector: '#once' });
    expect(JSON.parse(once)).toMatchObject({ count: 1, elements: [{ tag: 'button', id: 'once' }] });
    await use('evaluate', {
      expression: 'for (let i = 0; i < 35; i++) document.body.append(document.createElement("i"))',
    });
    const many = JSON.parse(await use('query_selector', { selector: 'i' }));
    // The count covers all 35 matches, while only the first 20 are described.
    expect(many).toMatchObject({ count: 35, elements: { length: 20 } });
    // The selector holds all three kinds of quotes and is no valid CSS, so an error text has to
    // come back.
    expect(await use('query_selector', { selector: 'a\'"`' })).toContain('执行错误');

    const [uid] = /e\d+(?= button "Once")/.exec(await use('snapshot')) ?? [];
    expect(await use('hover', { uid })).toContain('已悬停在 <button> "Once" at (');
    const [inner] = /e\d+(?= button "Inner")/.exec(await use('snapshot')) ?? [];
    await use('click', { uid: inner });
    // The title changes only if the click really landed inside the frame.
    expect(await use('evaluate', { expression: 'document.title' })).toBe('1');
    // The uid comes from the snapshot before last, so an element has to keep its uid when a new
    // snapshot is taken.
    expect(await use('click', { uid })).toContain('已点击 <button> "Once" at (');
    // The click before removed the button. Its uid is now stale, and the answer points to a new
    // snapshot, as it does for a uid that was never given out.
    expect(await use('click', { uid })).toContain('browser_snapshot');
    expect(await use('click', { uid: 'e99999999' })).toContain('browser_snapshot');
    expect(await use('click', { selector: '[hidden] button' })).toContain('不可见');
    expect(await use('click', { selector: '#gone' })).toContain('#gone');

    // Makes a page whose whole markup has exactly the given length. The empty html, head and body
    // take 39 characters, so 50,000 leaves 49,961 for the letters.
    const fill = (length: number) =>
      use('evaluate', {
        expression: `document.documentElement.innerHTML = ''; document.body.textContent = 'x'.repeat(${length} - document.documentElement.outerHTML.length); 0`,
      });
    await fill(50_000);
    expect(await use('get_content')).toHaveLength(50_000);
    await fill(50_001);
    // One character over the limit costs the page its final bracket, and the note about the cut is
    // added after the first 50,000 characters.
    expect((await use('get_content')).slice(-24)).toBe('y></html\n... (truncated)');

    // With a timeout of 0 the tool reports that time is up, although the page is full of that
    // letter.
    expect(await use('wait_for', { text: 'x', timeout: 0 })).toBe('超时(0ms): 文本 "x" 未出现');
    await use('navigate', { url: other.url });
    expect(await use('navigate_back')).toBe(`已后退,当前页面: ${shop.url}/`);
    expect(await use('navigate_forward')).toBe(`已前进,当前页面: ${other.url}/`);
    expect(await use('navigate', { url: 'http://127.0.0.1:1' })).toContain('导航失败: net::ERR_');
    expect(await use('handle_dialog', { action: 'accept' })).toBe('当前没有待处理的 dialog');

    // The tool server keeps running with the port it was given at its start, so the new web view
    // has to open on the same one.
    const { port } = webView;
    await webView.close();
    expect(await use('get_text')).toContain('PeltoApp');
    webView = await startWebView(port);
    expect(await use('navigate', { url: other.url })).toContain('已导航到');
    expect(await use('get_text')).toBe('There');
  },
);

test.runIf(hasBrowser)('another site that the web view refuses is opened by the app', async () => {
  // A page that is to be saved, and not shown, is refused in the same way.
  const refusing = await startService({ '/': { status: 204 } });
  const app = await startService({
    '/webview/open': { body: { url: 'https://example.com/home' } },
  });
  const server = startToolServer(program, {
    BROWSER_CDP_PORT: String(webView.port),
    DEVICE_SCREEN_API: app.url,
  });
  onTestFinished(async () => {
    await Promise.all([server.end(), refusing.close(), app.close()]);
  });
  // Starts from a blank page, so that the next address counts as another site.
  await server.call('browser_navigate', { url: 'about:blank' });
  // The address has a query of its own. It must be encoded when it is handed to the app, or b
  // would arrive as a separate parameter.
  const url = `${refusing.url}/?a=1&b=2`;
  // The reported address is the one the app gave back, not the one that was asked for.
  expect(await server.call('browser_navigate', { url })).toBe(
    '已导航到: https://example.com/home (跨站重建 WebView)',
  );
  expect(app.requests[0]?.query).toEqual({ url });
  // Changes the answer of the running service, so the second try shows how the app's own message
  // reaches the caller.
  app.answers['/webview/open'] = { body: { error: 'busy', message: '请稍后' } };
  expect(await server.call('browser_navigate', { url })).toBe(
    '导航失败: net::ERR_ABORTED (跨站恢复失败: 请稍后)',
  );
});
