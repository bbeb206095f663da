/*
 * Offers the model a tool that starts other agents. The tool describes itself anew on each read of
 * its schema, from the current list of agents and from whether this session leads a team. A call
 * is first checked for parameters that exclude each other, and then becomes an invocation, with
 * its fork profile loaded at that point. The tool of the session itself also listens for changes
 * of the agents and passes them on to the model's client, until it is disposed.
 */
import {
  DEFAULT_SUBAGENT_TYPE,
  FORK_AGENT,
  getBuiltinAgents,
} from '../../agents/definitions/builtinAgents.ts';
import type { SubagentConfig } from '../../agents/definitions/subagentConfig.ts';
import { validateForkToolList } from '../../agents/fork/forkToolList.ts';
import type { Config } from '../../config/config.ts';
import { getSessionConfig } from '../../config/derivedConfig.ts';
import { mayRunProjectCode } from '../../config/trustVerdict.ts';
import type { FunctionDeclaration } from '../../engine/contentGenerator/contentGenerator.ts';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { BaseDeclarativeTool } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import { Kind } from '../base/toolTypes.ts';
import { AgentToolInvocation, type AgentToolParams } from './agentToolInvocation.ts';
import { type ForkProfile, loadForkProfile } from './forkProfiles.ts';

/**
 * Needed because a constructor can't wait for the list. The built-in agents stand in only when
 * there is no manager; a listing that fails makes this fail, too.
 */
export async function createAgentTool(config: Config): Promise<AgentTool> {
  const agents = (await config.getSubagentManager()?.listSubagents()) ?? getBuiltinAgents();
  return new AgentTool(config, agents);
}

export class AgentTool extends BaseDeclarativeTool<AgentToolParams> {
  readonly maxOutputChars = 32_000;
  readonly truncateKeep = 'tail';
  private readonly config: Config;
  /**
   * Keyed by the params object itself, so a lookup succeeds only with the very object that
   * createInvocation was given, not with an equal copy. Being weak, it lets an entry go together
   * with its call.
   */
  private readonly profiles = new WeakMap<AgentToolParams, ForkProfile>();
  /**
   * Stays undefined for the tool of an agent, which doesn't listen, and when there is no manager.
   * In both cases dispose does nothing.
   */
  private readonly unsubscribe: (() => void) | undefined;
  private agents: readonly SubagentConfig[];

  constructor(config: Config, agents: readonly SubagentConfig[]) {
    super({
      name: ToolNames.AGENT,
      description: describeTool(agents),
      kind: Kind.Other,
      schema: SCHEMA,
      canUpdateOutput: true,
    });
    this.config = config;
    this.agents = agents;
    // Agents have tools of their own, and are gone before their lists grow old.
    if (getSessionConfig(config) !== config) return;
    this.unsubscribe = config
      .getSubagentManager()
      ?.addChangeListener(() => void this.refreshSubagents());
  }

  /**
   * Computed on each read, so that refreshed agents and a team formed later show up without a new
   * tool.
   */
  override get schema(): FunctionDeclaration {
    const description = describeTool(this.agents);
    if (!leadsTeam(this.config)) return { ...super.schema, description };
    // A copy, because SCHEMA is shared by all tools of this class. The required list and the ban
    // on additional properties carry over.
    const parametersJsonSchema = {
      ...SCHEMA,
      properties: { ...SCHEMA.properties, ...TEAMMATE_PARAMETERS },
    };
    return { ...super.schema, description, parametersJsonSchema };
  }

  /** The model is told of each change of the agents that there are. */
  async refreshSubagents(): Promise<void> {
    try {
      // Without a manager the present list stays. If listing fails, the built-in agents replace
      // it, so the tool doesn't offer agents that could not be confirmed.
      this.agents = (await this.config.getSubagentManager()?.listSubagents()) ?? this.agents;
    } catch (error) {
      logger.warn('Failed to load agents for Agent tool:', error);
      this.agents = getBuiltinAgents();
    }
    // Runs after a failure as well, since the list may have changed then, too.
    await this.config.getLlmClient()?.setTools();
  }

  dispose(): void {
    this.unsubscribe?.();
  }

  /** The judge sees what a profile opens, and not just its name. */
  override toAutoClassifierInput(params: AgentToolParams): unknown {
    const {
      subagent_type,
      fork_turns,
      fork_tools,
      fork_profile,
      working_dir,
      prompt = '',
    } = params;
    // Found only if an invocation was created from these same params. Otherwise the input holds
    // just the profile's name.
    const profile = this.profiles.get(params);
    return {
      subagent_type,
      fork_turns,
      fork_tools,
      fork_profile,
      ...(profile && {
        fork_profile_tools: profile.tools,
        fork_profile_prompt_hint: profile.promptHint,
      }),
      working_dir,
      prompt,
    };
  }

