/** The user's hooks around the work of an agent. Neither of them can make it fail. */
import type { Config } from '../../config/config.ts';
import { toPermissionMode } from '../../hooks/hookTypes.ts';
import type { AgentHooks } from './agentCore.ts';

interface HookedAgent {
  agentId: string;
  agentType: string;
  transcriptPath: string;
}

/** Gives what the hooks want the agent to know. */
export async function fireSubagentStart(
  config: Config,
  { agentId, agentType }: HookedAgent,
  signal: AbortSignal,
): Promise<string> {
  try {
    const mode = toPermissionMode(config.getApprovalMode());
    const hooks = config.getHookSystem();
    const output = await hooks?.fireSubagentStartEvent(agentId, agentType, mode, signal);
    return output?.getAdditionalContext() ?? '';
  } catch (error) {
    config.getDebugLogger().warn('SubagentStart hook failed, continuing execution:', error);
    return '';
  }
}

/** Asks the hooks whether the agent may stop. */
export function createStopQuestion(
  config: Config,
  { agentId, agentType, transcriptPath }: HookedAgent,
): NonNullable<AgentHooks['beforeStop']> {
  return async (lastMessage, isActive, signal) => {
    const agent = [agentId, agentType, transcriptPath, lastMessage] as const;
    try {
      const mode = toPermissionMode(config.getApprovalMode());
      const hooks = config.getHookSystem();
      const output = await hooks?.fireSubagentStopEvent(...agent, isActive, mode, signal);
      if (!output || output.shouldStopExecution()) return undefined;
      const { blocked } = output.getBlockingError();
      return blocked ? output.getEffectiveReason() : undefined;
    } catch (error) {
      config.getDebugLogger().warn('SubagentStop hook failed:', error);
      return undefined;
    }
  };
}
