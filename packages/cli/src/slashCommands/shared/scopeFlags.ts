import { SettingScope } from '../../config/settings/settings.ts';
import { t } from '../../i18n/translate.ts';
import { failWith } from '../model/answers.ts';
import type { CommandContext, SlashCommandResult } from '../model/slashCommand.ts';

export interface ScopeFlags {
  scopeOverride?: 'Workspace' | 'User' | undefined;
  /** The argument without the flag. */
  remaining: string;
  hasProject: boolean;
  hasGlobal: boolean;
}

/** Reads where a choice is to be saved. A flag counts only as a whole word. */
export function parseScopeFlags(args: string): ScopeFlags {
  const hasProject = PROJECT_FLAG.test(args);
  const hasGlobal = GLOBAL_FLAG.test(args);
  if (!hasProject && !hasGlobal) return { remaining: args, hasProject, hasGlobal };
  return {
    hasProject,
    hasGlobal,
    scopeOverride: hasProject ? SettingScope.Workspace : SettingScope.User,
    remaining: args.replace(hasProject ? PROJECT_FLAG : GLOBAL_FLAG, ' ').trim(),
  };
}

export const PROJECT_FLAG = /(?:^|(?<!\s)\s+)--project(?=\s|$)\s*/;
export const GLOBAL_FLAG = /(?:^|(?<!\s)\s+)--global(?=\s|$)\s*/;

/** Why the flags can't be used here. A choice that would never count must not be reported as saved. */
export function refuseScopeFlags(
  { services: { settings }, executionPolicy }: CommandContext,
  { scopeOverride, hasProject, hasGlobal }: Omit<ScopeFlags, 'remaining'>,
  unavailable = t('Project settings are not available in this session.'),
): SlashCommandResult | undefined {
  if (hasProject && hasGlobal) {
    return failWith(t('Cannot use both --project and --global. Choose one scope flag.'));
  }
  if (scopeOverride !== SettingScope.Workspace) return undefined;
  if (executionPolicy?.allowWorkspaceSettingsWrite === false || !settings.workspaceSettingsActive) {
    return failWith(unavailable);
  }
  return settings.isTrusted
    ? undefined
    : failWith(t('Workspace is untrusted; run /trust first or use --global.'));
}
