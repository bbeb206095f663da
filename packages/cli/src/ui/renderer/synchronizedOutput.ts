/** Whether the terminal shows what stands between the two marks all at once. */
export function terminalSupportsSynchronizedOutput(env: NodeJS.ProcessEnv = process.env): boolean {
  const wish = env['TARN_CODE_SYNCHRONIZED_OUTPUT'];
  // Off wins over on: with both the disabling and the forcing variable at 1, the answer is false.
  // Only these exact values count.
  if (env['TARN_CODE_DISABLE_SYNCHRONIZED_OUTPUT'] === '1' || wish === '0') return false;
  if (env['TARN_CODE_FORCE_SYNCHRONIZED_OUTPUT'] === '1' || wish === '1') return true;
  // Stands before the program names, so a known terminal still gets false inside tmux or over SSH,
  // unless it is forced.
  if (env['TMUX'] || env['SSH_TTY'] || env['SSH_CLIENT']) return false;
  if (PROGRAMS.has(env['TERM_PROGRAM'] ?? '')) return true;
  return Boolean(env['KITTY_WINDOW_ID']) || (env['TERM'] ?? '').includes('kitty');
}

const PROGRAMS: ReadonlySet<string> = new Set(['WezTerm', 'iTerm.app', 'WarpTerminal', 'ghostty']);

export const BEGIN_SYNCHRONIZED = '\x1b[?2026h';
export const END_SYNCHRONIZED = '\x1b[?2026l';
