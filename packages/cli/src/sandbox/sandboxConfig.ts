import { spawnSync } from 'node:child_process';
import type { SandboxConfig } from '@tarn-code/core/config/valueTypes';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { stripAnsiAndControl } from '@tarn-code/core/utils/text/sanitizeText';
import type { Settings } from '../config/settingsSchema/settingsSchema.ts';

export interface SandboxSources {
  /** The container command for the user's choice, or nothing when the sandbox is off. */
  chooseCommand(
    option: boolean | string | undefined,
  ): Promise<string | undefined> | string | undefined;
  readPackageJson(): Promise<{ config?: { sandboxImageUri?: string } } | undefined>;
}

/** Which container command and image run the agent, or nothing when it runs without one. */
export async function loadSandboxConfig(
  settings: Settings,
  argv: { sandbox?: boolean | string; sandboxImage?: string },
  sources: SandboxSources,
): Promise<SandboxConfig | undefined> {
  const command = await sources.chooseCommand(argv.sandbox ?? settings.tools?.sandbox);
  const manifest = await sources.readPackageJson();
  const image =
    argv.sandboxImage ??
    process.env['TARN_SANDBOX_IMAGE'] ??
    settings.tools?.sandboxImage ??
    manifest?.config?.sandboxImageUri;
  return command && image ? { command, image } : undefined;
}

/** Asks a container command for its version. The answer is what went wrong, or nothing. */
export function runSandboxProbe(command: string): string | undefined {
  try {
    const result = spawnSync(command, ['version'], {
      encoding: 'utf8',
      shell: false,
      timeout: PROBE_TIMEOUT_MS,
      windowsHide: true,
    });
    if (result.error) return result.error.message;
    if (result.status === 0) return undefined;
    const complaint = `${result.stderr}\n${result.stdout}`.split('\n').find(line => line.trim());
    const text = stripAnsiAndControl(complaint ?? '').trim();
    return text || `'${command} version' exited with ${result.status}`;
  } catch (error) {
    return getErrorMessage(error);
  }
}

const PROBE_TIMEOUT_MS = 5_000;
