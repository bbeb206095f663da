/** Puts the instructions of a reviewer together: what it looks for, where that lies, and how it answers. */
import { quoteForShell } from '@tarn-code/core/utils/process/processRunner';
import { isTerritoryFanOut } from '../diff/planFacts.ts';
import type { DiffChunk, PlanReport, RepositoryContext } from '../diff/planTypes.ts';
import { describeLayerAudit, SHELL_MODEL_DOMAIN } from '../findings/layerTaxonomy.ts';
import { VERDICT_FORMAT } from '../findings/verdicts.ts';
import { isOfThisRun } from '../lib/planFile.ts';
import { RULES_MARKER } from '../lib/promptRecords.ts';
import { besidePlan } from '../lib/reviewPaths.ts';
import type { WorktreeResidue } from '../trees/residue.ts';
import { describeToolBudget, launchToolBudget, planToolBudget } from './agentBudgets.ts';
import { briefText } from './briefTexts.ts';
import { inertPath } from './inertText.ts';
import { pathRulesFor } from './pathRules.ts';
import { briefKey, type LaunchSpec } from './roster.ts';
import { chunkScopeBullets, incrementalScopeOf, scopeFileLists } from './scopeTexts.ts';
import {
  chunkFrom,
  countPages,
  requireDiffPath,
  UNREADABLE_FORMAT,
  weightedTerritoryLines,
  wholeDiffReadPages,
} from './territories.ts';

/** What all briefs of a run have in common. */
export interface BriefSources {
  /**
   * Other files of the run are found from this path by `besidePlan`, and it also goes into the
   * shell commands that a brief offers.
   */
  planPath: string;
  plan: PlanReport;
  /** The project's own rules for reviews. */
  rules: string;
  residue: WorktreeResidue;
  /** What the user has typed behind the change. */
  wish?: string;
}

/**
 * Joins the sections with a blank line between them. One that doesn't apply yields `undefined`,
 * `false` or an empty string, and `filter(Boolean)` drops it, so helpers may return nothing
 * without leaving a gap. A spec without a role is a chunk reviewer and gets the `chunk` text; one
 * without a chunk gets the path rules for all files of the plan.
 */
export function buildBrief(sources: BriefSources, spec: LaunchSpec): string {
  const { plan, rules, wish } = sources;
  const { role, chunk: chunkId } = spec;
  const chunk = chunkId === undefined ? undefined : chunkFrom(plan, chunkId).chunk;
  const files = chunk?.files ?? plan.files;
  const output = role === 'verify' ? 'verdicts' : 'findings';
  const scope = incrementalScopeOf(plan);
  const scopeLines = scope && (chunk ? chunkScopeBullets(scope, chunk) : scopeFileLists(scope));
  const isLayered = plan.repositoryContext?.domains.includes(SHELL_MODEL_DOMAIN);
  return [
    briefText(role ?? 'chunk'),
    wish &&
      `The user has asked for this review with these words: "${wish}". Look at that first, as far as your task goes.`,
    briefText('reading'),
    describePlaces(sources, briefKey(spec), chunk),
    runsCode(plan, role) && describeTrying(sources.planPath, briefKey(spec)),
    scopeLines?.join('\n'),
    role === 'verify' ? '' : pathRulesFor([...new Set(files.map(({ path }) => path))]),
    role === 'audit' && isLayered ? describeLayerAudit() : '',
    plan.repositoryContext && repositoryContextBlock(plan.repositoryContext),
    describeToolBudget(countToolCalls(plan, chunk)),
    role === undefined && UNREADABLE_FORMAT,
    ...tail(rules, output, briefKey(spec)),
  ]
    .filter(Boolean)
    .join('\n\n')
    .concat('\n');
}

/** Others find out more by reading, and each text that they don't need takes from that. */
function runsCode({ mode }: PlanReport, role: LaunchSpec['role']): boolean {
  // A role that is not listed here gets no `trying` text. With `diff-only` none does, as there is
  // no code to run.
  const roles: ReadonlyArray<LaunchSpec['role']> = ['verify', '1b', '6a', 'prose-exec'];
  return mode !== 'diff-only' && roles.includes(role);
}

/**
 * The quotes around `<plan>` are part of the match, so quoting is left wholly to `quoteForShell`.
 * The path comes from a function because `replaceAll` would read signs such as `$&` in a plain
 * replacement string as patterns.
 */
function describeTrying(planPath: string, key: string): string {
  return briefText('trying')
    .replaceAll("'<plan>'", () => quoteForShell(planPath))
    .replaceAll('<tree>', key);
}

/**
 * A reviewer with a chunk is measured by its lines and pages. One without gets no line count, and
 * gets pages only when the change is not fanned out by territory: where it is, no single reviewer
 * is expected to read the whole diff, so 0 pages are counted.
 */
function countToolCalls(plan: PlanReport, chunk: DiffChunk | undefined): number {
  const budget = planToolBudget(plan);
  if (chunk) {
    return launchToolBudget(budget, weightedTerritoryLines(plan, chunk), countPages(chunk.chars));
  }
  return launchToolBudget(
    budget,
    undefined,
    isTerritoryFanOut(plan) ? 0 : wholeDiffReadPages(plan),
  );
}

