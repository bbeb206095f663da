import { APP_API } from '@tarn-code/mcp-shared/appApi';
import { createFrameEvents } from '@tarn-code/mcp-shared/frameEvents';
import { createDispatcher } from '@tarn-code/mcp-shared/mcpDispatcher';
import { startStdioServer } from '@tarn-code/mcp-shared/stdioServer';
import { ACT_TOOLS } from './actingTools.ts';
import { TOOLS } from './readingTools.ts';

const NAME = 'device-screen-mcp';
const ALL_TOOLS = [...TOOLS, ...ACT_TOOLS];

startStdioServer({
  handleRequest: createDispatcher(NAME, ALL_TOOLS),
  events: createFrameEvents(NAME, { api: APP_API }),
});
