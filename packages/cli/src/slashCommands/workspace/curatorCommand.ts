/*
 * Shows the state of the auto-skill curator and pins or unpins skills. The exported actions and
 * completions are thin wrappers that pass a flag to setPinned and completeSkill, so both
 * directions share one path. Changes go through mutationGuard first, while reading the status does
 * not. The status is read afresh from the project root for each report and completion, and nothing
 * is kept between calls.
 */
import type { Config } from '@tarn-code/core/config/config';
import {
  type CuratedSkill,
  type CuratorStatus,
  getAutoSkillCuratorStatus,
  setAutoSkillPinned,
} from '@tarn-code/core/skills/curator/autoSkillCurator';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import { failWith, inform } from '../model/answers.ts';
import type {
  CommandAction,
  CommandCompletion,
  CommandContext,
  SlashCommandResult,
} from '../model/slashCommand.ts';

export const curatorStatus: CommandAction = async ({ services: { config } }) => {
  if (!config) return failWith(t('Config not loaded.'));
  try {
    return inform(formatStatus(await getAutoSkillCuratorStatus(config.getProjectRoot())));
  } catch (error) {
    const message = getErrorMessage(error);
    return failWith(t('Failed to read auto-skill curator status: {{message}}', { message }));
  }
};

export const pinSkill: CommandAction = (context, name) => setPinned(context, name, true);

export const unpinSkill: CommandAction = (context, name) => setPinned(context, name, false);

/**
 * Offers what can still be pinned, hence the skills whose flag is false; its counterpart below
 * offers the pinned ones.
 */
export const completeUnpinned: CommandCompletion = (context, typed) =>
  completeSkill(context, typed, false);

export const completePinned: CommandCompletion = (context, typed) =>
  completeSkill(context, typed, true);

export function formatStatus(status: CuratorStatus): string {
  const { lastRunAt, active, stale, archived } = status;
  // Archived skills are not looked at here. A stale skill that is pinned appears in both the stale
  // and the pinned section.
  const pinned = [...active, ...stale].filter(skill => skill.pinned);
  return [
    t('Auto-skill curator'),
    t('Last run: {{time}}', { time: lastRunAt ?? t('never') }),
    t('Active: {{count}}', { count: String(active.length) }),
    t('Stale: {{count}}', { count: String(stale.length) }),
    t('Archived: {{count}}', { count: String(archived.length) }),
    ...formatSection(t('Stale skills:'), stale),
    ...formatSection(t('Pinned skills:'), pinned),
    ...formatSection(t('Archived skills:'), archived),
  ].join('\n');
}

/** Gives why nothing may be changed. */
export function mutationGuard(config: Config): SlashCommandResult | undefined {
  if (config.isSafeMode()) {
    return failWith(t('Auto-skill curator changes are disabled in safe mode.'));
  }
  // Compared with true on purpose: an undecided trust is refused just like a denied one.
  if (config.isTrustedFolder() === true) return undefined;
  return failWith(
    t(
      'Auto-skill curator changes are only available in trusted workspaces. Trust this folder via `/trust` and try again.',
    ),
  );
}

function formatSection(title: string, skills: readonly CuratedSkill[]): string[] {
  // Without skills the title is left out too. Otherwise the leading empty string becomes a blank
  // line before the section once the lines are joined.
  if (skills.length === 0) return [];
  return ['', title, ...skills.map(skill => `  ${getDisplayName(skill)}`)];
}

/** Its folder is what the other commands ask for. */
function getDisplayName({ skillName, directoryName }: CuratedSkill): string {
  // A skill "Review" in the folder "review-1" is shown as "Review (review-1)"; where both are
  // equal, the name is given once.
  return skillName === directoryName ? skillName : `${skillName} (${directoryName})`;
}

async function setPinned(
  { services: { config } }: CommandContext,
  args: string,
  pinned: boolean,
): Promise<SlashCommandResult> {
  if (!config) return failWith(t('Config not loaded.'));
  // Has to come before the write, since setAutoSkillPinned is called below without any further
  // look at safe mode or trust.
  const refusal = mutationGuard(config);
  if (refusal) return refusal;
  const name = args.trim();
  try {
    await setAutoSkillPinned(config.getProjectRoot(), name, pinned);
  } catch (error) {
    return failWith(getErrorMessage(error));
  }
  return inform(
    pinned
      ? t('{{name}} is pinned: it stays, however long it is not used.', { name })
      : t('{{name}} is not pinned any more.', { name }),
  );
}

async function completeSkill(
  { services: { config } }: CommandContext,
  typed: string,
  isPinned: boolean,
) {
  if (!config) return [];
  // Archived skills are not offered for either command.
  const { active, stale } = await getAutoSkillCuratorStatus(config.getProjectRoot());
  // What was typed is matched, case included, against the folder name, and that name is also the
  // value filled in. The skill name only serves as the description.
  return [...active, ...stale]
    .filter(({ pinned, directoryName }) => pinned === isPinned && directoryName.startsWith(typed))
    .map(({ directoryName, skillName }) => ({ value: directoryName, description: skillName }));
}
