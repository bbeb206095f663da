/**
 * The text of a remark on one line: its severity in front, then the claim line with what later rounds
 * read back, and the footer at its end.
 */
import { gitEnv } from '@tarn-code/core/git/gitRunner';
import { GITHUB_HOST, isDovaCanonicalHost } from '@tarn-code/core/git/platforms/platformHosts';
import {
  FINDING_BASELINES,
  FINDING_DIRECTIONS,
  FINDING_SOURCES,
  type Finding,
} from '@tarn-code/core/tools/findings';
import { getGhHost } from '../platforms/ghRunner.ts';
import type { PlatformPlace } from '../platforms/pullRequestPlace.ts';
import { blankQuotedCode, isCode, type ScannedLine, scanLines } from './markdownLines.ts';
import { FOOTER_SPAN } from './reviewFooter.ts';
import {
  projectVisible,
  stripByProjection,
  trimLeadingInvisible,
  type UnclosedOpener,
} from './textProjection.ts';

/**
 * Reads and writes the text form of a finding: a severity prefix, then a claim line with id, fix
 * mark, bracketed tags, title and perhaps a closing unverified mark. `severityOf` decides what is
 * a finding at all, and the prefix has to come off before `readClaimHead` sees the line, since
 * that reader knows only ids and tags. The footer functions search the visible form of a text and
 * cut the text itself. `quotedProse` combines the removals and repeats them until nothing changes.
 */
export type CommentSeverity = 'critical' | 'suggestion';

export const SEVERITY_PREFIXES: Readonly<Record<CommentSeverity, string>> = {
  critical: '**[Critical]**',
  suggestion: '**[Suggestion]**',
};

/** Null for what is no finding. */
export function severityOf(body: string): CommentSeverity | null {
  const shown = trimLeadingInvisible(body);
  if (shown.startsWith(SEVERITY_PREFIXES.critical)) return 'critical';
  return shown.startsWith(SEVERITY_PREFIXES.suggestion) ? 'suggestion' : null;
}

/**
 * A body without a prefix is counted in neither number, so the two may add up to less than the
 * number of comments.
 */
export function countInlineFindings(comments: ReadonlyArray<{ body: string }>) {
  const severities = comments.map(({ body }) => severityOf(body));
  return {
    criticalsInline: severities.filter(it => it === 'critical').length,
    suggestionsInline: severities.filter(it => it === 'suggestion').length,
  };
}

/**
 * Takes off stacked prefixes too: `**[Critical]** **[Suggestion]**: Leak` loses the first in one
 * pass, the second with its colon in the next, and `Leak` is left.
 */
export function stripSeverityPrefix(body: string): string {
  let text = body;
  for (let severity = severityOf(text); severity; severity = severityOf(text)) {
    const rest = trimLeadingInvisible(text).slice(SEVERITY_PREFIXES[severity].length);
    // Line breaks stay, so a prefix alone on its line gives an empty claim line, not the text
    // below it.
    text = rest.replace(/^[ \t]*[:：]?[ \t]*/, '');
    if (trimLeadingInvisible(text) === '') return '';
  }
  return text;
}

/** The first line of a finding, without its severity. Null for what is none. */
export function carriedClaimLine(body: string): string | null {
  return severityOf(body) === null
    ? null
    : (stripSeverityPrefix(body).split(/\r?\n|\r/, 1)[0] ?? '');
}

export interface ClaimHead {
  id?: string;
  /** The mending of an earlier finding has brought the fault. */
  fixInduced: boolean;
  /**
   * In lower case, in the order found, with repetitions.
   */
  axes: string[];
  source?: string;
  /**
   * The tag as it was written, brackets included, from which `stripped` and `claim` are put
   * together.
   */
  sourceText?: string;
  title: string;
  /** Without the axes. */
  stripped: string;
  /** Without id, mark and axes. */
  claim: string;
}

/**
 * The first number runs from 1 to 999, neither number has a leading zero, and a blank or the end
 * must follow. `R3-2` fits; `R3-2:` and `R1000-1` do not.
 */
const LEDGER_ID_TOKEN = /^[RD][1-9]\d{0,2}-[1-9]\d*(?=\s|$)/;
const FIX_INDUCED = '[fix-induced]';
const AXIS_TOKEN = tagPattern([...FINDING_DIRECTIONS, ...FINDING_BASELINES]);
const SOURCE_TOKEN = tagPattern(FINDING_SOURCES);

function tagPattern(values: readonly string[]): RegExp {
  // The values go in unescaped, so none of them may contain a character with a meaning in
  // patterns.
  return new RegExp(`^\\[(${values.join('|')})\\]`, 'i');
}

