/** One connection to one tool server, and what the server offers over it. */
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import {
  Client,
  type GetPromptResult,
  type Prompt,
  type ReadResourceResult,
  type RequestOptions,
  type Resource,
  type Transport,
} from '@modelcontextprotocol/client';
import type { Config } from '../config/config.ts';
import type { WorkspaceContext } from '../files/workspaceContext.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { hideUsedKeys, hideUsedKeysIn } from '../secrets/usedKeys.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { cutText } from '../utils/text/formatters.ts';
import { sanitizeLine } from '../utils/text/sanitizeText.ts';
import { discoveryTimeoutFor, isEnabled, mcpVersionNegotiationFor } from './mcpConfigKeys.ts';
import { type McpPromptRegistry, waitForPlace } from './mcpRegistries.ts';
import { isMethodNotFound, retryWithBackoff, runWithTimeout } from './mcpRetry.ts';
import type { MCPServerConfig } from './mcpServerConfig.ts';
import { MCPServerStatus, updateMCPServerStatus } from './mcpStatus.ts';
import { createMcpTransport } from './mcpTransport.ts';
import { setMcpOAuthRequirement } from './oauth/oauthRequirements.ts';
import { extractWWWAuthenticateHeader } from './oauth/oauthUtils.ts';
import type { SendSdkMessage } from './sdkTransport.ts';
import { explainServerFailure } from './serverFailure.ts';
import { removeFaultyTools } from './serverMessages.ts';
import { StdioServerTransport } from './stdioTransport.ts';
import { DiscoveredMCPTool } from './tools/discoveredMcpTool.ts';
import {
  applyListingAppResourceUi,
  getMcpAppResourceUri,
  isMcpToolVisibleToModel,
  MCP_APPS_EXTENSION,
  MCP_APPS_MIME_TYPE,
} from './tools/mcpApps.ts';

/**
 * A listed prompt that is already bound to its server and client, so whoever invokes it needs
 * neither.
 */
export interface McpPrompt extends Prompt {
  serverName: string;
  invoke(args?: Record<string, string>): Promise<GetPromptResult>;
}

export interface McpResourceRecord extends Resource {
  serverName: string;
}

export interface DiscoveredMcpItems {
  tools: DiscoveredMCPTool[];
  prompts: McpPrompt[];
  resources: McpResourceRecord[];
}

/**
 * The words are also the middle part of the protocol's notification names, as in
 * 'notifications/tools/list_changed'.
 */
export type McpListKind = 'tools' | 'prompts' | 'resources';

/**
 * Goes from connect to discovery to disconnect, with the status told at each change. Connecting
 * and listing both end in giveUp when they fail, which closes everything and returns the explained
 * error for the caller to throw. An instance that was disconnected can not be connected again,
 * because isEnded is never reset.
 */
export class McpClient {
  readonly serverName: string;
  readonly serverConfig: MCPServerConfig;
  private readonly promptRegistry: McpPromptRegistry | undefined;
  private readonly workspaceContext: WorkspaceContext;
  private readonly debugMode: boolean;
  private readonly sendSdkMcpMessage: SendSdkMessage | undefined;
  /**
   * Filled while messages arrive and read after a listing. As a set it names a tool once, however
   * often the server lists it.
   */
  private readonly faultyTools = new Set<string>();
  /**
   * Not readonly, because the second attempt of connectOnce needs a fresh one. Code that outlives
   * an await should hold on to the client it began with.
   */
  private client: Client;
  private transport: Transport | undefined;
  private status: MCPServerStatus | undefined;
  /**
   * Set once by disconnect. The steps of connecting look at it after their waits, since a
   * disconnect can come in between.
   */
  private isEnded = false;
  /**
   * Does nothing until folders are followed, so closing may call it at any time.
   */
  private stopFollowingFolders = () => {};

  /** Called when the server says that one of its lists has changed. */
  onListChanged: ((kind: McpListKind) => void) | undefined;
  /**
   * When set, it takes the place of the shared status record and does not come on top of it.
   */
  onStatusChange: ((status: MCPServerStatus, error?: string) => void) | undefined;

