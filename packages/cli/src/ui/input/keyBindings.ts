/** What a key has to be. A modifier that is left out may be pressed or not. */
export interface KeyBinding {
  key?: string;
  /** What the key sends, for keys without a name. */
  sequence?: string;
  ctrl?: boolean;
  shift?: boolean;
  /** Terminals report the command key of a Mac as Alt. */
  command?: boolean;
  meta?: boolean;
  paste?: boolean;
}

export type KeyCommand = keyof typeof DEFAULT_KEY_BINDINGS;

const plain = { ctrl: false, meta: false, shift: false };

/**
 * The keys of each command; any of them fits. Some keys stand in several rows: what they mean
 * depends on what is open or running.
 */
export const DEFAULT_KEY_BINDINGS = {
  submit: [{ key: 'return', ...plain }],
  newline: [
    { key: 'return', shift: true },
    { key: 'return', ctrl: true },
    { key: 'return', meta: true },
    { key: 'j', ctrl: true },
  ],
  escape: [{ key: 'escape' }],
  interrupt: [{ key: 'c', ctrl: true }],
  /** Only while the prompt is empty. */
  endOfInput: [{ key: 'd', ctrl: true }],

  /** Gives the shell its terminal back for a while. */
  suspend: [{ key: 'z', ctrl: true }],

  acceptCompletion: [{ key: 'tab', ...plain }],
  /** Some Windows consoles don't tell the two apart, so there Tab does it while no list is open. */
  nextApprovalMode: [
    { key: 'tab', shift: true },
    ...(process.platform === 'win32' ? [{ key: 'tab', ...plain }] : []),
  ],

  selectionUp: [
    { key: 'up', ...plain },
    { key: 'p', ctrl: true },
  ],
  selectionDown: [
    { key: 'down', ...plain },
    { key: 'n', ctrl: true },
  ],
  searchHistory: [{ key: 'r', ctrl: true }],

  lineStart: [{ key: 'home' }, { key: 'a', ctrl: true }],
  lineEnd: [{ key: 'end' }, { key: 'e', ctrl: true }],
  characterLeft: [
    { key: 'left', ctrl: false, meta: false },
    { key: 'b', ctrl: true },
  ],
  characterRight: [
    { key: 'right', ctrl: false, meta: false },
    { key: 'f', ctrl: true },
  ],
  wordLeft: [
    { key: 'left', meta: true },
    { key: 'left', ctrl: true },
    { key: 'b', meta: true },
  ],
  wordRight: [
    { key: 'right', meta: true },
    { key: 'right', ctrl: true },
    { key: 'f', meta: true },
  ],

  deleteLeft: [
    { key: 'backspace', meta: false },
    { key: 'h', ctrl: true },
  ],
  deleteRight: [{ key: 'delete' }],
  deleteWordLeft: [
    { key: 'w', ctrl: true },
    { key: 'backspace', meta: true },
  ],
  deleteWordRight: [{ key: 'd', meta: true }],
  deleteToLineStart: [{ key: 'u', ctrl: true }],
  deleteToLineEnd: [{ key: 'k', ctrl: true }],

  queueForNextTurn: [{ key: 'q', ctrl: true }],
  retryFailedPrompt: [{ key: 'y', ctrl: true }],
  clearScreen: [{ key: 'l', ctrl: true }],
  expandDetails: [{ key: 'o', ctrl: true }],
  /** From the conversation to each agent beside it, and back. */
  showAgents: [{ key: 't', ctrl: true }],
  /** While one of them is shown. */
  stopAgentTurn: [{ key: 'g', ctrl: true }],
  pasteImage: [
    { key: 'v', ctrl: true },
    { key: 'v', meta: true },
  ],
  openExternalEditor: [{ key: 'x', ctrl: true }],
  dictate: [{ key: 's', ctrl: true }],

  // Only where the interface scrolls by itself.
  scrollUp: [{ key: 'up', ctrl: false, meta: false, shift: true }],
  scrollDown: [{ key: 'down', ctrl: false, meta: false, shift: true }],
  pageUp: [{ key: 'pageup', ...plain }],
  pageDown: [{ key: 'pagedown', ...plain }],
  scrollToStart: [{ key: 'home', ctrl: true }],
  scrollToEnd: [{ key: 'end', ctrl: true }],

  // While a shell command runs in the foreground, these two come before the cursor keys.
  toggleShellInputFocus: [{ key: 'f', ctrl: true }],
  moveShellToBackground: [{ key: 'b', ctrl: true }],
} as const satisfies Record<string, readonly KeyBinding[]>;

/** The keys of a command as people write them: "Home, Ctrl+A" becomes "Ctrl+A", which every keyboard has. */
export function formatBinding(command: KeyCommand): string {
  const bindings: readonly KeyBinding[] = DEFAULT_KEY_BINDINGS[command];
  const { key = '', ctrl, meta, shift } = bindings.find(it => it.ctrl) ?? bindings[0] ?? {};
  const name = key.length === 1 ? key.toUpperCase() : key.charAt(0).toUpperCase() + key.slice(1);
  return [ctrl && 'Ctrl', meta && 'Alt', shift && 'Shift', name].filter(Boolean).join('+');
}
