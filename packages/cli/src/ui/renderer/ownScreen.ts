import type { StartingSession } from '../startupSequence.ts';

/**
 * Whether the conversation has a screen of its own instead of the terminal's. A screen reader follows
 * what is printed, and would read a screen that is drawn anew from its top.
 */
export function usesOwnScreen({
  settings,
  config,
}: Pick<StartingSession, 'settings' | 'config'>): boolean {
  return settings.merged.ui?.useTerminalBuffer === true && !config.getScreenReader();
}