  constructor(
    serverName: string,
    serverConfig: MCPServerConfig,
    promptRegistry: McpPromptRegistry | undefined,
    workspaceContext: WorkspaceContext,
    debugMode: boolean,
    sendSdkMcpMessage?: SendSdkMessage,
  ) {
    this.serverName = serverName;
    this.serverConfig = serverConfig;
    this.promptRegistry = promptRegistry;
    this.workspaceContext = workspaceContext;
    this.debugMode = debugMode;
    this.sendSdkMcpMessage = sendSdkMcpMessage;
    // Comes last, as createClient reads the name and the configuration from the fields.
    this.client = this.createClient();
  }

  /** Within the server's time for discovery. A failure leaves nothing running. */
  async connect(signal?: AbortSignal): Promise<void> {
    this.setStatus(MCPServerStatus.CONNECTING);
    try {
      await this.connectOnce(signal);
    } catch (error) {
      throw await this.giveUp(error);
    }
    // A disconnect may have run during the wait. Without this check its DISCONNECTED would be
    // overwritten by CONNECTED.
    if (this.isEnded) throw new Error('The connection was closed.');
    this.followFolders();
    this.setStatus(MCPServerStatus.CONNECTED);
  }

  async disconnect(): Promise<void> {
    // Set before closing, so that a connect still under way fails for good and does not begin its
    // second attempt.
    this.isEnded = true;
    await this.closeQuietly();
    this.setStatus(MCPServerStatus.DISCONNECTED);
  }

  getStatus(): MCPServerStatus {
    return this.status ?? MCPServerStatus.DISCONNECTED;
  }

  /** The server's process, when it has one. */
  getPid(): number | undefined {
    return this.transport instanceof StdioServerTransport ? this.transport.pid : undefined;
  }

  getInstructions(): string | undefined {
    const text = this.client.getInstructions();
    // Keys are hidden before the cut, so the cut can not split one first. No text, or an empty
    // one, is passed on as it is.
    return text && cutText(hideUsedKeys(text), MAX_INSTRUCTIONS_CHARS);
  }

  async discoverAndReturn(config: Config, signal?: AbortSignal): Promise<DiscoveredMcpItems> {
    const { serverName, serverConfig, client } = this;
    const timeout = discoveryTimeoutFor(serverConfig);
    // The timeout in the options holds for a single request, while this signal ends all pages and
    // repeats together once the same time has passed.
    const limit = AbortSignal.timeout(timeout);
    const options = { timeout, signal: signal ? AbortSignal.any([signal, limit]) : limit };
    try {
      // Only what the server has announced is asked for. Anything else counts as an empty list
      // without a request.
      const { tools: canListTools, prompts: canListPrompts } = client.getServerCapabilities() ?? {};
      const listing = Promise.all([
        canListTools ? this.listTools(config, options) : [],
        canListPrompts ? listMcpPrompts(serverName, client, options) : [],
        client.getServerCapabilities()?.resources
          ? listMcpResources(serverName, client, options)
          : [],
      ]);
      // Ends the wait even if a listing does not react to its signal.
      const [tools, prompts, resources] = await runWithTimeout(
        listing,
        timeout,
        `discovery of ${serverName}`,
      );
      // Needs the tools and the resources together, so it can only happen after both listings.
      return { tools: applyListingAppResourceUi(tools, resources), prompts, resources };
    } catch (error) {
      // In practice this means the tools or the time limit, as a failed listing of prompts or
      // resources is already turned into an empty one.
      throw await this.giveUp(error);
    }
  }

