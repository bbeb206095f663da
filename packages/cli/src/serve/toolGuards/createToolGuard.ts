import { EXTERNAL_TOOL_GUARD_TOKEN_ENV } from '@tarn-code/core/runtime/envKeys';
import { type DaemonOptions, ServeOptionError } from '../runner/serveOptions.ts';
import { createDaemonToolGuard } from './daemonToolGuard.ts';
import { createExternalToolGuard, ExternalToolGuardConfigError } from './externalToolGuard.ts';
import type { DaemonToolGuard } from './guardRequest.ts';

/** The daemon's own guard, and behind it that of the user. Fails when the user's can't be used. */
export function createToolGuard(
  { toolGuard: endpoint, toolGuardTimeoutMs: timeoutMs }: DaemonOptions,
  env: NodeJS.ProcessEnv,
): DaemonToolGuard {
  if (endpoint === undefined) return createDaemonToolGuard();
  const token = env[EXTERNAL_TOOL_GUARD_TOKEN_ENV];
  try {
    return createDaemonToolGuard(createExternalToolGuard({ endpoint, token, timeoutMs }));
  } catch (error) {
    if (!(error instanceof ExternalToolGuardConfigError)) throw error;
    throw new ServeOptionError(error.message);
  }
}
