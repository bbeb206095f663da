/*
 * Writes the current and the proposed content of a file to two private temporary files, opens them
 * in the user's editor, and turns what is left there into new arguments for the tool call and a
 * patch. The tool supplies both contents and builds the arguments through its ModifyContext, so
 * nothing here knows its parameters or touches the real file. The temporary files live only as
 * long as the call of modifyWithEditor.
 */
import { closeSync, constants, openSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { DeclarativeTool } from '../tools/base/toolBase.ts';
import { openPrivateFolder } from '../utils/files/privateFolder.ts';
import { readTextIfPresent } from '../utils/files/readTextIfPresent.ts';
import { createPatchSmart } from '../utils/text/smartPatch.ts';
import { type EditorType, openDiff } from './externalEditors.ts';

/** How a tool lets its proposed content be changed before it is written. */
export interface ModifyContext<Params extends object = Record<string, unknown>> {
  /**
   * Used here for names alone: those of the temporary files and the one in the patch.
   */
  getFilePath(params: Params): string;
  getCurrentContent(params: Params): Promise<string>;
  getProposedContent(params: Params): Promise<string>;
  /** Arguments that produce the edited content. */
  createUpdatedParams(oldContent: string, editedContent: string, params: Params): Params;
}

export interface ModifiableDeclarativeTool<Params extends object = Record<string, unknown>>
  extends DeclarativeTool {
  getModifyContext(signal: AbortSignal): ModifyContext<Params>;
}

export interface ModifyResult<Params extends object = Record<string, unknown>> {
  updatedParams: Params;
  updatedDiff: string;
}

export function isModifiableDeclarativeTool(
  tool: DeclarativeTool,
): tool is ModifiableDeclarativeTool {
  // Having the member isn't enough, it must be callable. The "in" also finds a method inherited
  // from a class.
  return 'getModifyContext' in tool && typeof tool.getModifyContext === 'function';
}

/** Lets the user edit a proposed change in their own editor, and gives the call's new arguments. */
export async function modifyWithEditor<Params extends object>(
  params: Params,
  context: ModifyContext<Params>,
  editor: EditorType,
  _signal: AbortSignal,
  onEditorClose: () => void,
  onEditorOpen?: () => void,
): Promise<ModifyResult<Params>> {
  // Both contents are fetched before any file exists, so a failure here leaves nothing to clean
  // up.
  const current = await context.getCurrentContent(params);
  const proposed = await context.getProposedContent(params);
  const { oldPath, newPath } = createTempFilesForModify(
    current,
    proposed,
    context.getFilePath(params),
  );
  try {
    await openDiff(oldPath, newPath, editor, onEditorClose, onEditorOpen);
    // Reads both files before it returns, and so before the finally block deletes them. If it
    // became asynchronous, it would have to be awaited here.
    return getUpdatedParams(oldPath, newPath, params, context);
  } finally {
    rmSync(oldPath, { force: true });
    rmSync(newPath, { force: true });
  }
}

export function getUpdatedParams<Params extends object>(
  oldPath: string,
  newPath: string,
  params: Params,
  context: ModifyContext<Params>,
): ModifyResult<Params> {
  // Read back from the file instead of taken from memory, so an edit on the old side counts too. A
  // file that the user has deleted counts as empty.
  const oldText = readTextIfPresent(oldPath) ?? '';
  const newText = readTextIfPresent(newPath) ?? '';
  const fileName = path.basename(context.getFilePath(params));
  return {
    updatedParams: context.createUpdatedParams(oldText, newText, params),
    updatedDiff: createPatchSmart(fileName, oldText, newText, 'Current', 'Proposed'),
  };
}

export function createTempFilesForModify(
  current: string,
  proposed: string,
  filePath: string,
): { oldPath: string; newPath: string } {
  const folder = openPrivateFolder(path.join(tmpdir(), 'tarn-code-tool-modify-diffs'));
  // "/src/a&b.txt" gives the extension ".txt" and the name "a_b", so at time 1700000000000 the new
  // file is "tarn-code-modify-a_b-new-1700000000000.txt". The extension stays last for editors
  // that go by it.
  const extension = sanitize(path.extname(filePath));
  const name = sanitize(path.basename(filePath, path.extname(filePath)));
  const time = Date.now();
  const oldPath = path.join(folder, `tarn-code-modify-${name}-old-${time}${extension}`);
  const newPath = path.join(folder, `tarn-code-modify-${name}-new-${time}${extension}`);
  // Outside the try on purpose: if this file exists already, it belongs to somebody else and must
  // not be removed. Below, the old file is known to be this call's own.
  writePrivateFile(oldPath, current);
  try {
    writePrivateFile(newPath, proposed);
  } catch (error) {
    rmSync(oldPath, { force: true });
    throw error;
  }
  return { oldPath, newPath };
}

/** Never writes through a link, nor into a file that is there already. */
function writePrivateFile(file: string, text: string): void {
  const flags = constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL;
  const descriptor = openSync(file, flags, 0o600);
  try {
    writeFileSync(descriptor, text);
  } finally {
    closeSync(descriptor);
  }
}

/** What a shell would read as more than a name. */
function sanitize(name: string): string {
  // Letters and digits of any script stay, while slashes, quotes, ampersands and dollar signs
  // become underscores. Name and extension are cleaned and shortened separately.
  return name.replace(/[^\p{L}\p{N} ._+@=,-]/gu, '_').slice(0, MAX_NAME_LENGTH);
}

const MAX_NAME_LENGTH = 100;
