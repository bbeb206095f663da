import type { BaseLlmClient } from '../engine/sideRequests/baseLlmClient.ts';
import { FileDiscoveryService } from '../files/fileDiscoveryService.ts';
import { WorkspaceContext } from '../files/workspaceContext.ts';
import type { FileHistoryService } from '../sessions/fileHistory/fileHistoryService.ts';
import type { Config } from './config.ts';
import { getSessionConfig } from './derivedConfig.ts';
import type { InitializeOptions } from './lifecycle.ts';
import type { SessionToolRegistry } from './sessionServices.ts';

/** Made on first use, because the folder of a provisional workspace is settled late. */
export function getFileService(config: Config): FileDiscoveryService {
  config.fileDiscoveryService ??= new FileDiscoveryService(
    config.getTargetDir(),
    config.getFileFilteringOptions(),
  );
  return config.fileDiscoveryService;
}

/** What a config for another folder sees of the files. */
export function createWorkspaceServices(
  directory: string,
  options?: { customIgnoreFiles?: readonly string[] },
): { fileService: FileDiscoveryService; workspaceContext: WorkspaceContext } {
  return {
    fileService: new FileDiscoveryService(directory, options),
    workspaceContext: new WorkspaceContext(directory),
  };
}

/** One for the whole session: a prompt is undone together with what its subagents changed. */
export function getFileHistoryService(config: Config): FileHistoryService | undefined {
  const session = getSessionConfig(config);
  session.fileHistoryService ??= session.createFileHistoryService?.(session);
  return session.fileHistoryService;
}

export function getBaseLlmClient(config: Config): BaseLlmClient {
  const client =
    config.baseLlmClient ?? (config.getContentGenerator() && config.createBaseLlmClient?.(config));
  if (!client) {
    throw new Error(
      'BaseLlmClient not initialized. Ensure authentication has occurred and ContentGenerator is ready.',
    );
  }
  config.baseLlmClient = client;
  return client;
}

/** Only the factories of the tools are registered: each tool is loaded when it is needed. */
export async function createToolRegistry(
  config: Config,
  options: InitializeOptions = {},
): Promise<SessionToolRegistry | undefined> {
  const registry = await config.factories.toolRegistry?.(config, options);
  if (registry) await config.registerImageGenerationTool(registry);
  return registry;
}

/** Reads the context files, the rules and the index of the memories again. */
export async function refreshHierarchicalMemory(config: Config): Promise<void> {
  const text = await config.factories.userMemory?.(config, {});
  if (text !== undefined) config.userMemory = text;
  const memories = await config.factories.autoMemoryPrompt?.(config, {});
  if (memories !== undefined) config.autoMemoryPrompt = memories;
}
