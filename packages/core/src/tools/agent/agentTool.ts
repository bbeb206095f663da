import {
  DEFAULT_SUBAGENT_TYPE,
  FORK_AGENT,
  getBuiltinAgents,
} from '../../agents/definitions/builtinAgents.ts';
import type { SubagentConfig } from '../../agents/definitions/subagentConfig.ts';
import type { AgentHeadless, InheritedConversation } from '../../agents/runtime/agentHeadless.ts';
import type { Config } from '../../config/config.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { BaseDeclarativeTool, BaseToolInvocation, type OutputCallback } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import { Kind, type StructuredDisplay, type ToolResult } from '../base/toolTypes.ts';

interface AgentToolParams {
  description: string;
  prompt: string;
  subagent_type?: string;
  run_in_background?: boolean;
}

export async function createAgentTool(config: Config): Promise<AgentTool> {
  const agents = (await config.getSubagentManager()?.listSubagents()) ?? getBuiltinAgents();
  return new AgentTool(config, agents);
}

export class AgentTool extends BaseDeclarativeTool<AgentToolParams> {
  readonly maxOutputChars = 32_000;
  readonly truncateKeep = 'tail';
  private readonly config: Config;

  constructor(config: Config, agents: readonly SubagentConfig[]) {
    super(
      ToolNames.AGENT,
      ToolDisplayNames.AGENT,
      describeTool(agents),
      Kind.Other,
      SCHEMA,
      ...([true, true] as const),
    );
    this.config = config;
  }

  protected createInvocation(params: AgentToolParams): AgentToolInvocation {
    return new AgentToolInvocation(params, this.config);
  }
}

const SCHEMA = {
  type: 'object',
  properties: {
    description: { type: 'string', description: 'The task in three to five words, for the user.' },
    prompt: {
      type: 'string',
      minLength: 1,
      description: 'The whole task, with all that the agent must know and what it is to answer.',
    },
    subagent_type: {
      type: 'string',
      description: `One of the types above; ${DEFAULT_SUBAGENT_TYPE} if not given.`,
    },
    run_in_background: {
      type: 'boolean',
      description: 'Go on at once. The result comes by itself, as a notification.',
    },
  },
  required: ['description', 'prompt'],
  additionalProperties: false,
};

function describeTool(agents: readonly SubagentConfig[]): string {
  return `Starts an agent that works on a task by itself and gives you its last answer.

Types of agents:
${agents.map(({ name, description }) => `- ${name}: ${description.replaceAll(/\s+/g, ' ')}`).join('\n')}
- ${FORK_AGENT.name}: ${FORK_AGENT.description} It takes your tools and the whole conversation with it, so its prompt need only say what to do.

- It pays off for a wide search, whose steps would fill this conversation, and for pieces of work that don't depend on each other: start those in one answer, and they run side by side.
- Don't use it for a file that you know, or for what two or three calls of your own can do.
- Any agent but a fork sees nothing of this conversation. Say in \`prompt\` what you know already, and whether it may change files.
- Two agents must not change the same files at once.
- The user does not see its answer: tell him what matters of it.
- With \`run_in_background\` you go on at once. Don't wait or ask for the result, and don't do the same work yourself.`;
}

/** Copies, so that neither side changes what the other one knows. */
function inheritConversation(config: Config): InheritedConversation {
  const chat = config.getLlmClient()?.getChat();
  if (!chat) throw new Error('There is no conversation yet from which an agent could go on.');
  return {
    generationConfig: { ...chat.generationConfig },
    history: chat.getHistory(),
  };
}

class AgentToolInvocation extends BaseToolInvocation<AgentToolParams> {
  private readonly config: Config;
  private callId: string | undefined;

  constructor(params: AgentToolParams, config: Config) {
    super(params);
    this.config = config;
  }

  setCallId(callId: string): void {
    this.callId = callId;
  }

  getDescription(): string {
    return `${this.params.subagent_type ?? DEFAULT_SUBAGENT_TYPE}: ${this.params.description}`;
  }

  async execute(signal: AbortSignal, updateOutput?: OutputCallback): Promise<ToolResult> {
    const { config } = this;
    const { description, prompt, subagent_type: type = DEFAULT_SUBAGENT_TYPE } = this.params;
    const isBackgrounded = this.params.run_in_background === true;
    // Most sessions describe the tool and never use it.
    const { agentDepthOf, canStartAgents, launchAgent } = await import(
      '../../agents/runtime/launchAgent.ts'
    );
    if (!canStartAgents(config)) {
      return this.refuse('No further agent can be started from here. Do the work yourself.');
    }
    if (isBackgrounded && agentDepthOf.get(config).depth > 0) {
      return this.refuse(
        'An agent can start others only if it waits for them. Leave out run_in_background.',
      );
    }
    const manager = config.getSubagentManager();
    const isFork = type === FORK_AGENT.name;
    const definition = isFork ? FORK_AGENT : await manager?.findSubagentByName(type);
    if (!definition) {
      const names = ((await manager?.listSubagents()) ?? []).map(({ name }) => name);
      return this.refuse(`There is no agent "${type}". There are: ${names.join(', ')}.`);
    }
    const startTime = Date.now();
    const show = (status: string, agent?: AgentHeadless, activity = ''): StructuredDisplay => ({
      ...{ type: 'task_execution', subagentName: definition.name, status, activity, startTime },
      ...{ taskDescription: description, taskPrompt: prompt },
      tokenCount: agent?.stats.totalTokens ?? 0,
      toolUses: agent?.stats.toolUses ?? 0,
      durationMs: Date.now() - startTime,
    });
    try {
      const { entry, end } = await launchAgent(config, {
        ...{ definition, description, prompt, isBackgrounded },
        ...(this.callId && { toolUseId: this.callId }),
        ...(!isBackgrounded && { signal }),
        ...(isFork && { inherited: inheritConversation(config) }),
        onActivity: (activity, agent) => {
          if (isBackgrounded) return;
          updateOutput?.(show('running', agent, `${activity.name} ${activity.description}`));
        },
      });
      if (isBackgrounded) {
        const { slots } = config.getBackgroundTaskRegistry() ?? {};
        const isWaiting = slots && !slots.hasRoom(config.getModel());
        return {
          llmContent: `The agent is started in the background, task_id: ${entry.agentId}.${isWaiting ? ' It may have to wait until another one has ended.' : ''} Its result comes by itself; go on with other work, or end your turn.`,
          returnDisplay: show('background'),
        };
      }
      updateOutput?.(show('running'));
      const { outcome, agent } = await end;
      const { terminateMode, finalText, message } = outcome;
      if (terminateMode === 'GOAL') {
        return {
          llmContent: finalText || 'The agent has ended without a word.',
          returnDisplay: show('completed', agent),
        };
      }
      const reason = message ?? terminateMode.toLowerCase();
      const said = finalText ? `\n\nIts last words:\n${finalText}` : '';
      const text = `The agent did not finish: ${reason}${said}`;
      const status = terminateMode === 'CANCELLED' ? 'cancelled' : 'failed';
      return {
        llmContent: text,
        returnDisplay: { ...show(status, agent), terminateReason: reason },
        error: { message: text },
      };
    } catch (error) {
      return this.refuse(getErrorMessage(error));
    }
  }

  private refuse(message: string): ToolResult {
    return { llmContent: message, returnDisplay: message, error: { message } };
  }
}
