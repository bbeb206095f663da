import { mayRunProjectCode } from '../config/trustVerdict.ts';
import { worksForChat } from '../sessions/worksForChat.ts';
import { isForeignMemory, wouldNoteForOthers } from './store/memoryPaths.ts';

export interface MemoryHost {
  managedAutoMemoryEnabled: boolean;
  enableTeamMemorySync: boolean;
  provisionalWorkspace: boolean;
  provisionalWorkspaceActivated: boolean;
  getBareMode(): boolean;
  isSafeMode(): boolean;
  getProjectRoot(): string;
  isTrustedFolder(): boolean | undefined;
  readFolderTrust(folder: string): boolean | undefined;
  getSessionSourceType(): string | undefined;
}

/** Whether the session reads and writes memories. */
export function isManagedMemoryAvailable(config: MemoryHost): boolean {
  if (config.getBareMode() || config.isSafeMode() || isProvisional(config)) return false;
  // What a member of a chat says is nothing that the owner wants to have remembered, or told to others.
  if (worksForChat(config)) return false;
  const isStrange = !mayRunProjectCode(config.isTrustedFolder());
  if (isStrange && wouldNoteForOthers(config.getProjectRoot(), config.readFolderTrust)) {
    return false;
  }
  return (
    config.managedAutoMemoryEnabled &&
    !isForeignMemory(config.getProjectRoot(), () => config.isTrustedFolder())
  );
}

/** Keeping step with the team means commits and pushes in the user's name. */
export function getTeamMemorySyncEnabled(config: MemoryHost): boolean {
  if (config.getBareMode() || isProvisional(config)) return false;
  const override = process.env['TARN_CODE_MEMORY_TEAM_SYNC'];
  if (override === '0' || override === '1') return override === '1';
  return config.enableTeamMemorySync;
}

/** It is not settled yet to which project the session belongs. */
function isProvisional(config: MemoryHost): boolean {
  return config.provisionalWorkspace && !config.provisionalWorkspaceActivated;
}
