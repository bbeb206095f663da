import { toFilePath } from '../../lsp/fileUris.ts';
import type { LspCodeAction } from '../../lsp/lspTypes.ts';
import { applyTextEdits, type DocumentEdit, listDocumentEdits } from '../../lsp/workspaceEdit.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { readRegularText } from '../../utils/files/regularFile.ts';
import { createPatchSmart } from '../../utils/text/smartPatch.ts';
import { formatUri } from './lspFormatting.ts';

/** Shows what an action would change, so that the model can do it with the tools that ask the user. */
export async function formatCodeAction(
  { title, kind, edit, command }: LspCodeAction,
  index: number,
  projectRoot: string,
  mayShow: (file: string) => Promise<boolean>,
): Promise<string> {
  const heading = `${index + 1}. ${title}${kind ? ` (${kind})` : ''}`;
  const parts = await Promise.all(
    listDocumentEdits(edit ?? {}).map(it => formatEdit(it, projectRoot, mayShow)),
  );
  if (edit?.leftOut) parts.push(`It also creates, renames or deletes ${edit.leftOut} file(s).`);
  if (parts.length === 0 && command) parts.push(`It runs the server's command ${command.command}.`);
  return [heading, ...parts].join('\n');
}

async function formatEdit(
  { uri, edits }: DocumentEdit,
  projectRoot: string,
  mayShow: (file: string) => Promise<boolean>,
): Promise<string> {
  const name = formatUri(uri, projectRoot);
  const file = toFilePath(uri);
  if (!file || !(await mayShow(file))) return `It changes ${name}, which can't be shown here.`;
  try {
    const text = readRegularText(file);
    const patch = createPatchSmart(name, text, applyTextEdits(text, edits), '', '');
    // The first lines only repeat the name.
    const lines = patch
      .slice(Math.max(0, patch.indexOf('@@')))
      .trimEnd()
      .split('\n');
    const shown = lines.slice(0, MAX_DIFF_LINES).join('\n');
    const left = lines.length - MAX_DIFF_LINES;
    return `${name}\n${shown}${left > 0 ? `\n... and ${left} more lines` : ''}`;
  } catch (error) {
    return `It changes ${name}, which can't be shown: ${getErrorMessage(error)}`;
  }
}

const MAX_DIFF_LINES = 30;
