/** Which settings clients of the daemon get. Apart from the other lists, as a session needs none of these. */
import { keysMarked } from './keyLists.ts';

/** What only the terminal interface uses. */
export const TUI_ONLY_SETTINGS: ReadonlySet<string> = new Set(
  keysMarked(({ terminalOnly }) => terminalOnly === true),
);

/** What web clients get to see only where it is made for them. */
export const SECURITY_SENSITIVE_SETTINGS: ReadonlySet<string> = new Set(
  keysMarked(({ sensitive, secret }) => sensitive === true || secret !== undefined),
);

export const WEB_SHELL_SETTINGS: ReadonlySet<string> = new Set(
  keysMarked(({ webShell }) => webShell === 'always'),
);

export const LIVE_WEB_SHELL_SETTINGS: ReadonlySet<string> = new Set(
  keysMarked(({ webShell }) => webShell === 'liveVoice'),
);
