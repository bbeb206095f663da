/** Tells the session which reviewers it has to start now, and with which words. */
import { REVIEW_BUILTIN_SUBAGENT_TYPE } from '@tarn-code/core/agents/definitions/builtinAgents';
import { ToolNames } from '@tarn-code/core/tools/base/toolNames';
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { isTerritoryFanOut } from '../diff/planFacts.ts';
import type { PlanReport } from '../diff/planTypes.ts';
import {
  listFindings,
  type ReportedFinding,
  readFindingIds,
} from '../findings/reportedFindings.ts';
import { parseVerdicts } from '../findings/verdicts.ts';
import { readPlan } from '../lib/planFile.ts';
import { operatorReviewSettings } from '../lib/reviewSettings.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { readPositiveInteger } from '../lib/validators.ts';
import { reverseAuditRoundTier } from './agentBudgets.ts';
import { describeReviewer } from './agentRoles.ts';
import { type AgentWork, findingsOf, listUnprepared, readAgentWorkSoFar } from './agentWork.ts';
import { auditKey, noteUncertifiedChunks, reverseAuditScheduleOrNote } from './auditSchedule.ts';
import { buildLaunch, type Launch, prepareRoster, readBriefSources } from './launches.ts';
import { findFindingsPointer } from './launchPrompts.ts';
import type { LaunchSpec } from './roster.ts';
import {
  expectedAdmissionSeconds,
  hasDeadline,
  reverseAuditBudgetExhausted,
  stampRound,
  verifyBudgetExhausted,
  verifyBudgetMessage,
  writeBudgetStop,
  writeRoundCapStop,
} from './rounds.ts';
import { appendRunSession } from './runLedger.ts';
import { requireAuditableChunks } from './territories.ts';

const OPTIONS = {
  plan: { type: 'string' },
  next: { type: 'boolean' },
  role: { type: 'string' },
  round: { type: 'string' },
} as const;

/**
 * Each call reads the state of the work anew and returns text for the session to follow. Without a
 * role it is about the roster, with `audit` about one more search, with `verify` about checking
 * findings.
 */
export function runAgentPrompt(stepArguments: string[]): string {
  const { values, positionals } = readStepArguments(
    stepArguments,
    OPTIONS,
    Number.POSITIVE_INFINITY,
  );
  if (!values.plan) throw new ArgumentError('--plan must name the plan of the review');
  // Only `verify` takes positionals, the ids of findings, and as many as one likes; hence the
  // infinite limit above.
  if (positionals.length > 0 && values.role !== 'verify') {
    throw new ArgumentError(`unexpected argument ${JSON.stringify(positionals[0])}`);
  }
  const plan = readPlan(values.plan);
  requireAuditableChunks(plan);
  appendRunSession(values.plan);
  const work = readAgentWorkSoFar(values.plan, plan);
  switch (values.role) {
    case undefined:
      if (listUnprepared(values.plan, plan, work).length > 0) {
        prepareRoster(values.plan, plan);
        // `work` was read before the roster was prepared, so it has to be read again to contain
        // the new entries.
        return printNext(plan, readAgentWorkSoFar(values.plan, plan));
      }
      return printNext(plan, work);
    case 'audit':
      return prepareAudit(values.plan, plan, work, readPositiveInteger(values.round));
    case 'verify':
      return prepareVerifiers(values.plan, plan, work, positionals);
    default:
      throw new ArgumentError(`--role must be audit or verify, not ${JSON.stringify(values.role)}`);
  }
}

/**
 * `why` must be set here: `isWaiting` passes over an entry without it, and `printNext` would never
 * show the new launches.
 */
function toWork(launches: readonly Launch[]): AgentWork[] {
  return launches.map(launch => ({ ...launch, attempts: 0, readRanges: [], why: 'not started' }));
}

