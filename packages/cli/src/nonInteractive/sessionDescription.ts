/*
 * Builds the opening system message that tells a program what its session offers, and turns
 * session metrics into token counts. The message goes out at most once per output adapter, and not
 * at all for plain text output. Command and agent names come from loaders that log a failure and
 * give an empty list, so a broken source shortens the message instead of stopping it.
 */
import type { Config } from '@tarn-code/core/config/config';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import type { SessionMetrics } from '@tarn-code/core/telemetry/usage/sessionMetrics';
import { computeSessionStats } from '@tarn-code/core/telemetry/usage/sessionStats';
import { emitHookMessages } from '../hooks/hookMessages.ts';
import type { BaseJsonOutputAdapter } from '../programOutput/baseJsonOutputAdapter.ts';
import type { CLISystemMessage, Usage } from '../programOutput/outputMessages.ts';

/** The first line that a program reads, however many prompts the session answers. */
export async function describeSessionOnce(
  config: Config,
  adapter: BaseJsonOutputAdapter,
): Promise<void> {
  if (config.getOutputFormat() === 'text' || described.has(adapter)) return;
  // Marked before the await below, so a second call that comes while the message is still being
  // built returns at once.
  described.add(adapter);
  const mode = config.getApprovalMode();
  adapter.emitMessage(await buildSystemMessage(config, config.getSessionId(), mode));
  // Follows the system message, which therefore stays ahead of whatever this call emits.
  if (config.getOutputFormat() === 'stream-json') emitHookMessages(config, adapter);
}

/**
 * Keyed by the adapter object: a new adapter gets its own message, and an entry does not keep its
 * adapter in memory.
 */
const described = new WeakSet<BaseJsonOutputAdapter>();

/** Tells a program what the session it reads can do. */
export async function buildSystemMessage(
  config: Config,
  sessionId: string,
  permissionMode: string,
): Promise<CLISystemMessage> {
  const registry = config.getToolRegistry();
  // Without a registry there are no tools, and each configured server is still listed, as
  // 'disconnected'.
  const servers = registry?.getMcpClientManager();
  return {
    type: 'system',
    subtype: 'init',
    uuid: sessionId,
    session_id: sessionId,
    cwd: config.getTargetDir(),
    tools: registry?.getAllToolNames() ?? [],
    mcp_servers: Object.keys(config.getMcpServers()).map(name => ({
      name,
      status: servers?.getServerStatus(name) ?? 'disconnected',
    })),
    model: config.getModel(),
    permission_mode: permissionMode,
    slash_commands: await loadSlashCommandNames(config),
    tarn_code_version: config.getCliVersion() || 'unknown',
    agents: await loadSubagentNames(config),
  };
}

export async function loadSlashCommandNames(config: Config): Promise<string[]> {
  const controller = new AbortController();
  try {
    // Imported inside the try, so a module that fails to load also ends in the empty list.
    const { getAvailableCommands } = await import('../slashCommands/registry/commandService.ts');
    const commands = await getAvailableCommands(config, controller.signal, 'non_interactive');
    return commands.map(({ name }) => name).sort();
  } catch (error) {
    debugLogger.error('[buildSystemMessage] Failed to load slash commands:', error);
    return [];
  } finally {
    // Runs after success and failure alike, so work still tied to the signal learns that nobody
    // waits for it.
    controller.abort();
  }
}

async function loadSubagentNames(config: Config): Promise<string[]> {
  try {
    // The await has to stay inside the try, or a rejected listing would escape the catch. A
    // missing manager counts as no agents.
    const agents = (await config.getSubagentManager()?.listSubagents()) ?? [];
    return agents.map(({ name }) => name);
  } catch (error) {
    debugLogger.error('[buildSystemMessage] Failed to load subagents:', error);
    return [];
  }
}

/** The tokens of the session so far. */
export function computeUsageFromMetrics(metrics: SessionMetrics): Usage {
  const stats = computeSessionStats(metrics);
  // With a total of 0 the spread adds nothing, so total_tokens is absent rather than 0.
  return {
    input_tokens: stats.totalPromptTokens,
    output_tokens: stats.totalOutputTokens,
    cache_read_input_tokens: stats.totalCachedTokens,
    ...(stats.totalTokens > 0 && { total_tokens: stats.totalTokens }),
  };
}

const debugLogger = createDebugLogger('HEADLESS');
