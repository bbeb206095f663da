/** The project's own rules for reviews, as they were before the change: it must not bring its own. */
import { fetchOpts, gitProbe } from '@tarn-code/core/git/strictGit';
import type { PlanReport } from '../diff/planTypes.ts';
import { readPlan } from '../lib/planFile.ts';
import { besidePlan, findReviewRoot } from '../lib/reviewPaths.ts';
import { ArgumentError, readStepArguments } from '../lib/stepArguments.ts';
import { assertWritableOutPath, writeStepFile } from '../lib/stepFiles.ts';

const OPTIONS = { plan: { type: 'string' }, out: { type: 'string' } } as const;

export async function runLoadRules(stepArguments: string[]): Promise<string> {
  const { values, positionals } = readStepArguments(stepArguments, OPTIONS, 1);
  const plan = values.plan === undefined ? undefined : readPlan(values.plan);
  const baseRef = positionals[0] ?? (plan && findBase(plan));
  const out = values.out ?? (values.plan && besidePlan(values.plan, 'rules.md'));
  if (!baseRef || baseRef.startsWith('-')) throw new ArgumentError('the base ref is missing');
  if (out === undefined) throw new ArgumentError('--out must name a file path');
  assertWritableOutPath(out);
  const { text, sources } = loadCombined(baseRef, plan?.prNumber !== undefined);
  writeStepFile(out, text);
  return sources.length === 0
    ? `No review rules found on ${baseRef}; wrote empty file to ${out}`
    : `Loaded ${sources.length} rule source(s) from ${baseRef} → ${out}: ${sources.join(', ')}`;
}

/** Of local changes it is the last commit. A pull request may be what is checked out here. */
function findBase({
  prNumber,
  mergeBaseSha,
  baseSha,
  headSha,
}: Partial<PlanReport>): string | undefined {
  return prNumber === undefined ? (headSha ?? 'HEAD') : (mergeBaseSha ?? baseSha);
}

function loadCombined(baseRef: string, isFetched: boolean): { text: string; sources: string[] } {
  const root = findReviewRoot();
  // A partial clone may lack them.
  const options = isFetched ? fetchOpts() : {};
  const found = SOURCES.flatMap(({ paths, read }) => {
    const contents = paths.map(path => {
      const text = gitProbe(root, ['cat-file', 'blob', `${baseRef}:${path}`], options).out?.trim();
      return { path, text: text && read(text) };
    });
    return contents.find(({ text }) => text) ?? [];
  });
  return {
    text: found.map(({ path, text }) => `### From ${path}\n\n${text}`).join('\n\n---\n\n'),
    sources: found.map(({ path }) => path),
  };
}

/** Of several paths the first counts that has something to say. */
const SOURCES: ReadonlyArray<{
  paths: readonly string[];
  read: (text: string) => string | undefined;
}> = [
  { paths: ['.tarn/review-rules.md'], read: text => text },
  {
    paths: ['.github/copilot-instructions.md', 'copilot-instructions.md'],
    read: text => text,
  },
  { paths: ['AGENTS.md'], read: extractCodeReviewSection },
  { paths: ['TARN.md'], read: extractCodeReviewSection },
];

/** From the heading "Code Review" to the next one of its level. */
export function extractCodeReviewSection(markdown: string): string | undefined {
  const lines = markdown.split(/\r?\n/);
  const start = lines.findIndex(line => /^## code review\s*$/i.test(line));
  if (start < 0) return undefined;
  const end = lines.findIndex((line, index) => index > start && line.startsWith('## '));
  return lines
    .slice(start, end < 0 ? undefined : end)
    .join('\n')
    .trim();
}
