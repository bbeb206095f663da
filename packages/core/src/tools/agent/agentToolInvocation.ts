/*
 * Runs one request of the model to start an agent and turns whatever comes of it into a tool
 * result. `execute` looks for a refusal, then for the agent's definition, and then takes one of
 * two ways: a request with a `name` adds a teammate, and one without launches an agent that is
 * either waited for or left in the background. The display is made before the first step, so
 * refusals and errors are shown through it as well. The helpers report trouble by throwing, and
 * the one catch in `execute` makes a failed result of it.
 */
import { DEFAULT_SUBAGENT_TYPE, FORK_AGENT } from '../../agents/definitions/builtinAgents.ts';
import type { SubagentConfig } from '../../agents/definitions/subagentConfig.ts';
import { type AgentOutcome, describeWorktree } from '../../agents/runtime/agentOutcome.ts';
import type { AgentLaunch } from '../../agents/runtime/launchAgent.ts';
import type { Config } from '../../config/config.ts';
import { isRegisteredWorktree } from '../../git/worktrees/agentWorktrees.ts';
import { isInForkExecution } from '../../runtime/asyncContexts.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { resolvePath } from '../../utils/paths/paths.ts';
import { BaseToolInvocation, type OutputCallback } from '../base/toolBase.ts';
import type { ToolResult } from '../base/toolTypes.ts';
import { AgentDisplay } from './agentDisplay.ts';
import type { ForkProfile } from './forkProfiles.ts';

export interface AgentToolParams {
  description: string;
  prompt: string;
  subagent_type?: string;
  run_in_background?: boolean;
  isolation?: 'worktree';
  working_dir?: string;
  fork_turns?: number;
  fork_tools?: string[];
  fork_profile?: string;
  /** There for a member of the team that the session leads. */
  name?: string;
  plan_first?: boolean;
}

/** Why no agent is started, and what the model is to do instead. */
interface Refusal {
  guidance: string;
  terminateReason: string;
}

export class AgentToolInvocation extends BaseToolInvocation<AgentToolParams> {
  private readonly config: Config;
  /**
   * Matters for a fork alone: its tools take the place of `fork_tools`, and its hint goes along
   * with the prompt.
   */
  private readonly profile: ForkProfile | undefined;
  /**
   * Read when the launch is described, so `setCallId` has to run before `execute` for the agent to
   * be tied to this call.
   */
  private callId: string | undefined;

  /**
   * The spread makes a new object, so the caller's parameters stay as they were when the default
   * type is filled in.
   */
  constructor(params: AgentToolParams, config: Config, profile: ForkProfile | undefined) {
    // Rules about this type hold also where the model names none.
    super({ ...params, subagent_type: params.subagent_type || DEFAULT_SUBAGENT_TYPE });
    this.config = config;
    this.profile = profile;
  }

  setCallId(callId: string): void {
    this.callId = callId;
  }

  getDescription(): string {
    return `${this.params.name ?? this.type}: ${this.params.description}`;
  }

  async execute(signal: AbortSignal, updateOutput?: OutputCallback): Promise<ToolResult> {
    const { config } = this;
    const isBackgrounded = this.params.run_in_background === true;
    const display = new AgentDisplay(this.type, this.params, updateOutput);
    try {
      const refusal = await this.findRefusal();
      if (refusal)
        return createAgentFailure(
          refusal.guidance,
          display.show('failed', refusal.terminateReason),
        );
      const definition = await this.findDefinition();
      display.definition = definition;
      // Compared with `undefined` so that the presence of the name decides, not its content. This
      // way ends here and never reaches `launchAgent`.
      if (this.params.name !== undefined) {
        const text = await this.addTeammate(definition, this.params.name);
        return { llmContent: text, returnDisplay: display.show('background') };
      }
      // Most sessions describe the tool and never use it.
      const { launchAgent } = await import('../../agents/runtime/launchAgent.ts');
      // The signal and the display are handed over only if this call waits for the agent. With a
      // background agent the call returns at once, so an abort of it is not passed on through this
      // signal.
      const { entry, end, isWaiting } = await launchAgent(config, {
        ...(await this.describeLaunch(definition)),
        ...(!isBackgrounded && { signal, onStart: agent => display.follow(agent) }),
      });
      // `end` is awaited within the try, so a rejection also becomes a failed result instead of
      // leaving `execute`. For a background agent only the id is reported here.
      if (!isBackgrounded) return this.describeResult(await end, display);
      const beginning = isWaiting
        ? 'As many agents as may work at once do so already. This one begins by itself when one of them has ended'
        : 'The agent is started in the background';
      return {
        llmContent: `${beginning}, task_id: ${entry.agentId}. Its result comes by itself; go on with other work, or end your turn.`,
        returnDisplay: display.show('background'),
      };
    } catch (error) {
      const message = getErrorMessage(error);
      return createAgentFailure(message, display.show('failed', message));
    }
  }

  private async addTeammate(definition: SubagentConfig, wantedName: string): Promise<string> {
    const team = this.config.getActiveTeam();
    if (!team) throw new Error('There is no team that it could join.');
    const { prompt: task, plan_first: planFirst = false } = this.params;
    // The answer uses the name that the team gives back, which need not be the one asked for.
    const { name } = await team.spawnTeammate({
      name: wantedName,
      definition,
      task,
      planFirst,
      workingDirectory: this.findWorkingDirectory(),
    });
    return `${name} is at work. Its report comes by itself; go on with other work, or end your turn.`;
  }

