/*
 * Turns one code action of a language server into text: a numbered heading, then a diff for each
 * document it would edit. The edits go through the service's own applyWorkspaceEdit, but against
 * files held in memory, so the result can be compared with the disk without changing it. A
 * document whose edits can't be made is named instead of shown.
 */
import { pathToFileURL } from 'node:url';
import type { WriteTextFileRequest } from '../../files/fileSystemService.ts';
import type { LspCodeAction } from '../../lsp/lspTypes.ts';
import type { NativeLspService } from '../../lsp/nativeLspService.ts';
import { type EditedFiles, listDocumentEdits } from '../../lsp/workspaceEdit.ts';
import { readRegularText } from '../../utils/files/regularFile.ts';
import { createPatchSmart } from '../../utils/text/smartPatch.ts';
import { formatUri } from './lspFormatting.ts';

export interface ActionReader {
  service: Pick<NativeLspService, 'applyWorkspaceEdit'>;
  projectRoot: string;
  mayShow: (file: string) => Promise<boolean>;
}

/** Shows what an action would change, so that the model can do it with the tools that ask the user. */
export async function formatCodeAction(
  { title, kind, edit = {}, command }: LspCodeAction,
  index: number,
  { service, projectRoot, mayShow }: ActionReader,
): Promise<string> {
  const heading = `${index + 1}. ${title}${kind ? ` (${kind})` : ''}`;
  // One instance serves the whole action, so edits to the same file in separate entries build on
  // each other.
  const files = new ProposedFiles(mayShow);
  // A set, because an action may list the same document twice and it should be named once.
  const hidden = new Set<string>();
  // One by one: what can't be shown of one document hides nothing of the others.
  for (const { uri, edits } of listDocumentEdits(edit)) {
    const documentChanges = [{ textDocument: { uri, version: null }, edits: [...edits] }];
    const isMade = await service.applyWorkspaceEdit({ documentChanges }, files);
    if (!isMade) hidden.add(formatUri(uri, projectRoot));
  }
  const parts = [
    ...files.listChanges().map(change => formatChange(change, projectRoot)),
    ...[...hidden].map(name => `It changes ${name}, which can't be shown here.`),
  ];
  if (edit.leftOut) parts.push(`It also creates, renames or deletes ${edit.leftOut} file(s).`);
  // A command is told just for an action that has nothing else to show.
  if (parts.length === 0 && command) parts.push(`It runs the server's command ${command.command}.`);
  return [heading, ...parts].join('\n');
}

interface ProposedChange {
  path: string;
  before: string;
  after: string;
}

/** The files as an action would leave them. Nothing is written. */
class ProposedFiles implements EditedFiles {
  private readonly changes = new Map<string, ProposedChange>();
  private readonly mayShow: (file: string) => Promise<boolean>;

  constructor(mayShow: (file: string) => Promise<boolean>) {
    this.mayShow = mayShow;
  }

  async readTextFile({ path }: { path: string }): Promise<{ content: string }> {
    const known = this.changes.get(path);
    // Edits after the first must see the text as the earlier ones left it: "1" and then "2" put
    // before "one" gives "21one".
    if (known) return { content: known.after };
    if (!(await this.mayShow(path))) throw new Error(`${path} may not be read`);
    return { content: readRegularText(path) };
  }

  async writeTextFile({ path, content }: WriteTextFileRequest): Promise<void> {
    // The text before the first write is kept, so the diff spans all edits. With ?? an empty file
    // counts as known text too.
    const before = this.changes.get(path)?.before ?? readRegularText(path);
    this.changes.set(path, { path, before, after: content });
  }

  listChanges(): ProposedChange[] {
    return [...this.changes.values()];
  }
}

function formatChange({ path, before, after }: ProposedChange, projectRoot: string): string {
  const name = formatUri(pathToFileURL(path).href, projectRoot);
  // Without any "@@" the index is -1, and Math.max then keeps the whole patch.
  const patch = createPatchSmart(name, before, after, '', '');
  // The first lines only repeat the name.
  const lines = patch
    .slice(Math.max(0, patch.indexOf('@@')))
    .trimEnd()
    .split('\n');
  const shown = lines.slice(0, MAX_DIFF_LINES).join('\n');
  const left = lines.length - MAX_DIFF_LINES;
  return `${name}\n${shown}${left > 0 ? `\n... and ${left} more lines` : ''}`;
}

const MAX_DIFF_LINES = 30;