  /**
   * Returns the text of the first conflict found, or null if the params fit together.
   */
  protected override validateToolParamValues(params: AgentToolParams): string | null {
    const { subagent_type: type, fork_turns, fork_tools, fork_profile } = params;
    const isFork = type === FORK_AGENT.name;
    // The chain yields the first value that is neither null nor undefined, so an empty fork_tools
    // list counts as given. A call with fork_turns 3 and no subagent_type is refused, as a missing
    // type is not a fork.
    if (!isFork && (fork_turns ?? fork_tools ?? fork_profile) !== undefined) {
      return `fork_turns, fork_tools and fork_profile are for subagent_type "${FORK_AGENT.name}".`;
    }
    // An empty list is truthy, and so conflicts with a profile as well.
    if (fork_tools && fork_profile) return 'Give fork_tools or fork_profile, not both.';
    if (params.name !== undefined && (isFork || params.isolation)) {
      return 'A teammate is no fork, and works in the folder of the session or in its working_dir.';
    }
    const fault = fork_tools && validateForkToolList(fork_tools);
    return fault ? `fork_tools ${fault}.` : null;
  }

  protected createInvocation(params: AgentToolParams): AgentToolInvocation {
    // A given working_dir wins over isolation: a call with both runs with the copy that lacks
    // isolation. The profile is still stored under the original params, because the classifier
    // input looks it up by those.
    const { isolation: _, ...pinned } = params;
    // Loaded before the invocation exists, so an unknown trust state or a profile that can't be
    // loaded stops the call here with an error.
    const profile = params.fork_profile ? this.loadProfile(params.fork_profile) : undefined;
    if (profile) this.profiles.set(params, profile);
    return new AgentToolInvocation(params.working_dir ? pinned : params, this.config, profile);
  }

  private loadProfile(name: string): ForkProfile {
    // Profiles come from the project's own files, so trust is checked before anything is read from
    // the project.
    if (!mayRunProjectCode(this.config.isTrustedFolder())) {
      throw new Error('Fork profiles are used only in a folder that the user trusts.');
    }
    return loadForkProfile(this.config.getProjectRoot(), name);
  }
}

/** Only the session that leads a team can start members of it. */
function leadsTeam(config: Config): boolean {
  // An agent's config is derived from that of the session, so it fails the second test even while
  // a team is active.
  return config.getActiveTeam() !== undefined && getSessionConfig(config) === config;
}

const TEAMMATE_PARAMETERS = {
  name: {
    type: 'string',
    description:
      'Starts a teammate of this name, who stays, and reports by itself: you go on at once. `subagent_type` and `working_dir` count for it, too.',
  },
  plan_first: {
    type: 'boolean',
    description: 'For a teammate: it changes nothing before you have approved its plan.',
  },
};

/**
 * The parameters that are offered in each session. Those for teammates are kept apart, since
 * additional properties are forbidden and a model without a team should not be told of them.
 */
const SCHEMA = {
  type: 'object',
  properties: {
    description: { type: 'string', description: 'The task in three to five words, for the user.' },
    prompt: {
      type: 'string',
      minLength: 1,
      description: 'The whole task, and what the agent is to answer.',
    },
    subagent_type: {
      type: 'string',
      description: `${DEFAULT_SUBAGENT_TYPE} if left out.`,
    },
    run_in_background: {
      type: 'boolean',
      description: "Go on at once. Its answer comes by itself: don't wait or ask for it.",
    },
    isolation: {
      type: 'string',
      enum: ['worktree'],
      description: "Work in a new git worktree, so that the user's files stay as they are.",
    },
    working_dir: {
      type: 'string',
      description: 'A worktree of this session to work in.',
    },
    fork_turns: {
      type: 'integer',
      minimum: 1,
      description: 'For a fork: it knows only so many of the last turns.',
    },
    fork_tools: {
      type: 'array',
      items: { type: 'string' },
      description: 'For a fork: the only tools that it may use.',
    },
    fork_profile: {
      type: 'string',
      description: "For a fork: a set of tools from the project's fork profiles.",
    },
  },
  required: ['description', 'prompt'],
  additionalProperties: false,
};

/**
 * Runs of white space in a description shrink to one space, so that each agent keeps to one line
 * of the list. The fork is added by hand after the agents given, with what sets it apart from
 * them.
 */
function describeTool(agents: readonly SubagentConfig[]): string {
  return `Starts an agent that works on a task by itself and gives you its last answer.

Types of agents:
${agents.map(({ name, description }) => `- ${name}: ${description.replaceAll(/\s+/g, ' ')}`).join('\n')}
- ${FORK_AGENT.name}: ${FORK_AGENT.description} It takes your tools and the whole conversation with it, so its prompt need only say what to do.

- Use it for a wide search, whose steps would fill this conversation, and for pieces of work that don't depend on each other: start those in one answer, and they run side by side. Not for what two or three calls of your own can do.
- Any agent but a fork sees nothing of this conversation. Say in \`prompt\` what you know already, and whether it may change files.
- Two agents must not change the same files at once, unless each has an \`isolation\`.
- The user does not see its answer: tell him what matters of it.`;
}

const logger = createDebugLogger('AGENT_TOOL');
