/** The rows of context files in the view of what fills the context. */
import { resolve } from 'node:path';
import { estimateContextTextTokens } from '../../engine/content/tokenEstimates.ts';
import { fmtTokens } from '../../utils/text/formatters.ts';
import { formatContextFileDisplayPath } from './framing.ts';

export interface ContextFileRow {
  path: string;
  tokens: number;
}

/** Reads the files out of the framed text. The label, in the user's language, names text without frames. */
export function parseMemoryFiles(
  text: string,
  workingDirectory: string,
  fallbackLabel = 'memory',
): ContextFileRow[] {
  if (!text.trim()) return [];
  const rows = [...text.matchAll(FRAMED_FILE)].map(([, path = '', content = '']) => ({
    path: formatContextFileDisplayPath(resolve(workingDirectory, path), workingDirectory),
    tokens: estimateContextTextTokens(content),
  }));
  return rows.length > 0
    ? rows
    : [{ path: fallbackLabel, tokens: estimateContextTextTokens(text) }];
}

interface RowTexts {
  /** In the user's language. */
  unit?: string;
  /** In cells: a label in Chinese takes two for each sign. */
  measure?: (text: string) => number;
  /** In cells, where there is less room. */
  width?: number;
}

export function fmtCategoryRow(
  label: string,
  tokens: number,
  contextWindowSize: number,
  indent = '  ',
  { unit = 'tokens', measure = text => text.length, width = ROW_WIDTH }: RowTexts = {},
): string {
  const share = contextWindowSize > 0 ? (tokens / contextWindowSize) * 100 : 0;
  const left = indent + label;
  const right = `${fmtTokens(tokens)} ${unit} (${share.toFixed(1)}%)`;
  return left + ' '.repeat(Math.max(1, width - measure(left) - measure(right))) + right;
}

export const ROW_WIDTH = 56;

const FRAMED_FILE = /^--- Context from: (.+) ---\n([\s\S]*?)--- End of Context from: \1 ---/gm;
