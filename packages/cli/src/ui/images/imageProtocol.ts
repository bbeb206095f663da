import { getColorDepth } from '../terminal/colorDepth.ts';

export type TerminalImageProtocol = 'kitty' | 'iterm2';

/** How the terminal shows pictures of diagrams; nothing when it can't or the user wants none. */
export function detectTerminalImageProtocol(
  env: NodeJS.ProcessEnv = process.env,
  isTerminal: boolean = process.stdout.isTTY,
): TerminalImageProtocol | undefined {
  const forced = env['TARN_CODE_MERMAID_IMAGE_PROTOCOL']?.toLowerCase() ?? '';
  if (env['TARN_CODE_DISABLE_MERMAID_IMAGES'] === '1' || SWITCHED_OFF.has(forced)) return undefined;
  if (!isTerminal || isRelayed(env)) return undefined;
  if (forced === 'iterm' || forced === 'iterm2') return 'iterm2';
  if (forced === 'kitty' || isKittyLike(env)) return drawsAllColors(env) ? 'kitty' : undefined;
  const program = env['TERM_PROGRAM']?.toLowerCase() ?? '';
  return program === 'iterm.app' || program.includes('wezterm') ? 'iterm2' : undefined;
}

const SWITCHED_OFF: ReadonlySet<string> = new Set(['off', 'none', '0']);

/** Whether pictures in messages and results can be sent as they are. */
export function supportsKittyImageProtocol(
  env: NodeJS.ProcessEnv = process.env,
  isTerminal: boolean = process.stdout.isTTY,
): boolean {
  if (!isTerminal || isRelayed(env)) return false;
  if (env['TERM_PROGRAM']?.toLowerCase() === 'warpterminal') return false;
  return isKittyLike(env) && drawsAllColors(env);
}

export const NO_IMAGE_SUPPORT =
  'No compatible native image protocol was detected, and chafa is not installed.';

/** Something between us and the screen would take the pictures for text. */
function isRelayed(env: NodeJS.ProcessEnv): boolean {
  return Boolean(env['TMUX'] || env['SSH_TTY'] || env['SSH_CLIENT']);
}

function isKittyLike(env: NodeJS.ProcessEnv): boolean {
  return Boolean(
    env['KITTY_WINDOW_ID'] ||
      env['TERM']?.toLowerCase().includes('kitty') ||
      env['TERM_PROGRAM']?.toLowerCase().includes('ghostty'),
  );
}

/** The colour of a placeholder says which picture belongs there, so none of its bits may be lost. */
function drawsAllColors(env: NodeJS.ProcessEnv): boolean {
  // These terminals draw all colours even where the variable that says so was not passed on.
  return getColorDepth({ ...env, COLORTERM: env['COLORTERM'] ?? 'truecolor' }) >= 24;
}
