/**
 * State that two conversations must not share. A derived config makes its own on first use; whether
 * it has done so is told by the field being its own.
 */
import { FileReadCache } from '../../files/fileReadCache.ts';
import { MemoryPressureMonitor } from '../../runtime/memoryPressure/memoryPressureMonitor.ts';
import type { Config } from '../config.ts';
import type { PlanExitEvent } from '../fields.ts';

export function getFileReadCache(config: Config): FileReadCache {
  if (Object.hasOwn(config, 'fileReadCache') && config.fileReadCache) return config.fileReadCache;
  config.fileReadCache = new FileReadCache();
  return config.fileReadCache;
}

export function getMemoryPressureMonitor(config: Config): MemoryPressureMonitor | undefined {
  const inherited = config.memoryPressureMonitor;
  if (Object.hasOwn(config, 'memoryPressureMonitor') || !inherited) return inherited;
  if (!config.memoryPressureConfig) {
    throw new Error('Inherited memory pressure monitor is missing config');
  }
  config.memoryPressureConfig = { ...config.memoryPressureConfig };
  config.memoryPressureMonitor = new MemoryPressureMonitor(config, config.memoryPressureConfig);
  return config.memoryPressureMonitor;
}

/** A config with a mode of its own leaves plan mode by itself. */
export function getPlanExitEvent(config: Config): PlanExitEvent {
  const hasOwnMode =
    Object.hasOwn(config, 'approvalMode') || Object.hasOwn(config, 'getApprovalMode');
  if (hasOwnMode && !Object.hasOwn(config, 'manualPlanExitNoticeEventState')) {
    config.manualPlanExitNoticeEventState = { ...config.manualPlanExitNoticeEventState };
  }
  return config.manualPlanExitNoticeEventState;
}
