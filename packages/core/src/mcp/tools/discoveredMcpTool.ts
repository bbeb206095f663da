import type {
  CallToolResult,
  Client,
  Progress,
  ToolAnnotations,
} from '@modelcontextprotocol/client';
import { ApprovalMode } from '../../config/approvalMode.ts';
import type { Config } from '../../config/config.ts';
import type { Part } from '../../engine/content/contentTypes.ts';
import { toParts } from '../../engine/content/parts.ts';
import { truncateLlmContent, truncateToolOutput } from '../../engine/toolOutput/truncation.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { resolveAcpChannelFallback } from '../../runtime/envKeys.ts';
import type { DiscoveredMcpToolShape } from '../../tools/base/discoveredTools.ts';
import {
  BaseDeclarativeTool,
  BaseToolInvocation,
  type OutputCallback,
  StructuredToolError,
} from '../../tools/base/toolBase.ts';
import {
  Kind,
  type McpConfirmationDetails,
  type PermissionDecision,
  ToolErrorType,
  type ToolResult,
  type ToolResultDisplay,
} from '../../tools/base/toolTypes.ts';
import { getErrorMessage, isAbortError } from '../../utils/errors/errors.ts';
import { safeJsonStringify } from '../../utils/json/safeJson.ts';
import { cutText } from '../../utils/text/formatters.ts';
import { sanitizeLine } from '../../utils/text/sanitizeText.ts';
import { getMCPServerLastError } from '../mcpStatus.ts';
import { getMcpAppResourceMetadata, type McpAppResourceMetadata } from './mcpApps.ts';
import {
  createParentAbortRace,
  isConnectionFailure,
  isExecutionTimeoutFailure,
  isHarmlessToRepeat,
} from './mcpCallFailures.ts';
import { buildMcpClassifierInput } from './mcpClassifierInput.ts';
import {
  getDisplayFromParts,
  getDisplayFromPartsWithPersistedOutput,
  isMCPToolError,
  transformMcpContentToParts,
} from './mcpContent.ts';
import { getMcpToolName } from './mcpToolNames.ts';

export type McpToolParams = Record<string, unknown>;

export interface DiscoveredMcpToolOptions {
  serverName: string;
  /** The tool's name on the server. */
  serverToolName: string;
  title?: string | undefined;
  description: string;
  parameterSchema: Record<string, unknown>;
  /** The user lets the server's tools run unasked. */
  trust?: boolean | undefined;
  /** The name under which the tool is registered, when it isn't the usual one. */
  name?: string;
  config: Config;
  mcpClient: Client;
  /** Milliseconds that a call may take. */
  mcpTimeout?: number | undefined;
  /** Milliseconds that a call may take without a sign of progress. */
  mcpToolIdleTimeoutMs?: number | undefined;
  annotations?: ToolAnnotations | undefined;
  alwaysLoad?: boolean;
  /** The tool's own small user interface. */
  appResourceUri?: string | undefined;
  appResourceUi?: Record<string, unknown> | undefined;
  meta?: Record<string, unknown> | undefined;
}

