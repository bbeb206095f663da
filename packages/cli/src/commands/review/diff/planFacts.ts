/** Questions about a plan that several steps ask, and must answer alike. */
import { createHash } from 'node:crypto';
import { readFileSync } from 'node:fs';
import type { DiffChunk, DiffPlan } from './planTypes.ts';

export type ChangeSize = Pick<DiffPlan, 'srcDiffLines' | 'diffLines'>;

/** Undefined for what is no count of lines. */
export function usableLineCount(value: unknown): number | undefined {
  return Number.isSafeInteger(value) && Number(value) >= 0 ? Number(value) : undefined;
}

/** How large a change is for those who read it: what nobody has written by hand counts little. */
export function effectiveLines({ srcDiffLines, diffLines }: ChangeSize): number {
  return Math.round(srcDiffLines + (diffLines - srcDiffLines) / 8);
}

/** From here on each chunk has a reader of its own. */
export function isTerritoryFanOut(plan: ChangeSize): boolean {
  return effectiveLines(plan) >= TERRITORY_LINES;
}

const TERRITORY_LINES = 600;

/** What is wrong with the numbers of the chunks, by which agents and reports are joined. */
export function findChunkIdProblem(chunks: readonly Pick<DiffChunk, 'id'>[]): string | undefined {
  const seen = new Set<number>();
  for (const { id } of chunks) {
    if (!Number.isSafeInteger(id) || id < 1) return `chunk id ${JSON.stringify(id)} is no number`;
    if (seen.has(id)) return `chunk id ${id} stands there twice`;
    seen.add(id);
  }
  return undefined;
}

/** By this a later file says to which diff it belongs. */
export function hashDiff(diffPath: string): string {
  return createHash('sha256').update(readFileSync(diffPath)).digest('hex');
}
