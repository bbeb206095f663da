import type { ArenaStatusLabel } from './arenaStatus.ts';

/** The state of an agent as the dialogs write it out. Its words are the same in every language. */
export function getSessionStatusLabel(status: string): Omit<ArenaStatusLabel, 'icon'> {
  return LABELS.get(status) ?? { text: status, color: 'secondary' };
}

const LABELS: ReadonlyMap<string, Omit<ArenaStatusLabel, 'icon'>> = new Map([
  ['running', { text: 'Running', color: 'success' }],
  ['initializing', { text: 'Initializing', color: 'warning' }],
  ['idle', { text: 'Idle', color: 'success' }],
  ['completed', { text: 'Completed', color: 'success' }],
  ['cancelled', { text: 'Cancelled', color: 'warning' }],
  ['failed', { text: 'Failed', color: 'error' }],
]);
