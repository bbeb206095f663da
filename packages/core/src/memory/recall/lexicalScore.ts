/** Finds the memories whose words are those of a prompt. Works for scripts without blanks too. */
import { EMPTY_BODY } from '../store/memoryEntries.ts';
import type { AutoMemoryTopicDocument, AutoMemoryType } from '../store/topicDocuments.ts';

export const MAX_RELEVANT_DOCS = 5;

/** The first half is the start of the text, the second its end: a long prompt says there what it wants. */
export function tokenize(text: string): string[] {
  // Sets keep the order of insertion and drop repeats. With 60 different tokens, head holds 1 to
  // 24 and tail ends with 37 to 60; those between are lost.
  const head = new Set<string>();
  const tail = new Set<string>();
  const half = MAX_HEURISTIC_QUERY_TOKENS / 2;
  for (const run of normalizeRecallText(text).match(RECALL_TOKEN_RUN) ?? []) {
    for (const token of CJK_RUN_START.test(run) ? getPairs(run) : [run]) {
      // Skipping what head has keeps the two sets apart, so the joined list has no duplicates and
      // no token scores twice.
      if (head.has(token) || STOP_WORDS.has(token)) continue;
      if (head.size < half) {
        head.add(token);
        continue;
      }
      // Deleting first moves a repeated token to the end, so it counts as recent and is dropped
      // later.
      tail.delete(token);
      tail.add(token);
      const [oldest] = tail;
      if (tail.size > half && oldest !== undefined) tail.delete(oldest);
    }
  }
  return [...head, ...tail];
}

/**
 * Fields are searched for substrings, so "test" also hits "latest". A token in title and body
 * gives 4 + 1 = 5 points; three matching type keywords add 2 at most, which makes 7. Keywords
 * alone give 0, or every memory of a type would be found by one general word.
 */
export function scoreDocument(
  tokens: readonly string[],
  document: AutoMemoryTopicDocument,
): number {
  const { title, description, body } = normalizeFields(document);
  const keywords = TYPE_KEYWORDS[document.type];
  let points = 0;
  let bonus = 0;
  for (const token of tokens) {
    if (title.includes(token)) points += 4;
    if (description.includes(token)) points += 3;
    if (body.includes(token)) points += 1;
    if (keywords.has(token)) bonus += 1;
  }
  return points > 0 ? points + Math.min(bonus, 2) : 0;
}

/** The best first. */
export function selectRelevantAutoMemoryDocuments(
  query: string,
  documents: readonly AutoMemoryTopicDocument[],
  limit = MAX_RELEVANT_DOCS,
): AutoMemoryTopicDocument[] {
  const tokens = tokenize(query);
  if (tokens.length === 0) return [];
  // Documents without a hit are dropped even if fewer than the limit remain. Equal scores put the
  // newer file first.
  return documents
    .map(document => ({ document, score: scoreDocument(tokens, document) }))
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score || other.document.mtimeMs - one.document.mtimeMs)
    .slice(0, limit)
    .map(({ document }) => document);
}

// Memories about tools

export function toolAliases(toolName: string): string[] {
  // "mcp__files__read__all" gives itself, "read__all" and "all", since the tool's own name may
  // contain the separator. A trailing "::" gives an empty alias, which must be filtered out: every
  // text includes it.
  const name = toolName.trim().toLowerCase();
  const parts = name.split('__');
  const isServerTool = parts[0] === 'mcp' && parts.length >= 3;
  const aliases = [
    name,
    name.includes('::') ? name.slice(name.lastIndexOf('::') + 2) : '',
    ...(isServerTool ? [parts.slice(2).join('__'), parts.at(-1) ?? ''] : []),
  ];
  return [...new Set(aliases.map(alias => alias.trim()).filter(Boolean))];
}

