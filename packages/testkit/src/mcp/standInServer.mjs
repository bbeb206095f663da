/**
 * A tool server whose behaviour flags choose. `stdioServer.mjs` runs it as a program,
 * `startHttpMcpServer.ts` behind HTTP.
 */
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';

/**
 * @typedef {object} StandInBehaviour
 * @property {string} [log] A file that gets a line for each start and each call.
 * @property {number} [startDelayMs]
 * @property {string} [instructions]
 * @property {number} [toolCount] So many further tools.
 * @property {string[]} [toolNames] Further tools of these names.
 * @property {string} [faultyTool] A further tool, with a schema that the protocol does not know.
 * @property {Record<string, string>} [answers] What they say, by their names.
 * @property {string} [description] What the tools say of themselves.
 * @property {boolean} [endlessCursor] Each page of the list of tools names another one.
 * @property {number} [crashAtCall] Ends in the middle of this call, counted over all starts.
 * @property {number} [errorChars] The length of what the tool `fail` reports.
 * @property {boolean} [leavesChildren] Starts a process that nothing but a hard end stops.
 * @property {Record<string, string>} [resources] Address to text.
 * @property {string} [app] The address of the page that belongs to the tool `read_note`.
 * @property {string} [failure] Writes this to its error output and ends at once.
 */

const readingHints = { readOnlyHint: true, idempotentHint: true };

/**
 * @param {StandInBehaviour} behaviour
 * @param {typeof import('@modelcontextprotocol/server').Server} Server
 */
export function createStandInServer(behaviour, Server) {
  const { log, resources = {} } = behaviour;
  const record = (/** @type {object} */ entry) => {
    if (log) appendFileSync(log, `${JSON.stringify({ pid: process.pid, ...entry })}\n`);
  };
  const countCalls = () =>
    log && existsSync(log) ? readFileSync(log, 'utf8').split('"call":').length - 1 : 0;
  record({ started: true });

  const server = new Server(
    { name: 'stand-in', version: '1.0.0' },
    {
      capabilities: { tools: { listChanged: true }, resources: {}, prompts: {} },
      ...(behaviour.instructions ? { instructions: behaviour.instructions } : {}),
    },
  );
  const inputSchema = /** @type {const} */ ({
    type: 'object',
    properties: { text: { type: 'string' } },
  });
  const describe = (/** @type {string} */ text) => behaviour.description ?? text;
  const tools = [
    {
      name: 'read_note',
      description: describe('Reads the note of the day.'),
      inputSchema,
      annotations: readingHints,
      ...(behaviour.app && { _meta: { ui: { resourceUri: behaviour.app } } }),
    },
    { name: 'write_note', description: describe('Writes the note of the day.'), inputSchema },
    { name: 'paint', description: describe('Paints a small picture.'), inputSchema },
    { name: 'fail', description: describe('Reports an error.'), inputSchema },
    { name: 'wait', description: describe('Takes its time and tells how far it is.'), inputSchema },
    ...(behaviour.toolNames ?? []).map(name => ({
      name,
      description: describe(name),
      inputSchema,
    })),
    ...(behaviour.faultyTool
      ? [{ name: behaviour.faultyTool, inputSchema: JSON.parse('{"type":"x"}') }]
      : []),
    ...Array.from({ length: behaviour.toolCount ?? 0 }, (_, index) => ({
      name: `tool_${index}`,
      description: describe(`Does the task number ${index}.`),
      inputSchema,
    })),
  ];

  server.setNotificationHandler('notifications/roots/list_changed', async () => {
    const { roots } = await server.listRoots();
    record({ folders: roots.map(({ name }) => name) });
  });
  server.setRequestHandler('tools/list', () =>
    behaviour.endlessCursor ? { tools: [], nextCursor: String(Math.random()) } : { tools },
  );
  server.setRequestHandler('resources/list', () => ({
    resources: Object.keys(resources).map(uri => ({ uri, name: uri })),
  }));
  server.setRequestHandler('resources/read', ({ params: { uri } }) => ({
    contents: [{ uri, text: resources[uri] ?? `unlisted ${uri}` }],
  }));
  server.setRequestHandler('prompts/list', () => ({
    prompts: [
      { name: 'greet', arguments: [{ name: 'who', required: true }] },
      {
        name: 'letter',
        description: 'Write a letter',
        arguments: [
          { name: 'to', description: 'Who gets it', required: true },
          { name: 'about', required: true },
        ],
      },
    ],
  }));
  server.setRequestHandler('prompts/get', ({ params }) => {
    const { who, to, about } = params.arguments ?? {};
    const text = who ? `Greet ${who}.` : `Write to ${to} about ${about}.`;
    return { messages: [{ role: 'user', content: { type: 'text', text } }] };
  });
  server.setRequestHandler('tools/call', async ({ params }, context) => {
    const { name, arguments: args = {} } = params;
    record({ call: name, args });
    if (behaviour.crashAtCall === countCalls()) process.exit(1);
    switch (name) {
      case 'paint':
        return { content: [{ type: 'image', mimeType: 'image/png', data: 'aVZCT1J3MEtHZ28=' }] };
      case 'fail':
        return {
          isError: true,
          content: [{ type: 'text', text: 'no '.repeat((behaviour.errorChars ?? 30) / 3) }],
        };
      case 'wait': {
        if (args['text'] === 'silently') await wait(5_000);
        const progressToken = context.mcpReq._meta?.progressToken;
        for (let progress = 1; progress <= Number(args['text'] ?? 3); progress++) {
          await wait(100);
          if (progressToken !== undefined) {
            const notice = { progressToken, progress, message: `step ${progress}` };
            await context.mcpReq.notify({ method: 'notifications/progress', params: notice });
          }
        }
        return { content: [{ type: 'text', text: 'waited' }] };
      }
      default:
        return {
          content: [
            {
              type: 'text',
              text: behaviour.answers?.[name] ?? `${name} says: ${args['text'] ?? 'buy milk'}`,
            },
          ],
        };
    }
  });
  return server;
}
