/** Limits how many tool servers may be connected, for a session or for a whole workspace. */
import { writeStderrLine } from '../utils/process/standardStreams.ts';
import type { McpTransportKind } from './mcpConfigKeys.ts';

/**
 * 'warn' counts slots and reports but refuses nobody, 'enforce' also refuses, and 'off' neither
 * counts nor reports.
 */
export type McpBudgetMode = 'off' | 'warn' | 'enforce';
export type SlotReservation = 'already_held' | 'reserved' | 'refused';

export interface McpBudgetWarning {
  kind: 'budget_warning';
  liveCount: number;
  reservedCount: number;
  budget: number;
  thresholdRatio: number;
  mode: 'warn' | 'enforce';
}

export interface McpRefusedBatch {
  kind: 'refused_batch';
  refusedServers: Array<{
    name: string;
    transport: McpTransportKind;
    reason: 'budget_exhausted';
  }>;
  budget: number;
  liveCount: number;
  reservedCount: number;
  mode: 'enforce';
}

export type McpBudgetEvent = McpBudgetWarning | McpRefusedBatch;

export interface McpBudgetConfig {
  /** A positive whole number. */
  clientBudget?: number | undefined;
  budgetMode: McpBudgetMode;
  onBudgetEvent?: ((event: McpBudgetEvent) => void) | undefined;
  /** How many servers are connected at the moment. */
  getLiveCount?: () => number;
}

export class BudgetExhaustedError extends Error {
  override readonly name = 'BudgetExhaustedError';
  readonly code = 'budget_exhausted';
  readonly serverName: string;
  readonly budget: number;
  readonly reservedCount: number;

  constructor(serverName: string, budget: number, reservedCount: number) {
    super(
      `MCP client budget exhausted: cannot reserve slot for '${serverName}' (budget=${budget}, reservedCount=${reservedCount}). Raise --mcp-client-budget or remove servers from mcpServers config.`,
    );
    this.serverName = serverName;
    this.budget = budget;
    this.reservedCount = reservedCount;
  }
}

/** The slots of servers. Nothing here waits, so two servers can't both take the last one. */
export class McpBudget {
  readonly clientBudget: number | undefined;
  readonly mode: McpBudgetMode;
  /**
   * Holds names and not a number, so a server that asks twice still takes one slot.
   */
  readonly reservedSlots = new Set<string>();
  private readonly onBudgetEvent: ((event: McpBudgetEvent) => void) | undefined;
  private readonly getLiveCount: () => number;
  /**
   * Outlives the report of a refusal: a name leaves when its server gets a slot or is released.
   */
  protected readonly refused = new Map<string, McpTransportKind>();
  /**
   * What has been refused since the last report, and is emptied by each report.
   */
  private pendingRefusals = new Map<string, McpTransportKind>();
  /**
   * A depth and not a flag, because passes may overlap, and only the end of the last open one may
   * report.
   */
  protected passDepth = 0;
  private isWarned = false;

  constructor({ clientBudget, budgetMode, onBudgetEvent, getLiveCount }: McpBudgetConfig) {
    this.clientBudget = clientBudget;
    // Without a number there is nothing to compare with, so the mode asked for gives way to 'off'.
    this.mode = clientBudget === undefined ? 'off' : budgetMode;
    this.onBudgetEvent = this.mode === 'off' ? undefined : onBudgetEvent;
    this.getLiveCount = getLiveCount ?? (() => this.reservedSlots.size);
  }

  tryReserve(server: string): SlotReservation {
    // Stands before the check for room, so that a server keeps its slot when the budget is full.
    if (this.reservedSlots.has(server)) return 'already_held';
    // The caller may go ahead, yet nothing is noted, so the same name gets 'reserved' again the
    // next time.
    if (this.clientBudget === undefined || this.mode === 'off') return 'reserved';
    if (this.mode === 'enforce' && this.reservedSlots.size >= this.clientBudget) return 'refused';
    this.reservedSlots.add(server);
    this.refused.delete(server);
    this.evaluate();
    return 'reserved';
  }

