/*
 * Handles requests to remember, forget or consolidate managed memory outside of a conversation.
 * Each of these changes goes through `changeMemory`, which gets a config for the requested folder,
 * checks that managed memory is available, runs the change and then refreshes the instructions of
 * live sessions. The question whether memory is available takes a shorter path and answers false
 * where a change would throw.
 */
import { SERVE_CONTROL_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import type { Config } from '@tarn-code/core/config/config';
import { RememberError, runManagedRemember } from '@tarn-code/core/memory/background/remember';
import { internalError, invalidParams } from '../requestErrors.ts';
import type { TarnAgent } from '../tarnAgent.ts';
import { refreshLiveSessionMemoryInstructions } from '../upkeep/liveSessionUpkeep.ts';
import {
  admitWorkspaceText,
  createWorkspaceConfig,
  withWorkspaceConfig,
} from '../upkeep/workspaceWorker.ts';
import type { ExtHandlers, ExtParams } from './extHandler.ts';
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
    // The scope is checked here, before a config exists, so a bad one fails early.
    const options = { ...readMemoryScope(params), wrapUserContent: true };
    return changeMemory(agent, params, 'remember', async config => {
      // What admission returns is remembered, not the raw `content`.
      const fact = await admitWorkspaceText(content, config, agent.signal);
      return runManagedRemember(config, fact, agent.signal, options);
    });
  },
  [workspaceMemoryForget]: async (agent, params) => {
    const query = readRequiredString(params['query'], 'query');
    const scope = readMemoryScope(params);
    // Loaded on demand, and only after the parameters have been read without error.
    const { forgetManagedAutoMemoryEntries } = await import(
      '@tarn-code/core/memory/background/forgetting'
    );
    const result = await changeMemory(agent, params, 'forget', async config => {
      // The result is dropped: the query is searched for as it came, but a throw here keeps
      // anything from being forgotten.
      await admitWorkspaceText(query, config, agent.signal);
      return forgetManagedAutoMemoryEntries(config.getProjectRoot(), query, {
        config,
        abortSignal: agent.signal,
        ...scope,
      });
    });
    return withSummary(result);
  },
  [workspaceMemoryDream]: async (agent, params) => {
    const { runManagedAutoMemoryDream } = await import(
      '@tarn-code/core/memory/background/consolidation'
    );
    const result = await changeMemory(agent, params, 'dream', config =>
      runManagedAutoMemoryDream(config.getProjectRoot(), new Date(), config, agent.signal, {
        recordMetadata: true,
      }),
    );
    return withSummary(result);
  },
};

/** Both memories if none is named. */
function readMemoryScope({ scope }: ExtParams): { scope?: 'project' | 'user' } {
  return scope === undefined ? {} : { scope: readChoice(scope, 'scope', ['project', 'user']) };
}

function withSummary({ systemMessage, ...result }: { systemMessage?: string }): object {
  // Without a message the key is left out altogether: `{ systemMessage: 'x', n: 1 }` becomes `{ n:
  // 1, summary: 'x' }`, an empty message leaves `{ n: 1 }`.
  return { ...result, ...(systemMessage && { summary: systemMessage }) };
}

/**
 * The `what` serves only as a label for the refresh; the result of `change` is handed back
 * untouched.
 */
async function changeMemory<Result>(
  agent: TarnAgent,
  params: ExtParams,
  what: string,
  change: (config: Config) => Promise<Result>,
): Promise<Result> {
  const result = await withWorkspaceConfig(agent, readFolder(params), async config => {
    if (config.isManagedMemoryAvailable()) return change(config);
    // Thrown inside the callback, so `change` never starts. The `catch` below rewrites nothing but
    // a `RememberError`.
    throw invalidParams('Managed memory is unavailable for this workspace.', {
      errorKind: 'managed_memory_unavailable',
    });
  }).catch(error => {
    // A daemon tells its clients by the kind what has become of their wish.
    if (!(error instanceof RememberError)) throw error;
    throw internalError(error.message, { errorKind: error.code });
  });
  // Reached only if the change succeeded, and awaited, so the caller has its answer after the
  // refresh.
  await refreshLiveSessionMemoryInstructions(agent.sessions, `Workspace memory ${what}:`);
  return result;
}
