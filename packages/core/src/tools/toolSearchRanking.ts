/** Which tools fit the words of a search, the best first. */
import type { DeclarativeTool } from './base/toolBase.ts';

type SearchedTool = Pick<DeclarativeTool, 'name' | 'searchHint' | 'description'>;

export function findTools<Tool extends SearchedTool>(
  tools: readonly Tool[],
  query: string,
): Tool[] {
  const terms = query.split(/\s+/).flatMap(term => normalizeSearchTerm(term) ?? []);
  const rated = tools.map(tool => ({ tool, score: rate(tool, terms) }));
  // Each tool that is not meant costs room in every later request.
  const least = Math.max(1, ...rated.map(({ score }) => score / 2));
  return rated
    .filter(({ score }) => score >= least)
    .sort((a, b) => b.score - a.score || (a.tool.name < b.tool.name ? -1 : 1))
    .slice(0, MAX_RESULTS)
    .map(({ tool }) => tool);
}

/** The term as it is searched for, with a plus in front when it has to occur. */
export function normalizeSearchTerm(term: string): string | undefined {
  const trimmed = term.trim();
  const isRequired = trimmed.startsWith('+');
  const word = (isRequired ? trimmed.slice(1) : trimmed).replace(OUTER_PUNCTUATION, '');
  if (word.length < 2 || STOP_WORDS.has(word.toLowerCase())) return undefined;
  return isRequired ? `+${word}` : word;
}

/**
 * Nothing for a tool that lacks a required term, or more than half of all. Descriptions are long and
 * hold many words by chance, so they alone have to hold all terms.
 */
function rate(tool: SearchedTool, terms: readonly string[]): number {
  let total = 0;
  let found = 0;
  let best = 0;
  for (const term of terms) {
    const isRequired = term.startsWith('+');
    const score = rateTerm(tool, (isRequired ? term.slice(1) : term).toLowerCase());
    if (isRequired && score === 0) return 0;
    total += score;
    best = Math.max(best, score);
    if (score > 0) found++;
  }
  const least = best > SCORES.description ? terms.length / 2 : terms.length;
  return found >= least ? total : 0;
}

function rateTerm({ name, searchHint = '', description }: SearchedTool, word: string): number {
  const parts = splitWords(word);
  const holds = (text: string) => {
    const words = splitWords(text);
    return parts.every(part => words.includes(part));
  };
  if (holds(name)) return SCORES.name;
  if (holds(searchHint)) return SCORES.hint;
  // What a tool is for stands in its first paragraph.
  return holds(description.split('\n\n', 1)[0] ?? '') ? SCORES.description : 0;
}

function splitWords(text: string): string[] {
  return text
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean)
    .map(toSingular);
}

function toSingular(word: string): string {
  return word.length > 3 ? word.replace(/(?<!s)s$/, '') : word;
}

const SCORES = { name: 12, hint: 5, description: 1 };
const MAX_RESULTS = 5;

const OUTER_PUNCTUATION = /^[^\p{L}\p{N}_.+#-]+|[^\p{L}\p{N}_.+#-]+$/gu;

const STOP_WORDS: ReadonlySet<string> = new Set([
  'an',
  'and',
  'any',
  'are',
  'as',
  'at',
  'be',
  'by',
  'can',
  'do',
  'find',
  'for',
  'from',
  'have',
  'how',
  'in',
  'into',
  'is',
  'it',
  'me',
  'my',
  'need',
  'of',
  'on',
  'or',
  'some',
  'that',
  'the',
  'there',
  'this',
  'to',
  'tool',
  'tools',
  'use',
  'want',
  'which',
  'with',
]);
