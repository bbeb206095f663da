/** Which model a session uses, written down so that it goes on with the same one. */
import type { AuthType } from '../../models/authType.ts';
import type { RegistryBaseUrl } from '../../models/modelRegistry.ts';
import type { SessionModelPayload } from '../records/recordKinds.ts';

export interface SessionModelHost {
  getModel(): string;
  getAuthType(): AuthType | undefined;
  getActiveRuntimeModelSnapshot(): object | undefined;
  getCurrentModelRegistryBaseUrl(): RegistryBaseUrl;
  getChatRecordingService():
    | { recordSessionModel(payload: SessionModelPayload): Promise<unknown> }
    | undefined;
}

/** Writes nothing when the session has recorded the same model before. */
export async function recordDaemonSessionModelFromConfig(config: SessionModelHost): Promise<void> {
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
