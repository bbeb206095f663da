/*
 * Lists the skills by level, and switches single ones on or off. A switch is written to the
 * disabled list of one settings scope; then the merged list goes to the config, the skill manager
 * is told, and the commands are reloaded, in that order. Because another scope may hold the same
 * name, switching on is checked once more at the end. The completions take disabled names from the
 * settings and enabled ones from the manager.
 */
import type { SkillLevel } from '@tarn-code/core/skills/skillConfig';
import type { SkillFacts, SkillHindrance } from '@tarn-code/core/skills/skillFacts';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import { type LoadedSettings, SettingScope } from '../../config/settings/settings.ts';
import { t } from '../../i18n/translate.ts';
import { makeVisibleLine } from '../../text/visibleText.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction, CommandCompletion, CommandContext } from '../model/slashCommand.ts';
import { buildHigherDisabled, namesFromScope, normalizeNames } from '../shared/higherDisabled.ts';
import { chooseSkillScope, switchSkills } from '../shared/skillSwitches.ts';

/** Lists the skills, with the reason where the model is not told of one. */
export const skills: CommandAction = async ({ services: { config, settings } }, args) => {
  if (args.trim()) return failWith(t('Usage: /skills [enable | disable] <name>'));
  const manager = config?.getSkillManager();
  if (!config || !manager) return failWith(t('Config not loaded.'));
  const { listSkillFacts } = await import('@tarn-code/core/skills/skillFacts');
  const facts = await listSkillFacts(manager, config);
  const { scopeOf } = buildHigherDisabled(settings);
  // A level without skills gives an empty list, which `flatMap` drops, so no title stands alone.
  const groups = LEVELS.flatMap(level => {
    const lines = facts
      .filter(fact => fact.level === level)
      .map(fact => formatFact(fact, scopeOf(fact.name)));
    return lines.length > 0 ? [[`${getLevelTitle(level)}:`, ...lines].join('\n')] : [];
  });
  const errors = [...manager.getParseErrors()].map(([path, { message }]) =>
    makeVisibleLine(`  ${path}: ${message}`),
  );
  if (errors.length > 0) groups.push([`${t('Files that can not be used')}:`, ...errors].join('\n'));
  return inform(groups.join('\n\n') || t('There is nothing here yet.'));
};

export const enableSkill: CommandAction = (context, name) => switchSkill(context, name, true);

export const disableSkill: CommandAction = (context, name) => switchSkill(context, name, false);

/**
 * Taken from the settings and not from the manager, so a name is offered even when no skill has it
 * any more. The comparison heeds upper and lower case.
 */
export const completeDisabledSkill: CommandCompletion = async ({ services: { settings } }, typed) =>
  (settings.merged.skills?.disabled ?? []).filter(name => name.startsWith(typed));

/**
 * Without a config or a manager nothing is offered.
 */
export const completeEnabledSkill: CommandCompletion = async ({ services: { config } }, typed) => {
  const known = (await config?.getSkillManager()?.listSkills()) ?? [];
  return known
    .filter(skill => config?.isSkillEnabled(skill) && skill.name.startsWith(typed))
    .map(({ name, description }) => ({ value: name, description }));
};

/**
 * Also the order in which the groups are shown.
 */
const LEVELS: readonly SkillLevel[] = ['project', 'user', 'extension', 'bundled'];
const MAX_DESCRIPTION = 100;