  /** Puts what the server offers now in the place of what it has offered before. */
  async discover(config: Config, signal?: AbortSignal): Promise<void> {
    // Everything is fetched before anything is removed, so a listing that fails leaves the
    // registries as they were.
    const { tools, prompts, resources } = await this.discoverAndReturn(config, signal);
    await waitForPlace(config);
    // The server may have been switched off while it answered.
    signal?.throwIfAborted();
    const { serverName, promptRegistry } = this;
    const toolRegistry = config.getToolRegistry();
    // No await stands between removing and registering, so no other code gets to see the server
    // without its tools.
    toolRegistry?.removeMcpToolsByServer(serverName);
    promptRegistry?.removePromptsByServer(serverName);
    for (const tool of tools) toolRegistry?.registerTool(tool);
    for (const prompt of prompts) promptRegistry?.registerPrompt(prompt);
    // A listing that failed is empty too, which says nothing about the resources.
    if (resources.length === 0) return;
    const registry = config.getResourceRegistry();
    registry?.removeResourcesByServer(serverName);
    for (const resource of resources) registry?.registerResource(resource);
  }

  async readResource(uri: string, options?: RequestOptions): Promise<ReadResourceResult> {
    if (this.getStatus() !== MCPServerStatus.CONNECTED) {
      throw new Error('Client is not connected.');
    }
    const { timeout } = this.serverConfig;
    // The caller's options come last, so a timeout given there wins over the configured one.
    return this.client.readResource({ uri }, { ...(timeout ? { timeout } : {}), ...options });
  }

  private async listTools(config: Config, options: RequestOptions): Promise<DiscoveredMCPTool[]> {
    const { serverName, serverConfig, client } = this;
    const { tools } = await retryWithBackoff(
      () => client.listTools(undefined, options),
      `${serverName}/tools/list`,
      options,
    );
    // Has to follow the request, because the names of faulty tools are gathered while its answer
    // comes in.
    this.warnAboutFaultyTools(config);
    // A tool that is switched off, or not meant for the model, is dropped here and never reaches a
    // registry.
    return hideUsedKeysIn(tools)
      .filter(tool => isMcpToolVisibleToModel(tool) && isEnabled(tool, serverName, serverConfig))
      .map(
        tool =>
          new DiscoveredMCPTool({
            serverName,
            serverToolName: tool.name,
            title: tool.title ?? tool.annotations?.title,
            description: tool.description ?? '',
            parameterSchema: tool.inputSchema,
            trust: serverConfig.trust,
            config,
            mcpClient: client,
            mcpTimeout: serverConfig.timeout,
            annotations: tool.annotations,
            alwaysLoad: serverConfig.alwaysLoadTools === true,
            appResourceUri: getMcpAppResourceUri(tool),
            meta: tool._meta,
          }),
      );
  }

  private warnAboutFaultyTools(config: Config): void {
    if (this.faultyTools.size === 0) return;
    // The names are the server's own text, so they are cleaned and shortened before a user sees
    // them.
    const names = cutText(sanitizeLine([...this.faultyTools].join(', ')), MAX_NAMED_CHARS);
    const warning = `The MCP server '${this.serverName}' describes these tools in a way that can not be read, so they are left out: ${names}`;
    // Each new listing comes through here, so the same sentence is added only once. A further
    // faulty tool changes the sentence and is told anew.
    if (!config.warnings.includes(warning)) config.warnings.push(warning);
  }

  private createClient(): Client {
    const client = createMcpClient(`tarn-cli-mcp-client-${this.serverName}`, this.serverConfig);
    // Must happen before connecting, as the capabilities are part of the opening exchange.
    client.registerCapabilities({ roots: { listChanged: true } });
    client.setRequestHandler('roots/list', () => ({
      roots: this.workspaceContext
        .getDirectories()
        .map(folder => ({ uri: pathToFileURL(folder).href, name: path.basename(folder) })),
    }));
    for (const kind of ['tools', 'prompts', 'resources'] as const) {
      // The callback is looked up when the notification comes, so it may be set or changed after
      // the client was made.
      client.setNotificationHandler(`notifications/${kind}/list_changed`, () =>
        this.onListChanged?.(kind),
      );
    }
    client.onclose = () => {
      // Only the loss of a standing connection counts. A client that was replaced is of no
      // interest, and a failure while connecting is reported by connect with its own reason.
      if (client !== this.client || this.getStatus() !== MCPServerStatus.CONNECTED) return;
      const closed = explainServerFailure(new Error('Connection closed'), this.transport);
      this.setStatus(MCPServerStatus.DISCONNECTED, closed.message);
    };
    client.onerror = error => {
      if (this.debugMode) log.debug(`MCP server '${this.serverName}':`, getErrorMessage(error));
    };
    return client;
  }

