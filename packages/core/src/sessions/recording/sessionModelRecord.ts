/** Which model a session uses, written down so that it goes on with the same one. */
import type { Config } from '../../config/config.ts';
import type { RegistryBaseUrl } from '../../models/modelRegistry.ts';
import type { SessionModelPayload } from '../records/recordKinds.ts';

/** Writes nothing when the session has recorded the same model before. */
export async function recordDaemonSessionModelFromConfig(
  config: Pick<
    Config,
    | 'getModel'
    | 'getAuthType'
    | 'getActiveRuntimeModelSnapshot'
    | 'getCurrentModelRegistryBaseUrl'
    | 'getChatRecordingService'
  >,
): Promise<void> {
  const modelId = config.getModel().trim();
  const authType = config.getAuthType();
  if (!modelId || !authType) return;
  const baseUrl = config.getCurrentModelRegistryBaseUrl();
  const route: Partial<SessionModelPayload> = config.getActiveRuntimeModelSnapshot()
    ? { isRuntime: true }
    : typeof baseUrl === 'string'
      ? { baseUrl }
      : {};
  await config.getChatRecordingService()?.recordSessionModel({ modelId, authType, ...route });
}

/** Whether a model is still to be had where the session had it. */
export function recordedRouteMatches(
  recorded: Readonly<SessionModelPayload> | undefined,
  currentBaseUrl: RegistryBaseUrl,
): boolean {
  if (!recorded || recorded.isRuntime) return true;
  if (recorded.baseUrl === undefined) return typeof currentBaseUrl !== 'string';
  return recorded.baseUrl === (currentBaseUrl ?? '');
}
