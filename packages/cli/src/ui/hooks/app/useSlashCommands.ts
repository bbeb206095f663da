import type { Config } from '@tarn-code/core/config/config';
import { useCallback, useEffect, useState } from 'react';
import type { CommandContext, SlashCommand } from '../../../slashCommands/model/slashCommand.ts';
import {
  getAvailableCommands,
  getCommandService,
} from '../../../slashCommands/registry/commandService.ts';
import type { HistoryItemContent } from '../../history/historyItem.ts';
import {
  loadRecentCommands,
  noteCommandUse,
  type RecentCommands,
} from '../../prompt/recentCommands.ts';
import type { StartingSession } from '../../startupSequence.ts';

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
  const reloadCommands = useCallback(async () => {
    await (await getCommandService(config)).reload();
    await readCommands();
  }, [config, readCommands]);
  const noteCommand = useCallback(
    (name: string) => void noteCommandUse(name).then(setRecentCommands),
    [],
  );
  return { commands, reloadCommands, recentCommands, noteCommand };
}

/** For commands that propose their arguments while they are typed. */
export function createCompletionContext(
  { config, settings }: StartingSession,
  addItem: (item: HistoryItemContent, timestamp?: number) => unknown,
  isIdleRef: { readonly current: boolean },
): CommandContext {
  return {
    services: { config, settings },
    ui: {
      ...{ isIdleRef, pendingItem: null },
      addItem: (item, timestamp) => void addItem(item, timestamp),
      setPendingItem: () => {},
      reloadCommands: async () => {},
    },
    executionMode: 'interactive',
  };
}