  /** Else a server that keeps to the folders of its start would refuse work in those added later. */
  private followFolders(): void {
    const { client } = this;
    // Ends an earlier subscription first, or the server would be told twice of each change.
    this.stopFollowingFolders();
    this.stopFollowingFolders = this.workspaceContext.onDirectoriesChanged(() => {
      // Nobody waits for this, so a failure has to be caught here. It costs the server some news
      // but not its connection.
      client
        .sendRootsListChanged()
        .catch(error => log.debug(`Telling ${this.serverName} of other folders:`, error));
    });
  }

  private async connectOnce(signal: AbortSignal | undefined): Promise<void> {
    const timeout = discoveryTimeoutFor(this.serverConfig);
    // Both attempts share this one end. With 30 seconds in all and a first attempt that fails
    // after 12, the second has 18.
    const end = Date.now() + timeout;
    try {
      await this.openTransport(timeout, signal);
    } catch (error) {
      // Some servers end at the question for the newer protocol, which only a new one can forget.
      const mayBeOlder = mcpVersionNegotiationFor(this.serverConfig).mode === 'auto';
      const left = end - Date.now();
      // A second attempt makes sense only if the version was left open, nobody has called the
      // connection off, and time remains.
      if (!mayBeOlder || signal?.aborted || this.isEnded || left <= 0) throw error;
      // The first client and its transport go before new ones take their fields. After that
      // nothing here could reach them to close them.
      await this.closeQuietly();
      this.client = this.createClient();
      this.client.setVersionNegotiation({ mode: 'legacy' });
      await this.openTransport(left, signal);
    }
  }

  private async openTransport(timeout: number, signal: AbortSignal | undefined): Promise<void> {
    const { serverName, serverConfig, client } = this;
    const transport = await createMcpTransport(serverName, serverConfig, this.sendSdkMcpMessage);
    // Kept before the connection stands, so that giveUp and disconnect can close it if the next
    // steps fail.
    this.transport = transport;
    // The library calls it before it reads the message itself.
    transport.onmessage = message => {
      // Takes the faulty tools out of the raw message, so that one of them does not make the
      // library reject the whole listing.
      for (const name of removeFaultyTools(message)) this.faultyTools.add(name);
    };
    // Making the transport took a wait. A disconnect during it found no transport to close, so the
    // error thrown here leaves that to giveUp.
    signal?.throwIfAborted();
    if (this.isEnded) throw new Error('The connection was closed.');
    const connecting = client.connect(transport, { timeout, ...(signal ? { signal } : {}) });
    // Also bounds what comes before the first message, such as a server that accepts no connection.
    await runWithTimeout(connecting, timeout, `MCP connection for ${serverName}`);
  }

  /** Leaves nothing running. Gives the reason. */
  private async giveUp(error: unknown): Promise<Error> {
    const failure = explainServerFailure(error, this.transport);
    const { httpUrl, url } = this.serverConfig;
    // A service between the server and here may pass a refusal on in the text of an error.
    const challenge = httpUrl || url ? extractWWWAuthenticateHeader(failure.message) : null;
    // Noted before the status changes, so whoever reacts to the status already finds the
    // requirement.
    if (challenge !== null) setMcpOAuthRequirement(this.serverName, this.serverConfig, challenge);
    await this.closeQuietly();
    this.setStatus(MCPServerStatus.DISCONNECTED, getErrorMessage(failure));
    return failure;
  }

