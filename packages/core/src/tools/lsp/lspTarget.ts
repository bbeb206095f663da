/*
 * Turns the path, line and column of a call into the uri and position of the protocol, or into a
 * sentence that says what is missing. Callers hand that sentence on as the answer.
 */
import { pathToFileURL } from 'node:url';
import type { LspLocation, LspPosition } from '../../lsp/lspTypes.ts';
import { resolvePath } from '../../utils/paths/paths.ts';

export interface PositionParams {
  filePath?: string;
  line?: number;
  character?: number;
  serverName?: string;
}

/** The place that a call speaks of, or what is missing to know it. */
export function resolveLocation(
  { filePath, line, character = 1, serverName }: PositionParams,
  projectRoot: string,
): { location: LspLocation } | { problem: string } {
  if (!filePath) return { problem: FILE_MISSING };
  if (typeof line !== 'number') return { problem: 'line is required for this operation.' };
  const uri = resolveUri(filePath, projectRoot);
  if (!uri) {
    return { problem: 'A valid filePath is required when specifying a line/character.' };
  }
  const start = toPosition(line, character);
  // Start and end are the same, so the range is a point. An empty serverName is left out
  // altogether.
  return { location: { uri, range: { start, end: start }, ...(serverName && { serverName }) } };
}

export const FILE_MISSING = 'filePath is required for this operation.';

export function resolveUri(filePath: string, projectRoot: string): string | undefined {
  // What already looks like a uri isn't resolved against the project.
  if (filePath.includes('://')) return filePath;
  // A blank path must not resolve to the project's folder.
  return filePath.trim() ? pathToFileURL(resolvePath(projectRoot, filePath)).href : undefined;
}

/** People count from 1, the protocol from 0. */
export function toPosition(line: number, character: number): LspPosition {
  // 2.7 becomes 1 and -1 becomes 0; the last part turns NaN into 0.
  const count = (value: number) => Math.max(0, Math.floor(value - 1)) || 0;
  return { line: count(line), character: count(character) };
}

/** At the start of a line there is mostly no name. */
export function hintAtColumn({ params }: { params: PositionParams }): string {
  return params.character === undefined ? ' Give the character at which the name begins.' : '';
}