/**
 * For `R2-3 [fix-induced] [fails-closed] Token refused` the id is `R2-3`, the axes are
 * `fails-closed`, `stripped` is `R2-3 [fix-induced] Token refused`, and title and claim are both
 * `Token refused`.
 */
export function readClaimHead(line: string): ClaimHead {
  const head: ClaimHead = { fixInduced: false, axes: [], title: '', stripped: '', claim: '' };
  const kept: string[] = [];
  let rest = line.trim();
  const take = (token: string) => {
    rest = rest.slice(token.length).trimStart();
  };
  // Tokens may stand in any order, but the fix mark counts only after an id. Id, mark and source
  // are taken once; a second one ends the loop and stays in the title. Each branch shortens
  // `rest`, so the loop ends.
  for (;;) {
    const id = head.id === undefined ? LEDGER_ID_TOKEN.exec(rest)?.[0] : undefined;
    const [axisText, axis] = AXIS_TOKEN.exec(rest) ?? [];
    const [sourceText, source] = (head.source === undefined && SOURCE_TOKEN.exec(rest)) || [];
    if (id) {
      head.id = id;
      kept.push(id);
      take(id);
    } else if (head.id && !head.fixInduced && rest.startsWith(FIX_INDUCED)) {
      head.fixInduced = true;
      kept.push(FIX_INDUCED);
      take(FIX_INDUCED);
    } else if (axisText && axis) {
      head.axes.push(axis.toLowerCase());
      take(axisText);
    } else if (sourceText && source) {
      Object.assign(head, { source: source.toLowerCase(), sourceText });
      kept.push(sourceText);
      take(sourceText);
    } else break;
  }
  head.title = rest;
  head.stripped = [...kept, rest].join(' ').trim();
  head.claim = [head.sourceText ?? '', rest].join(' ').trim();
  return head;
}

export type ClaimFacts = Pick<Finding, 'direction' | 'baseline' | 'source'> & {
  id: string;
  fixInduced?: boolean;
  isUnverified?: boolean;
};

/** What `readClaimHead` reads back. */
export function writeClaimLine(
  { id, fixInduced, direction, baseline, source, isUnverified }: ClaimFacts,
  title: string,
): string {
  // `review` is the default source and gets no tag, so reading the line back yields no source for
  // it.
  const tags = [direction, baseline, source === 'review' ? undefined : source];
  return [
    id,
    fixInduced && FIX_INDUCED,
    ...tags.map(tag => tag && `[${tag}]`),
    title,
    isUnverified && UNVERIFIED,
  ]
    .filter(Boolean)
    .join(' ');
}

const UNVERIFIED = '— [unverified]';

/** Nobody has proved it yet. */
export function isUnverifiedClaim(claimLine: string): boolean {
  return claimLine.trimEnd().endsWith(UNVERIFIED);
}

export function markUnverified(claimLine: string): string {
  return isUnverifiedClaim(claimLine) ? claimLine : `${claimLine} ${UNVERIFIED}`;
}

export function withoutUnverifiedMark(claimLine: string): string {
  return isUnverifiedClaim(claimLine)
    ? claimLine.trimEnd().slice(0, -UNVERIFIED.length).trimEnd()
    : claimLine;
}

/** Two values that contradict each other leave an axis open. */
export function axesOfClaim(claim: string | null): Pick<Finding, 'direction' | 'baseline'> {
  const axes = claim === null ? [] : readClaimHead(claim).axes;
  // Filtering the known values counts a repeated tag once; only two different values fill the
  // second variable.
  const [direction, otherDirection] = FINDING_DIRECTIONS.filter(it => axes.includes(it));
  const [baseline, otherBaseline] = FINDING_BASELINES.filter(it => axes.includes(it));
  return {
    ...(direction && !otherDirection && { direction }),
    ...(baseline && !otherBaseline && { baseline }),
  };
}

/** `scanned` is the body with its code blanked: a footer that is quoted there is none. */
export function stripTrailingFooter(
  body: string,
  scanned: string = blankQuotedCode(body),
  unclosed: UnclosedOpener = 'swallow',
): string {
  // Positions found in `scanned` are used to cut `body`, so both must match character by
  // character. Only the last 2,000 characters are searched.
  const from = Math.max(0, scanned.length - STRIP_TAIL_LIMIT);
  const { text, starts } = projectVisible(scanned.slice(from), unclosed);
  if (!text.includes('/review')) return body;
  const found = new RegExp(`\\s*${FOOTER_SPAN.source}\\s*$`, 'i').exec(text);
  return found ? body.slice(0, from + (starts[found.index] ?? 0)) : body;
}

