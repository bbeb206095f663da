import { dirname } from 'node:path';
import { createDebugLogger } from '../log/debugLogger.ts';
import type { PermissionManager } from '../permissions/permissionManager.ts';
import { SkillLaunchEvent } from '../telemetry/events/interfaceEvents.ts';
import { logSkillLaunch } from '../telemetry/loggers.ts';
import { recordSkillInvocation } from '../telemetry/usage/uiTelemetry.ts';
import { ToolNames } from '../tools/base/toolNames.ts';
import { isUsable, type SkillUser } from './availableSkills.ts';
import type { SkillConfig } from './skillConfig.ts';
import {
  applySkillSideEffects,
  findSweepingRules,
  type SideEffectsHost,
} from './skillSideEffects.ts';

export type SkillLoader = SideEffectsHost & Parameters<typeof logSkillLaunch>[0];

/** Gives the text for the model, and puts into force what the skill brings along. */
export function loadSkillText(config: SkillLoader, skill: SkillConfig, promptId?: string): string {
  putSkillIntoForce(config, skill, promptId);
  return getSkillText(skill);
}

/** Only when the model really gets its text. */
export function putSkillIntoForce(
  config: SkillLoader,
  skill: SkillConfig,
  promptId?: string,
): void {
  applySkillSideEffects(config, skill);
  logSkillLaunch(config, new SkillLaunchEvent(skill.name, true, promptId));
  recordSkillInvocation(config, { skillName: skill.name, success: true });
}

export function getSkillText({ filePath, body }: SkillConfig): string {
  return buildSkillLlmContent(dirname(filePath), body);
}

/** For an agent whose definition names skills: it begins with their texts. Unknown names are left out. */
export async function loadNamedSkills(
  config: Omit<SkillLoader, 'getPermissionManager'> &
    SkillUser & {
      getSkillManager(): SkillSource | undefined;
      getPermissionManager(): SkillRules | undefined;
    },
  names: readonly string[],
): Promise<string[]> {
  const texts: string[] = [];
  for (const name of names) {
    // Nobody is asked here, and an agent must not be a way around the rules for skills.
    const call = { toolName: ToolNames.SKILL, specifier: name };
    const rules = config.getPermissionManager();
    if (rules?.findMatchingDenyRule(call) || rules?.hasMatchingAskRule(call)) {
      log.warn(`A rule of the user keeps the skill "${name}" from an agent.`);
      continue;
    }
    const skill = await config.getSkillManager()?.loadSkill(name);
    if (!skill || !isUsable(skill, config)) {
      log.warn(`The skill "${name}" of an agent is not there.`);
    } else if (findSweepingRules(config, skill).length > 0) {
      log.warn(`The skill "${name}" allows nearly anything, so an agent gets only its text.`);
      texts.push(getSkillText(skill));
    } else texts.push(loadSkillText(config, skill));
  }
  return texts;
}

type SkillRules = Pick<
  PermissionManager,
  'addSessionRule' | 'findMatchingDenyRule' | 'hasMatchingAskRule'
>;

interface SkillSource {
  loadSkill(name: string): Promise<SkillConfig | undefined>;
}

/** The instructions name files beside them, and the model needs to find those. */
export function buildSkillLlmContent(folder: string, body: string): string {
  return `The files of this skill lie in ${folder}\n\n${body}`;
}

/** The skills whose text is in a conversation. */
export class LoadedSkills {
  private readonly loaded = new Map<string, { body: string; content: string }>();

  /** A skill that has changed since is another one. */
  has({ name, body }: SkillConfig): boolean {
    return this.loaded.get(name)?.body === body;
  }

  add({ name, body }: SkillConfig, content: string): void {
    this.loaded.set(name, { body, content });
  }

  clear(): void {
    this.loaded.clear();
  }

  getNames(): ReadonlySet<string> {
    return new Set(this.loaded.keys());
  }

  getContents(): string[] {
    return [...this.loaded.values()].map(({ content }) => content);
  }
}

const log = createDebugLogger('SKILLS');
