import type { LoadedSettings } from '../../config/settings/settings.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { openWorkspaceSettings } from '../services/settings/persistSettings.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';

/**
 * Starts what the operator has chosen, or what the settings name. Fails only for what keeps the daemon from having
 * any channel; how the bots are doing is told later.
 */
export async function startChosenChannels(daemon: ServeDaemon): Promise<void> {
  const { options, registry } = daemon;
  const settings = registry.list().flatMap(readSettings);
  const hasChannels = settings.some(({ merged }) => Object.keys(merged.channels ?? {}).length > 0);
  if (!hasChannels && options.channel.length === 0) return;
  const { hideBotTokens, startChannels } = await import('./channelServices.ts');
  // Also when another service runs the bots: no agent is to know them.
  for (const each of settings) hideBotTokens(daemon, each);
  const startsByItself = settings.some(({ workspace, user }) =>
    [workspace, user].some(({ originalSettings }) => {
      const names: unknown = originalSettings.serve?.channels;
      return Array.isArray(names) && names.length > 0;
    }),
  );
  if (options.channel.length > 0 || startsByItself) await startChannels(daemon);
}

function readSettings(runtime: WorkspaceRuntime): LoadedSettings[] {
  if (!runtime.trusted) return [];
  try {
    return [openWorkspaceSettings(runtime)];
  } catch {
    // The routes about settings tell of a file that can't be read.
    return [];
  }
}
