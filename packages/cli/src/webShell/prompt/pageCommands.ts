import { readText } from '@tarn-code/core/utils/json/members';
import { branchBehind } from '../../daemonClient/session/wayBack.ts';
import { t } from '../../i18n/translate.ts';
import type { Shell } from '../app/shell.ts';
import { PANELS } from '../panels/panelCatalogue.ts';

/** What a command does in the page, where the agent could only answer that it needs a screen. */
interface PageCommand {
  names: readonly string[];
  description: () => string;
  run: (shell: Shell, args: string) => void | Promise<void>;
}

const OWN_COMMANDS: readonly PageCommand[] = [
  {
    names: ['clear', 'new'],
    description: () => t('Begin a new session; the old one can be resumed'),
    run: ({ address }) => address.go({}),
  },
  {
    names: ['resume'],
    description: () => t('Go on with another session'),
    run: ({ address, sessions }, args) => {
      if (sessions.rows.some(({ sessionId }) => sessionId === args)) {
        return address.go({ sessionId: args });
      }
      address.showSessions();
      document.getElementById(SESSION_SEARCH)?.focus();
      return sessions.find(args);
    },
  },
  {
    names: ['branch'],
    description: () => t('Go on in a copy of this session'),
    run: async ({ address, conversation: { view } }) => {
      const prompt = view?.blocks.findLast(block => block.kind === 'user');
      if (!view || !prompt) throw new Error(t('There is no conversation to copy yet.'));
      address.go({ sessionId: await branchBehind(view, prompt) });
    },
  },
];

/** The field that looks for a session. */
export const SESSION_SEARCH = 'session-search';

/** Without arguments they open a panel. With some, the agent does what they say: `/config ui.theme dark`. */
const PANEL_OF_COMMAND: ReadonlyMap<string, string> = new Map([
  ['auth', 'signIn'],
  ['config', 'settings'],
  ['mcp', 'settings'],
  ['settings', 'settings'],
]);

/** They change the terminal's interface and nothing that is seen here. */
const ONLY_IN_TERMINALS: ReadonlySet<string> = new Set(['editor', 'theme', 'vim']);

/** What the page offers behind a slash: its own commands, and those that the agent has told. */
export function listCommands(told: readonly unknown[]): readonly unknown[] {
  const own = OWN_COMMANDS.map(({ names: [name], description }) => ({
    name,
    description: description(),
  }));
  return [...own, ...told.filter(each => !ONLY_IN_TERMINALS.has(readText(each, 'name') ?? ''))];
}

/** Gives what the page has to do for these words. Without it they are for the agent. */
export function findPageCommand(
  shell: Shell,
  text: string,
): (() => void | Promise<void>) | undefined {
  const [, name = '', args = ''] = /^\/(\S+)\s*(.*)$/s.exec(text.trim()) ?? [];
  const own = OWN_COMMANDS.find(({ names }) => names.includes(name));
  if (own) return () => own.run(shell, args);
  const panel = args ? undefined : PANELS.find(each => each.name === PANEL_OF_COMMAND.get(name));
  const isThere = panel?.features.some(feature => shell.link.has(feature));
  return panel && isThere ? () => shell.address.showPanel(panel.name) : undefined;
}
