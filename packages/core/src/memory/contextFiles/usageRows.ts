/** The rows of context files in the view of what fills the context. */
import { resolve } from 'node:path';
import { estimateContextTextTokens } from '../../engine/content/tokenEstimates.ts';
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

export function fmtCategoryRow(
  label: string,
  tokens: number,
  contextWindowSize: number,
  indent = '  ',
): string {
  const share = contextWindowSize > 0 ? (tokens / contextWindowSize) * 100 : 0;
  const left = indent + label;
  const right = `${formatCompactCount(tokens)} tokens (${share.toFixed(1)}%)`;
  return left + ' '.repeat(Math.max(1, ROW_WIDTH - left.length - right.length)) + right;
}

/** 950, 1.2k, 34k, 1.5m */
function formatCompactCount(count: number): string {
  if (count < 1_000) return String(count);
  const [value, unit] = count < 999_500 ? [count / 1_000, 'k'] : [count / 1_000_000, 'm'];
  return `${value < 10 ? value.toFixed(1).replace('.0', '') : Math.round(value)}${unit}`;
}

const ROW_WIDTH = 56;

const FRAMED_FILE = /^--- Context from: (.+) ---\n([\s\S]*?)--- End of Context from: \1 ---/gm;
