/*
 * Reads one resource from a connected MCP server and passes its contents to the model. Permission
 * comes first from the rules for the server, then from the list of resources it has announced. The
 * contents go through two limits: a budget for blobs that the calls of one turn share, and the
 * truncation of the whole output, which may name a file that goes along with the result.
 */
import type { Config } from '../config/config.ts';
import { toParts } from '../engine/content/parts.ts';
import { truncateLlmContent } from '../engine/toolOutput/truncation.ts';
import { getDisplayFromParts } from '../mcp/tools/mcpContent.ts';
import {
  formatMcpResourceContents,
  MAX_MCP_RESOURCE_BLOB_CHARS,
} from '../mcp/tools/mcpResources.ts';
import { judgeServerUse } from '../permissions/serverRules.ts';
import { defineTool } from './base/defineTool.ts';
import { BaseToolInvocation } from './base/toolBase.ts';
import { ToolNames } from './base/toolNames.ts';
import { Kind, type PermissionDecision, type ToolResult } from './base/toolTypes.ts';

export interface ReadMcpResourceParams {
  server: string;
  uri: string;
}

const DESCRIPTION = `Reads a resource that a connected MCP server offers, such as a document or a record, and gives its contents. Use it when the user mentions a resource, or when an MCP tool answers with a link to one.`;

const SCHEMA = {
  type: 'object',
  properties: {
    server: { type: 'string', minLength: 1, description: 'The name of the MCP server.' },
    uri: { type: 'string', minLength: 1, description: 'The address of the resource.' },
  },
  required: ['server', 'uri'],
};

export const ReadMcpResourceTool = defineTool<ReadMcpResourceParams>({
  name: ToolNames.READ_MCP_RESOURCE,
  description: DESCRIPTION,
  kind: Kind.Fetch,
  schema: SCHEMA,
  invoke: (params, config) => new ReadMcpResourceToolInvocation(params, config),
});

export class ReadMcpResourceToolInvocation extends BaseToolInvocation<ReadMcpResourceParams> {
  private readonly config: Config;

  constructor(params: ReadMcpResourceParams, config: Config) {
    super(params);
    this.config = config;
  }

  override getDescription(): string {
    return `${this.params.server}: ${this.params.uri}`;
  }

  /** An address that the server has not listed may do anything, so the user is asked. */
  override async getDefaultPermission(): Promise<PermissionDecision> {
    const ruled = judgeServerUse(this.config.getPermissionManager(), this.params.server);
    // Any ruling but 'allow' is final, so a listed address cannot lift a stricter rule.
    if (ruled !== 'allow') return ruled;
    const listed = this.config.getResourceRegistry()?.getResourcesByServer(this.params.server);
    // The address must match a listed one exactly. Without a registry or a list for the server the
    // result is undefined, which leads to 'ask'.
    return listed?.some(({ uri }) => uri === this.params.uri) ? 'allow' : 'ask';
  }

  override async execute(signal: AbortSignal): Promise<ToolResult> {
    const { server, uri } = this.params;
    const client = this.config.getMcpClientManager()?.getClient(server);
    if (!client) throw new Error(`No MCP server named "${server}" is connected.`);
    const { contents } = await client.readResource(uri, { signal });
    // The formatter asks the callback with a size and learns from the boolean whether that much
    // may still be used.
    const parts = formatMcpResourceContents(uri, contents, chars => this.takeFromBudget(chars));
    const { content, outputFile } = await truncateLlmContent(
      this.config,
      ToolNames.READ_MCP_RESOURCE,
      parts,
    );
    return {
      llmContent: content,
      returnDisplay: getDisplayFromParts(toParts(content)),
      ...(outputFile ? { persistedOutputFiles: [outputFile] } : {}),
    };
  }

  private takeFromBudget(chars: number): boolean {
    // One for each prompt.
    const turn = this.config.getLlmClient()?.work ?? this.config;
    const used = TURN_BLOB_BUDGET.get(turn) ?? 0;
    // A refused blob uses nothing up, so a smaller one may still fit. With a limit of 300 and 250
    // used, 100 is refused, while 50 passes and fills the budget exactly.
    if (used + chars > MAX_TURN_BLOB_CHARS) return false;
    TURN_BLOB_BUDGET.set(turn, used + chars);
    return true;
  }
}

const MAX_TURN_BLOB_CHARS = 3 * MAX_MCP_RESOURCE_BLOB_CHARS;
/**
 * Lives outside the class because each call has an invocation of its own, and the calls of a turn
 * must add to the same count. The weak keys let a count go together with its turn.
 */
const TURN_BLOB_BUDGET = new WeakMap<object, number>();
