/** Each session leads one team at most. `config.getActiveTeam()` gives it, also to those who work in it. */
import { getSessionConfig } from '../../config/derivedConfig.ts';
import type { TeamManager } from './teamManager.ts';

export interface TeamHost {
  activeTeam: TeamManager | undefined;
}

export function registerLeader(config: TeamHost, manager: TeamManager): void {
  const session = getSessionConfig(config);
  if (session.activeTeam) {
    const { name } = session.activeTeam.teamFile;
    throw new Error(`This session leads the team "${name}" already. End that one first.`);
  }
  session.activeTeam = manager;
}

export function unregisterLeader(config: TeamHost): void {
  getSessionConfig(config).activeTeam = undefined;
}