/** How a tool is called, the model sees while it works with it. Whatever else is said of it counts. */
export function createActiveToolUsageFilter(
  recentToolNames: readonly string[],
): (document: AutoMemoryTopicDocument) => boolean {
  // The filter says true for a memory that names a recent tool, has a usage word and has no word
  // of lasting advice. "Shell flags and syntax" passes for the tool "shell"; "never use these
  // flags in shell" does not. Without recent tools nothing passes.
  const aliases = recentToolNames.flatMap(toolAliases);
  if (aliases.length === 0) return () => false;
  return document => {
    const { title, description, body } = document;
    // Lower case is needed here, as the aliases are lower case and the patterns don't ignore case.
    // The body is searched in full, not cut as for scoring.
    const text = `${title} ${description} ${normalizeBody(body)}`.toLowerCase();
    return (
      aliases.some(alias => text.includes(alias)) &&
      !DURABLE_ACTIVE_TOOL_MEMORY_MARKERS.test(text) &&
      ACTIVE_TOOL_USAGE_MEMORY_MARKERS.test(text)
    );
  };
}

const DURABLE_ACTIVE_TOOL_MEMORY_MARKERS =
  /\b(?:always|avoid|because|bug|broken|caution|don't|fails?|instead|must|never|only|prefers?|warning|wants?)\b/;
const ACTIVE_TOOL_USAGE_MEMORY_MARKERS =
  /\b(?:arguments?|call(?:ed|ing)?|command line|flags?|how to (?:call|run|use)|options?|parameters?|syntax|usage)\b/;

// Texts in the form in which they are compared

export function normalizeRecallText(text: string): string {
  // Prompt and document must both go through this, or equal words would not match. Full-width
  // "ＡＢＣ" becomes "abc".
  return text.normalize('NFKC').toLowerCase();
}

export function normalizeBody(body: string): string {
  return body.trim() === EMPTY_BODY ? '' : body.replace(/\s+/g, ' ').trim();
}

type NormalizedFields = Pick<AutoMemoryTopicDocument, 'title' | 'description' | 'body'>;

/** Documents are the same objects from prompt to prompt, as long as their files don't change. */
const normalizedFields = new WeakMap<AutoMemoryTopicDocument, NormalizedFields>();

/**
 * The cache goes by object identity: a document changed in place would keep its old fields. The
 * body is cut before it is normalized, so words after the first 4,000 characters earn no points.
 */
function normalizeFields(document: AutoMemoryTopicDocument): NormalizedFields {
  const known = normalizedFields.get(document);
  if (known) return known;
  const fields = {
    title: normalizeRecallText(document.title),
    description: normalizeRecallText(document.description),
    body: normalizeRecallText(normalizeBody(document.body).slice(0, MAX_DOC_BODY_CHARS)),
  };
  normalizedFields.set(document, fields);
  return fields;
}

/**
 * Three characters "東京都" give "東京" and "京都"; a single one gives nothing. Spreading splits by code
 * point, so rare characters outside the basic plane stay whole.
 */
function getPairs(run: string): string[] {
  const characters = [...run];
  return characters.slice(1).map((character, index) => `${characters[index]}${character}`);
}

const MAX_HEURISTIC_QUERY_TOKENS = 48;
export const MAX_DOC_BODY_CHARS = 4_000;

const CJK = '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}ー';
/**
 * A run is either all CJK or has none, so "react入門" splits into "react" and "入門". Other scripts
 * need at least two characters, as a single letter would be found in nearly every text.
 */
const RECALL_TOKEN_RUN = new RegExp(`[${CJK}]+|(?:(?![${CJK}])[\\p{L}\\p{N}_]){2,}`, 'gu');
/**
 * Has no g flag, so test() keeps no position from one run to the next.
 */
const CJK_RUN_START = new RegExp(`^[${CJK}]`, 'u');

/** They are part of nearly every text, also as parts of other words. */
const STOP_WORDS: ReadonlySet<string> = new Set(
  'an and are as at be but by can do does for from has have he how if in into is it its me my no not of on or our she so that the their them then there they this to us was we what when where which who why will with you your'.split(
    ' ',
  ),
);

/**
 * Compared with whole tokens, unlike the fields: "plan" earns the bonus, "plans" does not.
 */
const TYPE_KEYWORDS: Record<AutoMemoryType, ReadonlySet<string>> = {
  user: new Set(['my', 'me', 'role', 'prefer', 'preference', 'profile', 'user']),
  feedback: new Set(['always', 'avoid', 'convention', 'feedback', 'format', 'never', 'style']),
  project: new Set(['deadline', 'decision', 'goal', 'milestone', 'plan', 'project', 'release']),
  reference: new Set(['dashboard', 'docs', 'document', 'link', 'reference', 'ticket', 'url']),
};
