/** Whether the terminal is known to open links that stand behind a text. */
export function supportsHyperlinks(env: NodeJS.ProcessEnv = process.env): boolean {
  // What stands between us and the terminal may swallow them.
  if (env['TMUX'] || env['STY'] || env['ZELLIJ']) return false;
  if (LINKING_PROGRAMS.has(env['TERM_PROGRAM'] ?? '')) return true;
  if (env['WT_SESSION'] || env['KITTY_WINDOW_ID'] || env['KONSOLE_VERSION']) return true;
  if (/kitty|ghostty|alacritty|foot/.test(env['TERM'] ?? '')) return true;
  return Number(env['VTE_VERSION'] ?? 0) >= FIRST_LINKING_VTE;
}

const LINKING_PROGRAMS: ReadonlySet<string> = new Set([
  'iTerm.app',
  'WezTerm',
  'ghostty',
  'vscode',
  'Hyper',
  'rio',
]);

const FIRST_LINKING_VTE = 5000;
