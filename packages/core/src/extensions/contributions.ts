/** Brings a running session in line with its extensions. */
import type { SubagentManager } from '../agents/definitions/subagentManager.ts';
import type { HookSystem } from '../hooks/hookSystem.ts';
import { type ConnectedSession, refreshMcpServers } from '../mcp/mcpRefresh.ts';
import type { SkillManager } from '../skills/skillManager.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';

/** What the change asks of a session. */
export interface ExtendedSession extends ConnectedSession {
  getHookSystem(): HookSystem | undefined;
  getSkillManager(): SkillManager | undefined;
  getSubagentManager(): SubagentManager | undefined;
  refreshHierarchicalMemory(): Promise<void>;
  reinitializeLsp(): Promise<unknown>;
  getLlmClient():
    | { setTools(): Promise<void>; refreshSystemInstruction(): Promise<void> }
    | undefined;
}

/**
 * Everything is tried, and then fails with all that went wrong. Servers of extensions that have not
 * changed keep their connections.
 */
export async function refreshContributions(config: ExtendedSession): Promise<void> {
  if (!config.initialized) return;
  const client = config.getLlmClient();
  const results = await Promise.allSettled([
    config.getHookSystem()?.reload(),
    config.getSkillManager()?.refreshCache(),
    config.getSubagentManager()?.listSubagents({ force: true }),
    config.refreshHierarchicalMemory().then(() => client?.refreshSystemInstruction()),
    config.reinitializeLsp(),
    refreshMcpServers(config),
  ]);
  results.push(...(await Promise.allSettled([client?.setTools()])));
  const failures = results.flatMap(it => (it.status === 'rejected' ? [it.reason] : []));
  if (failures.length > 0) throw new Error(failures.map(getErrorMessage).join('; '));
}
