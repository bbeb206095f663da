import type { Config } from '../../config/config.ts';
import type { SessionToolRegistry } from '../../config/sessionServices.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { recordStartupEvent } from '../../runtime/startupEvents.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import type { DeferredToolSummary } from '../../tools/base/toolRegistry.ts';
import type { LlmChat } from '../chat/llmChat.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import type { ReminderQueues } from './reminderQueues.ts';

/** Offers the current tools. Several callers at once are fine: the last to resume decides. */
export async function offerTools(
  config: Config,
  getChat: () => LlmChat | undefined,
  reminders: ReminderQueues,
): Promise<void> {
  const registry = config.getToolRegistry();
  if (!getChat() || !registry) return;
  await registry.warmAll();
  // No wait from here on: no turn may see half-built queues.
  const chat = getChat();
  const summary = registry.getDeferredToolSummary();
  revealUsedTools(registry, summary, [
    ...readSummarized(config),
    ...(chat?.getHistoryShallow() ?? []),
  ]);
  const deferred = summary.filter(tool => !registry.isDeferredToolRevealed(tool.name));
  const functionDeclarations = registry.getFunctionDeclarations();
  chat?.setTools([{ functionDeclarations }]);
  reminders.queueAddedMcpToolsReminder(deferred);
  reminders.queueMcpServerInstructionsReminder(registry.getMcpServerInstructions());
  recordStartupEvent('vururi_tools_updated', {
    toolCount: functionDeclarations.length,
    deferredCount: deferred.length,
  });
}

/** What a resumed session said before a summary took its place. The tools outlived that. */
function readSummarized(config: Config): Content[] {
  const records = config.getResumedSessionData()?.conversation.messages ?? [];
  const end = records.findLastIndex(({ subtype }) => subtype === 'chat_compression');
  return records.slice(0, end + 1).flatMap(({ message }) => message ?? []);
}

/** The model goes on to use what it has used before, so those tools are sent again. */
function revealUsedTools(
  registry: SessionToolRegistry,
  summary: readonly DeferredToolSummary[],
  history: readonly Content[],
): void {
  const candidates = new Set(
    summary.map(({ name }) => name).filter(name => !registry.isDeferredToolRevealed(name)),
  );
  if (candidates.size === 0) return;
  const revealed: string[] = [];
  for (const { parts = [] } of history) {
    for (const name of parts.flatMap(listKnownTools)) {
      if (!candidates.delete(name)) continue;
      registry.revealDeferredTool(name);
      revealed.push(name);
    }
    if (candidates.size === 0) break;
  }
  if (revealed.length > 0) {
    logger.debug(`[DEFERRED_TOOLS] revealed from history: ${revealed.join(', ')}`);
  }
}

/** Those that were called, and those of which a search has said that they are there now. */
function listKnownTools({ functionCall, functionResponse }: Part): string[] {
  if (functionCall?.name) return [functionCall.name];
  const { output } = functionResponse?.response ?? {};
  const isSearch = functionResponse?.name === ToolNames.TOOL_SEARCH && typeof output === 'string';
  // Each name stands in a line of its own.
  return isSearch ? output.split('\n') : [];
}

const logger = createDebugLogger('CLIENT');
