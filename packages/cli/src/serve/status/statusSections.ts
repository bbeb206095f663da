/*
 * Reads services into sections of one common shape and turns those sections into a flat list of
 * issues. A reader runs under a time limit, and its outcome, good or bad, becomes a section with a
 * derived status and a summary of counts. Later such sections are gone over by name, and issues
 * are appended to a list that the caller owns. The MCP budget is judged from the raw data of its
 * section and not from the derived status, so the two may differ. The tables at the end decide
 * which fields are looked at.
 */
import { withTimeLimit } from '@tarn-code/core/utils/async/timeLimit';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';

export interface StatusSection {
  status: 'ok' | 'warning' | 'error' | 'unavailable';
  durationMs: number;
  summary?: Record<string, unknown>;
  data?: unknown;
  error?: { kind: 'timeout' | 'error'; message: string };
}

export interface StatusIssue {
  code: string;
  severity: 'warning' | 'error';
  section: string;
  message: string;
}

/** Never fails: one service that is slow or broken must not keep the others from being shown. */
export async function collectSection(
  name: string,
  read: () => Promise<unknown>,
  timeoutMs = SECTION_TIMEOUT_MS,
): Promise<StatusSection> {
  const startedAt = performance.now();
  const measure = () => Math.round(performance.now() - startedAt);
  // Its class is what the catch block goes by: a time-out error that the reader itself throws
  // counts as a plain 'error'.
  const makeError = () => new SectionTimeoutError(name, timeoutMs);
  try {
    // Starting the reader in a promise callback turns a synchronous throw into a rejection. The
    // reader gets no abort signal, so nothing here stops it when the time is up.
    const data = await withTimeLimit(Promise.resolve().then(read), timeoutMs, makeError);
    const summary = summarizeStatusData(data);
    return { status: inferStatus(data), durationMs: measure(), summary, data };
  } catch (error) {
    const kind = error instanceof SectionTimeoutError ? 'timeout' : 'error';
    const message = getErrorMessage(error);
    return { status: 'unavailable', durationMs: measure(), error: { kind, message } };
  }
}

/** Counts in place of lists, for a compact view. */
export function summarizeStatusData(data: unknown): Record<string, unknown> {
  if (!isRecord(data)) return {};
  const summary: Record<string, unknown> = {};
  for (const [type, keys] of Object.entries(PLAIN_FIELDS)) {
    // A field of another type is left out: a clientCount of '3' does not reach the summary.
    for (const key of keys) if (typeof data[key] === type) summary[key] = data[key];
  }
  for (const key of LIST_FIELDS) {
    const list = data[key];
    // Four servers give `serversCount: 4`. Without a list there is no key at all, which differs
    // from a count of 0.
    if (Array.isArray(list)) summary[`${key}Count`] = list.length;
  }
  return Array.isArray(data['servers'])
    ? { ...summary, ...summarizeMcpServers(data['servers']) }
    : summary;
}

export function pushFullIssues(
  issues: StatusIssue[],
  { workspace }: { workspace: Readonly<Record<string, StatusSection>> },
): void {
  for (const [section, { status }] of Object.entries(workspace)) {
    // Sections that did answer are passed over here, even when their data speaks of an error.
    if (status !== 'unavailable') continue;
    const message = `${section} status is unavailable.`;
    issues.push({
      code: 'workspace_status_unavailable',
      severity: 'warning',
      section,
      message,
    });
  }
  const { preflight, mcp } = workspace;
  if (preflight?.status === 'error') issues.push(PREFLIGHT_ISSUE);
  // An unavailable section from collectSection carries no data, so it yields no budget issue on
  // top of the one above.
  const budget = mcp && inspectMcpBudget(mcp);
  if (budget) issues.push(MCP_BUDGET_ISSUES[budget]);
}

