/*
 * Defines the browser tools that the model can call, and turns their results into short texts.
 * They all work through one shared DevToolsConnection. Tools that aim at an element resolve it to
 * a point first and then send mouse events there; the others run scripts or send page commands.
 * When a dialog blocks a command, the DialogIsOpen error travels up to the wrapper in
 * createBrowserTools, which answers with instructions; a click handles it itself, so that its own
 * success is reported too.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { defineTool, type Tool } from '@tarn-code/mcp-shared/tools';
import { isCrossOrigin, rebuildAt } from './crossSite.ts';
import type { DevToolsConnection } from './devToolsConnection.ts';
import { type ElementChoice, resolveTarget, type Target } from './elementTargets.ts';
import { describeMatches, evaluate, evaluateText, hasText } from './pageScripts.ts';
import { DialogIsOpen } from './pageSession.ts';
import { takeSnapshot } from './pageSnapshot.ts';

/**
 * These pauses are fixed: nothing here waits for a load event, so a slow page may still be loading
 * when a tool answers.
 */
const FIRST_SCREEN_MS = 1000;
const HISTORY_STEP_MS = 800;
const POLL_MS = 500;
const WAIT_FOR_MS = 10_000;
const MAX_HTML = 50_000;
const MAX_TEXT = 30_000;

const elementChoice = {
  uid: { type: 'string', description: 'browser_snapshot 给出的元素标识，例如 e42' },
  selector: { type: 'string', description: 'CSS 选择器；没有 uid 时使用' },
} as const;

/** The tools of the browser. While the page shows a dialog, all but one say so at once. */
export function createBrowserTools(connection: DevToolsConnection): Tool[] {
  const TOOL_EXECUTORS = createExecutors(connection);
  return TOOL_EXECUTORS.map(tool => ({
    ...tool,
    run: async args => {
      try {
        return await tool.run(args);
      } catch (error) {
        // The dialog becomes an ordinary answer that names the tool to call next. Other errors
        // pass through unchanged.
        if (error instanceof DialogIsOpen) return explainDialog(error);
        throw error;
      }
    },
  }));
}

function createExecutors(connection: DevToolsConnection): Tool[] {
  return [
    defineTool({
      name: 'browser_snapshot',
      description:
        '列出页面上可见或可操作的元素，每行一个：uid、类型、名称。点击或悬停之前先调用它。',
      isReadOnly: true,
      run: async () => cut(await takeSnapshot(connection), MAX_TEXT),
    }),
    defineTool({
      name: 'browser_navigate',
      description: '在浏览器中打开一个网址。',
      properties: { url: { type: 'string', description: '完整网址，包括 https://' } },
      required: ['url'],
      run: ({ url }) => navigate(connection, url),
    }),
    defineTool({
      name: 'browser_click',
      description: '点击页面上的元素。需要 uid 或 selector。',
      properties: elementChoice,
      run: choice => click(connection, choice),
    }),
    defineTool({
      name: 'browser_evaluate',
      description: '在页面中执行 JavaScript 表达式并返回结果。会等待 Promise。',
      properties: { expression: { type: 'string' } },
      required: ['expression'],
      run: async ({ expression }) => {
        const { value, exception } = await evaluate(connection, expression);
        // What the model's own script throws is returned as text here, whereas evaluateText throws
        // a ToolFailure for it.
        if (exception) return `执行错误: ${exception}`;
        if (value === undefined) return '(undefined)';
        // null is of type "object" as well and comes out as "null". Texts and numbers are given
        // without quotes.
        return typeof value === 'object' ? JSON.stringify(value, null, 2) : String(value);
      },
    }),
    defineTool({
      name: 'browser_get_content',
      description: '返回页面的 HTML。只需要文字时用 browser_get_text。',
      isReadOnly: true,
      run: async () =>
        cut((await evaluateText(connection, 'document.documentElement.outerHTML')) ?? '', MAX_HTML),
    }),
    defineTool({
      name: 'browser_get_text',
      description: '返回页面上可见的文字。',
      isReadOnly: true,
      run: async () =>
        cut((await evaluateText(connection, "document.body?.innerText || ''")) ?? '', MAX_TEXT),
    }),
    defineTool({
      name: 'browser_query_selector',
      description: '列出匹配 CSS 选择器的元素：总数和前 20 个。',
      isReadOnly: true,
      properties: { selector: { type: 'string' } },
      required: ['selector'],
      run: async ({ selector }) =>
        (await evaluateText(connection, describeMatches(selector))) ?? '[]',
    }),
    defineTool({
      name: 'browser_navigate_back',
      description: '后退到上一页。',
      run: () => goThroughHistory(connection, 'history.back()', '已后退'),
    }),
    defineTool({
      name: 'browser_navigate_forward',
      description: '前进到下一页。',
      run: () => goThroughHistory(connection, 'history.forward()', '已前进'),
    }),
    defineTool({
      name: 'browser_wait_for',
      description: '等待某段文字出现在页面上。',
      isReadOnly: true,
      properties: {
        text: { type: 'string' },
        timeout: { type: 'number', description: `毫秒，默认 ${WAIT_FOR_MS}` },
      },
      required: ['text'],
      run: ({ text, timeout = WAIT_FOR_MS }) => waitFor(connection, text, timeout),
    }),
    defineTool({
      name: 'browser_handle_dialog',
      description: '处理页面弹出的 alert、confirm 或 prompt。它打开时，其他工具都无法使用。',
      properties: {
        action: { type: 'string', description: 'accept 接受；dismiss 关闭' },
        promptText: { type: 'string', description: 'prompt 的输入内容' },
      },
      required: ['action'],
      run: ({ action, promptText }) => handleDialog(connection, action, promptText),
    }),
    defineTool({
      name: 'browser_hover',
      description: '把鼠标移到页面元素上。需要 uid 或 selector。',
      properties: elementChoice,
      run: async choice => {
        const target = await resolveTarget(connection, choice);
        await connection.send('Input.dispatchMouseEvent', {
          type: 'mouseMoved',
          ...pointOf(target),
        });
        return `已悬停在 ${describeTarget(target)}`;
      },
    }),
  ];
}

