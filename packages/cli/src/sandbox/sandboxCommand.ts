import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { findExecutable } from '@tarn-code/core/utils/process/findExecutable';
import { runSandboxProbe } from './sandboxConfig.ts';

export const MACOS_SANDBOX = 'sandbox-exec';

/**
 * The program that starts the container: the one that was named, else the first that answers. Fails when
 * there is none, for nothing runs without the protection that was asked for.
 */
export function getSandboxCommand(
  option: boolean | string | undefined,
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): string {
  if (platform === 'android') {
    throw createSandboxError('Termux can start none. Run tarn without --sandbox there.');
  }
  const named = [env['TARN_SANDBOX'], option].find(isProgramName)?.trim();
  if (named === MACOS_SANDBOX && platform === 'darwin') return named;
  const problems: string[] = [];
  for (const command of named ? [named] : CONTAINER_COMMANDS) {
    const problem =
      findExecutable(command, env, platform) || /[\\/]/.test(command)
        ? runSandboxProbe(command)
        : 'not found';
    if (problem === undefined) return command;
    problems.push(`${command}: ${problem}`);
  }
  if (!named && platform === 'darwin') return MACOS_SANDBOX;
  throw createSandboxError(`it needs ${named ?? 'Docker or Podman'} (${problems.join('; ')}).`);
}

const CONTAINER_COMMANDS = ['docker', 'podman'];

/** Both places also take a plain yes. */
function isProgramName(value: boolean | string | undefined): value is string {
  return typeof value === 'string' && !/^(?:|1|true|on|yes|0|false|off|no)$/i.test(value.trim());
}

function createSandboxError(reason: string): FatalConfigError {
  return new FatalConfigError(`A sandbox was asked for, but can't be had: ${reason}`);
}
