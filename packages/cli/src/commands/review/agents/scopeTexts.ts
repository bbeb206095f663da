/** Tells the reviewers of a later round what is new to them. */

import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { DiffChunk, IncrementalScope, PlanReport } from '../diff/planTypes.ts';
import { inertPath } from './inertText.ts';

type Scope = Pick<IncrementalScope, 'anchor' | 'deltaFiles' | 'interaction'>;

/** Nothing for a scope that names no file, or that somebody has written by hand and badly. */
export function incrementalScopeOf(plan: Pick<PlanReport, 'incremental'>): Scope | undefined {
  // Taken as unknown, so that each member is checked before it is used, whatever the declared type
  // says.
  const scope: unknown = plan.incremental?.scope;
  const [anchor, files] = [readMember(scope, 'anchor'), readMember(scope, 'deltaFiles')];
  if (!isText(anchor) || !Array.isArray(files)) return undefined;
  // One entry that is not a string discards the whole scope, whereas a bad interaction entry below
  // is dropped alone. Empty strings pass here and are filtered out later.
  if (!files.every(file => typeof file === 'string')) return undefined;
  const entries = readMember(scope, 'interaction');
  const interaction = (Array.isArray(entries) ? entries : []).flatMap((entry: unknown) => {
    if (!isRecord(entry)) return [];
    const { path, importsChanged } = entry;
    const imports = Array.isArray(importsChanged) ? importsChanged.filter(isText) : [];
    // Without a changed import there is no seam to look at, so such an entry is dropped.
    return isText(path) && imports.length > 0 ? [{ path, importsChanged: imports }] : [];
  });
  const deltaFiles = files.filter(isText);
  if (deltaFiles.length === 0 && interaction.length === 0) return undefined;
  return { anchor, deltaFiles, interaction };
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

/**
 * Gives at most two lines, one for each class of file that is not empty. Paths go through
 * inertPath before they enter the text.
 */
export function scopeFileLists({ deltaFiles, interaction }: Scope): string[] {
  const lines: string[] = [];
  if (deltaFiles.length > 0) {
    lines.push(
      `Changed since the last round (full review): ${capList(deltaFiles.map(inertPath))}.`,
    );
  }
  if (interaction.length > 0) {
    // The cap applies twice: to the imports of each file and to the list of files.
    const edges = interaction.map(
      ({ path, importsChanged }) =>
        `${inertPath(path)} (imports ${capList(importsChanged.map(inertPath))})`,
    );
    lines.push(
      `Interaction only (cleared last round; check the seam with what each imports): ${capList(edges)}.`,
    );
  }
  return lines;
}

/**
 * Of 23 entries the first 20 are shown, followed by `(+3 more)`; exactly 20 are shown without a
 * suffix.
 */
function capList(entries: readonly string[]): string {
  const more = entries.length - SCOPE_LIST_CAP;
  const shown = entries.slice(0, SCOPE_LIST_CAP).join(', ');
  return more > 0 ? `${shown} (+${more} more)` : shown;
}

const SCOPE_LIST_CAP = 20;

export function chunkScopeBullets(scope: Scope, chunk: DiffChunk | undefined): string[] {
  // Without a chunk the set is empty, so no bullet matches and the result is an empty list. Paths
  // are compared as the plan has them; inertPath is applied only to what is printed.
  const paths = new Set(chunk?.files.map(({ path }) => path));
  const bullets = [
    ...scope.deltaFiles
      .filter(path => paths.has(path))
      .map(
        path =>
          `- ${inertPath(path)} — **changed since the last round**: review its hunks in full.`,
      ),
    ...scope.interaction
      .filter(({ path }) => paths.has(path))
      .map(
        ({ path, importsChanged }) =>
          `- ${inertPath(path)} — **interaction only**: cleared last round, back in scope because it imports ${importsChanged.map(inertPath).join(', ')}. Review that seam, not the rest of its diff.`,
      ),
  ];
  // The heading appears only above at least one bullet, so a territory that the scope does not
  // touch gets no text at all.
  return bullets.length > 0 ? ["Your territory's files, by scope class:", ...bullets] : [];
}