/** A single refusal anywhere says more than counts that look well. */
export function inspectMcpBudget({
  data,
}: Pick<StatusSection, 'data'>): 'exhausted' | 'warning' | undefined {
  if (!isRecord(data)) return undefined;
  // A warning is only remembered, because a later record may still say that the budget is
  // exhausted.
  let hasWarning = false;
  for (const record of visitStatusContainers(data)) {
    const { errorKind, disabledReason, kind, status, refusedCount } = record;
    const isBudget = kind === 'mcp_budget';
    if (
      errorKind === 'budget_exhausted' ||
      disabledReason === 'budget' ||
      (isBudget && status === 'error') ||
      (typeof refusedCount === 'number' && refusedCount > 0)
    ) {
      return 'exhausted';
    }
    hasWarning ||= isBudget && status === 'warning';
  }
  if (hasWarning) return 'warning';
  // These two are taken from the outermost record alone. With a budget of 8, 5 clients give
  // nothing (0.625), 6 a warning (0.75) and 8 'exhausted'. A budget of zero or less has no useful
  // ratio.
  const { clientCount, clientBudget } = data;
  if (typeof clientCount !== 'number' || typeof clientBudget !== 'number' || clientBudget <= 0) {
    return undefined;
  }
  const ratio = clientCount / clientBudget;
  return ratio >= 1 ? 'exhausted' : ratio >= BUDGET_WARNING_RATIO ? 'warning' : undefined;
}

/**
 * Yields the parent before its children, depth first. It follows lists and not single nested
 * records, and it keeps no note of where it was, so the data must be a tree.
 */
function* visitStatusContainers(
  record: Record<string, unknown>,
): Generator<Record<string, unknown>> {
  yield record;
  for (const key of LIST_FIELDS) {
    const list = record[key];
    for (const item of Array.isArray(list) ? list : []) {
      if (isRecord(item)) yield* visitStatusContainers(item);
    }
  }
}

function summarizeMcpServers(servers: readonly unknown[]) {
  const counts = { serversConnected: 0, serversErrored: 0, serversDisabled: 0 };
  // The first match wins, so a disabled server with an error counts as disabled. A server that
  // fits no case is not counted, and the three sums may stay below serversCount.
  for (const server of servers.filter(isRecord)) {
    if (server['disabled'] === true) counts.serversDisabled++;
    else if (server['status'] === 'error') counts.serversErrored++;
    else if (server['mcpStatus'] === 'connected') counts.serversConnected++;
  }
  return counts;
}

/** The worst of what it says of itself and of its cells. */
function inferStatus(data: unknown): StatusSection['status'] {
  if (!isRecord(data)) return 'ok';
  const cells = Array.isArray(data['cells']) ? data['cells'].filter(isRecord) : [];
  // A word other than these two has no weight: the result is then 'ok'.
  const known = [data['status'], ...cells.map(({ status }) => status)];
  return known.includes('error') ? 'error' : known.includes('warning') ? 'warning' : 'ok';
}

class SectionTimeoutError extends Error {
  override readonly name = 'SectionTimeoutError';

  constructor(section: string, timeoutMs: number) {
    super(`${section} did not answer within ${timeoutMs}ms`);
  }
}

/**
 * The keys are results of `typeof` and are compared with it as they stand.
 */
const PLAIN_FIELDS = {
  boolean: ['initialized', 'acpChannelLive'],
  string: ['discoveryState', 'budgetMode'],
  number: ['clientCount', 'clientBudget'],
};
/**
 * Serves two purposes: these lists are counted in summaries and also searched for budget records.
 * A new name changes both.
 */
const LIST_FIELDS = [
  'cells',
  'errors',
  'servers',
  'budgets',
  'skills',
  'tools',
  'providers',
  'hooks',
  'extensions',
];
const PREFLIGHT_ISSUE: StatusIssue = {
  code: 'preflight_error',
  severity: 'error',
  section: 'preflight',
  message: 'Workspace preflight reports an error.',
};
const MCP_BUDGET_ISSUES: Readonly<Record<'exhausted' | 'warning', StatusIssue>> = {
  exhausted: {
    code: 'mcp_budget_exhausted',
    severity: 'error',
    section: 'mcp',
    message: 'MCP client budget is exhausted.',
  },
  warning: {
    code: 'mcp_budget_warning',
    severity: 'warning',
    section: 'mcp',
    message: 'MCP client budget is near capacity.',
  },
};
const BUDGET_WARNING_RATIO = 0.75;
const SECTION_TIMEOUT_MS = 5_000;
