/*
 * Starts the browser tools as a server on standard input and output. The tools and the close
 * callback share one connection, which opens with the first command, so startup needs no page.
 * Empty environment variables fall back to the defaults.
 */
import { createFrameEvents } from '@tarn-code/mcp-shared/frameEvents';
import { createDispatcher } from '@tarn-code/mcp-shared/mcpDispatcher';
import { startStdioServer } from '@tarn-code/mcp-shared/stdioServer';
import { DevToolsConnection } from './devToolsConnection.ts';
import { joinAddress } from './pageTarget.ts';
import { createBrowserTools } from './tools.ts';

const NAME = 'browser-webview-mcp';
const endpoint = {
  host: process.env['BROWSER_CDP_HOST'] || '127.0.0.1',
  port: Number(process.env['BROWSER_CDP_PORT'] || 9222),
};
const connection = new DevToolsConnection(endpoint);
const { notificationIgnored: _, ...events } = createFrameEvents(NAME, {
  cdpTcp: joinAddress(endpoint),
  pid: process.pid,
});

startStdioServer({
  handleRequest: createDispatcher(NAME, createBrowserTools(connection)),
  events,
  close: () => connection.close(),
});
