/** Which findings are posted and which are deferred, and what the reader has to know beside them. */
import type { PlanReport } from '../diff/planTypes.ts';
import type { LineRange, TestPlanReport } from '../lib/reviewRecords.ts';
import { stripTrailingFooter } from './commentText.ts';
import type { DeferredEntry } from './composeInputs.ts';
import { markdownField } from './inertMarkdown.ts';

/** Each section of a review may be written in two languages. */
export interface Bilingual {
  en: string;
  zh: string;
}

/** For words of a model or a stranger. */
export function sameInBoth(text: string): Bilingual {
  return { en: text, zh: text };
}

export interface FloorFacts {
  /** What the user or the operator has set. */
  floor: string | undefined;
  contextUnavailable: boolean;
  previousRound: number;
  /** Mending brings as much as it takes away. */
  isSignalled: boolean;
}

/** Why only grave findings are posted. Nothing when all are. */
export function criticalFloorKind({
  floor = 'auto',
  contextUnavailable,
  previousRound,
  isSignalled,
}: FloorFacts): 'explicit' | 'auto-resolved' | 'auto-signaled' | undefined {
  if (floor === 'critical') return 'explicit';
  if (floor !== 'auto' || contextUnavailable) return undefined;
  if (previousRound + 1 >= FLOOR_ROUND) return 'auto-resolved';
  return isSignalled ? 'auto-signaled' : undefined;
}

const FLOOR_ROUND = 6;

type Axes = Pick<DeferredEntry, 'direction' | 'baseline'>;

/** It refuses too much, and only in what nobody uses yet. */
export function isDeferrableCritical({ direction, baseline }: Axes): boolean {
  return direction === 'fails-closed' && baseline === 'new-surface';
}

export interface DeferralSplit {
  deferred: DeferredEntry[];
  /** Criticals that may not wait, as lines of the body. */
  relocated: string[];
  relocatedEntries: DeferredEntry[];
}

export function splitDeferralChannel(
  entries: readonly DeferredEntry[],
  isLicensed: boolean,
): DeferralSplit {
  const mayWait = (entry: DeferredEntry) =>
    entry.severity !== 'Critical' || (isLicensed && isDeferrableCritical(entry));
  const relocatedEntries = entries.filter(entry => !mayWait(entry));
  return {
    deferred: entries.filter(mayWait),
    relocatedEntries,
    relocated: relocatedEntries.map(
      entry =>
        `${markdownField(renderDeferredEntry(entry))} _(relocated from the deferral channel — a Critical is deferred only as fails-closed on new surface at a critical floor; this one posts)_`,
    ),
  };
}

export function renderDeferredEntry(entry: DeferredEntry): string {
  const { file, line, locations = 0, source, severity, direction, baseline, title } = entry;
  const place = line === undefined ? file : `${file}:${line}`;
  const more = locations > 0 ? ` (+${locations} locations)` : '';
  const axes = [direction, baseline].filter(Boolean).map(axis => ` [${axis}]`);
  const grave = severity === 'Critical' && axes.length > 0 ? ` Critical${axes.join('')}` : '';
  return boundDeferredLine(`${place}${more} — [${source}]${grave} ${title}`);
}

export function boundDeferredLine(rendered: string): string {
  const line = stripTrailingFooter(rendered.replace(/\s+/g, ' ').trim());
  if (line.length <= MAX_DEFERRED_SUGGESTION_CHARS) return line;
  const cut = line.slice(0, MAX_DEFERRED_SUGGESTION_CHARS).replace(/[\ud800-\udbff]$/, '');
  // Half a number would lead to another remark.
  return `${cut.replace(/(?<!\s)\s*\(?(?:issue-level )?comment(?: \d*)?$/i, '')}…`;
}

const MAX_DEFERRED_SUGGESTION_CHARS = 300;

/** What no test of the repository can prove. */
export function repositoryContextGate({
  repositoryContext,
}: Pick<PlanReport, 'repositoryContext'>): string[] {
  const notes = (repositoryContext?.unverifiedDimensions ?? []).map(
    dimension =>
      `${markdownField(dimension)} — the repository context marks this proof boundary as unverified`,
  );
  return shortenNotes(notes);
}

/** What the description claims, and what was seen instead. Both come from a stranger. */
export function testPlanGate(report: TestPlanReport | undefined): string[] {
  const notes = (report?.claims ?? []).flatMap(({ verdict, text, observed }) => {
    const claim = markdownField(text);
    const seen = observed && markdownField(observed);
    if (verdict === 'contradicted') return [`${claim} — ${seen || 'not reproduced'}`];
    if (verdict !== 'differs') return [];
    return [`${claim} — this review observed ${seen || 'a different result'}`];
  });
  return shortenNotes(notes);
}

function shortenNotes(notes: readonly string[]): string[] {
  const rest = notes.length - MAX_NOTES;
  return rest > 0 ? [...notes.slice(0, MAX_NOTES), `and ${rest} more`] : [...notes];
}

const MAX_NOTES = 5;

type PlannedChunk = PlanReport['chunks'][number];

export function chunksOf(ranges: readonly LineRange[], chunks: readonly PlannedChunk[]): number[] {
  return chunks
    .filter(({ startLine, endLine }) =>
      ranges.some(([start, end]) => start <= endLine && end >= startLine),
    )
    .map(({ id }) => id);
}

/** Names the parts of the diff that were left out. */
export function describeChunkGap(
  ids: readonly number[],
  chunks: ReadonlyArray<Pick<PlannedChunk, 'id' | 'files'>>,
): { phrase: string; phraseZh: string; plural: boolean } {
  const gap = [...new Set(ids)].sort((one, other) => one - other);
  const planned = gap.map(id => chunks.find(chunk => chunk.id === id));
  if (chunks.length > 0 && chunks.every(({ id }) => gap.includes(id))) {
    return { phrase: 'the entire diff', phraseZh: '整个 diff', plural: false };
  }
  const plural = gap.length > 1;
  const files = [...new Set(planned.flatMap(chunk => chunk?.files.map(({ path }) => path) ?? []))];
  const isKnown = planned.every(chunk => chunk && chunk.files.length > 0);
  if (chunks.length > 0 && isKnown && files.length <= 4) {
    const names = files.map(file => markdownField(file));
    return {
      phrase: `the diff section${plural ? 's' : ''} covering ${names.join(', ')}`,
      phraseZh: `涉及 ${names.join('、')} 的 diff 片段`,
      plural,
    };
  }
  const total = chunks.length;
  if (total > 0) {
    const phrase = `${gap.length} of the diff's ${total} sections`;
    return { phrase, phraseZh: `diff ${total} 个片段中的 ${gap.length} 个`, plural };
  }
  const phrase = `${gap.length} section${plural ? 's' : ''} of the diff`;
  return { phrase, phraseZh: `diff 中的 ${gap.length} 个片段`, plural };
}
