/** What a user does in an interface that a tool server has drawn, on its way back to that server. */
import { join } from 'node:path';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { parseJsoncObject } from '../../../utils/jsoncEditor.ts';

export interface A2uiActionResult {
  /** Null when the answer had none. */
  commands: unknown[] | null;
  /** For a client that can't draw them. */
  fallback: string;
}

/** The first usable one whose name says so. Only the project's own settings are asked. */
export function findFromSettingsFile(
  workspaceCwd: string,
): { name: string; config: MCPServerConfig } | undefined {
  let servers: unknown;
  // A settings file that can't be read or parsed counts the same as one without a fitting server.
  try {
    const text = readRegularText(join(workspaceCwd, '.tarn', 'settings.json'));
    servers = parseJsoncObject(text)['mcpServers'];
  } catch {
    return undefined;
  }
  // A `mcpServers` that is no record is taken as an empty one, so the search finds nothing instead
  // of failing.
  const found = Object.entries(isRecord(servers) ? servers : {}).find(
    ([name, config]) => name.toLowerCase().includes('a2ui') && usableServerConfig(config),
  );
  return found && { name: found[0], config: found[1] as MCPServerConfig };
}

/** A bad address is not made good by a command beside it. */
export function usableServerConfig(config: unknown): boolean {
  // Where there is an `httpUrl`, it alone decides; `command` is looked at only without one, and a
  // command of blanks counts as none.
  const httpUrl = readText(config, 'httpUrl');
  if (httpUrl !== undefined) {
    return URL.canParse(httpUrl) && /^https?:$/.test(new URL(httpUrl).protocol);
  }
  return Boolean(readText(config, 'command')?.trim());
}

/**
 * Opens a connection for this one call and closes it afterwards, so none is kept between two
 * actions.
 */
export async function callA2uiAction(
  config: MCPServerConfig,
  given: Readonly<Record<string, unknown>>,
): Promise<A2uiActionResult> {
  // Loaded when an action is called, so that importing this module doesn't bring in the MCP client
  // by itself.
  const [{ createMcpClient }, { createMcpTransport }] = await Promise.all([
    import('@tarn-code/core/mcp/mcpClient'),
    import('@tarn-code/core/mcp/mcpTransport'),
  ]);
  const client = createMcpClient(CLIENT_NAME, config);
  const transport = await createMcpTransport(CLIENT_NAME, config);
  // Given to `connect` and to `callTool` separately, so each of them has the 30 seconds for
  // itself.
  const options = { timeout: TIMEOUT_MS };
  try {
    await client.connect(transport, options);
    const call = { name: ACTION_TOOL, arguments: { ...given } };
    return extractA2uiActionResult(await client.callTool(call, options));
  } finally {
    // Reached also when connecting or calling fails, or when the answer is an error. `allSettled`
    // keeps a close that rejects from taking the place of the result or of the first error.
    await Promise.allSettled([transport.close(), client.close()]);
  }
}

export function extractA2uiActionResult(answer: unknown): A2uiActionResult {
  const content = readMember(answer, 'content');
  const blocks: unknown[] = Array.isArray(content) ? content : [];
  // Joined with nothing between them: 'a' and 'b' give 'ab'. This comes before the look at
  // `isError`, because the same text is the message of the error thrown there.
  const fallback = blocks
    .map(block => (readText(block, 'type') === 'text' ? (readText(block, 'text') ?? '') : ''))
    .join('');
  if (readMember(answer, 'isError') === true) {
    throw new Error(`a2ui action tool returned error: ${fallback || 'unknown error'}`);
  }
  for (const block of blocks) {
    const resource = readMember(block, 'resource');
    if (readText(resource, 'mimeType') !== A2UI_MIME_TYPE) continue;
    const commands = parseJson(readText(resource, 'text') ?? '');
    // An empty list counts as well and is given as [], unlike the null for an answer without any
    // list. What comes after the first list is ignored.
    if (Array.isArray(commands)) return { commands, fallback };
  }
  return { commands: null, fallback };
}

const CLIENT_NAME = 'tarn-serve-a2ui';
const ACTION_TOOL = 'a2ui_action';
const A2UI_MIME_TYPE = 'application/json+a2ui';
const TIMEOUT_MS = 30_000;
