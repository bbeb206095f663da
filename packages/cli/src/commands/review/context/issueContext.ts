/** What a change is for: by its own description, and by the issues behind it. */

import { describeChildFailure } from '@tarn-code/core/utils/process/childFailure';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import { besidePlan } from '../lib/reviewPaths.ts';
import { ArgumentError, PLACE_OPTIONS, readStepArguments } from '../lib/stepArguments.ts';
import { assertWritableOutPath, writeStepFile } from '../lib/stepFiles.ts';
import { readPositiveInteger } from '../lib/validators.ts';
import {
  type IssueKey,
  type IssueRecord,
  openPlatform,
  type PlatformReader,
} from '../platforms/platform.ts';
import { readPlace } from '../platforms/pullRequestPlace.ts';

/**
 * Writes one markdown document from the author's description of a change, the issues it closes and
 * those named with --issue. runIssueContext checks the arguments and the output path before it
 * opens the platform. After that, fetchIssue turns each issue into an outcome that holds either
 * the record or an error, and renderOutcome makes text of both kinds. A failed issue therefore
 * does not stop the run, while a failure to read the description does.
 */
export type IssueOutcome = IssueKey & ({ issue: IssueRecord } | { error: string });

export async function runIssueContext(stepArguments: string[]) {
  const options = { ...PLACE_OPTIONS, issue: { type: 'string', multiple: true } } as const;
  const { values, positionals } = readStepArguments(stepArguments, options, 1);
  const { issue: references = [], plan } = values;
  const [number] = positionals;
  // A reference that cannot be read stays in the list as undefined, which the check below looks
  // for.
  const extra = references.map(reference => readIssueReference(reference.trim()));
  // The number may be left out only if there is a plan; one that is given must be valid even then.
  const isNumber = number === undefined ? plan !== undefined : readPositiveInteger(number);
  if (!isNumber || extra.includes(undefined)) {
    throw new ArgumentError(
      `issue-context: pr_number must be a positive integer and every --issue must be \`123\` or \`owner/repo#123\`, got ${JSON.stringify(number ?? null)} / ${JSON.stringify(references)}`,
    );
  }
  const place = readPlace(values, number);
  // A reference without a repository counts as one of the change's own.
  const isElsewhere = extra.some(it => (it?.ownerRepo ?? place.ownerRepo) !== place.ownerRepo);
  if (plan !== undefined && isElsewhere) {
    throw new ArgumentError('with --plan, every --issue must be of the same repository');
  }
  const out = values.out ?? (plan && besidePlan(plan, 'issues.md'));
  if (out === undefined) throw new ArgumentError('--out must name a file path');
  assertWritableOutPath(out);

  const platform = await openPlatform(place.host);
  platform.ensureAuthenticated();
  const description = describeChange(platform, place.number, place.ownerRepo);
  const wanted = [
    ...findClosingIssues(platform, place.number, place.ownerRepo),
    ...extra.flatMap(it => (it ? [{ ownerRepo: place.ownerRepo, ...it }] : [])),
  ];
  // Lower case makes `Own/Repo#7` and `own/repo#7` the same issue.
  const keyOf = (issue: IssueKey) => `${issue.ownerRepo.toLowerCase()}#${issue.number}`;
  // A Map keeps the place of the first entry but the value of the last: an issue that is both
  // closed and named stays among the closing ones, in the spelling of the option.
  const issues = [...new Map(wanted.map(issue => [keyOf(issue), issue])).values()];
  const outcomes = issues.map(issue => fetchIssue(platform, issue));
  const issuesPath = writeStepFile(out, [description, ...outcomes.map(renderOutcome)].join('\n'));
  // An outcome carries the key that was asked for, so failures are reported under the same names
  // as in the full list.
  const failed = outcomes.filter(outcome => 'error' in outcome).map(keyOf);
  return { issuesPath, issues: issues.map(keyOf), ...(failed.length > 0 && { failed }) };
}

function readIssueReference(reference: string): { number: number; ownerRepo?: string } | undefined {
  // `12` gives digits alone and `own/repo#12` gives both parts; `#12` does not fit, since the `#`
  // needs a repository before it.
  const [, ownerRepo, digits] = /^(?:([\w.-]+\/[\w.-]+)#)?(\d+)$/.exec(reference) ?? [];
  const number = readPositiveInteger(digits);
  // ownerRepo is left out when absent, not set to undefined, because an undefined value would
  // overwrite the caller's default when spread.
  return number === undefined ? undefined : { number, ...(ownerRepo && { ownerRepo }) };
}

function describeChange(platform: PlatformReader, number: number, ownerRepo: string): string {
  const { title = '', body } = platform.getFetchMeta(number, ownerRepo);
  // Without a title the heading would end in a colon and a blank, which are cut off.
  const heading = `## Description of the change by its author: ${title}`.replace(/: $/, '');
  return [heading, '', body.trim() === '' ? '_(empty)_' : body, ''].join('\n');
}

function findClosingIssues(platform: PlatformReader, number: number, ownerRepo: string) {
  try {
    return platform.getClosingIssues(number, ownerRepo);
  } catch (error) {
    const reason = describeChildFailure(error);
    writeStderrLine(`NOTE: which issues the change closes could not be found out (${reason}).`);
    // An empty list lets the run go on with the description and the issues named by option; the
    // note on stderr is the only trace of the failure.
    return [];
  }
}

function fetchIssue(platform: PlatformReader, { number, ownerRepo }: IssueKey): IssueOutcome {
  try {
    return { number, ownerRepo, issue: platform.getIssue(number, ownerRepo) };
  } catch (error) {
    return { number, ownerRepo, error: describeChildFailure(error) };
  }
}

export function renderOutcome(outcome: IssueOutcome): string {
  if ('issue' in outcome) return renderIssue(outcome.issue);
  // The failed issue keeps its own section, so a reader can tell missing evidence from a change
  // without issues.
  return [
    `## Issue #${outcome.number} of ${outcome.ownerRepo} — could not be fetched`,
    '',
    `**Fetch failed:** ${outcome.error}`,
    '',
    "This issue's evidence is unavailable. If it is the target issue, issue fidelity cannot be fully evaluated — say so rather than ruling from the PR description alone.",
    '',
  ].join('\n');
}

/**
 * Empty parts get a visible marker, so that a blank body or a lack of comments does not look like
 * lost text. The heading uses the number and repository of the fetched record, not those of the
 * request.
 */
function renderIssue({ number, ownerRepo, title, body, comments }: IssueRecord): string {
  return [
    `## Issue #${number} of ${ownerRepo}: ${title}`,
    '',
    '### Body',
    '',
    body.trim() === '' ? '_(empty body)_' : body,
    '',
    `### Comments (${comments.length})`,
    '',
    ...(comments.length === 0 ? ['_(no comments)_', ''] : []),
    ...comments.flatMap(comment => [
      `**${comment.author || 'unknown'}** (${comment.createdAt || 'unknown date'}):`,
      '',
      comment.body.trim() === '' ? '_(empty)_' : comment.body,
      '',
    ]),
  ].join('\n');
}
