/** What a review has cost, reviewer by reviewer. */
import { statSync } from 'node:fs';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { readMember } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { besidePlan } from '../lib/reviewPaths.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { assertPlanPath, assertWritableOutPath, writeStepFile } from '../lib/stepFiles.ts';
import { type AgentRecord, parseTranscript, type UsageEvent } from './agentRecord.ts';
import { labelOf } from './agentRoles.ts';
import {
  priorSessionDirs,
  readRunTranscripts,
  sessionTranscript,
  transcriptPaths,
} from './runTranscripts.ts';

/**
 * Sums over the events of one reviewer or one leading session; `calls` is the number of those
 * events. `firstAt` and `lastAt` are `null` only for an empty list of events, and `computeLedger`
 * drops such records beforehand.
 */
export interface AgentSpan {
  id: string;
  label: string;
  calls: number;
  inputTokens: number;
  cachedTokens: number;
  outputTokens: number;
  thoughtsTokens: number;
  firstAt: string | null;
  lastAt: string | null;
}

export interface CostLedger {
  agents: AgentSpan[];
  /** The session that leads the review is one of them. */
  total: Omit<AgentSpan, 'id' | 'label' | 'firstAt' | 'lastAt'>;
  /**
   * From the first event to the last over all spans, pauses included, so it is not the sum of
   * working times.
   */
  seconds: number;
}

const OPTIONS = { plan: { type: 'string' }, out: { type: 'string' } } as const;

/** Never fails a review. */
export function runCostLedger(stepArguments: string[]): string | undefined {
  const { values } = readStepArguments(stepArguments, OPTIONS);
  const { plan, out } = values;
  // Wrong arguments do throw, before any transcript is read. After that, a failed computation only
  // writes a note and returns `undefined`, and a failed write still returns the rendered ledger.
  if (!plan) throw new ArgumentError('--plan must name the plan of the review');
  if (out) assertWritableOutPath(out);
  assertPlanPath(plan);
  let ledger: CostLedger;
  try {
    ledger = computeLedger(plan, process.env);
  } catch (error) {
    writeStderrLine(`cost-ledger unavailable — ${getErrorMessage(error)}`);
    return undefined;
  }
  const target = out || besidePlan(plan, 'cost.json');
  try {
    writeStepFile(target, JSON.stringify(ledger, null, 2));
  } catch (error) {
    writeStderrLine(`cost-ledger: could not write ${target} — ${getErrorMessage(error)}`);
  }
  return renderLedger(ledger);
}

/**
 * Leads and reviewers go through the same cut at `floor` and the same fold. Records left without
 * events get no span, so they don't show up with 0 calls. The totals are added up from the spans,
 * and the seconds come from the same events, so parts and sum agree.
 */
function computeLedger(planPath: string, env: NodeJS.ProcessEnv): CostLedger {
  const floor = planFloorMs(planPath);
  const agents = readRunTranscripts(planPath, floor, env, '', { currentDirOptional: true });
  const leads = readLeads(planPath, floor, env);
  const all = [...leads, ...agents].map(record => ({
    ...record,
    events: record.events.filter(({ timestampMs }) => timestampMs >= floor),
  }));
  const spans = all
    .filter(({ events }) => events.length > 0)
    .map(({ agentId, launchPrompt, events }) =>
      foldEvents(agentId, labelOf(launchPrompt, agentId), events),
    );
  const { first, last } = spanOf(all.flatMap(({ events }) => events));
  const sum = (name: keyof CostLedger['total']) => spans.reduce((it, span) => it + span[name], 0);
  return {
    agents: spans,
    total: {
      calls: sum('calls'),
      inputTokens: sum('inputTokens'),
      cachedTokens: sum('cachedTokens'),
      outputTokens: sum('outputTokens'),
      thoughtsTokens: sum('thoughtsTokens'),
    },
    seconds: Math.round((last - first) / 1_000),
  };
}

