/** Other systems have no token of the daemon. Each source of a channel has a secret of its own. */
import { createHash, timingSafeEqual } from 'node:crypto';
import { parseWebhookConfig } from '@tarn-code/channel-base/config/webhookConfig';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { writeStderrLineSafe } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLogText } from '@tarn-code/core/utils/text/sanitizeText';
import { readWorkspaceEnvironment } from '../../config/environment/environmentFiles.ts';
import type { ServeDaemon } from '../app/serveDaemon.ts';
import { openWorkspaceSettings } from '../services/settings/persistSettings.ts';
import type { WorkspaceRuntime } from '../workspaces/workspaceRuntime.ts';
import { channelWorkers } from './channelWorkers.ts';
import { readServedChannels } from './servedChannels.ts';

export interface WebhookAddress {
  channelName: string;
  source: string;
}

/**
 * The address names no workspace, and two may have a channel of that name: the secret decides. All are compared, so
 * that the time of the answer tells nothing.
 */
export function findWebhookWorkspace(
  daemon: ServeDaemon,
  address: WebhookAddress,
  candidate: unknown,
): { runtime?: WorkspaceRuntime; isConfigured: boolean } {
  const secrets = daemon.registry
    .list()
    .filter(({ trusted }) => trusted)
    .map(runtime => ({ runtime, secret: readDeferredWebhookSecret(daemon, runtime, address) }));
  const [match] = secrets.filter(({ secret }) => matchesWebhookSecret(candidate, secret));
  return {
    ...(match && { runtime: match.runtime }),
    isConfigured: secrets.some(({ secret }) => Boolean(secret)),
  };
}

/** Read for each call, so that a changed secret counts at once. Nothing for a source that nobody has set up. */
function readDeferredWebhookSecret(
  daemon: ServeDaemon,
  runtime: WorkspaceRuntime,
  { channelName, source }: WebhookAddress,
): string | undefined {
  try {
    const settings = openWorkspaceSettings(runtime);
    const entry = readServedChannels(daemon.registry, runtime, settings).get(channelName)?.entry;
    if (!isRecord(entry)) return undefined;
    const { operatorEnv } = channelWorkers(daemon);
    const env = readWorkspaceEnvironment(operatorEnv, settings.merged, runtime.workspaceCwd);
    const { sources = {} } = parseWebhookConfig(channelName, entry, env) ?? {};
    return Object.hasOwn(sources, source) ? sources[source]?.secret : undefined;
  } catch (error) {
    const place = `${sanitizeLogText(channelName, 128)}/${sanitizeLogText(source, 128)}`;
    const reason = sanitizeLogText(getErrorMessage(error), 512);
    writeStderrLineSafe(
      `[webhook-secret] failed to read deferred webhook secret for ${place}: ${reason}`,
    );
    return undefined;
  }
}

export function matchesWebhookSecret(candidate: unknown, expected: string | undefined): boolean {
  if (typeof candidate !== 'string' || !expected) return false;
  const [given, wanted] = [candidate, expected].map(text =>
    createHash('sha256').update(text).digest(),
  );
  return given !== undefined && wanted !== undefined && timingSafeEqual(given, wanted);
}
