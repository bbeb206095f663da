import type { Config } from '@tarn-code/core/config/config';
import type { SlashCommand } from '../../slashCommands/model/slashCommand.ts';
import {
  getAvailableCommands,
  getCommandService,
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
    const [recent] = await Promise.all([loadRecentCommands(), this.read()]);
    this.recent.set(recent);
  }

  /** Takes over what has changed in files, extensions and tool servers. */
  readonly reload = async (): Promise<void> => {
    await (await getCommandService(this.config)).reload();
    await this.read();
  };

  async noteUse(name: string): Promise<void> {
    this.recent.set(await noteCommandUse(name));
  }

  private async read(): Promise<void> {
    this.state.set(await getAvailableCommands(this.config, undefined, 'interactive'));
  }
}
