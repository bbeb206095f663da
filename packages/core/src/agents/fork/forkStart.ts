/** What a fork takes over from the agent that starts it. */
import type { Config } from '../../config/config.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import type { ForkStart } from '../runtime/launchAgent.ts';
import { EXCLUDED_TOOLS_FOR_SUBAGENTS } from '../runtime/toolSurface.ts';
import { selectForkHistory } from './forkHistory.ts';
import { buildForkedMessages, describeForkTask } from './forkMessages.ts';

export interface ForkChoice {
  directive: string;
  /** All of the conversation if not given. */
  turns?: number | undefined;
  /** All that agents may use if not given. */
  tools?: readonly string[] | undefined;
  promptHint?: string | undefined;
}

export function createForkStart(config: Config, choice: ForkChoice): ForkStart {
  const chat = config.getLlmClient()?.getChat();
  if (!chat) throw new Error('There is no conversation yet from which an agent could go on.');
  const { directive, turns, tools, promptHint } = choice;
  const history = chat.getHistoryShallow();
  const last = history.at(-1);
  const asking = last?.role === 'model' ? last : undefined;
  const initialMessages = selectForkHistory(asking ? history.slice(0, -1) : history, turns);
  const [answer, task] = asking ? buildForkedMessages(directive, asking, tools, promptHint) : [];
  return {
    generationConfig: { ...chat.getGenerationConfig() },
    initialMessages: answer ? [...initialMessages, answer] : initialMessages,
    message: task?.parts ?? [{ text: describeForkTask(directive, tools, promptHint) }],
    executionAllowedTools: listExecutableTools(config, tools),
  };
}

/** It sees all tools of its parent. Those that speak for the session, or show things, are not for it. */
function listExecutableTools(config: Config, wanted: readonly string[] | undefined): string[] {
  const names = wanted ?? config.getToolRegistry()?.getAllToolNames() ?? [];
  return names.filter(
    name => !EXCLUDED_TOOLS_FOR_SUBAGENTS.has(name) && name !== ToolNames.DISPLAY_IMAGE,
  );
}
