import { ICON } from '../../themes/icons.ts';

export interface ArenaStatusLabel {
  icon: string;
  text: string;
  /** The role of the colour in the theme. */
  color: 'success' | 'warning' | 'error' | 'secondary';
}

/** How the state of an arena agent is shown. Its words are the same in every language. */
export function getArenaStatusLabel(status: string): ArenaStatusLabel {
  return LABELS.get(status) ?? { icon: ICON.CIRCLE_EMPTY, text: status, color: 'secondary' };
}

const LABELS: ReadonlyMap<string, ArenaStatusLabel> = new Map([
  ['idle', { icon: '✓', text: 'Idle', color: 'success' }],
  ['completed', { icon: '✓', text: 'Done', color: 'success' }],
  ['cancelled', { icon: '⊘', text: 'Cancelled', color: 'warning' }],
  ['failed', { icon: '✗', text: 'Failed', color: 'error' }],
  ['running', { icon: ICON.CIRCLE_EMPTY, text: 'Running', color: 'secondary' }],
  ['initializing', { icon: ICON.CIRCLE_EMPTY, text: 'Initializing', color: 'secondary' }],
]);
