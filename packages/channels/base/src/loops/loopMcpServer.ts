/*
 * Answers JSON-RPC messages of the Model Context Protocol and offers three tools for loops.
 * `handleMessage` picks the answer by method; a tool call goes on through `call` to `run`, which
 * checks the arguments and asks `LoopTools`. The session id comes with the message from the caller
 * and isn't among the arguments of a tool, so the agent doesn't choose it. The server keeps no
 * state between messages, and doesn't insist on `initialize` coming first.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import type { LoopInput } from './loopController.ts';
import type { LoopTools } from './loopTools.ts';

export const CHANNEL_LOOP_MCP_SERVER_NAME = 'channel_loops';

/** The tool server by which the agent makes loops. It lives here, and the agent sends it its messages. */
export class ChannelLoopMcpServer {
  private readonly tools: LoopTools;

  constructor(tools: LoopTools) {
    this.tools = tools;
  }

  /** Nothing for what needs no answer. */
  async handleMessage(payload: unknown, sessionId: string): Promise<object | undefined> {
    const id = readMember(payload, 'id');
    // A message without an id is a notification in JSON-RPC and mustn't be answered. It ends here
    // whatever its method, so a tool call without an id runs nothing.
    if (id === undefined) return undefined;
    const params = readMember(payload, 'params');
    switch (readText(payload, 'method')) {
      case 'initialize':
        return reply(id, {
          protocolVersion: readText(params, 'protocolVersion') ?? '2025-06-18',
          capabilities: { tools: {} },
          serverInfo: { name: CHANNEL_LOOP_MCP_SERVER_NAME, version: '1.0.0' },
        });
      case 'ping':
        return reply(id, {});
      case 'tools/list':
        return reply(id, { tools: TOOLS });
      case 'tools/call':
        return reply(id, await this.call(params, sessionId));
      default:
        // The code that JSON-RPC sets aside for an unknown method. An unknown tool is reported
        // differently, through `call`.
        return { jsonrpc: '2.0', id, error: { code: -32601, message: 'Method not found' } };
    }
  }

  private async call(params: unknown, sessionId: string): Promise<object> {
    try {
      // The await has to stand inside the try, or a rejected promise of a tool would get past the
      // catch.
      const text = await this.run(
        readText(params, 'name'),
        readMember(params, 'arguments'),
        sessionId,
      );
      return { content: [{ type: 'text', text }] };
    } catch (error) {
      // A failed tool is still a proper result, marked with `isError`. So the agent gets to read
      // the sentence, such as the one about too many loops, and can act on it.
      return { content: [{ type: 'text', text: getErrorMessage(error) }], isError: true };
    }
  }

  private async run(name: string | undefined, args: unknown, sessionId: string): Promise<string> {
    switch (name) {
      case 'create':
        return this.tools.create(sessionId, readCreateInput(args));
      case 'list':
        return this.tools.list(sessionId);
      case 'cancel':
        return this.tools.cancel(sessionId, readText(args, 'id') ?? '');
      default:
        throw new Error(`Unknown tool: ${name}`);
    }
  }
}

function readCreateInput(args: unknown): LoopInput {
  const read = (name: 'cron' | 'prompt') => {
    // Text of nothing but blanks counts as missing. `cron` is read before `prompt`, so when both
    // are missing the error names `cron`.
    const text = readText(args, name)?.trim();
    if (!text) throw new Error(`${name} must be a non-empty string.`);
    return text;
  };
  // Anything but a real boolean, such as the text "false", is left out of the input as if it
  // hadn't been given.
  const recurring = readMember(args, 'recurring');
  return {
    cron: read('cron'),
    prompt: read('prompt'),
    ...(typeof recurring === 'boolean' && { recurring }),
  };
}

function reply(id: unknown, result: object): object {
  return { jsonrpc: '2.0', id, result };
}

/**
 * The names must match the cases in `run`. The schemas tell the agent what to send but check
 * nothing here; that is done when the arguments are read.
 */
const TOOLS = [
  {
    name: 'create',
    description:
      'Has a prompt run by itself at certain times, and sends the answer to this chat. Use it when the user wants something regularly or later.',
    inputSchema: {
      type: 'object',
      properties: {
        cron: {
          type: 'string',
          description: 'Minute, hour, day of the month, month, day of the week: "0 9 * * 1-5"',
        },
        prompt: { type: 'string', description: 'What to do then, with all that has to be known' },
        recurring: { type: 'boolean', description: 'False: only the next time. True by default' },
      },
      required: ['cron', 'prompt'],
    },
  },
  {
    name: 'list',
    description: 'Lists the loops of this chat.',
    inputSchema: { type: 'object', properties: {} },
    annotations: { readOnlyHint: true },
  },
  {
    name: 'cancel',
    description: 'Switches off a loop of this chat.',
    inputSchema: {
      type: 'object',
      properties: { id: { type: 'string', description: 'As the list shows it' } },
      required: ['id'],
    },
  },
];
