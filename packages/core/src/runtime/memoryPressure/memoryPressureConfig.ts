import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { writeStderrLineSafe } from '../../utils/process/standardStreams.ts';

export interface MemoryPressureConfig {
  /** Shares of the limit at which the pressure is "soft", "hard" and "critical". */
  softPressureRatio: number;
  hardPressureRatio: number;
  criticalRatio: number;
  /** The least time between two cleanups. */
  cleanupCooldownMs: number;
  /** A critical cleanup also asks for a garbage collection. */
  enableExplicitGC: boolean;
}

export const DEFAULT_MEMORY_PRESSURE_CONFIG: Readonly<MemoryPressureConfig> = {
  softPressureRatio: 0.7,
  hardPressureRatio: 0.8,
  criticalRatio: 0.9,
  cleanupCooldownMs: 30_000,
  enableExplicitGC: true,
};

/** A mistake in the environment never stops the program: the defaults hold then, all of them. */
export function loadMemoryPressureConfig(
  env: Readonly<Record<string, string | undefined>> = process.env,
): MemoryPressureConfig {
  try {
    const config = { ...DEFAULT_MEMORY_PRESSURE_CONFIG };
    for (const [field, variable] of RATIO_VARIABLES) {
      config[field] = readMemoryPressureRatioEnv(env, variable) ?? config[field];
    }
    const collection = env['TARN_MEMORY_ENABLE_GC']?.trim().toLowerCase() ?? '';
    if (['0', 'false', 'off', 'no'].includes(collection)) config.enableExplicitGC = false;
    validateMemoryPressureConfig(config);
    return config;
  } catch (error) {
    const warning = `[TARN] WARNING: Invalid memory pressure config; using defaults. Error: ${getErrorMessage(error)}`;
    writeStderrLineSafe(warning);
    debugLogger.warn(warning);
    return { ...DEFAULT_MEMORY_PRESSURE_CONFIG };
  }
}

export function validateMemoryPressureConfig(config: MemoryPressureConfig): void {
  for (const [field] of RATIO_VARIABLES) {
    const ratio = config[field];
    if (!Number.isFinite(ratio) || ratio < 0.3 || ratio > 0.98) {
      throw new Error(`${field} must be a finite ratio in [0.3, 0.98]`);
    }
  }
  if (config.softPressureRatio >= config.hardPressureRatio) {
    throw new Error('softPressureRatio must be < hardPressureRatio');
  }
  if (config.hardPressureRatio >= config.criticalRatio) {
    throw new Error('hardPressureRatio must be < criticalRatio');
  }
  if (!Number.isFinite(config.cleanupCooldownMs) || config.cleanupCooldownMs < 0) {
    throw new Error('cleanupCooldownMs must be a non-negative number');
  }
}

function readMemoryPressureRatioEnv(
  env: Readonly<Record<string, string | undefined>>,
  variable: string,
): number | undefined {
  const text = env[variable]?.trim();
  // A text that is no number fails the validation, which names the field.
  return text ? Number(text) : undefined;
}

const RATIO_VARIABLES = [
  ['softPressureRatio', 'TARN_MEMORY_PRESSURE_SOFT'],
  ['hardPressureRatio', 'TARN_MEMORY_PRESSURE_HARD'],
  ['criticalRatio', 'TARN_MEMORY_PRESSURE_CRITICAL'],
] as const;
const debugLogger = createDebugLogger('MEMORY_PRESSURE');