  private async closeQuietly(): Promise<void> {
    this.stopFollowingFolders();
    // Both are closed because a client knows its transport only once connect was called. One that
    // fails does not keep the other from closing, and a failure is logged but not thrown.
    const results = await Promise.allSettled([this.client.close(), this.transport?.close()]);
    for (const result of results) {
      if (result.status === 'rejected') log.debug(`Closing ${this.serverName}:`, result.reason);
    }
  }

  private setStatus(status: MCPServerStatus, error?: string): void {
    this.status = status;
    if (this.onStatusChange) this.onStatusChange(status, error);
    else updateMCPServerStatus(this.serverName, status, error);
  }
}

export function createMcpClient(name: string, serverConfig: MCPServerConfig): Client {
  // Name and configuration are all it takes, and no connection is opened here. The caller still
  // has to add its handlers and connect.
  return new Client(
    { name, version: '0.0.1' },
    {
      versionNegotiation: mcpVersionNegotiationFor(serverConfig),
      // A listing ends with the server's last page. Its time is limited all the same.
      listMaxPages: 0,
      capabilities: { extensions: { [MCP_APPS_EXTENSION]: { mimeTypes: [MCP_APPS_MIME_TYPE] } } },
      logger: libraryLogger,
    },
  );
}

export async function listMcpPrompts(
  serverName: string,
  client: Client,
  options: RequestOptions = {},
): Promise<McpPrompt[]> {
  return listOrNothing(serverName, 'prompts', options, async () => {
    const { prompts } = await client.listPrompts(undefined, options);
    return hideUsedKeysIn(prompts).map(prompt => ({
      ...prompt,
      serverName,
      // Bound to this client, so after a reconnect with another one the prompts have to be listed
      // again.
      invoke: args => invokeMcpPrompt(serverName, client, prompt.name, args),
    }));
  });
}

export async function invokeMcpPrompt(
  serverName: string,
  client: Client,
  name: string,
  args?: Record<string, string>,
): Promise<GetPromptResult> {
  try {
    // What a server says is as little the user's own word as the output of a tool.
    return hideUsedKeysIn(await client.getPrompt({ name, ...(args ? { arguments: args } : {}) }));
  } catch (error) {
    // A server that does not know the method is no error worth logging, but the caller gets the
    // exception either way.
    if (!isMethodNotFound(error)) {
      log.error(
        `Error invoking prompt '${name}' from ${serverName} ${JSON.stringify(args)}: ${getErrorMessage(error)}`,
      );
    }
    throw error;
  }
}

export async function listMcpResources(
  serverName: string,
  client: Client,
  options: RequestOptions = {},
): Promise<McpResourceRecord[]> {
  return listOrNothing(serverName, 'resources', options, async () => {
    const { resources } = await client.listResources(undefined, options);
    return resources.map(resource => ({ ...resource, serverName }));
  });
}

/** A server is of use without these. */
async function listOrNothing<Item>(
  serverName: string,
  kind: 'prompts' | 'resources',
  { signal }: RequestOptions,
  list: () => Promise<Item[]>,
): Promise<Item[]> {
  try {
    // Only the signal goes to the retries, so an abort ends them too. The time limit of a single
    // request is already part of the list function.
    return await retryWithBackoff(list, `${serverName}/${kind}/list`, signal ? { signal } : {});
  } catch (error) {
    if (!isMethodNotFound(error)) {
      log.error(`Error discovering ${kind} from ${serverName}: ${getErrorMessage(error)}`);
    }
    // A caller can not tell a failure from a server that has nothing, which is why discover keeps
    // the old resources when it gets none.
    return [];
  }
}

const MAX_NAMED_CHARS = 300;
/** Every request carries the instructions, so they must stay short. */
const MAX_INSTRUCTIONS_CHARS = 8_000;

const log = createDebugLogger('MCP');

const libraryLogger = {
  debug: (...values: unknown[]) => log.debug(...values),
  info: (...values: unknown[]) => log.info(...values),
  warn: (...values: unknown[]) => log.warn(...values),
  // Errors from inside the library go one level lower than those this module logs itself.
  error: (...values: unknown[]) => log.warn(...values),
};
