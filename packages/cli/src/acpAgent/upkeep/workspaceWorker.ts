import { randomUUID } from 'node:crypto';
import type { Config } from '@tarn-code/core/config/config';
import { deriveConfig } from '@tarn-code/core/config/derivedConfig';
import { loadCliConfig } from '../../config/cliConfig.ts';
import { runInOwnEnvironment } from '../../config/environment/ownEnvironment.ts';
import { runInRuntimeFolder } from '../../config/runtimeFolder.ts';
import { loadSettings } from '../../config/settings/settingsLoader.ts';
import { ensureAuthenticated } from '../authentication.ts';
import { assertFolder } from '../extMethods/requestFields.ts';
import type { TarnAgent } from '../tarnAgent.ts';

/** For work of the model that belongs to a folder, and must leave no trace in any conversation. */
export async function withWorkspaceConfig<Result>(
  agent: TarnAgent,
  folder: string,
  run: (config: Config) => Promise<Result>,
): Promise<Result> {
  const session = [...agent.sessions.values()].find(
    ({ config }) => config.getProjectRoot() === folder,
  );
  if (session) return session.run(() => run(createHiddenWorkspaceMemoryConfig(session.config)));
  return runInOwnEnvironment(() => {
    const settings = loadSettings(folder);
    return runInRuntimeFolder(settings.merged, folder, async () => {
      const config = await createWorkspaceConfig(agent, folder, settings);
      try {
        await ensureAuthenticated({ config, settings });
        await config.initialize();
        return await run(config);
      } finally {
        await config.shutdown({ shutdownTelemetry: false, skipSessionWriter: true });
      }
    });
  });
}

/** Knows the settings of a folder, and has none of the services of a session yet. */
export async function createWorkspaceConfig(
  { args }: TarnAgent,
  folder: string,
  settings = loadSettings(folder, { skipLoadEnvironment: true }),
): Promise<Config> {
  await assertFolder(folder);
  const { resume: _resumed, worktree: _worktree, sessionId: _id, ...common } = args;
  return loadCliConfig(settings, common, {
    parameters: {
      targetDir: folder,
      cwd: folder,
      sessionId: randomUUID(),
      interactive: false,
      runtimeStatusEnabled: false,
      fileCheckpointingEnabled: false,
      factories: {
        chatRecordingService: undefined,
        goalRuntime: undefined,
        hookSystem: undefined,
        mcpClientManager: undefined,
        lspClient: undefined,
        reportSessionStart: undefined,
      },
    },
  });
}

export function createHiddenWorkspaceMemoryConfig(config: Config): Config {
  return deriveConfig(config, {
    getChatRecordingService: () => undefined,
    getTranscriptPath: () => '',
  });
}
