import { RipgrepFallbackEvent } from '../../telemetry/events/toolEvents.ts';
import { logRipgrepFallback } from '../../telemetry/loggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { DeclarativeTool } from '../base/toolBase.ts';
import type { RipGrepConfig } from './ripGrepTool.ts';
import { canUseRipgrep } from './ripgrepSelection.ts';

/** With ripgrep where there is one that works. */
export async function createGrepTool(config: RipGrepConfig): Promise<DeclarativeTool> {
  const useBuiltin = config.getUseBuiltinRipgrep();
  let problem = 'ripgrep not found.';
  try {
    if (await canUseRipgrep(useBuiltin)) {
      return new (await import('./ripGrepTool.ts')).RipGrepTool(config);
    }
  } catch (error) {
    problem = getErrorMessage(error);
  }
  const event = new RipgrepFallbackEvent(true, useBuiltin, problem);
  reportSafely(() => logRipgrepFallback(config, event));
  return new (await import('./fallbackGrepTool.ts')).FallbackGrepTool(config);
}
