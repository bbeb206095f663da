/*
 * Maps the method of a request to its reply and writes it through sendResult or sendError. The
 * function from createDispatcher keeps no state between requests, so calls may overlap and a tool
 * can be called without initialize. Failures take two ways: a ToolFailure becomes a result marked
 * isError, while any other error rejects the promise, and the stdio server answers that as an
 * internal error.
 */
import { isRecord } from './isRecord.ts';
import { SERVER_VERSION } from './serverVersion.ts';
import { type RequestMessage, sendError, sendResult } from './stdioServer.ts';
import { Picture, type Tool, type ToolAnswer, ToolFailure } from './tools.ts';

/** Those that begin with `initialize`, oldest first. */
const PROTOCOL_VERSIONS = ['2024-11-05', '2025-03-26', '2025-06-18', '2025-11-25'];

/** Answers the requests of the Model Context Protocol for a server that has nothing but tools. */
export function createDispatcher(
  name: string,
  tools: readonly Tool[],
): (message: RequestMessage) => Promise<void> {
  return async ({ id, method, params }) => {
    const values = isRecord(params) ? params : {};
    switch (method) {
      case 'initialize':
        return sendResult(id, {
          protocolVersion: chooseVersion(values['protocolVersion']),
          capabilities: { tools: {} },
          serverInfo: { name, version: SERVER_VERSION },
        });
      case 'ping':
        return sendResult(id, {});
      case 'tools/list':
        return sendResult(id, { tools: tools.map(describeTool) });
      case 'tools/call': {
        const tool = tools.find(each => each.name === values['name']);
        if (!tool) return sendError(id, -32602, `Unknown tool: ${values['name']}`);
        // Absent or malformed arguments become an empty object, so the tool runs and can itself
        // say what is missing.
        const args = values['arguments'];
        return sendResult(id, await runTool(tool, isRecord(args) ? args : {}));
      }
      default:
        return sendError(id, -32601, `Method not found: ${method}`);
    }
  };
}

function chooseVersion(wanted: unknown): string | undefined {
  // A known version is echoed, so a client asking for '2024-11-05' gets it back. Anything else, or
  // nothing, gets the last entry, which is why the list must stay in order.
  return PROTOCOL_VERSIONS.find(version => version === wanted) ?? PROTOCOL_VERSIONS.at(-1);
}

function describeTool({ name, description, inputSchema, isReadOnly }: Tool): object {
  return { name, description, inputSchema, annotations: { readOnlyHint: isReadOnly } };
}

async function runTool(tool: Tool, args: Record<string, unknown>): Promise<object> {
  try {
    return { content: [toContent(await tool.run(args))] };
  } catch (error) {
    // Rethrown so that the failure is logged and answered with a protocol error instead of being
    // shown as a tool result.
    if (!(error instanceof ToolFailure)) throw error;
    return { content: [toContent(error.message)], isError: true };
  }
}

function toContent(answer: ToolAnswer): object {
  if (answer instanceof Picture) {
    return { type: 'image', data: answer.data, mimeType: answer.mimeType };
  }
  const text = typeof answer === 'string' ? answer : JSON.stringify(answer, null, 2);
  return { type: 'text', text };
}