  /** For a server that is no longer to be connected. One that is only down keeps its slot. */
  release(server: string): void {
    this.reservedSlots.delete(server);
    this.refused.delete(server);
    // Having fewer slots can arm the warning again, which is why a release evaluates too.
    this.evaluate();
  }

  recordRefusal(server: string, transport: McpTransportKind): void {
    // A name that is refused again keeps its first place in the map, with the newer transport.
    this.refused.set(server, transport);
    this.pendingRefusals.set(server, transport);
    if (this.passDepth === 0) this.reportRefusals();
  }

  /** In the order of their refusal. */
  getRefusedServerNames(): string[] {
    return [...this.refused.keys()];
  }

  /** The refusals of one round over many servers are reported together. */
  async runPass<Result>(pass: () => Promise<Result>): Promise<Result> {
    this.passDepth += 1;
    try {
      return await pass();
    } finally {
      // Also runs when the pass throws. Otherwise the depth would stay above zero and no later
      // refusal would be reported.
      this.passDepth -= 1;
      if (this.passDepth === 0) this.reportRefusals();
    }
  }

  private reportRefusals(): void {
    const servers = [...this.pendingRefusals];
    // Emptied before the callback runs, so a refusal recorded from within it starts a batch of its
    // own.
    this.pendingRefusals = new Map();
    if (servers.length === 0) return;
    this.onBudgetEvent?.({
      kind: 'refused_batch',
      refusedServers: servers.map(([name, transport]) => ({
        name,
        transport,
        reason: 'budget_exhausted',
      })),
      ...this.getCounts(),
      mode: 'enforce',
    });
  }

  private evaluate(): void {
    const { mode, reservedSlots, clientBudget = 0 } = this;
    if (mode === 'off') return;
    // The two marks lie apart so that a count swinging around one of them does not warn each time.
    // With a budget of 10 the warning comes at 8 slots, and only a fall to 4 or fewer allows the
    // next one.
    if (reservedSlots.size < clientBudget * REARM_RATIO) this.isWarned = false;
    if (this.isWarned || reservedSlots.size < Math.ceil(clientBudget * WARNING_RATIO)) return;
    this.isWarned = true;
    this.onBudgetEvent?.({
      kind: 'budget_warning',
      ...this.getCounts(),
      thresholdRatio: WARNING_RATIO,
      mode,
    });
  }

  private getCounts() {
    return {
      liveCount: this.getLiveCount(),
      reservedCount: this.reservedSlots.size,
      budget: this.clientBudget ?? 0,
    };
  }
}

/** What a daemon gives to its children. */
export function readMcpBudgetFromEnvironment(
  env: NodeJS.ProcessEnv = process.env,
): McpBudgetConfig {
  const text = env['TARN_SERVE_MCP_CLIENT_BUDGET']?.trim();
  // Only digits count, so '-1', '2.5' and '1e3' are invalid, while '007' gives 7.
  const value = text && /^\d+$/.test(text) ? Number(text) : undefined;
  // Zero is dropped here as a falsy value, and a number too large to be exact by the second check.
  // Both then get the message below, whereas an unset or blank variable stays silent.
  const clientBudget = value && Number.isSafeInteger(value) ? value : undefined;
  if (text && clientBudget === undefined) {
    writeStderrLine(
      `tarn serve: ignoring invalid TARN_SERVE_MCP_CLIENT_BUDGET='${text}' (expected positive integer); MCP budget enforcement disabled for this child.`,
    );
  }
  // An unknown word finds nothing and ends as 'warn', provided that there is a valid budget.
  const mode = BUDGET_MODES.find(each => each === env['TARN_SERVE_MCP_BUDGET_MODE']);
  return {
    clientBudget,
    budgetMode: clientBudget === undefined ? 'off' : (mode ?? 'warn'),
  };
}

const BUDGET_MODES: readonly McpBudgetMode[] = ['off', 'warn', 'enforce'];
const WARNING_RATIO = 0.75;
const REARM_RATIO = 0.5;
