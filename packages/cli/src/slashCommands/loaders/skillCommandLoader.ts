import type { Config } from '@tarn-code/core/config/config';
import { isInlineModelOverrideAllowed } from '@tarn-code/core/models/inlineModelOverride';
import { isUsable } from '@tarn-code/core/skills/availableSkills';
import { getSkillText, putSkillIntoForce } from '@tarn-code/core/skills/loadedSkills';
import {
  clearSkillArgs,
  skillArgsNote,
  staleArgsWarning,
  writeSkillArgs,
} from '@tarn-code/core/skills/skillArgsFile';
import type { SkillConfig } from '@tarn-code/core/skills/skillConfig';
import { t } from '../../i18n/translate.ts';
import { failWith } from '../model/answers.ts';
import type { CommandAction, SlashCommand } from '../model/slashCommand.ts';
import type { CommandLoader } from '../registry/builtinCommands.ts';
import { ensureSignedIn } from '../shared/ensureSignedIn.ts';

/** Lets the user start the skills of the project, of extensions and his own. */
export class SkillCommandLoader implements CommandLoader {
  private readonly config: Config | undefined;

  constructor(config: Config | undefined) {
    this.config = config;
  }

  loadCommands(): Promise<SlashCommand[]> {
    return loadSkillCommands(this.config, skill => skill.level !== 'bundled');
  }
}

/** Likewise for those that come with the program. */
export class BundledSkillLoader implements CommandLoader {
  private readonly config: Config | undefined;

  constructor(config: Config | undefined) {
    this.config = config;
  }

  loadCommands(): Promise<SlashCommand[]> {
    return loadSkillCommands(this.config, skill => skill.level === 'bundled');
  }
}

async function loadSkillCommands(
  config: Config | undefined,
  isMeant: (skill: SkillConfig) => boolean,
): Promise<SlashCommand[]> {
  const skills = (await config?.getSkillManager()?.listSkills()) ?? [];
  return skills
    .filter(skill => config && isMeant(skill) && skill.userInvocable && isUsable(skill, config))
    .map(toCommand);
}

function toCommand(skill: SkillConfig): SlashCommand {
  const { name, description, level, filePath, priority, argumentHint } = skill;
  return {
    name,
    description,
    kind: 'skill',
    modelInvocable: skill.modelInvocable,
    ...(level !== 'bundled' && { source: skill.extensionName ?? level }),
    ...(priority !== undefined && { completionPriority: priority }),
    ...(argumentHint && { argumentHint }),
    skillDetail: { name, level, filePath },
    action: createAction(name),
  };
}

/**
 * What the user has typed behind the command. Some skills have programs that read it, and say so in
 * their text by "args file".
 */
function recordArguments(config: Config, { name, body }: SkillConfig, args: string): string {
  if (!args) return clearSkillArgs(config, name) ? '' : `\n${staleArgsWarning()}`;
  const path = /\bargs file\b/.test(body) ? writeSkillArgs(config, name, args) : null;
  if (path !== null) return `\n${skillArgsNote(path, args)}`;
  // What was typed earlier must not stand for this.
  clearSkillArgs(config, name);
  return `\n\n${args}`;
}

/** Gives the model what it would get by loading the skill itself, and the user's words behind it. */
function createAction(name: string): CommandAction {
  return async ({ services: { config }, ui }, args) => {
    const skill = await config?.getSkillManager()?.loadSkill(name);
    // Its file may have gone a moment ago.
    if (!config || !skill) return failWith(t('There is no skill "{{name}}" any more.', { name }));
    const { model } = skill;
    // Before that nothing is known of the models. Without a key the prompt itself says so.
    if (model) await ensureSignedIn(config).catch(() => {});
    const hasModel = model !== undefined && isInlineModelOverrideAllowed(config, model);
    if (model && !hasModel) {
      const text = t('The skill "{{name}}" is made for the model {{model}}, which is not here.', {
        name,
        model,
      });
      ui.addItem({ type: 'warning', text }, Date.now());
    }
    return {
      type: 'submit_prompt',
      content: `${getSkillText(skill)}${recordArguments(config, skill, args)}`,
      onAccepted: () => putSkillIntoForce(config, skill),
      ...(hasModel && { modelOverride: model }),
    };
  };
}
