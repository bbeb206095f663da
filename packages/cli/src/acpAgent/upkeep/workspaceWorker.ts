import { randomUUID } from 'node:crypto';
import type { Config } from '@tarn-code/core/config/config';
import { deriveConfig } from '@tarn-code/core/config/derivedConfig';
import { admitText } from '@tarn-code/core/engine/conversation/admitText';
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

/** Gives what the user says for such work, with what hooks add. Fails when a hook refuses it. */
export async function admitWorkspaceText(
  text: string,
  config: Config,
  signal: AbortSignal,
): Promise<string> {
  if (config.getHookSystem()) return admitText(text, config, signal);
  const [{ HookSystem }, { MessageBus }] = await Promise.all([
    import('@tarn-code/core/hooks/hookSystem'),
    import('@tarn-code/core/hooks/messageBus'),
  ]);
  // They judge these words alone: there is no session whose start and end they could hear of.
  const hooks = new HookSystem(config);
  const getHookSystem = () => hooks;
  const messageBus = new MessageBus({ getHookSystem });
  const judged = { getHookSystem, getMessageBus: () => messageBus };
  return admitText(text, deriveConfig<Config>(config, judged), signal);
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
