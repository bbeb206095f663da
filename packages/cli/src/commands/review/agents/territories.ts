/** The parts of the diff, as they are handed to reviewers. */
import { READ_FILE_CHAR_CAP } from '@tarn-code/core/files/content/readLimits';
import { findChunkIdProblem } from '../diff/planFacts.ts';
import type { DiffChunk, PlanReport } from '../diff/planTypes.ts';

export function requireDiffPath(plan: Pick<PlanReport, 'diffPathAbsolute'>): string {
  if (plan.diffPathAbsolute) return plan.diffPathAbsolute;
  throw new Error(
    'agent-prompt: the plan has no `diffPathAbsolute`. Without it the agent has no way to reach the diff — which is the entire bug this command exists to prevent. Pass the report written by fetch-pr / plan-diff / capture-local.',
  );
}

export function chunkFrom(
  plan: Pick<PlanReport, 'diffPathAbsolute' | 'chunks'>,
  id: number,
): { diffPath: string; chunk: DiffChunk; total: number } {
  const diffPath = requireDiffPath(plan);
  const { chunks } = plan;
  if (chunks.length === 0) throw new Error(NO_CHUNKS);
  const chunk = chunks.find(it => it.id === id);
  if (!chunk) {
    const ids = chunks.map(it => it.id).join(', ');
    throw new Error(`agent-prompt: the plan has no chunk ${id} (it has ${chunks.length}: ${ids}).`);
  }
  const { startLine, endLine } = chunk;
  const isRange = Number.isSafeInteger(startLine) && Number.isSafeInteger(endLine);
  if (!isRange || startLine < 1 || endLine < startLine) {
    throw new Error(
      `agent-prompt: chunk ${id} has no usable line range (startLine=${startLine}, endLine=${endLine}).`,
    );
  }
  return { diffPath, chunk, total: chunks.length };
}

/** For a round that goes over all parts once more. */
export function requireAuditableChunks({ chunks }: Pick<PlanReport, 'chunks'>): DiffChunk[] {
  if (chunks.length === 0) throw new Error(NO_CHUNKS);
  const problem = findChunkIdProblem(chunks);
  if (!problem) return chunks;
  throw new Error(
    `agent-prompt: the plan has ${problem} — a round built from what remains would look complete while a territory goes unaudited. Re-run the Step 1 capture; do not hand-edit the plan.`,
  );
}

const NO_CHUNKS = 'agent-prompt: the plan has no `chunks[]`.';

/** How many reads the whole diff takes at least. */
export function wholeDiffReadPages({ chunks }: Pick<PlanReport, 'chunks'>): number {
  return chunks.reduce((sum, { chars }) => sum + countPages(chars), 0);
}

export function countPages(chars: number): number {
  return Math.max(1, Math.ceil((Number.isFinite(chars) ? chars : 0) / READ_FILE_CHAR_CAP));
}

/** How much work a part is: tests, documents and generated files take an eighth of the attention. */
export function weightedTerritoryLines(
  { files }: Pick<PlanReport, 'files'>,
  chunk: DiffChunk,
): number {
  const lines = Number.isFinite(chunk.lines) ? Math.max(0, Math.floor(chunk.lines)) : 0;
  if (lines === 0) return 0;
  const kinds = new Map(files.map(({ path, kind }) => [path, kind]));
  let [source, other] = [0, 0];
  for (const { path, newStart, newEnd } of chunk.files) {
    const span = newEnd - newStart + 1;
    if (!(span > 0)) continue;
    if ((kinds.get(path) ?? 'source') === 'source') source += span;
    else other += span;
  }
  if (source + other === 0) return lines;
  return Math.max(1, Math.round((lines * (source + other / 8)) / (source + other)));
}

/** Stands in the briefs of those who have a part of their own. The pattern reads the line for which it asks. */
export const UNREADABLE_FORMAT =
  'If your part of the diff can not be read at all, end with this line of plain text: `Territory unreadable: <what the tool said>`.';

const UNREADABLE_LINE = /^[ \t`*_-]*territory unreadable[ \t]*[:：]\s*(?!<what)\S/im;

export function declaresUnreadable(finalText: string): boolean {
  return UNREADABLE_LINE.test(finalText);
}