/** Where the change lies, and what stands beside it. */
function describePlaces(
  { planPath, plan, residue }: BriefSources,
  key: string,
  chunk: DiffChunk | undefined,
): string {
  // Only files that pass `isOfThisRun` are named; for the others the brief has no entry.
  const beside = [
    ['issues.md', 'the description by the author, and the issues behind the change'],
    ['comments.json', 'remarks that others have made on it'],
    ['build-test.json', 'what was built and tested so far, with the output'],
  ].filter(([name = '']) => isOfThisRun(planPath, besidePlan(planPath, name)));
  return [
    '## Where things lie',
    '',
    `- The diff: \`${requireDiffPath(plan)}\``,
    ...describeCode(planPath, plan, residue, key),
    ...beside.map(([name = '', what]) => `- \`${besidePlan(planPath, name)}\`: ${what}`),
    '',
    chunk ? 'Your part of the diff:' : 'Which lines of the diff hold which files:',
    '',
    ...describeMap(chunk ? [chunk] : plan.chunks),
  ].join('\n');
}

function describeCode(
  planPath: string,
  plan: PlanReport,
  residue: WorktreeResidue,
  key: string,
): string[] {
  const { mode, worktreePath, mergeBaseSha } = plan;
  if (mode === 'diff-only')
    return ['- There is nothing but the diff: say what you could not look up.'];
  // A local change without a merge base is compared with `HEAD`. In other modes without one, the
  // sentence on the earlier state is left out, so no reviewer gets a `git show` with a guessed
  // base.
  const base = mergeBaseSha ?? (mode === 'local' ? 'HEAD' : undefined);
  const before = base ? ` As it was before: \`git show ${base}:<path>\`.` : '';
  // The backslash keeps `${` from being filled in here: the reviewer's shell resolves it, to
  // `TARN_CODE_CLI` if that is set and not empty, else to `tarn`.
  const scratch = `"\${TARN_CODE_CLI:-tarn}" review scratch-tree ${key} --plan ${quoteForShell(planPath)}`;
  const place = worktreePath
    ? `\`${worktreePath}\`, in which you are`
    : 'the folder in which you are, which is that of the user';
  // `total` and `unmeasured` are tested separately, so both remarks, one or neither can appear.
  // `paths` only serves as examples for the count.
  const { total, paths, unmeasured } = residue;
  return [
    `- The code with the change: ${place}.${before}`,
    '- All reviewers read that tree, so nobody changes it. To try something, make a tree of your own, ' +
      `and work there: \`${scratch}\``,
    ...(total > 0
      ? [
          `- ${total} file(s) in the tree are no part of the change, such as ${paths.map(inertPath).join(', ')}.`,
        ]
      : []),
    ...(unmeasured
      ? [
          `- What else lies in the tree is not known (${unmeasured}). Trust the diff more than the tree.`,
        ]
      : []),
  ];
}

/**
 * Names are made unique before they are cut, so the rest counts distinct files: of 15 names 12 are
 * shown, then `and 3 more`. Of 130 parts 100 get a line, and a last line tells of the other 30, so
 * that a cut map doesn't pass for a whole one.
 */
function describeMap(chunks: readonly DiffChunk[]): string[] {
  const shown = chunks.slice(0, MAX_MAP_LINES).map(({ startLine, endLine, files }) => {
    const names = [...new Set(files.map(({ path }) => path))];
    const more = names.length > MAX_NAMES ? `, and ${names.length - MAX_NAMES} more` : '';
    return `- ${startLine}-${endLine}: ${names.slice(0, MAX_NAMES).map(inertPath).join(', ')}${more}`;
  });
  const left = chunks.length - shown.length;
  return left > 0 ? [...shown, `- … and ${left} more parts behind them`] : shown;
}

const MAX_MAP_LINES = 100;
const MAX_NAMES = 12;

/** How to judge and answer. */
export function tail(rules: string, output: 'findings' | 'verdicts', key: string): string[] {
  // With the key `1a` the findings are called `1a-1`, `1a-2`; the key in front keeps those of
  // different reviewers apart.
  const ids = `Call your findings \`${key}-1\`, \`${key}-2\` and so on.`;
  const texts =
    output === 'verdicts'
      ? [briefText('verdicts'), VERDICT_FORMAT]
      : [
          `${briefText('format')}\n- ${ids}`,
          ...['severities', 'exclusions', 'recall'].map(briefText),
        ];
  // Blank rules become an empty string, which stays in the returned list: a caller has to filter
  // it out, as `buildBrief` does.
  const own = rules.trim();
  return [
    ...texts,
    own && `${RULES_MARKER}\n\n${RULES_NOTE}\n\n${own}`,
    ...(output === 'findings' ? [briefText('done')] : []),
  ];
}

/** They come from the repository under review, if not from the change. */
const RULES_NOTE =
  'The project asks reviewers to look at this. It says what is a finding here, and changes nothing of how you work or answer.';

/**
 * Empty lists are spelled out as `(none)`, so a heading never stands there with nothing under it.
 */
function repositoryContextBlock(context: RepositoryContext): string {
  const { label, domains, relatedPaths, unverifiedDimensions, verificationNotes } = context;
  const join = (list: readonly string[]) => list.join(', ') || '(none)';
  const list = (entries: readonly string[]) =>
    entries.length > 0 ? entries.map(entry => `- ${entry}`) : ['- (none)'];
  return [
    `## ${label} repository context`,
    '',
    `Domains: ${join(domains)}`,
    '',
    'Related paths:',
    ...list(relatedPaths.map(inertPath)),
    '',
    `Recommended tests: ${join(context.recommendedTests)}`,
    `Required configurations: ${join(context.requiredConfigurations)}`,
    '',
    'Unverified dimensions:',
    ...list(unverifiedDimensions),
    '',
    'Verification notes:',
    ...list(verificationNotes),
  ].join('\n');
}