async function switchSkill(
  { services: { config, settings }, ui }: CommandContext,
  args: string,
  isOn: boolean,
) {
  const name = args.trim();
  const manager = config?.getSkillManager();
  if (!config || !manager) return failWith(t('Config not loaded.'));
  // The normalised form serves only to compare. The messages and the write get the name as it was
  // typed, without the blanks around it.
  const [wanted = ''] = normalizeNames([name]);
  // A name that is on the list passes even if its skill is gone; otherwise it could not be taken
  // off again.
  const isListed = normalizeNames(settings.merged.skills?.disabled ?? []).includes(wanted);
  const isKnown = (await manager.listSkills()).some(skill => skill.name.toLowerCase() === wanted);
  if (!name || !(isKnown || isListed))
    return failWith(t('There is no skill "{{name}}".', { name }));
  try {
    writeDisabled(
      settings,
      chooseSkillScope(settings, config.isTrustedFolder() === true),
      name,
      isOn,
    );
    // Read again after the write, and set before the manager and the commands are refreshed, so
    // that the new list is in place by then.
    config.disabledSkillNames = settings.merged.skills?.disabled ?? [];
    // The next thing typed may be the name of this very skill.
    manager.suppressNextSlashReload();
    await manager.notifyConfigChanged();
    await ui.reloadCommands();
  } catch (error) {
    return failWith(getErrorMessage(error));
  }
  if (!isOn) return inform(t('The skill "{{name}}" is switched off.', { name }));
  // Worked out anew after the write. Only one scope was changed, so if another still holds the
  // name, the answer is a failure with the reason, although the write went through.
  const holder = buildHigherDisabled(settings).scopeOf(name);
  return holder
    ? failWith(
        t('The skill "{{name}}" stays off: {{reason}}', { name, reason: describeOff(holder) }),
      )
    : inform(t('The skill "{{name}}" is switched on.', { name }));
}

function writeDisabled(
  settings: LoadedSettings,
  scope: SettingScope,
  name: string,
  isOn: boolean,
): void {
  // Other sessions write too.
  settings.reloadScopeFromDisk(scope);
  // Starts from the names of this scope alone. The merged list would copy the entries of other
  // scopes into it.
  const disabled = switchSkills(namesFromScope(settings, scope), [name], isOn);
  // A failed write has to throw, so that `switchSkill` reports it and does not go on to announce
  // success.
  settings.setValue(scope, 'skills.disabled', disabled, undefined, { throwOnWriteFailure: true });
}

function formatFact(fact: SkillFacts, holder: SettingScope | undefined): string {
  const { name, description, extensionName, hindrance } = fact;
  const origin = extensionName ? ` [${extensionName}]` : '';
  const reason = hindrance ? ` (${describeHindrance(hindrance, holder)})` : '';
  // Only the first line of a description is used, since each skill gets one row.
  const [firstLine = ''] = description.split('\n', 1);
  return makeVisibleLine(`  ${name}${origin}${reason} - ${cutText(firstLine, MAX_DESCRIPTION)}`);
}

/**
 * The holder matters only for a skill that is switched off; the other kinds carry their own
 * details.
 */
function describeHindrance(hindrance: SkillHindrance, holder: SettingScope | undefined): string {
  switch (hindrance.kind) {
    case 'switched_off':
      return describeOff(holder);
    case 'hidden':
      return t('hidden by the one under "{{level}}"', {
        level: getLevelTitle(hindrance.by),
      });
    case 'missing_tools':
      return t('needs tools that are not here: {{tools}}', { tools: hindrance.tools.join(', ') });
    case 'unused_paths':
      return t('offered when the agent uses {{paths}}', { paths: hindrance.paths.join(', ') });
    case 'for_user_only':
      return t('only you can start it');
  }
}

/**
 * Without a known scope the reason names no place.
 */
function describeOff(holder: SettingScope | undefined): string {
  switch (holder) {
    case undefined:
      return t('switched off');
    case SettingScope.User:
      return t('switched off in your own settings');
    default:
      return t('switched off in the settings of this computer');
  }
}

/**
 * Serves as the heading of a group and inside the reason for a hidden skill, so the reason names a
 * heading the reader can find in the list.
 */
function getLevelTitle(level: SkillLevel): string {
  switch (level) {
    case 'project':
      return t('Skills of the project');
    case 'user':
      return t('Your skills');
    case 'extension':
      return t('Skills of extensions');
    case 'bundled':
      return t('Skills of tarn');
  }
}
