import { t } from '../../i18n/translate.ts';
import type { SlashCommand } from '../model/slashCommand.ts';
import { ALL_MODES, getEffectiveSupportedModes } from '../model/supportedModes.ts';

/** Where commands come from, as the help groups them. */
export interface CommandSourceGroup {
  key: 'built-in' | 'user' | 'project' | 'extension' | 'skill' | 'mcp';
  title: string;
  /** The lowest comes first, and keeps its names. */
  order: number;
}

export function getCommandSourceGroup({
  kind,
  source,
}: Pick<SlashCommand, 'kind' | 'source'>): CommandSourceGroup {
  switch (kind) {
    case 'built-in':
      return { key: 'built-in', title: t('Built-in commands'), order: 0 };
    case 'skill':
      return { key: 'skill', title: t('Skills'), order: 40 };
    case 'mcp-prompt':
      return { key: 'mcp', title: t('MCP prompts'), order: 50 };
    case 'file':
      if (source === 'user') return { key: 'user', title: t('User commands'), order: 10 };
      if (source === 'project') return { key: 'project', title: t('Project commands'), order: 20 };
      return { key: 'extension', title: t('Extension commands'), order: 30 };
  }
}

/** "[github]" for a command of that server or extension; nothing for our own. */
export function getCommandSourceBadge({
  kind,
  source,
  sourceLabel,
}: Pick<SlashCommand, 'kind' | 'source' | 'sourceLabel'>): string {
  const label = kind === 'built-in' ? '' : (sourceLabel ?? source);
  return label ? `[${label}]` : '';
}

/** Nothing when a command works everywhere. */
export function formatSupportedModes(
  command: Pick<SlashCommand, 'kind' | 'supportedModes'>,
): string {
  const modes = getEffectiveSupportedModes(command);
  return ALL_MODES.every(mode => modes.includes(mode)) ? '' : `[${modes.join(', ')}]`;
}

/** "/quit", or "/quit (exit)" with its other names. */
export function getCommandDisplayName(
  { name, altNames = [] }: Pick<SlashCommand, 'name' | 'altNames'>,
  options: { withAltNames?: boolean } = {},
): string {
  const others = options.withAltNames && altNames.length > 0 ? ` (${altNames.join(', ')})` : '';
  return `/${name}${others}`;
}
