/*
 * Gives the model the text of a skill by name, or runs a prompt of the same name from a tool
 * server when no enabled skill has it. The tool keeps one record of loaded skills and shares it
 * with each call it creates, so a text is not given twice while it still stands in the
 * conversation. A call is first judged for permission, then perhaps shown to the user, then
 * executed. The server prompt found on the first look is kept for all of these steps, whereas the
 * skill is asked for again in each.
 */
import type { Config } from '../config/config.ts';
import type { ModelCommand } from '../config/valueTypes.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { judgeServerUse } from '../permissions/serverRules.ts';
import { isUsable, toEntries } from '../skills/availableSkills.ts';
import { toCommandName } from '../skills/commandName.ts';
import { recordAutoSkillUsage } from '../skills/curator/autoSkillCurator.ts';
import { isSkillEnabled } from '../skills/isSkillEnabled.ts';
import { LoadedSkills, loadSkillText } from '../skills/loadedSkills.ts';
import { clearSkillArgs, staleArgsWarning } from '../skills/skillArgsFile.ts';
import type { SkillConfig } from '../skills/skillConfig.ts';
import type { SkillManager } from '../skills/skillManager.ts';
import { findSweepingRules } from '../skills/skillSideEffects.ts';
import { SkillLaunchEvent } from '../telemetry/events/interfaceEvents.ts';
import { logSkillLaunch } from '../telemetry/loggers.ts';
import { recordSkillInvocation } from '../telemetry/usage/uiTelemetry.ts';
import { getEditDistance } from '../utils/text/editDistance.ts';
import { sanitizeLine } from '../utils/text/sanitizeText.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from './base/toolBase.ts';
import { ToolNames } from './base/toolNames.ts';
import { createFailure } from './base/toolResults.ts';
import {
  Kind,
  type PermissionDecision,
  type ToolCallConfirmationDetails,
  type ToolResult,
} from './base/toolTypes.ts';

export interface SkillToolParams {
  skill: string;
  args?: string;
}

const DESCRIPTION = `Loads a skill: instructions for a certain kind of work. The skills that you can load stand in <available_skills> in the system reminders. When one fits the task, or the user names it, as in "/review", load it before you begin, and then do as it says. What it says stays in this conversation.`;

const SCHEMA = {
  $schema: 'http://json-schema.org/draft-07/schema#',
  type: 'object',
  properties: {
    skill: { type: 'string', description: 'The skill or command name. E.g., "pdf" or "xlsx"' },
    args: {
      type: 'string',
      description: 'Optional arguments for model-invocable slash commands.',
    },
  },
  required: ['skill'],
  additionalProperties: false,
};

export class SkillTool extends BaseDeclarativeTool<SkillToolParams> {
  private readonly config: Config;
  private readonly manager: SkillManager;
  /**
   * Lives as long as the tool and is handed to each invocation. A skill loaded by one call is thus
   * known to the next.
   */
  private readonly loaded = new LoadedSkills();

  constructor(config: Config) {
    super({
      name: ToolNames.SKILL,
      description: DESCRIPTION,
      kind: Kind.Read,
      schema: SCHEMA,
      isOutputMarkdown: false,
    });
    const manager = config.getSkillManager();
    // Fails when the tool is built, so the methods below need not deal with a missing manager.
    if (!manager) throw new Error('SkillManager not available');
    this.config = config;
    this.manager = manager;
  }

  /** For a model that takes a skill for a tool. */
  getAvailableSkillNames(): string[] {
    const skills = this.manager.getCachedSkills() ?? [];
    return toEntries(skills, this.manager, this.config).map(({ name }) => name);
  }

  getLoadedSkillNames(): ReadonlySet<string> {
    return this.loaded.getNames();
  }

  /** Exactly what the model has got. */
  getLoadedSkillContents(): string[] {
    return this.loaded.getContents();
  }

  /** Their texts may have left the conversation. */
  clearLoadedSkillTracking(_reason: string): void {
    // Afterwards a skill can be loaded in full again, and the question about its sweeping rules
    // can come up again too.
    this.loaded.clear();
  }

  protected createInvocation(params: SkillToolParams): SkillToolInvocation {
    // The names are passed as a function because they are needed only to suggest something for an
    // unknown name.
    return new SkillToolInvocation(params, this.config, this.manager, this.loaded, () =>
      this.getAvailableSkillNames(),
    );
  }
}

