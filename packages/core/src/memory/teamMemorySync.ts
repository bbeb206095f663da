export interface TeamMemoryHost {
  enableTeamMemorySync: boolean;
  provisionalWorkspace: boolean;
  provisionalWorkspaceActivated: boolean;
  getBareMode(): boolean;
}

/** Keeping step with the team means commits and pushes in the user's name. */
export function getTeamMemorySyncEnabled(config: TeamMemoryHost): boolean {
  const isProvisional = config.provisionalWorkspace && !config.provisionalWorkspaceActivated;
  if (config.getBareMode() || isProvisional) return false;
  const override = process.env['TARN_CODE_MEMORY_TEAM_SYNC'];
  if (override === '0' || override === '1') return override === '1';
  return config.enableTeamMemorySync;
}
