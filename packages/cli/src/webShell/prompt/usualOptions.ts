import type { ConfigOption } from '../../daemonClient/session/sessionFacts.ts';
import type { SessionView } from '../../daemonClient/session/sessionView.ts';

// A new conversation has no session yet that could tell which modes, models and commands there are. So the page shows
// those of the last one.

export function readUsualOptions(): readonly ConfigOption[] {
  return readList(OPTIONS);
}

export function rememberUsualOptions(options: readonly ConfigOption[]): void {
  remember(OPTIONS, options);
}

export function readUsualCommands(): readonly unknown[] {
  return readList(COMMANDS);
}

export function rememberUsualCommands(commands: readonly unknown[]): void {
  remember(COMMANDS, commands);
}

/** On the first visit there is no last one, and only the agent of a session knows what it offers. */
export async function learnUsualOptions(view: SessionView): Promise<void> {
  const learn = () => {
    const { configOptions, commands } = view.facts;
    rememberUsualOptions(configOptions);
    rememberUsualCommands(commands);
    return commands.length > 0;
  };
  if (!learn()) {
    await new Promise<void>(resolve => {
      view.onChange(() => learn() && resolve());
      setTimeout(resolve, COMMANDS_MS);
    });
  }
}

function readList<Item>(key: string): readonly Item[] {
  try {
    const list = JSON.parse(localStorage.getItem(key) ?? '[]');
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}

function remember(key: string, list: readonly unknown[]): void {
  try {
    localStorage.setItem(key, JSON.stringify(list));
  } catch {
    // Full, or switched off by the user. The next conversation begins without the choice.
  }
}

/** They come right after the session. */
const COMMANDS_MS = 10_000;
const OPTIONS = 'tarn-usual-options';
const COMMANDS = 'tarn-usual-commands';
