import { SettingScope } from '../../config/settings/settings.ts';
import { t } from '../../i18n/translate.ts';
import { failWith } from '../model/answers.ts';
import type { CommandContext, SlashCommandResult } from '../model/slashCommand.ts';

export interface UiScopeFlags {
  /** Absent without a flag. */
  scope?: 'Workspace' | 'User';
  /** The arguments without the flags. */
  remaining: string;
  hasProject: boolean;
  hasGlobal: boolean;
}

/** Reads where a choice is to be saved. A flag counts only as a whole word. */
export function parseUiScopeFlags(input: string): UiScopeFlags {
  const flags: UiScopeFlags = { remaining: input, hasProject: false, hasGlobal: false };
  if (PROJECT_FLAG.test(flags.remaining)) {
    const remaining = flags.remaining.replace(PROJECT_FLAG, ' ').trim();
    Object.assign(flags, { scope: SettingScope.Workspace, remaining, hasProject: true });
  }
  if (GLOBAL_FLAG.test(flags.remaining)) {
    const remaining = flags.remaining.replace(GLOBAL_FLAG, ' ').trim();
    Object.assign(flags, { scope: SettingScope.User, remaining, hasGlobal: true });
  }
  return flags;
}

const PROJECT_FLAG = /(?:^|\s+)--project(?=\s|$)\s*/;
const GLOBAL_FLAG = /(?:^|\s+)--global(?=\s|$)\s*/;

/** Why the flags can't be used here. What would never count must not be reported as saved. */
export function validateUiScopeFlags(
  { services: { settings }, executionPolicy }: CommandContext,
  { scope, hasProject, hasGlobal }: UiScopeFlags,
): SlashCommandResult | undefined {
  if (hasProject && hasGlobal) {
    return failWith(t('Cannot use both --project and --global. Choose one scope flag.'));
  }
  if (scope !== SettingScope.Workspace) return undefined;
  if (executionPolicy?.allowWorkspaceSettingsWrite === false || !settings.workspaceSettingsActive) {
    return failWith(t('Project language settings are not available in this session.'));
  }
  return settings.isTrusted
    ? undefined
    : failWith(t('Workspace is untrusted; run /trust first or use --global.'));
}
