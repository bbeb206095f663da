/*
 * Supplies the input with slash commands and with the record of their recent use, both loaded
 * after the first drawing. A new config reads the commands again. A second function builds the
 * reduced context that commands get while their arguments are being completed.
 */
import type { Config } from '@tarn-code/core/config/config';
import { useCallback, useEffect, useState } from 'react';
import type { CommandContext, SlashCommand } from '../../../slashCommands/model/slashCommand.ts';
import {
  getAvailableCommands,
  getCommandService,
} from '../../../slashCommands/registry/commandService.ts';
import type { InterfaceSession } from '../../conversation/interfaceSession.ts';
import {
  loadRecentCommands,
  noteCommandUse,
  type RecentCommands,
} from '../../prompt/recentCommands.ts';

/** What the input offers to complete. Empty for the first moment. */
export function useSlashCommands(config: Config): {
  commands: readonly SlashCommand[];
  reloadCommands: () => Promise<void>;
  recentCommands: RecentCommands;
  noteCommand: (name: string) => void;
} {
  const [commands, setCommands] = useState<readonly SlashCommand[]>([]);
  const [recentCommands, setRecentCommands] = useState<RecentCommands>(new Map());
  const readCommands = useCallback(
    async () => setCommands(await getAvailableCommands(config, undefined, 'interactive')),
    [config],
  );
  useEffect(() => {
    void readCommands();
    void loadRecentCommands().then(setRecentCommands);
  }, [readCommands]);
  // The service has to reload before the list is read, or the old commands would be set again.
  const reloadCommands = useCallback(async () => {
    await (await getCommandService(config)).reload();
    await readCommands();
  }, [config, readCommands]);
  // The promise yields the updated record, which replaces the state, so a noted use counts in the
  // next ranking.
  const noteCommand = useCallback(
    (name: string) => void noteCommandUse(name).then(setRecentCommands),
    [],
  );
  return { commands, reloadCommands, recentCommands, noteCommand };
}

/** For commands that propose their arguments while they are typed. */
export function createCompletionContext({
  starting: { config, settings },
  history,
  turns,
}: InterfaceSession): CommandContext {
  // A getter, so that each read asks the turns anew instead of keeping the value from when the
  // context was built.
  const isIdleRef = {
    get current() {
      return turns.isIdle();
    },
  };
  return {
    services: { config, settings },
    ui: {
      ...{ isIdleRef, pendingItem: null },
      addItem: (item, timestamp) => void history.addItem(item, timestamp),
      // Completion runs while the user types, so a command can neither show a pending item nor
      // trigger a reload from here.
      setPendingItem: () => {},
      reloadCommands: async () => {},
    },
    executionMode: 'interactive',
  };
}
