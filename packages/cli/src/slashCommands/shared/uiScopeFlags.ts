import { SettingScope } from '../../config/settings/settings.ts';
import { t } from '../../i18n/translate.ts';
import type { CommandContext, SlashCommandResult } from '../model/slashCommand.ts';
import { GLOBAL_FLAG, PROJECT_FLAG, refuseScopeFlags } from './scopeFlags.ts';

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

/** Why the flags can't be used for a language. */
export function validateUiScopeFlags(
  context: CommandContext,
  { scope: scopeOverride, hasProject, hasGlobal }: UiScopeFlags,
): SlashCommandResult | undefined {
  const unavailable = t('Project language settings are not available in this session.');
  return refuseScopeFlags(context, { scopeOverride, hasProject, hasGlobal }, unavailable);
}
