/** What the settings, the extensions and the environment say together of a session's services. */
import type { Config } from '../config.ts';
import { isDerivedConfig } from '../derivedConfig.ts';
import type { LspReloadResult, LspStatusSnapshot } from '../services.ts';

export interface ListedSkill {
  name: string;
  /** `extension`, or who else has written it. */
  level: string;
  /**
   * An extension skill without it finds no owner and counts as disabled.
   */
  extensionName?: string;
  filePath: string;
}

export function isSkillEnabled(config: Config, skill: ListedSkill): boolean {
  const name = normalize(skill.name);
  const isDisabled = config.disabledSkillNames.some(each => normalize(each) === name);
  if (skill.level !== 'extension') return !isDisabled;

  // The path must match too, so a skill of the same name from another file does not pass for the
  // extension's own.
  const owner = config
    .getExtensions()
    .find(
      extension =>
        extension.name === skill.extensionName &&
        extension.skills?.some(
          owned => normalize(owned.name) === name && owned.filePath === skill.filePath,
        ),
    );
  // Stands before the provider, so a name in both lists stays disabled.
  if (!owner?.isActive || isDisabled) return false;
  if (config.enabledSkillNamesProvider?.().some(each => normalize(each) === name)) return true;
  const state = config.getExtensionManager()?.getExtensionSkillState?.(owner.id, skill.name);
  // `??` passes over null and undefined but not false. A workspace value of false beats a default
  // of true, null with a default of false gives false, and no state at all gives true.
  return state?.workspaceEnabled ?? state?.defaultEnabled ?? true;
}

function normalize(name: string): string {
  return name.trim().toLowerCase();
}

// Language servers

export function getLspStatusSnapshot(config: Config): LspStatusSnapshot {
  if (!config.isLspEnabled()) return createLspStatusSnapshot(false);
  const { lspClient: client, lspInitializationError } = config;
  const snapshot = client?.getStatusSnapshot?.();
  // An error stored on the config goes before the client's own. The missing client is named only
  // if neither has one.
  const initializationError =
    lspInitializationError ??
    snapshot?.initializationError ??
    (client ? undefined : 'LSP client is not initialized');
  // Later spreads win: the client's numbers replace the zeros, and the chosen error replaces the
  // client's. `statusUnavailable` marks zeros that mean "not known".
  return {
    ...createLspStatusSnapshot(true),
    ...snapshot,
    ...(initializationError !== undefined && { initializationError }),
    ...(client && !snapshot && { statusUnavailable: true }),
  };
}

function createLspStatusSnapshot(enabled: boolean): LspStatusSnapshot {
  return {
    enabled,
    configuredServers: 0,
    readyServers: 0,
    failedServers: 0,
    inProgressServers: 0,
    notStartedServers: 0,
    servers: [],
  };
}

/** Takes over a changed configuration of the language servers. */
export async function reinitializeLsp(config: Config): Promise<LspReloadResult | undefined> {
  const client = config.getLspClient();
  // Nothing is reloaded here, and an error stored earlier stays.
  if (!config.isLspEnabled() || !client?.reinitialize) return undefined;
  try {
    const result = await client.reinitialize();
    const failed = result.reconcile?.failed ?? [];
    // A reload without failures passes undefined and so clears the error of an earlier one.
    config.setLspInitializationError(
      failed.length > 0 ? `LSP reload partially failed: ${failed.join(', ')}` : undefined,
    );
    return result;
  } catch (error) {
    // Stored before it is thrown on, so the status shows the failure even if the caller drops it.
    config.setLspInitializationError(error instanceof Error ? error : String(error));
    throw error;
  }
}

// Agents and memory

/** With `force`, also what the settings would keep for a later look. */
export async function cleanupArenaRuntime(config: Config, force: boolean): Promise<void> {
  if (isDerivedConfig(config)) throw new Error('Derived Configs cannot clean up Arena runtime');
  const manager = config.getArenaManager();
  if (!manager) return;
  // Only an explicit true keeps the artifacts. With `force` false and the setting absent,
  // everything is cleaned up.
  const isKept = !force && config.getAgentsSettings().arena?.preserveArtifacts === true;
  await (isKept ? manager.cleanupRuntime() : manager.cleanup());
  // Reached only when the cleanup succeeded. After a failure the manager stays, and the next call
  // can try again.
  config.setArenaManager(undefined);
}

/** Keeping step with the team means commits and pushes in the user's name. */
export function getTeamMemorySyncEnabled(config: Config): boolean {
  const isProvisional = config.provisionalWorkspace && !config.provisionalWorkspaceActivated;
  // Comes before the environment variable, so '1' cannot turn syncing on in these two cases.
  if (config.getBareMode() || isProvisional) return false;
  const override = process.env['TARN_CODE_MEMORY_TEAM_SYNC'];
  if (override === '0' || override === '1') return override === '1';
  return config.enableTeamMemorySync;
}
