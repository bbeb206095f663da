/** Captured requests hold whole conversations, and lie in a folder that the user may have chosen. */
import { existsSync } from 'node:fs';
import { join, relative } from 'node:path';
import type { Config } from '@tarn-code/core/config/config';
import {
  isRequestCaptureName,
  resolveOpenAILogDir,
} from '@tarn-code/core/engine/transport/requestCapture';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { realpathNearestExisting } from '@tarn-code/core/utils/paths/symlinks';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { runThrottledOnce } from './markers.ts';
import { getCutoffDate, removeOldFiles } from './oldFiles.ts';

export interface OpenAILogCleanupTarget {
  logDir: string;
  retentionDays: number;
}

type LogConfig = Pick<Config, 'getContentGeneratorConfig' | 'getModelsConfig' | 'getTargetDir'>;

/** Where captured requests lie and for how long, or nothing when that is not certain. */
export function getOpenAILogCleanupTarget(
  config: LogConfig,
  settings: LoadedSettings,
): OpenAILogCleanupTarget | undefined {
  try {
    const customDir =
      config.getContentGeneratorConfig()?.openAILoggingDir ??
      config.getModelsConfig().getGenerationConfig().openAILoggingDir ??
      settings.merged.model?.openAILoggingDir;
    const retentionDays = getRetentionDays(settings, Boolean(customDir));
    // By a negative number of days, requests that are yet to be captured would be old.
    if (retentionDays === undefined || !(retentionDays >= 0)) return undefined;
    const project = config.getTargetDir();
    const logDir = resolveOpenAILogDir(customDir, project);
    // A link in a project may lead to a folder for which the user has set another time.
    if (!customDir && !hasNoLink(logDir, project)) return undefined;
    return { logDir, retentionDays };
  } catch (error) {
    logger.warn('failed to resolve OpenAI log cleanup target; skipping', error);
    return undefined;
  }
}

function hasNoLink(folder: string, project: string): boolean {
  const plain = join(realpathNearestExisting(project), relative(project, folder));
  return realpathNearestExisting(folder) === plain;
}

/** A project may not decide when files in a folder of the user's are deleted. */
function getRetentionDays(
  { system, user, workspace, systemDefaults, merged, isTrusted }: LoadedSettings,
  hasCustomDir: boolean,
): number | undefined {
  const read = ({ settings }: typeof system) => settings.model?.openAILogRetentionDays;
  if (!hasCustomDir) return merged.model?.openAILogRetentionDays ?? DEFAULT_RETENTION_DAYS;
  const ofWorkspace = isTrusted ? read(workspace) : undefined;
  if (ofWorkspace !== undefined && read(system) === undefined) {
    logger.error(
      'workspace-scoped openAILogRetentionDays is unsafe with a custom openAILoggingDir; skipping cleanup',
    );
    return undefined;
  }
  return read(system) ?? read(user) ?? read(systemDefaults) ?? DEFAULT_RETENTION_DAYS;
}

const DEFAULT_RETENTION_DAYS = 7;

/** Most projects have never had such a folder, and need neither a marker nor a lock. */
export function hasOpenAILogs({ logDir }: OpenAILogCleanupTarget): boolean {
  return existsSync(logDir);
}

export async function runOpenAILogCleanup(
  target: OpenAILogCleanupTarget,
  markerPath: string,
  signal?: AbortSignal,
): Promise<void> {
  if (!hasOpenAILogs(target)) return;
  await runThrottledOnce('openai-logs-cleanup', markerPath, async () => {
    const cutoffDate = getCutoffDate(target.retentionDays);
    const sweep = await removeOldFiles(target.logDir, isRequestCaptureName, cutoffDate, signal);
    const { removed, errors, completed } = sweep;
    logger.debug(`openai-logs: removed=${removed} errors=${errors} completed=${completed}`);
    return completed ? undefined : false;
  });
}

const logger = createDebugLogger('HOUSEKEEPING');
