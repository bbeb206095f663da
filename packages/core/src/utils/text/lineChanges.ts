import { diffArrays } from 'diff';

/** Lines that were replaced: from `oldStart` up to `oldEnd` by those from `newStart` up to `newEnd`. */
export interface LineChange {
  oldStart: number;
  oldEnd: number;
  newStart: number;
  newEnd: number;
}

/**
 * Lines that stand on one side only can't belong together with any other, so they are not compared.
 * That decides how long it takes: a rewritten file has hardly any others. What can't be compared in
 * time counts as replaced.
 */
export function findLineChanges(
  before: readonly string[],
  after: readonly string[],
  timeLimitMs: number,
): LineChange[] {
  const inBefore = new Set(before);
  const inAfter = new Set(after);
  const old = [...before.keys()].filter(index => inAfter.has(before[index] ?? ''));
  const current = [...after.keys()].filter(index => inBefore.has(after[index] ?? ''));
  const parts = diffArrays(
    old.map(index => before[index]),
    current.map(index => after[index]),
    { timeout: timeLimitMs },
  );

  const changes: LineChange[] = [];
  let oldStart = 0;
  let newStart = 0;
  const keep = (oldEnd: number, newEnd: number) => {
    if (oldEnd > oldStart || newEnd > newStart) {
      changes.push({ oldStart, oldEnd, newStart, newEnd });
    }
    [oldStart, newStart] = [oldEnd + 1, newEnd + 1];
  };
  let oldPlace = 0;
  let newPlace = 0;
  for (const { added, removed, count } of parts ?? []) {
    for (let line = 0; line < count && !added && !removed; line++) {
      keep(old[oldPlace + line] ?? 0, current[newPlace + line] ?? 0);
    }
    if (!added) oldPlace += count;
    if (!removed) newPlace += count;
  }
  keep(before.length, after.length);
  return changes;
}
