export type TerminalKind = 'iTerm.app' | 'kitty' | 'ghostty' | 'Apple_Terminal' | 'unknown';

/** Which terminal shows the interface, as far as its environment tells. */
export function detectTerminal(env: NodeJS.ProcessEnv = process.env): TerminalKind {
  const named = KINDS.find(kind => kind === env['TERM_PROGRAM']);
  if (named) return named;
  const term = env['TERM'] ?? '';
  if (term === 'xterm-ghostty') return 'ghostty';
  return term.includes('kitty') || env['KITTY_WINDOW_ID'] ? 'kitty' : 'unknown';
}

const KINDS: readonly TerminalKind[] = ['iTerm.app', 'kitty', 'ghostty', 'Apple_Terminal'];