/** The sessions themselves: they read the reports and write the review. */
function readLeads(planPath: string, floor: number, env: NodeJS.ProcessEnv): AgentRecord[] {
  const { projectDir, sessionId } = transcriptPaths(env);
  const own = { chatFile: sessionTranscript(projectDir, sessionId), endsAtMs: undefined };
  // An earlier session ends before its `endsAtMs`, while the current one has no end. With a floor
  // of 1000 and an end of 5000, the times 1000 to 4999 remain. If `parseTranscript` gives nothing,
  // the session is passed over.
  return [own, ...priorSessionDirs(planPath, env)].flatMap(({ chatFile, endsAtMs }) => {
    const record = parseTranscript(chatFile, '');
    if (!record) return [];
    const events = record.events.filter(
      ({ timestampMs }) =>
        timestampMs >= floor && (endsAtMs === undefined || timestampMs < endsAtMs),
    );
    // Each leading session stays a record of its own, so the ledger can hold several spans with
    // the id `session`.
    return [{ ...record, agentId: 'session', launchPrompt: '', events }];
  });
}

/** What is older belongs to an earlier run. */
export function planFloorMs(planPath: string): number {
  let text: string;
  let mtimeMs: number;
  try {
    text = readRegularText(planPath);
    // The floor is the time of the file's last change, not a value inside it. Writing the plan
    // anew during a review would move it up and drop earlier events from the ledger.
    mtimeMs = statSync(planPath).mtimeMs;
  } catch (error) {
    throw new Error(`could not read the plan report ${planPath}: ${getErrorMessage(error)}`);
  }
  const plan = parseJson(text);
  const isPlan =
    typeof readMember(plan, 'diffLines') === 'number' && Array.isArray(readMember(plan, 'chunks'));
  if (!isPlan) throw new Error(`not a review plan report: ${planPath}`);
  return mtimeMs;
}

export function foldEvents(id: string, label: string, events: readonly UsageEvent[]): AgentSpan {
  const sum = (name: 'input' | 'cached' | 'output' | 'thoughts') =>
    events.reduce((total, event) => total + event[name], 0);
  // Compares the times but returns the event's own `timestamp` text. The events may come in any
  // order; among equal times the first in the list stays, since both comparisons are strict.
  const pick = (isBetter: (one: number, other: number) => boolean) =>
    events.reduce<UsageEvent | undefined>(
      (best, event) => (!best || isBetter(event.timestampMs, best.timestampMs) ? event : best),
      undefined,
    )?.timestamp ?? null;
  return {
    id,
    label,
    calls: events.length,
    inputTokens: sum('input'),
    cachedTokens: sum('cached'),
    outputTokens: sum('output'),
    thoughtsTokens: sum('thoughts'),
    firstAt: pick((one, other) => one < other),
    lastAt: pick((one, other) => one > other),
  };
}

export function spanOf(events: readonly UsageEvent[]): { first: number; last: number } {
  // `first` has to start from a real event: starting from 0, `Math.min` would never rise above it.
  // Without events both are 0, and so is the duration.
  let [first, last] = [events[0]?.timestampMs ?? 0, 0];
  for (const { timestampMs } of events) {
    first = Math.min(first, timestampMs);
    last = Math.max(last, timestampMs);
  }
  return { first, last };
}

/**
 * Minutes are rounded up: 61 seconds show as 2 min, and 0 stay 0. Tokens for thoughts stand in the
 * written file but not in this text.
 */
function renderLedger({ agents, total, seconds }: CostLedger): string {
  const describe = (name: string, span: CostLedger['total']) =>
    `${name}: ${span.calls} calls, ${span.inputTokens} tokens in (${span.cachedTokens} cached), ${span.outputTokens} out`;
  return [
    ...agents.map(span => describe(span.label, span)),
    `${describe('Total', total)}, ${Math.ceil(seconds / 60)} min`,
  ].join('\n');
}
