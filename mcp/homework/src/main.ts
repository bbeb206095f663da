/*
 * Starts the homework server on standard input and output, with its tools behind the dispatcher
 * and both service addresses and the process id in its start event.
 */
import { createFrameEvents } from '@tarn-code/mcp-shared/frameEvents';
import { createDispatcher } from '@tarn-code/mcp-shared/mcpDispatcher';
import { startStdioServer } from '@tarn-code/mcp-shared/stdioServer';
import { mainServerUrl, scratchTeachingUrl } from './homeworkServices.ts';
import { homeworkTools } from './homeworkTools.ts';

const NAME = 'homework-mcp-server';

startStdioServer({
  handleRequest: createDispatcher(NAME, homeworkTools),
  events: createFrameEvents(NAME, { mainServerUrl, scratchTeachingUrl, pid: process.pid }),
});
