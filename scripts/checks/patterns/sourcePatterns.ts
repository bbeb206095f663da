import { parseAst } from 'vitest/node';
import type { Source } from '../projectSources.ts';

export interface SourcePattern {
  source: string;
  /** With `g` where `split` looks for every place. */
  flags: string;
  /** `packages/core/src/x.ts:12`, the first place of several. */
  place: string;
}

/** The regular expressions in some sources that repeat anything, each once. */
export function findPatterns(sources: Source[]): SourcePattern[] {
  const found = new Map<string, SourcePattern>();
  for (const { file, text } of sources) {
    if (!MAY_HAVE_PATTERN.test(text)) continue;
    const program = parseAst(text, { lang: file.endsWith('x') ? 'tsx' : 'ts' }, file);
    visit(program, (node, isSplitter) => {
      const { pattern: source, flags: written } = node.regex;
      if (!REPEATS.test(source)) return;
      const flags = isSplitter && !/[gy]/.test(written) ? `${written}g` : written;
      const key = `/${source}/${flags}`;
      if (found.has(key)) return;
      const line = text.slice(0, node.start).split('\n').length;
      found.set(key, { source, flags, place: `${file}:${line}` });
    });
  }
  return [...found.values()];
}

// A parser takes a while for thousands of files, and few have such a line that is no comment.
const MAY_HAVE_PATTERN = /^(?! *(?:\/?\*|\/\/)).*\/[^*/ ].*[*+}].*\//m;

const REPEATS = /[*+]|,\}/;

interface PatternNode {
  start: number;
  regex: { pattern: string; flags: string };
}

function visit(
  node: object,
  found: (pattern: PatternNode, isSplitter: boolean) => void,
  isSplitter = false,
): void {
  if (isPattern(node)) {
    found(node, isSplitter);
    return;
  }
  const splits = 'callee' in node && isSplit(node.callee);
  for (const [name, value] of Object.entries(node)) {
    if (typeof value !== 'object' || value === null) continue;
    visit(value, found, splits || (isSplitter && Array.isArray(node) && name === '0'));
  }
}

function isPattern(node: object): node is PatternNode {
  return 'regex' in node && typeof node.regex === 'object' && node.regex !== null;
}

function isSplit(callee: unknown): boolean {
  const property = (callee as { property?: { name?: string } } | undefined)?.property;
  return property?.name === 'split';
}