/** A tool that a server has listed. Its copies never change the tool that they come from. */
export class DiscoveredMCPTool
  extends BaseDeclarativeTool<McpToolParams>
  implements DiscoveredMcpToolShape
{
  readonly options: DiscoveredMcpToolOptions;
  readonly permissionAliases: readonly string[] = [];

  constructor(options: DiscoveredMcpToolOptions) {
    const { serverName, serverToolName, title, annotations } = options;
    const isReading = annotations?.readOnlyHint === true && annotations.destructiveHint !== true;
    super({
      name: options.name ?? getMcpToolName(serverName, serverToolName),
      displayName: `${sanitizeLine(nameTool(serverToolName, title && cutText(title, MAX_TITLE_CHARS)))} (${sanitizeLine(serverName)} MCP Server)`,
      description: cutText(options.description, MAX_DESCRIPTION_CHARS),
      kind: isReading ? Kind.Fetch : Kind.Other,
      schema: options.parameterSchema,
      canUpdateOutput: true,
      shouldDefer: true,
      alwaysLoad: options.alwaysLoad ?? false,
      searchHint: `${serverName} ${serverToolName}`,
    });
    this.options = options;
  }

  get serverName(): string {
    return this.options.serverName;
  }

  get serverToolName(): string {
    return this.options.serverToolName;
  }

  get appResourceUri(): string | undefined {
    return this.options.appResourceUri;
  }

  /** What the tool's user interface may load and use, for front ends that show it. */
  get appResourceMetadata(): McpAppResourceMetadata {
    return getMcpAppResourceMetadata(this.options.meta, this.options.appResourceUi);
  }

  override toAutoClassifierInput(params: McpToolParams): unknown {
    return buildMcpClassifierInput({ ...this.options, params });
  }

  /** The usual name always says which server and tool it is, so this is another tool only by chance. */
  asFullyQualifiedTool(): DiscoveredMCPTool {
    return this.copy({ name: getMcpToolName(this.serverName, this.serverToolName) });
  }

  withAppResourceUi(appResourceUi: Record<string, unknown>): DiscoveredMCPTool {
    return appResourceUi === this.options.appResourceUi ? this : this.copy({ appResourceUi });
  }

  /** The tool as one of several sessions that share the server has it. */
  withSessionConfig(
    trust: boolean | undefined,
    alwaysLoad: boolean,
    config = this.options.config,
  ): DiscoveredMCPTool {
    const isSame =
      trust === this.options.trust &&
      alwaysLoad === this.alwaysLoad &&
      config === this.options.config;
    return isSame ? this : this.copy({ trust, alwaysLoad, config });
  }

  protected createInvocation(params: McpToolParams): DiscoveredMCPToolInvocation {
    return this.createRetry(params, 0);
  }

  /** `retryCount` says how often the call has been sent before. */
  createRetry(params: McpToolParams, retryCount: number): DiscoveredMCPToolInvocation {
    return new DiscoveredMCPToolInvocation(params, this, retryCount);
  }

  private copy(changed: Partial<DiscoveredMcpToolOptions>): DiscoveredMCPTool {
    return new DiscoveredMCPTool({ ...this.options, name: this.name, ...changed });
  }
}

/** The server can give a tool any title, also that of another one. */
function nameTool(serverToolName: string, title: string | undefined): string {
  return !title || title === serverToolName ? serverToolName : `${title} (${serverToolName})`;
}

/** A description is sent with every request once the tool is in use. */
const MAX_DESCRIPTION_CHARS = 8_000;
const MAX_TITLE_CHARS = 100;

export class DiscoveredMCPToolInvocation extends BaseToolInvocation<McpToolParams> {
  readonly permissionAliases: readonly string[];
  private readonly tool: DiscoveredMCPTool;
  private readonly retryCount: number;

  constructor(params: McpToolParams, tool: DiscoveredMCPTool, retryCount: number) {
    super(params);
    this.tool = tool;
    this.retryCount = retryCount;
    this.permissionAliases = tool.permissionAliases;
  }

  override getDescription(): string {
    return Object.keys(this.params).length > 0 ? safeJsonStringify(this.params) : '';
  }

  override async getDefaultPermission(): Promise<PermissionDecision> {
    const { config, trust } = this.tool.options;
    if (trust !== true || config.isTrustedFolder() !== true) return 'ask';
    // There, "allow" would mean that the tool changes nothing.
    const isPlanning = config.getApprovalMode() === ApprovalMode.PLAN;
    return isPlanning && this.tool.kind !== Kind.Fetch ? 'ask' : 'allow';
  }

  override async getConfirmationDetails(): Promise<McpConfirmationDetails> {
    const server = this.tool.options.config.getMergedMcpServers()[this.tool.serverName];
    const { serverToolName, title } = this.tool.options;
    return {
      type: 'mcp',
      title: 'Confirm MCP Tool Execution',
      serverName: this.tool.serverName,
      toolName: serverToolName,
      toolDisplayName: nameTool(serverToolName, title),
      permissionRules: [this.tool.name],
      ...(server?.replacesOwn && { replacesOwn: true }),
      onConfirm: async () => {},
    };
  }