/** Those that have no report yet. Who has failed twice is not started again. */
function printNext(
  plan: PlanReport,
  work: readonly AgentWork[],
  then = 'call check-coverage: it tells whether one has to begin again.',
): string {
  // With 23 waiting, 10 are printed and 13 announced. The next call filters afresh, so those that
  // have reported meanwhile drop out.
  const waiting = work.filter(isWaiting);
  const now = waiting.slice(0, BATCH);
  if (now.length === 0) return 'No reviewer is left to start.';
  const place = plan.worktreePath ? `, working_dir ${JSON.stringify(plan.worktreePath)}` : '';
  const left = waiting.length - now.length;
  return [
    `Start ${now.length === 1 ? 'this reviewer' : `these ${now.length} reviewers, all in one answer,`} by \`${ToolNames.AGENT}\` with subagent_type "${REVIEW_BUILTIN_SUBAGENT_TYPE}"${place}. As description take what its line says, and as prompt exactly what stands below the line.`,
    left > 0
      ? `${left} more wait: when these have reported, call this step again, as you have just done.`
      : `When all have reported, ${then}`,
    ...now.map(({ key, prompt }) => `\n===== ${describeReviewer(key)} =====\n${prompt}`),
  ].join('\n');
}

/**
 * An entry with 0 or 1 attempts waits as long as `why` is set; with 2 it no longer does, even
 * without a report. That way a reviewer who keeps failing can't hold up a round for good.
 */
function isWaiting({ why, attempts }: AgentWork): boolean {
  return why !== undefined && attempts < MAX_ATTEMPTS;
}

/** More prompts would be cut from the output of a command. */
const BATCH = 10;
/**
 * Also limits how many verifiers may be handed the same finding.
 */
const MAX_ATTEMPTS = 2;

/**
 * The order of the checks matters: first a round that is already prepared, then the outcome of the
 * previous one, the cap, the schedule and the time left. Prompts are built only when none of these
 * ends the call.
 */
function prepareAudit(
  planPath: string,
  plan: PlanReport,
  work: readonly AgentWork[],
  round: number | undefined,
): string {
  if (round === undefined) throw new ArgumentError('--round must be a number from 1 on');
  // The end of the pattern keeps round 1 from matching `audit-12`; `audit-1` and keys that go on
  // with `--` do match.
  const inRound = (wanted: number) =>
    work.filter(({ key }) => new RegExp(`^audit-${wanted}(?:--|$)`).test(key));
  const then = `go on with --role verify if they have found nothing new, and else call this step with --round ${round + 1}.`;
  // Calling again with the same number fetches the rest of a round. It is neither built twice nor
  // measured against cap and deadline again.
  if (inRound(round).length > 0) return printNext(plan, inRound(round), then);
  if (round > 1) {
    const previous = inRound(round - 1);
    if (previous.length === 0) throw new ArgumentError(`round ${round - 1} comes first`);
    // Who has not reported yet may still find something.
    if (previous.some(isWaiting)) {
      return printNext(plan, previous, `call this step with --round ${round} again.`);
    }
    // Reviewers who failed twice get this far too, so `hasReport` separates a round that found
    // nothing from one that never answered.
    if (previous.every(entry => findingsOf(entry).length === 0)) {
      const hasReport = previous.some(({ accepted }) => accepted);
      return `No further round: round ${round - 1} has ${hasReport ? 'found nothing new' : 'given no report'}.`;
    }
  }
  const { env } = process;
  // The operator's setting goes before the size of the change. With a cap of 2, round 2 still runs
  // and round 3 is refused.
  const cap =
    operatorReviewSettings().reverseAuditRounds ?? reverseAuditRoundTier(plan, hasDeadline(env));
  if (round > cap) {
    writeRoundCapStop(planPath, cap, round);
    return `No further round: this change gets ${cap} of them. The review says so.`;
  }
  const specs = listAuditors(planPath, plan, round);
  if (specs.length === 0) return 'No further round: each part was searched twice without a find.';
  // The expected time depends on the number of auditors, so the schedule has to be known before
  // the deadline is checked.
  const cost = expectedAdmissionSeconds(planPath, round, specs.length, env);
  const spent = reverseAuditBudgetExhausted(env, cost);
  if (spent) {
    writeBudgetStop(planPath, spent, round);
    return `No further round: ${spent.remainingSeconds} s remain before the deadline of this review. The review says so.`;
  }
  const sources = readBriefSources(planPath, plan);
  // Takes the findings of all work so far, not just of the previous round, so that auditors can
  // tell what is new.
  const findings = listFindings(work.flatMap(findingsOf));
  const launches = specs.map(spec => buildLaunch(sources, spec, findings));
  // Comes after all prompts are built, so a failure while building leaves no stamp for the round.
  stampRound(planPath, round);
  return printNext(plan, toWork(launches), then);
}