const STRIP_TAIL_LIMIT = 2_000;

/** Takes out what looks like a footer, wherever it stands in the prose. */
export function stripFooterSpans(text: string): string {
  // An ampersand keeps the text in play because HTML entities can spell the same words
  // differently.
  if (!text.includes('/review') && !text.includes('&')) return text;
  if (!/[\r\n]/.test(text)) {
    const stripped = stripByProjection(text, FOOTER_SPAN);
    return stripped === text ? text : stripped.trim();
  }
  return scanLines(stripSplitFooterSpans(text))
    .map(({ line, kind }) => (isCode(kind) ? line : stripByProjection(line, FOOTER_SPAN)))
    .join('\n');
}

/** A footer whose words stand on two lines of one paragraph reads like any other. */
function stripSplitFooterSpans(text: string): string {
  const result: string[] = [];
  let paragraph: ScannedLine[] = [];
  let isChanged = false;
  const end = () => {
    const lines = paragraph.map(({ line }) => line);
    paragraph = [];
    const joined = stripByProjection(lines.map(line => line.trimEnd()).join(' '), FOOTER_SPAN);
    const single = lines.map(line => stripByProjection(line, FOOTER_SPAN)).join(' ');
    // If joining the lines lets more be cut than cutting each alone, a footer ran across a break.
    // Only then does the paragraph become one line.
    const isSplit = lines.length > 1 && squash(joined) !== squash(single);
    isChanged ||= isSplit;
    result.push(...(isSplit ? [joined] : lines));
  };
  for (const line of scanLines(text)) {
    const isProse = line.kind === 'text' && line.content.trim() !== '';
    // Words in different blocks or at different quoting depths don't form one sentence, so the
    // paragraph is closed first.
    if (!isProse || NEW_BLOCK.test(line.content) || line.depth !== paragraph[0]?.depth) end();
    if (isProse) paragraph.push(line);
    else result.push(line.line);
    // Two trailing blanks or a backslash are a hard line break in Markdown, which also ends the
    // run.
    if (isProse && /(?:[ \t]{2}|\\)$/.test(line.line)) end();
  }
  end();
  return isChanged ? result.join('\n') : text;
}

const NEW_BLOCK = /^\s*(?:#{1,6}\s|[-+*]\s|\d{1,9}[.)]\s|(?:[-*_][ \t]*){3,}$)/;

function squash(text: string): string {
  return text.replace(/\s+/g, '');
}

/** A drafted text as it may be quoted in the body of a review: nothing in it is read back later. */
export function quotedProse(text: string, attribution: boolean): string {
  // One removal can create the next match: `<!-<!-- x -->- y -->` becomes `<!-- y -->` after the
  // first pass and is empty after the second.
  for (let quoted = text; ; text = quoted) {
    if (!attribution) quoted = stripForUnattributedPost(quoted);
    quoted = stripTrailingFooter(quoted.replace(COMMENT_GRAMMAR, ''));
    if (quoted === text) return quoted;
  }
}

/**
 * A comment that is never closed reaches to the end of the text.
 */
const COMMENT_GRAMMAR = /<!--[\s\S]*?(?:-->|$)/g;

function stripForUnattributedPost(body: string): string {
  for (let text = body; ; body = text) {
    text = stripFooterSpans(stripSeverityPrefix(text.replace(COMMENT_GRAMMAR, '')));
    if (text === body) return text;
  }
}

/** Turns "comment 123456" into a link to that remark. */
export function linkifyCommentRefs(text: string, place: PlatformPlace | null): string {
  // A text that already holds a Markdown link is left alone, so that no link ends up inside
  // another.
  if (!place || text.includes('](')) return text;
  const host = place.host ?? getGhHost() ?? GITHUB_HOST;
  // Remarks have other addresses there.
  if (isDovaCanonicalHost(host, gitEnv())) return text;
  const page = `https://${host}/${place.ownerRepo}/pull/${place.number}`;
  // One mention of an issue comment sends all references in the text to issue comments, even bare
  // ones.
  const isAboutIssue = /\bissue(?:-level)? comment\b/i.test(text);
  // On github.com fewer than six digits are not taken for an id, so `comment 12` stays plain text;
  // other hosts may have ids that short.
  const digits = host === GITHUB_HOST ? '\\d{6,}' : '\\d+';
  const reference = new RegExp(`\\b(issue-level )?comment (${digits})\\b`, 'gi');
  return text.replace(reference, (_found, level: string | undefined, id: string) =>
    level || isAboutIssue
      ? `[${level ?? ''}comment ${id}](${page}#issuecomment-${id})`
      : `[comment ${id}](${page}#discussion_r${id})`,
  );
}
