/** Which tools fit the words of a search, the best first. */
import type { DeclarativeTool } from './base/toolBase.ts';

type SearchedTool = Pick<DeclarativeTool, 'name' | 'searchHint' | 'description'>;

export function findTools<Tool extends SearchedTool>(
  tools: readonly Tool[],
  query: string,
): Tool[] {
  const terms = query.split(/\s+/).flatMap(term => normalizeSearchTerm(term) ?? []);
  const rated = tools.map(tool => ({ tool, score: rate(tool, terms) }));
  // Beside a tool of that name, one that only mentions a word is not worth its room.
  const least = Math.max(1, ...rated.map(({ score }) => score / SCORES.nameWord));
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

/** Nothing for a tool that lacks a required term. */
function rate(tool: SearchedTool, terms: readonly string[]): number {
  let total = 0;
  for (const term of terms) {
    const isRequired = term.startsWith('+');
    const score = rateTerm(tool, (isRequired ? term.slice(1) : term).toLowerCase());
    if (isRequired && score === 0) return 0;
    total += score;
  }
  return total;
}

function rateTerm({ name, searchHint = '', description }: SearchedTool, word: string): number {
  const parts = splitWords(name);
  if (parts.includes(word)) return SCORES.nameWord;
  if (name.toLowerCase().includes(word)) return SCORES.name;
  if (splitWords(searchHint).includes(word)) return SCORES.hintWord;
  if (searchHint.toLowerCase().includes(word)) return SCORES.hint;
  return description.toLowerCase().includes(word) ? SCORES.description : 0;
}

function splitWords(text: string): string[] {
  return text
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .split(/[^\p{L}\p{N}]+/u);
}

const SCORES = { nameWord: 12, name: 8, hintWord: 5, hint: 4, description: 1 };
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