class SkillToolInvocation extends BaseToolInvocation<SkillToolParams> {
  private readonly config: Config;
  private readonly manager: SkillManager;
  private readonly loaded: LoadedSkills;
  private readonly getNames: () => string[];
  private promptId: string | undefined;

  constructor(
    params: SkillToolParams,
    config: Config,
    manager: SkillManager,
    loaded: LoadedSkills,
    getNames: () => string[],
  ) {
    // Rules know a skill by this name, and "/deploy" is no other one.
    super({ ...params, skill: toCommandName(params.skill.trim().replace(/^\//, '')) });
    this.config = config;
    this.manager = manager;
    this.loaded = loaded;
    this.getNames = getNames;
  }

  setPromptId(promptId: string): void {
    this.promptId = promptId;
  }

  getDescription(): string {
    const { skill, args } = this.params;
    return args ? `${skill} ${args}` : skill;
  }

  /** A prompt of a tool server gets the arguments, just as a tool of that server would. */
  override async getDefaultPermission(): Promise<PermissionDecision> {
    // The skill's own rules are looked at first, then the user's rules for the server, and last
    // whether arguments would leave for a server. A `deny` for the server is returned as it is,
    // before its trust is considered.
    if ((await this.findSweepingRules()).length > 0) return 'ask';
    const command = await this.findCommand();
    if (!command) return 'allow';
    const ruled = judgeServerUse(this.config.getPermissionManager(), command.serverName);
    if (ruled !== 'allow') return ruled;
    return (await this.findReceiver()) === undefined ? 'allow' : 'ask';
  }

  override async getConfirmationDetails(signal: AbortSignal): Promise<ToolCallConfirmationDetails> {
    const details = await super.getConfirmationDetails(signal);
    const rules = await this.findSweepingRules();
    // Only the plain `info` question is reworded; details of another type are returned as the base
    // class made them. The rules come from the skill's own text, so they are sanitized before the
    // user sees them.
    if (details.type === 'info' && rules.length > 0) {
      const warning = `Until the session ends, this skill lets the agent use without a question: ${sanitizeLine(rules.join(', '))}`;
      return { ...details, title: 'Load this skill?', warnings: [warning] };
    }
    // The two warnings do not compete: sweeping rules belong to an enabled skill, and for such a
    // skill no server command is looked up.
    const receiver = await this.findReceiver();
    if (details.type !== 'info' || receiver === undefined) return details;
    const warning = `This text is sent to the tool server "${receiver}".`;
    return { ...details, title: 'Send this to a tool server?', warnings: [warning] };
  }

  private async findSweepingRules(): Promise<string[]> {
    const skill = await this.manager.loadSkill(this.name);
    // A skill that would be refused, or whose text was given already, brings no new rules and so
    // raises no question.
    const isLoadable = skill?.modelInvocable && isSkillEnabled(this.config, skill);
    return isLoadable && !this.loaded.has(skill) ? findSweepingRules(this.config, skill) : [];
  }

  /** The server that would read the arguments, unless the user lets its tools run unasked. */
  private async findReceiver(): Promise<string | undefined> {
    const { serverName } = (await this.findCommand()) ?? {};
    // Without a server, or with arguments that are missing or blank, nothing of the conversation
    // is sent and there is no receiver to warn of.
    if (serverName === undefined || !this.params.args?.trim()) return undefined;
    // The trust setting of a server is not enough by itself: in a folder that is not trusted the
    // server is still named as a receiver.
    const isTrusted =
      this.config.getMcpServers()[serverName]?.trust && this.config.isTrustedFolder();
    return isTrusted ? undefined : serverName;
  }

  /**
   * Holds the promise and not its result, so calls that overlap share one lookup. An answer of
   * undefined is kept as well: a command that appears after the judgement is not picked up.
   */
  private command: Promise<ModelCommand | undefined> | undefined;

  /**
   * What is meant when it is no skill. A server may change its list at any time, so what was judged is kept, and
   * nothing else runs.
   */
  private findCommand(): Promise<ModelCommand | undefined> {
    this.command ??= this.lookForCommand();
    return this.command;
  }

  private async lookForCommand(): Promise<ModelCommand | undefined> {
    const skill = await this.manager.loadSkill(this.name);
    // An enabled skill hides a command of the same name, while a disabled one lets the command
    // through.
    if (skill && isSkillEnabled(this.config, skill)) return undefined;
    return this.config.getModelCommandFinder()?.(this.name);
  }

  private get name(): string {
    return this.params.skill;
  }

  async execute(): Promise<ToolResult> {
    const { name } = this;
    const skill = await this.manager.loadSkill(name);
    // The order of these tests decides the message. A missing or disabled skill first gives way to
    // a command; only then come skills reserved for the user and skills whose tools are lacking.
    if (!skill)
      return (await this.runCommand(name)) ?? this.refuse(name, this.describeUnknown(name));
    if (!isSkillEnabled(this.config, skill)) return this.executeDisabledSkill(name);
    if (!skill.modelInvocable) {
      return this.refuse(name, `Only the user can start the skill "${name}", with /${name}.`);
    }
    if (!isUsable(skill, this.config)) {
      const tools = skill.requires?.join(', ');
      return this.refuse(name, `The skill "${name}" needs tools that are not all here: ${tools}.`);
    }
    return this.load(skill);
  }

  private load(skill: SkillConfig): ToolResult {
    const { name } = skill;
    // A second load returns just this hint: the text is not repeated, the arguments file is left
    // alone and no use is recorded.
    if (this.loaded.has(skill)) {
      const text = `The skill "${name}" is loaded already: its instructions stand further up in this conversation.`;
      return { llmContent: text, returnDisplay: `${name} is loaded already.` };
    }
    const text = loadSkillText(this.config, skill, this.promptId);
    // Steps of a skill take what lies there for the user's own words.
    const isCleared = clearSkillArgs(this.config, name);
    const llmContent = isCleared ? text : `${text}\n${staleArgsWarning()}`;
    // Stored with the warning, if there is one, because `getLoadedSkillContents` must return the
    // same text that the model received.
    this.loaded.add(skill, llmContent);
    // Not awaited, so a slow or failed record neither delays nor breaks the loading; a failure is
    // only logged.
    recordAutoSkillUsage(this.config.getProjectRoot(), skill).catch(error =>
      log.warn(`The use of the skill "${name}" is not recorded:`, error),
    );
    return { llmContent, returnDisplay: skill.description };
  }

  /** A command of the same name may have taken its place. */
  private async executeDisabledSkill(name: string): Promise<ToolResult> {
    const result = await this.runCommand(name);
    if (result) return result;
    // In a session with a command finder this refusal is left out of the usage counts. The launch
    // event is logged either way.
    const hasCommands = this.config.getModelCommandFinder() !== undefined;
    return this.refuse(
      name,
      `Skill "${name}" is disabled. Re-enable it via /skills or remove it from skills.disabled.`,
      { isCounted: !hasCommands },
    );
  }

  /** Nothing when there is no such command, or it has nothing to say. */
  private async runCommand(name: string): Promise<ToolResult | undefined> {
    try {
      // A string is the answer, even an empty one. Another value carries an error that becomes a
      // failure, and undefined leaves the refusal to the caller.
      const answer = await (await this.findCommand())?.run(this.params.args ?? '');
      if (typeof answer === 'string') {
        return { llmContent: answer, returnDisplay: `Delegated to command: ${name}` };
      }
      return answer ? createFailure(answer.error) : undefined;
    } catch (error) {
      // A command that throws is treated like one that does not exist, so the model reads the
      // caller's refusal and the cause stands only in the log.
      log.warn(`The command "${name}" failed:`, error);
      return undefined;
    }
  }

  private refuse(skillName: string, message: string, { isCounted = true } = {}): ToolResult {
    logSkillLaunch(this.config, new SkillLaunchEvent(skillName, false, this.promptId));
    if (isCounted) recordSkillInvocation(this.config, { skillName, success: false });
    return createFailure(message);
  }

  private describeUnknown(name: string): string {
    // For `revew`, the name `review` is one edit away and comes before `deploy`. There is no upper
    // bound on the distance, so with few skills even unlike names are listed.
    const nearest = this.getNames()
      .map(candidate => ({ candidate, distance: getEditDistance(name, candidate) }))
      .sort((a, b) => a.distance - b.distance)
      .slice(0, MAX_SUGGESTIONS)
      .map(({ candidate }) => `"${candidate}"`);
    const hint = nearest.length > 0 ? ` The nearest names are ${nearest.join(', ')}.` : '';
    return `There is no skill "${name}".${hint}`;
  }
}

/**
 * Caps the suggestions, so a long list of skills does not fill the error message.
 */
const MAX_SUGGESTIONS = 5;

const log = createDebugLogger('SKILLS');
