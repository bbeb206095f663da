import { withChangeLock } from '../files/changeLock.ts';
import type { TextFileMeta } from '../files/content/textEncoding.ts';
import type { WriteTextFileRequest } from '../files/fileSystemService.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import { toFilePath, toPathKey } from './fileUris.ts';
import type { LspPosition, LspTextEdit, LspWorkspaceEdit } from './lspTypes.ts';

export interface DocumentEdit {
  uri: string;
  edits: readonly LspTextEdit[];
}

/** The session's file service, or copies of files that only show what would change. */
export interface EditedFiles {
  readTextFile(request: { path: string }): Promise<{ content: string; _meta?: TextFileMeta }>;
  writeTextFile(request: WriteTextFileRequest): Promise<void>;
}

export interface EditTarget {
  fileSystem: EditedFiles;
  /** A server may name any file. */
  mayWrite(file: string): boolean;
}

/** False when something could not be made. What was written before that stays. */
export async function applyWorkspaceEdit(
  edit: LspWorkspaceEdit,
  { fileSystem, mayWrite }: EditTarget,
): Promise<boolean> {
  try {
    for (const { uri, edits } of listDocumentEdits(edit)) {
      const file = toFilePath(uri);
      if (!file || !mayWrite(file)) throw new Error(`${uri} may not be changed`);
      await withChangeLock(file, async () => {
        const { content, _meta } = await fileSystem.readTextFile({ path: file });
        const changed = applyTextEdits(content, edits);
        await fileSystem.writeTextFile({ path: file, content: changed, ...(_meta && { _meta }) });
      });
    }
    return !edit.leftOut;
  } catch (error) {
    log.error('Failed to apply workspace edit:', error);
    return false;
  }
}

/** A server may send the same edit in both forms; it must not be made twice. */
export function listDocumentEdits({
  changes = {},
  documentChanges = [],
}: LspWorkspaceEdit): DocumentEdit[] {
  const documents = documentChanges.map(({ textDocument: { uri }, edits }) => ({ uri, edits }));
  const named = new Set(documents.map(({ uri }) => toPathKey(uri)));
  const others = Object.entries(changes).flatMap(([uri, edits]) =>
    named.has(toPathKey(uri)) ? [] : [{ uri, edits }],
  );
  return [...others, ...documents];
}

/** All positions are those of the text before the first edit. Edits at one place keep their order. */
export function applyTextEdits(text: string, edits: readonly LspTextEdit[]): string {
  const lineStarts = findLineStarts(text);
  const placed = edits
    .map(({ range, newText }, index) => ({
      start: toOffset(text, lineStarts, range.start),
      end: toOffset(text, lineStarts, range.end),
      newText,
      index,
    }))
    .sort((one, other) => other.start - one.start || other.index - one.index);
  let result = text;
  let limit = text.length;
  for (const { start, end, newText } of placed) {
    if (end > limit || end < start) throw new Error('the edits overlap');
    result = result.slice(0, start) + newText + result.slice(end);
    limit = start;
  }
  return result;
}

function findLineStarts(text: string): number[] {
  const starts = [0];
  for (const { index, 0: end } of text.matchAll(/\r\n|\r|\n/g)) starts.push(index + end.length);
  return starts;
}

/** A position behind the end of its line means that end. */
function toOffset(text: string, lineStarts: readonly number[], position: LspPosition): number {
  const start = lineStarts[position.line];
  if (start === undefined) return text.length;
  const next = lineStarts[position.line + 1];
  let end = next ?? text.length;
  while (next !== undefined && end > start && /[\r\n]/.test(text.charAt(end - 1))) end -= 1;
  return Math.min(start + position.character, end);
}

const log = createDebugLogger('LSP');