/**
 * A change that is not split up gets one auditor for the whole. Otherwise each chunk that the
 * schedule leaves open gets its own, and an empty list means that none is open.
 */
function listAuditors(planPath: string, plan: PlanReport, round: number): LaunchSpec[] {
  if (!isTerritoryFanOut(plan)) return [{ role: 'audit', key: auditKey(round), round }];
  const chunks = requireAuditableChunks(plan);
  const { open, diagnostics } = reverseAuditScheduleOrNote(planPath, plan, chunks, round);
  noteUncertifiedChunks(planPath, diagnostics);
  return open.map(({ id }) => ({ role: 'audit', key: auditKey(round, id), chunk: id, round }));
}

/** Without ids: all Criticals that nobody has tried to refute. */
function prepareVerifiers(
  planPath: string,
  plan: PlanReport,
  work: readonly AgentWork[],
  ids: readonly string[],
): string {
  const findings = work.flatMap(findingsOf);
  const unknown = ids.find(id => !findings.some(finding => finding.id === id));
  if (unknown !== undefined) {
    throw new ArgumentError(`no reviewer has reported a finding ${JSON.stringify(unknown)}`);
  }
  const verifiers = work.filter(({ key }) => key.startsWith('verify-'));
  // A verifier without an accepted report adds no verdicts, so its findings can be handed out
  // again.
  const judged = new Set(
    verifiers.flatMap(({ accepted }) => parseVerdicts(accepted?.finalText ?? '').map(it => it.id)),
  );
  const running = verifiers.filter(isWaiting);
  const inWork = new Set(running.flatMap(({ prompt }) => readHandedOut(prompt)));
  // Stays a list rather than a set because `isOpen` counts how often an id occurs in it.
  const handedOut = verifiers.flatMap(({ prompt }) => readHandedOut(prompt));
  // Ids given by the caller replace only the test for severity. One that is already judged, in
  // work or handed out twice stays closed even when it is asked for by name.
  const isOpen = ({ id, severity }: ReportedFinding) =>
    (ids.length > 0 ? ids.includes(id) : severity === 'Critical') &&
    !judged.has(id) &&
    !inWork.has(id) &&
    handedOut.filter(other => other === id).length < MAX_ATTEMPTS;
  const open = findings.filter(isOpen);
  if (open.length === 0 && running.length === 0) return 'No finding is left to verify.';
  const spent = verifyBudgetExhausted(process.env);
  // Applies to verifiers that still wait as well: once the time is spent, nobody is started.
  if (spent) return verifyBudgetMessage(spent);
  const sources = readBriefSources(planPath, plan);
  const launches: Launch[] = [];
  // Fourteen open findings make three verifiers, with 6, 6 and 2 of them.
  for (let start = 0; start < open.length; start += MAX_FINDINGS) {
    const group = open.slice(start, start + MAX_FINDINGS);
    // Numbering goes on from the verifiers there are: after three of them, the new keys are
    // `verify-4`, `verify-5` and so on.
    const key = `verify-${verifiers.length + launches.length + 1}`;
    const text = `${group.map(finding => finding.text).join('\n\n')}\n`;
    launches.push(buildLaunch(sources, { role: 'verify', key }, text));
  }
  const then = 'call check-coverage: `unverified` names what nobody has judged.';
  return printNext(plan, [...running, ...toWork(launches)], then);
}

const MAX_FINDINGS = 6;

/**
 * Reads the ids from the file the prompt points to, and from the prompt itself when there is no
 * pointer or the file gives no text.
 */
function readHandedOut(prompt: string): string[] {
  const file = findFindingsPointer(prompt);
  return readFindingIds((file && readTextIfPresent(file)) || prompt);
}
