import type { Config } from '../config/config.ts';
/** What the session's servers offer beside their tools. */
import { createDebugLogger } from '../log/debugLogger.ts';
import type { McpPrompt, McpResourceRecord } from './mcpClient.ts';

export class McpPromptRegistry {
  private prompts: McpPrompt[] = [];
  private readonly listeners = new Set<() => void>();

  /** Gives a function that unsubscribes. */
  subscribe(listener: () => void): () => void {
    this.listeners.add(listener);
    return () => void this.listeners.delete(listener);
  }

  registerPrompt(prompt: McpPrompt): void {
    this.prompts = this.prompts.filter(
      ({ serverName, name }) => serverName !== prompt.serverName || name !== prompt.name,
    );
    this.prompts.push(prompt);
    this.tell();
  }

  getAllPrompts(): readonly McpPrompt[] {
    return this.prompts;
  }

  getPromptsByServer(server: string): readonly McpPrompt[] {
    return this.prompts.filter(({ serverName }) => serverName === server);
  }

  removePromptsByServer(server: string): void {
    const count = this.prompts.length;
    this.prompts = this.prompts.filter(({ serverName }) => serverName !== server);
    if (this.prompts.length < count) this.tell();
  }

  private tell(): void {
    for (const listener of [...this.listeners]) listener();
  }
}

export class McpResourceRegistry {
  private resources: McpResourceRecord[] = [];
  private readonly addReadingTool: (() => Promise<void>) | undefined;
  private readingTool: Promise<void> | undefined;

  /** The session has no use for the tool that reads resources before there are any. */
  constructor(addReadingTool?: () => Promise<void>) {
    this.addReadingTool = addReadingTool;
  }

  registerResource(resource: McpResourceRecord): void {
    this.resources.push(resource);
    this.readingTool ??= this.addReadingTool?.().catch(error =>
      log.error('Resources can not be read in this session:', error),
    );
  }

  /** Settles when the tool is there, if it is needed. */
  getReadingTool(): Promise<void> {
    return this.readingTool ?? Promise.resolve();
  }

  getAllResources(): readonly McpResourceRecord[] {
    return this.resources;
  }

  getResourcesByServer(server: string): readonly McpResourceRecord[] {
    return this.resources.filter(({ serverName }) => serverName === server);
  }

  removeResourcesByServer(server: string): void {
    this.resources = this.resources.filter(({ serverName }) => serverName !== server);
  }
}

const log = createDebugLogger('MCP');

/** Servers are started before the session has a place for what they offer. */
export async function waitForPlace(
  config: Partial<Pick<Config, 'initializationPromise'>>,
): Promise<void> {
  // Who has started the session hears of its failure.
  await config.initializationPromise?.catch(() => {});
}
