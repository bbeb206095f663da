/*
 * Puts the image generation tool into a registry as a loader, not as a loaded tool, once the
 * session and its permission rules agree.
 */
import { createDebugLogger } from '../log/debugLogger.ts';
import type { PermissionManager } from '../permissions/permissionManager.ts';
import type { DeclarativeTool } from './base/toolBase.ts';
import { ToolNames } from './base/toolNames.ts';
import type { ToolRegistry } from './base/toolRegistry.ts';

export interface ImageToolHost {
  isImageGenerationEnabled(): boolean;
  getPermissionManager(): PermissionManager | undefined;
}

/** Offers the tool when the session has a model for it and no rule takes it away. */
export async function registerImageGenerationTool(
  config: ImageToolHost,
  registry: ToolRegistry,
  load: (() => Promise<DeclarativeTool>) | undefined,
): Promise<void> {
  const name = ToolNames.IMAGE_GEN;
  if (!load || !config.isImageGenerationEnabled()) return;
  // A name that is taken keeps its entry, so a second call changes nothing.
  if (registry.getAllToolNames().includes(name)) return;
  // Holds when there is no permission manager to ask.
  let status = 'registered';
  try {
    status = (await config.getPermissionManager()?.getToolRegistrationStatus(name)) ?? status;
  } catch (error) {
    debugLogger.warn(
      `Failed to check permissions for tool "${name}", skipping registration:`,
      error,
    );
    // A failed check counts as a refusal, so the tool is not offered past a rule that could not be
    // evaluated.
    return;
  }
  if (status === 'disabled') return;
  if (status === 'deferred') registry.registerPermissionDeferredFactory(name, load);
  else registry.registerFactory(name, load);
}

const debugLogger = createDebugLogger('MODELS');
