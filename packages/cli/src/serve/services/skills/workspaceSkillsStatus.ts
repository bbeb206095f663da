import { mapDomainErrorToErrorKind } from '@tarn-code/acp-bridge/errors/errorKinds';
import { STATUS_SCHEMA_VERSION } from '@tarn-code/acp-bridge/protocol/protocolVersions';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { isSafeModeEnv } from '@tarn-code/core/runtime/envKeys';
import type { SkillManager, SkillManagerHost } from '@tarn-code/core/skills/skillManager';
import { describeSkills } from '@tarn-code/core/skills/skillsStatus';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { hostedService } from '../hostedService.ts';

export interface SkillsStatusOptions {
  /** Whether settings and skills of the workspace itself count. */
  workspaceTrusted?: boolean;
  /** Also lists the skills of a workspace that is not trusted, for a client that shows what there would be. */
  includeUntrustedSkills?: boolean;
}

/**
 * The skills of a workspace while no agent runs there: the same record as the agent gives. What was read
 * is kept until `invalidate`.
 */
export function createWorkspaceSkillsStatusProvider(options: SkillsStatusOptions = {}) {
  const known = new Map<string, Promise<KnownSkills>>();
  const provide = async (workspaceCwd: string) => {
    const reading = known.get(workspaceCwd) ?? readSkills(workspaceCwd, options);
    known.set(workspaceCwd, reading);
    // A failure is no answer for the next one who asks.
    reading.catch(() => known.delete(workspaceCwd));
    const { manager, host } = await reading;
    const status = await describeSkills(manager, host, mapDomainErrorToErrorKind);
    return { v: STATUS_SCHEMA_VERSION, workspaceCwd, ...status };
  };
  const invalidate = (workspaceCwd: string) => void known.delete(workspaceCwd);
  return Object.assign(provide, { invalidate });
}

/** For the time in which a workspace has no agent. */
export const localSkillsStatus = hostedService('skills status', ({ trusted }: WorkspaceRuntime) =>
  createWorkspaceSkillsStatusProvider({ workspaceTrusted: trusted }),
);

interface KnownSkills {
  manager: SkillManager;
  host: SkillManagerHost;
}

async function readSkills(
  workspaceCwd: string,
  { workspaceTrusted = true, includeUntrustedSkills = false }: SkillsStatusOptions,
): Promise<KnownSkills> {
  // A daemon whose agents run has no use for them.
  const [{ loadSettings }, { ExtensionManager }, { SkillManager }] = await Promise.all([
    import('../../../config/settings/settingsLoader.ts'),
    import('@tarn-code/core/extensions/extensionManager'),
    import('@tarn-code/core/skills/skillManager'),
  ]);
  const { merged } = loadSettings(workspaceCwd, { skipLoadEnvironment: true, workspaceTrusted });
  const isSafe = isSafeModeEnv();
  const extensions = new ExtensionManager({ getWorkspaceDir: () => workspaceCwd });
  if (!isSafe) await extensions.refreshCache();
  const host: SkillManagerHost = {
    disabledSkillNames: merged.skills?.disabled ?? [],
    enabledSkillNamesProvider: undefined,
    getExtensions: () => (isSafe ? [] : extensions.getLoadedExtensions()),
    getExtensionManager: () => extensions,
    isSafeMode: () => isSafe,
    getBareMode: () => false,
    getProjectRoot: () => workspaceCwd,
    isTrustedFolder: () => workspaceTrusted || includeUntrustedSkills,
    // No model reads what is shown here.
    getPermissionManager: () => undefined,
    getTargetDir: () => workspaceCwd,
    getStorage: () => new Storage(workspaceCwd),
    getWorkspaceContext: () => ({ onDirectoriesChanged: () => () => {} }),
  };
  return { manager: new SkillManager(host), host };
}
