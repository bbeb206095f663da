import type { Config } from '@tarn-code/core/config/config';
import { keepFromCommands } from '@tarn-code/core/runtime/envKeys';
import { rememberKeysIn } from '@tarn-code/core/secrets/namedKeys';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import type { Settings } from '../settingsSchema/settingsSchema.ts';
import { findProjectEnvFiles, getProjectEnvironment } from './environmentFiles.ts';

/**
 * `env` would show the model whatever the user's shell holds for other programs. What the project keeps
 * in a file stays as it is there, or the agent could not change that file.
 */
export function rememberEnvironmentKeys(): void {
  const ofProject = getProjectEnvironment();
  const own = Object.entries(process.env).filter(([name]) => !ofProject.has(name));
  for (const [name, value] of own) rememberKeysIn(value, name);
}

/**
 * A rule that closes the project's file to the model would mean little if `env` showed what stands in it. Commands
 * find those variables no more than they do in the user's own shell, and what programs read from the file by
 * themselves is hidden where it looks like a key.
 */
export async function closeProjectEnvironment(config: Config, merged: Settings): Promise<void> {
  const ofProject = getProjectEnvironment();
  const rules = [...config.getPermissionsDeny(), ...config.getPermissionsAsk()];
  if (ofProject.size === 0 || rules.length === 0) return;
  const { PermissionManager } = await import('@tarn-code/core/permissions/permissionManager');
  const manager = new PermissionManager(config);
  const cwd = config.getTargetDir();
  const isClosed = findProjectEnvFiles(cwd, merged).some(filePath => {
    const reading = { toolName: ToolNames.READ_FILE, filePath, cwd };
    return manager.findMatchingDenyRule(reading) ?? manager.hasMatchingAskRule(reading);
  });
  if (!isClosed) return;
  for (const [name, value] of ofProject) {
    rememberKeysIn(value, name);
    keepFromCommands(name, value);
  }
}
