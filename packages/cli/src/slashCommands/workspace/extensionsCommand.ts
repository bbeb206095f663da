/*
 * Opens the extensions dialog in an interactive session and otherwise lists the loaded extensions,
 * one line each.
 */
import { t } from '../../i18n/translate.ts';
import { makeVisibleLine } from '../../text/visibleText.ts';
import { failWith, inform } from '../model/answers.ts';
import type { CommandAction } from '../model/slashCommand.ts';

/** The dialog, or where there is none a list. */
export const extensions: CommandAction = async ({ services: { config }, executionMode }) => {
  if (executionMode === 'interactive') return { type: 'dialog', dialog: 'extensions' };
  const manager = config?.getExtensionManager();
  // Reached both without a config and without a manager.
  if (!manager) return failWith(t('Extension reload is disabled in safe mode.'));
  // A missing name or version is dropped before joining, so that it leaves no stray space behind
  // the mark.
  const lines = manager
    .getLoadedExtensions()
    .map(({ name, version, isActive }) =>
      makeVisibleLine(`${isActive ? '✓' : '✗'} ${[name, version].filter(Boolean).join(' ')}`),
    );
  return inform(lines.join('\n') || t('No extensions installed.'));
};