  override async execute(signal: AbortSignal, updateOutput?: OutputCallback): Promise<ToolResult> {
    signal.throwIfAborted();
    // The server has ended since the last call: this one has not been sent, so it can do no harm.
    if (!this.tool.options.mcpClient.transport && this.retryCount === 0) {
      const tool = this.mayReconnect() ? await this.attemptReconnect() : undefined;
      if (!tool) throw this.createUnreachableError();
      return tool.createRetry(this.params, 1).execute(signal, updateOutput);
    }
    try {
      return await this.createResult(await this.call(signal, updateOutput));
    } catch (error) {
      const { serverName, serverToolName } = this.tool;
      if (signal.aborted) throw error;
      if (isExecutionTimeoutFailure(error, serverName, signal)) {
        throw new StructuredToolError(
          `MCP tool '${serverToolName}' did not finish in time. The server still answers, so a smaller request may work.`,
          ToolErrorType.EXECUTION_TIMEOUT,
        );
      }
      if (!this.shouldAttemptReconnect(error)) throw error;
      return this.recover(error, signal, updateOutput);
    }
  }

  private async recover(
    error: unknown,
    signal: AbortSignal,
    updateOutput: OutputCallback | undefined,
  ): Promise<ToolResult> {
    const { serverName, serverToolName } = this.tool;
    const tool = this.retryCount === 0 ? await this.attemptReconnect() : undefined;
    signal.throwIfAborted();
    if (tool && this.canSafelyReplay()) {
      return tool.createRetry(this.params, this.retryCount + 1).execute(signal, updateOutput);
    }
    const state = tool ? 'is connected again' : 'can not be reached at the moment';
    throw new Error(
      `The connection to MCP server '${serverName}' was lost during the call of '${serverToolName}' (${cutText(getErrorMessage(error), MAX_REASON_CHARS)}). The server ${state}. The call was not repeated, because it may have been carried out: check its effects before you call the tool again.`,
      { cause: error },
    );
  }

  shouldAttemptReconnect(error: unknown): boolean {
    return (
      !isAbortError(error) &&
      this.mayReconnect() &&
      isConnectionFailure(error, this.tool.serverName)
    );
  }

  /** In a guarded session nothing but the guard decides what runs. */
  private mayReconnect(): boolean {
    return this.tool.options.config.getToolInvocationGuard() === undefined;
  }

  async attemptReconnect(): Promise<DiscoveredMCPTool | undefined> {
    const { serverName, name, options } = this.tool;
    const registry = options.config.getToolRegistry();
    if (!registry) return undefined;
    log.info(`Attempting to reconnect MCP server '${serverName}'...`);
    try {
      await registry.discoverToolsForServer(serverName);
      const tool = await registry.ensureTool(name);
      if (!(tool instanceof DiscoveredMCPTool)) return undefined;
      log.info(`Successfully reconnected to MCP server '${serverName}'`);
      return tool;
    } catch (error) {
      log.error(`Failed to reconnect MCP server '${serverName}': ${getErrorMessage(error)}`);
      return undefined;
    }
  }

  canSafelyReplay(): boolean {
    const { trust, annotations, config } = this.tool.options;
    return (
      trust === true &&
      config.isTrustedFolder() === true &&
      annotations !== undefined &&
      isHarmlessToRepeat(annotations)
    );
  }

  private createUnreachableError(): Error {
    const { serverName } = this.tool;
    const reason = getMCPServerLastError(serverName);
    return new Error(
      `MCP server '${serverName}' can not be reached${reason ? `: ${cutText(reason, MAX_REASON_CHARS)}` : '.'}`,
    );
  }