async function navigate(connection: DevToolsConnection, url: string): Promise<string> {
  // A failed navigation doesn't reject the command: it resolves with an errorText, which has to be
  // tested.
  const { errorText, frameId = 'unknown' } = await connection.send('Page.navigate', { url });
  if (!errorText) {
    await wait(FIRST_SCREEN_MS);
    return `已导航到: ${url} (frameId: ${frameId})`;
  }
  // An aborted navigation can have other causes, so it counts as refused only if the address has
  // another origin than the current page. Within the same origin, the plain failure is reported.
  const isRefused =
    errorText === 'net::ERR_ABORTED' &&
    isCrossOrigin(await evaluateText(connection, 'location.href'), url);
  if (!isRefused) return `导航失败: ${errorText}`;
  try {
    const landed = await rebuildAt(url);
    // The old page has gone with its web view.
    connection.close();
    await wait(FIRST_SCREEN_MS);
    return `已导航到: ${landed} (跨站重建 WebView)`;
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    return `导航失败: ${errorText} (跨站恢复失败: ${message})`;
  }
}

async function click(connection: DevToolsConnection, choice: ElementChoice): Promise<string> {
  // Stays outside the try block: a dialog that is met here was open before the click, so the
  // answer must not claim that anything was clicked.
  const target = await resolveTarget(connection, choice);
  const answer = `已点击 ${describeTarget(target)}`;
  const event = { ...pointOf(target), button: 'left', clickCount: 1 };
  try {
    // A press and a release at the same point make up one click. If the press already opens a
    // dialog, the release is not sent.
    await connection.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...event });
    await connection.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...event });
  } catch (error) {
    if (!(error instanceof DialogIsOpen)) throw error;
    // The click has done its work: the page waits for the user.
    return `${answer}\n${explainDialog(error)}`;
  }
  return answer;
}

async function goThroughHistory(
  connection: DevToolsConnection,
  step: string,
  done: string,
): Promise<string> {
  // The script only starts the step, so the address is read after a pause. Without it, the answer
  // could name the page being left.
  await evaluate(connection, step);
  await wait(HISTORY_STEP_MS);
  const address = (await evaluateText(connection, 'location.href')) ?? 'unknown';
  return `${done},当前页面: ${address}`;
}

async function waitFor(
  connection: DevToolsConnection,
  text: string,
  timeout: number,
): Promise<string> {
  const startedAt = Date.now();
  // The text is looked for before the first pause, so text that is already there is found at once.
  // With the default of 10000 ms and pauses of 500 ms, this makes about 20 checks. A timeout of 0
  // gives up without looking.
  while (Date.now() - startedAt < timeout) {
    if (await isOnPage(connection, text))
      return `文本 "${text}" 已出现 (耗时 ${Date.now() - startedAt}ms)`;
    await wait(POLL_MS);
  }
  return `超时(${timeout}ms): 文本 "${text}" 未出现`;
}

async function isOnPage(connection: DevToolsConnection, text: string): Promise<boolean> {
  try {
    // An exception in the script leaves no value of true, and so counts as text not found; only a
    // failed command gets to the catch below.
    return (await evaluate(connection, hasText(text))).value === true;
  } catch (error) {
    // The page is just being replaced by the next one, which may have the text.
    if (error instanceof Error && /context|navigated/i.test(error.message)) return false;
    throw error;
  }
}

async function handleDialog(
  connection: DevToolsConnection,
  action: string,
  promptText?: string,
): Promise<string> {
  // Taking the dialog also clears it from the session, so later commands are no longer held back
  // by it. The answer itself is let through in either case.
  const dialog = await connection.takeDialog();
  if (!dialog) return '当前没有待处理的 dialog';
  // Anything other than "accept" dismisses the dialog, including a misspelled action.
  const accept = action === 'accept';
  await connection.send('Page.handleJavaScriptDialog', { accept, promptText });
  return `${accept ? '已接受' : '已关闭'} ${dialog.type} dialog: "${dialog.message}"`;
}

function explainDialog({ dialog }: DialogIsOpen): string {
  return `页面打开了 ${dialog.type} dialog: "${dialog.message}"。请先用 browser_handle_dialog 处理它。`;
}

/**
 * Leaves out the tag and text, so that only coordinates are spread into the mouse event. They stay
 * unrounded; describeTarget rounds them just for display.
 */
function pointOf({ x, y }: Target): { x: number; y: number } {
  return { x, y };
}

function describeTarget({ tag, text, x, y }: Target): string {
  return `<${tag}> "${text}" at (${Math.round(x)}, ${Math.round(y)})`;
}

/**
 * The limit counts UTF-16 units of the text itself; the mark for the cut comes on top. A text of
 * exactly `length` stays whole.
 */
function cut(text: string, length: number): string {
  return text.length > length ? `${text.slice(0, length)}\n... (truncated)` : text;
}
