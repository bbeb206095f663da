import { truncateCodePoints } from '@tarn-code/core/utils/text/formatters';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';

export interface TitleSurroundings {
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
}

/** Names the terminal's window. An empty title gives the window back its own. */
export function writeTerminalTitle(
  write: (data: string) => void,
  title: string,
  { env = process.env, platform = process.platform }: TitleSurroundings = {},
): void {
  const cleaned = sanitizeWindowTitle(title);
  if (platform === 'win32') process.title = cleaned;
  // There a title names the pane, and blanks at its end would show.
  const isInMultiplexer = MULTIPLEXER_ENV_KEYS.some(key => env[key]);
  if (isInMultiplexer) {
    write(setTitle(2, cleaned));
    return;
  }
  // Of one length, so that the tabs of a terminal don't jump while the title changes.
  const padded = cleaned && truncateCodePoints(cleaned, TITLE_LENGTH).padEnd(TITLE_LENGTH);
  write(setTitle(0, padded) + setTitle(2, padded));
}

const TITLE_LENGTH = 80;
const MULTIPLEXER_ENV_KEYS = ['TMUX', 'STY', 'ZELLIJ'] as const;

/** Always with BEL, which every terminal understands here. */
function setTitle(code: 0 | 2, title: string): string {
  return `\x1b]${code};${title}\x07`;
}

export function sanitizeWindowTitle(title: string): string {
  return sanitizeLine(title);
}