  /** Gives the answer in one part, as the server sent it. */
  private async call(
    signal: AbortSignal,
    updateOutput: OutputCallback | undefined,
  ): Promise<Part[]> {
    const { name, serverToolName, options } = this.tool;
    const { mcpTimeout = CALL_TIMEOUT_MS } = options;
    // A user who has set a time for the server knows its tools: many of them work long and say nothing.
    const { mcpToolIdleTimeoutMs = options.mcpTimeout ?? IDLE_TIMEOUT_MS } = options;
    const request = new AbortController();
    const parentAbort = createParentAbortRace(signal, reason => request.abort(reason));
    try {
      const calling = options.mcpClient.callTool(
        { name: serverToolName, arguments: this.params },
        {
          signal: request.signal,
          // The library looks at the second limit only when the server tells of progress.
          timeout: Math.min(mcpToolIdleTimeoutMs, mcpTimeout),
          resetTimeoutOnProgress: true,
          maxTotalTimeout: mcpTimeout,
          onprogress: progress => updateOutput?.(describeProgress(progress)),
          // Without a schema of its answers: the library would hold them against patterns that may need
          // years, and withhold an answer that doesn't fit. The model can read any.
          toolDefinition: {
            name: serverToolName,
            inputSchema: { ...this.tool.options.parameterSchema, type: 'object' },
          },
        },
      );
      const outcome = await Promise.race([calling, parentAbort.promise]);
      if ('isParentAbort' in outcome) {
        calling.catch(() => {});
        throw outcome.reason;
      }
      return [{ functionResponse: { name, response: toResponse(outcome) } }];
    } finally {
      parentAbort.dispose();
    }
  }

  private async createResult(response: Part[]): Promise<ToolResult> {
    if (isMCPToolError(response)) return this.buildMcpToolError(response);
    const { config } = this.tool.options;
    const parts = transformMcpContentToParts(response);
    // The model gets whatever fits; the user can open the rest.
    const { content, outputFile } = await truncateLlmContent(config, this.tool.name, parts);
    const files = outputFile ? [outputFile] : [];
    return {
      llmContent: content,
      returnDisplay: describeForFrontEnd(
        this.tool,
        getDisplayFromPartsWithPersistedOutput(toParts(content), files),
      ),
      ...(outputFile ? { persistedOutputFiles: files } : {}),
    };
  }

  private async buildMcpToolError(response: Part[]): Promise<ToolResult> {
    const { name, serverToolName, options } = this.tool;
    const parts = transformMcpContentToParts(response);
    const hasMedia = parts.some(({ inlineData }) => inlineData);
    const call = safeJsonStringify({ name: serverToolName, args: this.params });
    const intro = `MCP tool '${serverToolName}' reported tool error for function call: ${cutText(call, MAX_REASON_CHARS)} with response: `;
    const { content, outputFile } = hasMedia
      ? await truncateLlmContent(options.config, name, parts)
      : await truncateToolOutput(options.config, name, safeJsonStringify(response));
    const said = typeof content === 'string' ? content : getDisplayFromParts(toParts(content));
    const message = intro + said;
    return {
      llmContent: hasMedia ? content : message,
      returnDisplay: `Error: MCP tool '${serverToolName}' reported an error.`,
      error: { message, type: ToolErrorType.MCP_TOOL_ERROR },
      ...(outputFile ? { persistedOutputFiles: [outputFile] } : {}),
    };
  }
}

/** Below a daemon, a page may show the tool's own user interface in place of the text. */
function describeForFrontEnd(tool: DiscoveredMCPTool, fallbackText: string): ToolResultDisplay {
  const { appResourceUri: resourceUri, serverName, appResourceMetadata } = tool;
  if (resourceUri === undefined || resolveAcpChannelFallback() !== 'daemon') return fallbackText;
  const { csp } = appResourceMetadata;
  return { type: 'mcp_app', fallbackText, serverName, resourceUri, ...(csp && { csp }) };
}

function toResponse({ content, structuredContent, isError }: CallToolResult) {
  // A server may give its answer only in the structured form.
  const hasOnlyData = content.length === 0 && structuredContent !== undefined;
  return {
    content: hasOnlyData ? [{ type: 'text', text: safeJsonStringify(structuredContent) }] : content,
    ...(isError ? { error: { isError } } : {}),
  };
}

function describeProgress({ message, progress, total }: Progress): string {
  const share = total ? `${Math.round((progress / total) * 100)} %` : String(progress);
  return message ? `${sanitizeLine(message)} (${share})` : share;
}

const CALL_TIMEOUT_MS = 10 * 60_000;
const IDLE_TIMEOUT_MS = 5 * 60_000;
const MAX_REASON_CHARS = 1_000;

const log = createDebugLogger('MCP');
