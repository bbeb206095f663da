/** Whom the model can write to: each row knows its addresses, lists them and delivers. */
import type { Config } from '../../config/config.ts';

export interface Recipient {
  address: string;
  description: string;
}

interface RecipientRow {
  list(config: Config): Recipient[];
  /** Gives what the model is told. */
  deliver(config: Config, address: string, message: string): Promise<string>;
}

export const RECIPIENTS: readonly RecipientRow[] = [
  {
    list: config =>
      (config.getBackgroundTaskRegistry()?.getAll() ?? [])
        .filter(({ isBackgrounded }) => isBackgrounded)
        .map(({ agentId, subagentType, description, status }) => ({
          address: agentId,
          description: `task_id: ${agentId} · ${subagentType} · ${status} · ${description}`,
        })),
    async deliver(config, agentId, message) {
      const agent = config.getBackgroundTaskRegistry()?.get(agentId);
      if (agent?.status === 'running' && agent.deliver) {
        agent.deliver(message);
        return `Agent ${agentId} is at work and reads the message with its next step.`;
      }
      await config.getBackgroundTaskRegistry()?.waitForEnd(agentId);
      await config.getBackgroundAgentResumeService()?.resumeBackgroundAgent(agentId, message);
      return `Agent ${agentId} goes on with the message. Its result comes by itself.`;
    },
  },
];
