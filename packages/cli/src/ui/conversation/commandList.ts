import type { Config } from '@tarn-code/core/config/config';
import type { SlashCommand } from '../../slashCommands/model/slashCommand.ts';
import {
  getAvailableCommands,
  reloadCommands,
} from '../../slashCommands/registry/commandService.ts';
import { StateStore } from '../../utils/stateStore.ts';
import {
  loadRecentCommands,
  noteCommandUse,
  type RecentCommands,
} from '../prompt/recentCommands.ts';

/** The slash commands that the user can type. Empty for the first moment. */
export class CommandList {
  readonly state = new StateStore<readonly SlashCommand[]>([]);
  readonly recent = new StateStore<RecentCommands>(new Map());
  private readonly config: Config;

  constructor(config: Config) {
    this.config = config;
  }

  async load(): Promise<void> {
    const [recent, commands] = await Promise.all([loadRecentCommands(), this.read()]);
    // Both at once, for a single drawing.
    this.recent.set(recent);
    this.state.set(commands);
  }

  /** Takes over what has changed in files, extensions and tool servers. */
  readonly reload = async (): Promise<void> => {
    await reloadCommands(this.config);
    this.state.set(await this.read());
  };

  async noteUse(name: string): Promise<void> {
    this.recent.set(await noteCommandUse(name));
  }

  private read(): Promise<readonly SlashCommand[]> {
    return getAvailableCommands(this.config, undefined, 'interactive');
  }
}
