import { SERVE_CONTROL_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import { createWorkspaceConfig, withWorkspaceConfig } from '../upkeep/workspaceWorker.ts';
import type { ExtHandlers } from './extHandler.ts';
import { readChoice, readFolder, readRequiredString } from './requestFields.ts';

const {
  workspaceMemoryRememberAvailability,
  workspaceMemoryRemember,
  workspaceMemoryForget,
  workspaceMemoryDream,
} = SERVE_CONTROL_EXT_METHODS;

/** What the user wants to have remembered without a conversation about it. */
export const WORKSPACE_MEMORY_HANDLERS: ExtHandlers = {
  [workspaceMemoryRememberAvailability]: async (agent, params) => ({
    available: (await createWorkspaceConfig(agent, readFolder(params))).isManagedMemoryAvailable(),
  }),
  [workspaceMemoryRemember]: async (agent, params) => {
    const content = readRequiredString(params['content'], 'content');
    const { scope } = params;
    const wanted =
      scope === undefined
        ? {}
        : { scope: readChoice(scope, 'scope', ['project', 'user'] as const) };
    const { runManagedRemember } = await import('@tarn-code/core/memory/background/remember');
    return withWorkspaceConfig(agent, readFolder(params), config =>
      runManagedRemember(config, content, agent.signal, { ...wanted, wrapUserContent: true }),
    );
  },
  [workspaceMemoryForget]: async (agent, params) => {
    const query = readRequiredString(params['query'], 'query');
    const { forgetManagedAutoMemoryEntries } = await import(
      '@tarn-code/core/memory/background/forgetting'
    );
    return withWorkspaceConfig(agent, readFolder(params), config =>
      forgetManagedAutoMemoryEntries(config.getProjectRoot(), query, {
        ...{ config, abortSignal: agent.signal },
      }),
    );
  },
  [workspaceMemoryDream]: async (agent, params) => {
    const { runManagedAutoMemoryDream } = await import(
      '@tarn-code/core/memory/background/consolidation'
    );
    return withWorkspaceConfig(agent, readFolder(params), config =>
      runManagedAutoMemoryDream(config.getProjectRoot(), new Date(), config, agent.signal, {
        recordMetadata: true,
      }),
    );
  },
};