  private get type(): string {
    return this.params.subagent_type ?? DEFAULT_SUBAGENT_TYPE;
  }

  /**
   * The first rule that applies decides what the model is told, and `undefined` means that the
   * request may go on. The fork check comes first and needs no import, so a fork is refused before
   * the module for the other two is loaded.
   */
  private async findRefusal(): Promise<Refusal | undefined> {
    const { config } = this;
    if (isInForkExecution()) {
      const guidance = 'You are a fork, and a fork starts no agents. Do the work yourself.';
      return { guidance, terminateReason: 'fork_containment' };
    }
    const { agentPlaceOf, canStartAgents } = await import('../../agents/runtime/equipAgent.ts');
    if (!canStartAgents(config)) {
      const guidance = 'No further agent can be started from here. Do the work yourself.';
      return { guidance, terminateReason: 'max_subagent_depth' };
    }
    // At depth 0 a background agent is allowed. At depth 1 the same request is refused, but passes
    // once `run_in_background` is left out.
    if (this.params.run_in_background && agentPlaceOf.get(config).depth > 0) {
      const guidance =
        'An agent can start others only if it waits for them. Leave out run_in_background.';
      return { guidance, terminateReason: 'nested_background' };
    }
    return undefined;
  }

  /**
   * Asks the manager twice, with a refresh of its cache between, and fails with the list of known
   * names so that the model can choose another. If there is no manager, each `?.` gives
   * `undefined` and the list holds only the fork.
   */
  private async findDefinition(): Promise<SubagentConfig> {
    // Hands out the very object, not a copy, because `describeLaunch` recognizes a fork by
    // identity. Being tested first, the fork's name can't be taken over by a definition from the
    // manager.
    if (this.type === FORK_AGENT.name) return FORK_AGENT;
    const manager = this.config.getSubagentManager();
    const definition = await manager?.findSubagentByName(this.type);
    if (definition) return definition;
    // Its file may have been written a moment ago, also by the model itself.
    await manager?.refreshCache();
    const added = await manager?.findSubagentByName(this.type);
    if (added) return added;
    const names = ((await manager?.listSubagents()) ?? []).map(({ name }) => name);
    const known = [...names, FORK_AGENT.name].join(', ');
    throw new Error(`There is no agent "${this.type}". There are: ${known}.`);
  }

  private async describeLaunch(definition: SubagentConfig): Promise<AgentLaunch> {
    const { description, prompt, isolation, fork_turns: turns, fork_tools: tools } = this.params;
    const { config, profile } = this;
    // The fork module is loaded only for a fork. Since `??` is used, a profile with an empty tool
    // list still overrides `fork_tools`; those count only when there is no profile.
    const fork =
      definition === FORK_AGENT
        ? (await import('../../agents/fork/forkStart.ts')).createForkStart(config, {
            directive: prompt,
            turns,
            tools: profile?.tools ?? tools,
            promptHint: profile?.promptHint,
          })
        : undefined;
    return {
      definition,
      description,
      prompt,
      fork,
      isolation,
      toolUseId: this.callId,
      isBackgrounded: this.params.run_in_background === true,
      workingDirectory: this.findWorkingDirectory(),
    };
  }

  /**
   * Resolves the wish against the target folder and returns the same resolved path that was
   * checked, so a relative `working_dir` can't mean one folder in the check and another in the
   * launch. An unregistered folder throws, which stops both a launch and a new teammate.
   */
  private findWorkingDirectory(): string | undefined {
    const { working_dir: wanted } = this.params;
    if (!wanted) return undefined;
    const folder = resolvePath(this.config.getTargetDir(), wanted);
    if (isRegisteredWorktree(this.config, folder)) return folder;
    throw new Error(
      `working_dir must be a worktree that was made or entered in this session: ${folder}`,
    );
  }

  /**
   * `GOAL` is the only mode that counts as success; the others give a result with an error. A
   * cancelled agent without a message but with the text `abc` yields "The agent did not finish:
   * cancelled", followed by its last words. The worktree is described in both cases, so the model
   * learns where changes lie even after a failure.
   */
  private describeResult(outcome: AgentOutcome, display: AgentDisplay): ToolResult {
    const { terminateMode, text, message, worktree } = outcome;
    const place = worktree ? `\n\n${describeWorktree(worktree)}` : '';
    if (terminateMode === 'GOAL') {
      return {
        llmContent: `${text || 'The agent has ended without a word.'}${place}`,
        returnDisplay: display.show('completed'),
      };
    }
    const reason = message ?? terminateMode.toLowerCase();
    const said = text ? `\n\nIts last words:\n${text}` : '';
    const status = terminateMode === 'CANCELLED' ? 'cancelled' : 'failed';
    return createAgentFailure(
      `The agent did not finish: ${reason}${said}${place}`,
      display.show(status, reason),
    );
  }
}

/**
 * The same message goes to the model as content and into `error`, which marks the result as
 * failed.
 */
function createAgentFailure(
  message: string,
  returnDisplay: ToolResult['returnDisplay'],
): ToolResult {
  return { llmContent: message, returnDisplay, error: { message } };
}
