/*
 * Searches file contents with ripgrep, or with another tool when ripgrep turns out not to work.
 * The tool gives its invocations a function instead of an answer, and the first execution that
 * calls it starts the probe. The promise is kept on the tool, so later and concurrent searches
 * share one probe and one fallback. An invocation then either builds the same search on the
 * fallback or runs the inherited one.
 */
import { RipgrepFallbackEvent } from '../../telemetry/events/toolEvents.ts';
import { logRipgrepFallback } from '../../telemetry/loggers.ts';
import { reportSafely } from '../../telemetry/reportSafely.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import type { ToolResult } from '../base/toolTypes.ts';
import type { FallbackGrepTool } from './fallbackGrepTool.ts';
import type { GrepParams } from './grepInvocation.ts';
import { GrepToolInvocation, type RipGrepConfig, RipGrepTool } from './ripGrepTool.ts';
import { canUseRipgrep } from './ripgrepSelection.ts';

/**
 * With ripgrep where there is one that works. Only the first search finds that out: at the start of a
 * session the model's answer would have to wait for it.
 */
export class GrepSearchTool extends RipGrepTool {
  /**
   * Unset until the first search. A promise of undefined is something else: the probe is done and
   * ripgrep works.
   */
  private fallback: Promise<FallbackGrepTool | undefined> | undefined;

  protected override createInvocation(params: GrepParams): GrepToolInvocation {
    return new SearchInvocation(this.config, params, () => {
      this.fallback ??= findFallback(this.config);
      return this.fallback;
    });
  }
}

class SearchInvocation extends GrepToolInvocation {
  private readonly getFallback: () => Promise<FallbackGrepTool | undefined>;

  constructor(
    config: RipGrepConfig,
    params: GrepParams,
    getFallback: () => Promise<FallbackGrepTool | undefined>,
  ) {
    super(config, params);
    this.getFallback = getFallback;
  }

  override async execute(signal: AbortSignal): Promise<ToolResult> {
    const fallback = await this.getFallback();
    return fallback ? fallback.build({ ...this.params }).execute(signal) : super.execute(signal);
  }
}

/** The tool that searches instead, unless ripgrep works. */
async function findFallback(config: RipGrepConfig): Promise<FallbackGrepTool | undefined> {
  const useBuiltin = config.getUseBuiltinRipgrep();
  let problem = 'ripgrep not found.';
  try {
    // False and a throw both lead to the fallback; only a throw replaces the default text of the
    // problem.
    if (await canUseRipgrep(useBuiltin)) return undefined;
  } catch (error) {
    problem = getErrorMessage(error);
  }
  const event = new RipgrepFallbackEvent(true, useBuiltin, problem);
  reportSafely(() => logRipgrepFallback(config, event));
  return new (await import('./fallbackGrepTool.ts')).FallbackGrepTool(config);
}
