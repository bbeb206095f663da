/** What has become of each reviewer that was prepared, by the records of the sessions. */
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import type { PlanReport } from '../diff/planTypes.ts';
import { describeRanges, pointedAt, subtract, whyNotCounted } from '../findings/coverage.ts';
import { parseFindings, type ReportedFinding } from '../findings/reportedFindings.ts';
import { briefPath, readRecordedPrompts } from '../lib/promptRecords.ts';
import type { LineRange } from '../lib/reviewRecords.ts';
import type { AgentRecord } from './agentRecord.ts';
import { briefKey, readRosterFacts, requiredAgents } from './roster.ts';
import { runEpoch } from './runLedger.ts';
import { readRunTranscripts, TranscriptsUnavailableError } from './runTranscripts.ts';

export interface AgentWork {
  key: string;
  prompt: string;
  /** How often this session has started it. */
  attempts: number;
  /** The last one whose report counts. */
  accepted?: AgentRecord;
  /** Why it has to work once more. */
  why?: string;
  /** By all that were started for this task and have reported. */
  readRanges: LineRange[];
}

export function readAgentWork(
  planPath: string,
  plan: PlanReport,
  env: NodeJS.ProcessEnv = process.env,
): AgentWork[] {
  const since = runEpoch(planPath);
  const prompts = listPrompts(planPath);
  const records = readRunTranscripts(planPath, since, env, plan.diffPathAbsolute, {
    currentDirOptional: true,
  });
  const byIdentity = new Map<string, AgentRecord[]>();
  for (const record of records.sort((one, other) => one.mtimeMs - other.mtimeMs)) {
    const identity = firstLine(record.launchPrompt);
    byIdentity.set(identity, [...(byIdentity.get(identity) ?? []), record]);
  }
  return prompts.map(([key, prompt]) => {
    // The session may have reviewed another change, with reviewers of the same names.
    const own = byIdentity
      .get(firstLine(prompt))
      ?.filter(({ launchPrompt }) => launchPrompt.includes(briefPath(planPath, key)));
    return judgeWork(planPath, plan, key, prompt, own ?? []);
  });
}

/** The same before the first reviewer has begun, when there are no records. */
export function readAgentWorkSoFar(
  planPath: string,
  plan: PlanReport,
  env: NodeJS.ProcessEnv = process.env,
): AgentWork[] {
  try {
    return readAgentWork(planPath, plan, env);
  } catch (error) {
    const isUnstarted =
      error instanceof TranscriptsUnavailableError &&
      (error.cause === undefined || hasErrorCode(error.cause, 'ENOENT'));
    if (!isUnstarted) throw error;
    return listPrompts(planPath).map(([key, prompt]) => judgeWork(planPath, plan, key, prompt, []));
  }
}

/** Those who read a part come first, and those who judge findings last. */
function listPrompts(planPath: string): Array<[key: string, prompt: string]> {
  const rank = (key: string) => GROUPS.findIndex(group => group.test(key));
  const { compare } = new Intl.Collator('en', { numeric: true });
  return [...readRecordedPrompts(planPath, runEpoch(planPath))].sort(
    ([one], [other]) => rank(one) - rank(other) || compare(one, other),
  );
}

const GROUPS = [/^chunk-/, /^(?!audit-|verify-)/, /^audit-/, /^verify-/] as const;

function judgeWork(
  planPath: string,
  plan: PlanReport,
  key: string,
  prompt: string,
  records: readonly AgentRecord[],
): AgentWork {
  const judged = records.map(record => ({
    record,
    why: whyNotCounted(record, planPath, key, prompt, plan),
  }));
  const accepted = judged.findLast(({ why }) => why === undefined)?.record;
  const readRanges = judged.flatMap(({ record }) => (record.returned ? record.readRanges : []));
  const unread = accepted && readsAll(key) ? subtract(pointedAt(prompt, plan), readRanges) : [];
  const why = accepted
    ? unread.length > 0 && `it did not read lines ${describeRanges(unread)} of the diff`
    : (judged.at(-1)?.why ?? 'it was not started');
  return {
    key,
    prompt,
    attempts: records.filter(({ fromPriorSession }) => !fromPriorSession).length,
    ...(accepted && { accepted }),
    ...(why && { why }),
    readRanges,
  };
}

/** The others look for something of their own, and may skip what has nothing to do with it. */
function readsAll(key: string): boolean {
  return key === '1a' || /^chunk-\d+$/.test(key);
}

/** Reviewers whom the plan requires, and who were not prepared: a step may have been killed. */
export function listUnprepared(
  planPath: string,
  plan: PlanReport,
  work: readonly AgentWork[],
): string[] {
  const prepared = new Set(work.map(({ key }) => key));
  const required = requiredAgents(plan, readRosterFacts(planPath)).map(briefKey);
  return required.filter(key => !prepared.has(key));
}

export function findingsOf({ key, accepted }: AgentWork): ReportedFinding[] {
  return accepted && !key.startsWith('verify-') ? parseFindings(key, accepted.finalText) : [];
}

function firstLine(text: string): string {
  return text.split(/\r?\n/, 1)[0] ?? '';
}
