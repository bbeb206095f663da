/** Prepares reviewers: their briefs, and the messages with which they are started. */
import { readTextIfPresent } from '@tarn-code/core/utils/files/readTextIfPresent';
import { readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { isTerritoryFanOut } from '../diff/planFacts.ts';
import type { DiffChunk, PlanReport } from '../diff/planTypes.ts';
import { isOfThisRun } from '../lib/planFile.ts';
import { writeBrief, writeFindingsFile, writeLaunchPrompt } from '../lib/promptRecords.ts';
import { besidePlan } from '../lib/reviewPaths.ts';
import type { LineRange } from '../lib/reviewRecords.ts';
import { worktreeResidueOf } from '../trees/residue.ts';
import { type BriefSources, buildBrief } from './briefs.ts';
import {
  buildChunkLaunchPrompt,
  buildRoleLaunchPrompt,
  foldFindings,
  joinPages,
} from './launchPrompts.ts';
import { briefKey, type LaunchSpec, readRosterFacts, requiredAgents } from './roster.ts';
import { stampRound } from './rounds.ts';
import { appendRunSession } from './runLedger.ts';
import { chunkFrom } from './territories.ts';

/**
 * `prompt` is the same text that `buildLaunch` has recorded under `key`, so it must reach the
 * reviewer unchanged if the two are to be compared later.
 */
export interface Launch {
  key: string;
  prompt: string;
}

/** All reviewers that the plan requires, in one go. */
export function prepareRoster(planPath: string, plan: PlanReport): Launch[] {
  const sources = readBriefSources(planPath, plan);
  const specs = requiredAgents(plan, readRosterFacts(planPath));
  // Each call writes a brief and a prompt. The session and round 0 are recorded only after all of
  // them, so an error on the way leaves no round stamped by this call.
  const launches = specs.map(spec => buildLaunch(sources, spec));
  appendRunSession(planPath);
  stampRound(planPath, 0);
  return launches;
}

export function readBriefSources(planPath: string, plan: PlanReport): BriefSources {
  const path = besidePlan(planPath, 'rules.md');
  const rules = isOfThisRun(planPath, path) ? (readTextIfPresent(path) ?? '') : '';
  const typed = parseJson(readTextIfPresent(besidePlan(planPath, 'args.json')) ?? '');
  const wish = readText(typed, 'wish');
  const residue = worktreeResidueOf(plan);
  // An empty or absent wish leaves the key out, and then the brief has no sentence on it.
  return { planPath, plan, rules, residue, ...(wish && { wish }) };
}

/** With findings, the reviewer has to read those first. */
export function buildLaunch(sources: BriefSources, spec: LaunchSpec, findings?: string): Launch {
  const { planPath, plan } = sources;
  const key = briefKey(spec);
  // The brief is written first because the prompt has to name its path.
  const briefFile = writeBrief(planPath, key, buildBrief(sources, spec));
  const { role, chunk } = spec;
  const built =
    role === undefined && chunk !== undefined
      ? buildChunkLaunchPrompt(plan, chunk, briefFile)
      : buildRoleLaunchPrompt(plan, spec, briefFile, firstReads(plan, spec));
  // Tests for `undefined`, so even an empty text counts as findings and is written to a file.
  const prompt =
    findings === undefined
      ? built
      : foldFindings(`${role}`, findings, built, writeFindingsFile(planPath, key, findings));
  writeLaunchPrompt(planPath, key, prompt);
  return { key, prompt };
}

/** With what a reviewer begins who has no part of his own. */
function firstReads(plan: PlanReport, { role, chunk }: LaunchSpec): LineRange[] {
  if (role === 'verify') return [];
  if (chunk !== undefined) return joinPages([chunkFrom(plan, chunk).chunk]);
  if (!isTerritoryFanOut(plan)) return joinPages(plan.chunks);
  // Nobody can read all of a large change with one question in mind.
  const weigh = weighParts(plan, role === '1b' ? 'oldCount' : 'newCount');
  // The heaviest parts are chosen by weight and then put back in the order of the diff, because
  // `joinPages` joins only parts that follow each other. With weights 5, 40, 0, 12, 30 and 8,
  // parts 2, 5, 4 and 6 are chosen and read as 2, 4, 5, 6. `toSorted` leaves the plan's own order
  // alone.
  const heaviest = plan.chunks.toSorted((one, other) => weigh(other) - weigh(one));
  const first = heaviest.slice(0, MAX_FIRST_PARTS);
  return joinPages(first.toSorted((one, other) => one.startLine - other.startLine));
}

/** By the lines of source code that they show, before or after the change. */
function weighParts(plan: PlanReport, side: 'oldCount' | 'newCount') {
  // A hunk counts in full for the part in which it starts. If it runs on into the next part it
  // adds nothing there, so it is not weighed twice as long as parts don't overlap.
  const hunks = plan.files.filter(({ kind }) => kind === 'source').flatMap(file => file.hunks);
  return ({ startLine, endLine }: DiffChunk): number =>
    hunks
      .filter(({ diffStart }) => diffStart >= startLine && diffStart <= endLine)
      .reduce((sum, hunk) => sum + hunk[side], 0);
}

const MAX_FIRST_PARTS = 4;
