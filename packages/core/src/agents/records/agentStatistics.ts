/** What one agent has done and spent. */
export interface ToolUsage {
  name: string;
  count: number;
  success: number;
  failure: number;
  /** Of the last failure. */
  lastError?: string;
  totalDurationMs: number;
  averageDurationMs: number;
}

export interface AgentStatsSummary {
  rounds: number;
  /**
   * From `start` to the moment of the summary, pauses between calls included. Zero when `start`
   * was never called.
   */
  totalDurationMs: number;
  totalToolCalls: number;
  successfulToolCalls: number;
  failedToolCalls: number;
  /** Percent. */
  successRate: number;
  inputTokens: number;
  outputTokens: number;
  thoughtTokens: number;
  cachedTokens: number;
  /**
   * The provider's own sum when it is above zero, otherwise input, output and thought together.
   * With 100 in, 20 out, 5 thought and no sum given, it is 125. Cached tokens are not added in
   * that case.
   */
  totalTokens: number;
  /** In the order in which the tools were first used. */
  toolUsage: ToolUsage[];
}

/**
 * Sums that grow with each record call until `reset`. `getSummary` derives totals, rate and copies
 * from them without changing them, so it can be asked while the agent still works.
 */
export class AgentStatistics {
  startTimeMs = 0;
  rounds = 0;
  private successfulToolCalls = 0;
  private failedToolCalls = 0;
  private inputTokens = 0;
  private outputTokens = 0;
  private thoughtTokens = 0;
  private cachedTokens = 0;
  /** As the provider counts them. */
  private apiTotalTokens = 0;
  private readonly toolUsage = new Map<string, ToolUsage>();

  start(now = Date.now()): void {
    this.startTimeMs = now;
  }

  reset(): void {
    this.startTimeMs = 0;
    this.rounds = 0;
    this.successfulToolCalls = 0;
    this.failedToolCalls = 0;
    this.inputTokens = 0;
    this.outputTokens = 0;
    this.thoughtTokens = 0;
    this.cachedTokens = 0;
    this.apiTotalTokens = 0;
    this.toolUsage.clear();
  }

  recordToolCall(name: string, success: boolean, durationMs: number, lastError?: string): void {
    const usage = this.toolUsage.get(name) ?? {
      name,
      count: 0,
      success: 0,
      failure: 0,
      totalDurationMs: 0,
      averageDurationMs: 0,
    };
    // Setting a name again keeps its place in the map, so the order of first use holds.
    this.toolUsage.set(name, usage);
    usage.count++;
    if (success) {
      usage.success++;
      this.successfulToolCalls++;
    } else {
      usage.failure++;
      this.failedToolCalls++;
    }
    // A call without an error text leaves the earlier one standing, even when it succeeds.
    if (lastError !== undefined) usage.lastError = lastError;
    // The call counts even if its duration is unusable: 300 ms and then NaN give an average of
    // 150.
    usage.totalDurationMs += clean(durationMs);
    usage.averageDurationMs = usage.totalDurationMs / usage.count;
  }

  recordTokens(input: number, output: number, thought = 0, cached = 0, total = 0): void {
    this.inputTokens += clean(input);
    this.outputTokens += clean(output);
    this.thoughtTokens += clean(thought);
    this.cachedTokens += clean(cached);
    this.apiTotalTokens += clean(total);
  }

  getSummary(now = Date.now()): AgentStatsSummary {
    const { successfulToolCalls, failedToolCalls, inputTokens, outputTokens, thoughtTokens } = this;
    const totalToolCalls = successfulToolCalls + failedToolCalls;
    return {
      rounds: this.rounds,
      totalDurationMs: this.startTimeMs > 0 ? now - this.startTimeMs : 0,
      totalToolCalls,
      successfulToolCalls,
      failedToolCalls,
      successRate: totalToolCalls > 0 ? (successfulToolCalls / totalToolCalls) * 100 : 0,
      inputTokens,
      outputTokens,
      thoughtTokens,
      cachedTokens: this.cachedTokens,
      totalTokens: this.apiTotalTokens || inputTokens + outputTokens + thoughtTokens,
      toolUsage: [...this.toolUsage.values()].map(usage => ({ ...usage })),
    };
  }
}

/**
 * One NaN would stay in a sum for good, and a negative count would shrink it, so both add nothing.
 * The same goes for infinity.
 */
function clean(count: number): number {
  return Number.isFinite(count) && count > 0 ? count : 0;
}

export function formatCompact(summary: AgentStatsSummary, taskDescription: string): string {
  const { totalToolCalls: calls, successRate, totalTokens, inputTokens, outputTokens } = summary;
  // Without calls the rate is 0, which would read as if all had failed, so it is left out. Three
  // successes in four calls give "75.0% success".
  const rate = calls > 0 ? `, ${successRate.toFixed(1)}% success` : '';
  return [
    `▸ Task Completed: ${taskDescription}`,
    `● Tool Usage: ${calls} calls${rate}`,
    `● Duration: ${fmtDuration(summary.totalDurationMs)} | ● Rounds: ${summary.rounds}`,
    `● Tokens: ${totalTokens.toLocaleString()} (in ${inputTokens}, out ${outputTokens})`,
  ].join('\n');
}

/**
 * From a minute on, the two largest units are shown and the rest is cut off, not rounded: 125,900
 * ms gives "2m 5s", and 3,725,000 ms gives "1h 2m".
 */
export function fmtDuration(ms: number): string {
  if (ms < 1_000) return `${Math.round(ms)}ms`;
  if (ms < 60_000) return `${(ms / 1_000).toFixed(1)}s`;
  const minutes = Math.floor(ms / 60_000);
  if (minutes < 60) return `${minutes}m ${Math.floor((ms % 60_000) / 1_000)}s`;
  return `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}
