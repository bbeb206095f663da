/*
 * Changes one cell of a Jupyter notebook, or writes the whole notebook as the user left it in an
 * editor. The invocation works out the new text in `prepareEdit`, which serves both the preview
 * and the write, so each of them starts from the text that the file has at that moment. What the
 * user made of a proposal travels beside the arguments: the tool queues it, and the invocation
 * built next from equal arguments takes it out. With such a text, the cell arguments no longer
 * decide what is written.
 */
import type { Config } from '../../config/config.ts';
import { getNotebookLanguage } from '../../files/content/notebook.ts';
import type { TextFileMeta } from '../../files/content/textEncoding.ts';
import type { ModifyContext } from '../../ide/modifyWithEditor.ts';
import { BaseDeclarativeTool } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import { Kind, ToolErrorType, type ToolResult } from '../base/toolTypes.ts';
import {
  assertPriorRead,
  describeChange,
  describePath,
  forgetRead,
  readCurrentText,
  toWorkingLines,
} from './fileChange.ts';
import { FileChangeInvocation, type ProposedText } from './fileChangeInvocation.ts';
import { reportFileOperation } from './fileReport.ts';
import { createModifyContext } from './modifyContext.ts';
import {
  changeNotebookCell,
  hasStableCellIds,
  type NotebookCellType,
  NotebookEditError,
  type NotebookEditMode,
  readNotebook,
} from './notebookCells.ts';

export interface NotebookEditParams {
  notebook_path: string;
  /**
   * Left out or empty, it is described to the user as the beginning of the notebook.
   */
  cell_id?: string;
  edit_mode?: NotebookEditMode;
  new_source?: string;
  cell_type?: NotebookCellType;
}

/** The notebook as the user wants it instead of what was proposed. */
export interface NotebookModifyMetadata {
  /**
   * The text from which the user's version was made. The invocation takes it as the text that was
   * shown.
   */
  originalContent: string;
  modifiedContent: string;
}

export interface PreparedNotebookEdit {
  originalContent: string;
  updatedContent: string;
  editedCellId: string;
  /**
   * Missing when the user changed the notebook as a whole, since then no one cell is known to be
   * the edited one.
   */
  editedCellType?: string;
  language: string;
  mode: NotebookEditMode;
  /** The ids that the model knows may name other cells now. */
  requiresReadAfterWrite: boolean;
}

const DESCRIPTION = `Changes one cell of a Jupyter notebook (.ipynb): replaces its source, inserts a new cell or deletes one. Use it instead of ${ToolNames.EDIT} and ${ToolNames.WRITE_FILE}, which would work on the notebook's JSON.

- Read the notebook with ${ToolNames.READ_FILE} first. It shows the id of each cell in square brackets.
- Only the source changes: outputs stay until the cell is run again.`;

/**
 * The schema can't say that `new_source` is needed unless a cell is deleted.
 * `validateToolParamValues` checks that, and the file extension.
 */
const SCHEMA = {
  type: 'object',
  properties: {
    notebook_path: {
      type: 'string',
      minLength: 1,
      description: 'The notebook: an absolute path, or one relative to the working folder.',
    },
    cell_id: {
      type: 'string',
      description:
        'The cell to replace or delete. A new cell is inserted after it, or at the beginning when it is left out.',
    },
    edit_mode: {
      type: 'string',
      enum: ['replace', 'insert', 'delete'],
      description: 'replace if left out.',
    },
    new_source: {
      type: 'string',
      description: 'The whole source of the cell. Not for deleting.',
    },
    cell_type: {
      type: 'string',
      enum: ['code', 'markdown', 'raw'],
      description:
        'The type of a new cell, code if left out. For replace only to change the type of the cell.',
    },
  },
  required: ['notebook_path'],
  additionalProperties: false,
};

export class NotebookEditTool extends BaseDeclarativeTool<NotebookEditParams> {
  private readonly config: Config;
  // The arguments can't express what a user makes of a notebook. It waits here for the invocation
  // that is built next from the same arguments, or from a copy of them.
  private readonly modifyMetadataByParams = new WeakMap<object, NotebookModifyMetadata>();
  /**
   * Finds the text for a copy of the arguments, which the weak map can't, as it goes by object
   * identity. The value is a list because several calls may have equal arguments; the oldest comes
   * first.
   */
  private readonly modifyMetadataByKey = new Map<string, NotebookModifyMetadata[]>();
  /** With what the latest invocations were built. The user may open the editor again, and goes on from there. */
  private readonly usedModifyMetadata = new Map<string, NotebookModifyMetadata>();

  constructor(config: Config) {
    super({
      name: ToolNames.NOTEBOOK_EDIT,
      description: DESCRIPTION,
      kind: Kind.Edit,
      schema: SCHEMA,
    });
    this.config = config;
  }

  /**
   * The first callback builds an invocation that proposes the text to start from, the second keeps
   * what the user made of it and returns the arguments to go on with.
   */
  getModifyContext(signal: AbortSignal): ModifyContext<NotebookEditParams> {
    return createModifyContext(
      signal,
      params => {
        // Looks without taking anything out, so that opening the editor does not use up a text
        // that still waits for its invocation. Arguments that were modified themselves come before
        // what an earlier invocation with equal ones used.
        const metadata =
          this.modifyMetadataByParams.get(params) ??
          this.usedModifyMetadata.get(getModifyMetadataKey(params));
        return new NotebookEditInvocation(this.config, params, metadata);
      },
      (originalContent, modifiedContent, params) => {
        // The copy has an identity of its own in the weak map. Arguments that the caller still
        // holds are not tied to the user's text by it.
        const updated = { ...params };
        this.keepModifyMetadata(updated, { originalContent, modifiedContent });
        return updated;
      },
    );
  }

  /** Takes out what the user made of the call with these arguments. */
  consumeModifyMetadata(params: NotebookEditParams): NotebookModifyMetadata | undefined {
    const own = this.modifyMetadataByParams.get(params);
    if (own) {
      this.modifyMetadataByParams.delete(params);
      // The same metadata lies in the queue too. Left there, it would go to the next call with
      // equal arguments, which the user never modified.
      this.removeQueuedModifyMetadata(params, own);
      return own;
    }
    // For copied arguments the queue is served in order: with [A, B] waiting under one key, the
    // first build gets A and the second gets B.
    const oldest = this.modifyMetadataByKey.get(getModifyMetadataKey(params))?.[0];
    if (oldest) this.removeQueuedModifyMetadata(params, oldest);
    return oldest;
  }

  removeQueuedModifyMetadata(params: NotebookEditParams, metadata: NotebookModifyMetadata): void {
    const key = getModifyMetadataKey(params);
    // Compares by identity, so another entry with the same texts stays in the queue. A list that
    // becomes empty is removed with its key, and a key without a list is left alone.
    const left = this.modifyMetadataByKey.get(key)?.filter(it => it !== metadata);
    if (left?.length === 0) this.modifyMetadataByKey.delete(key);
    else if (left) this.modifyMetadataByKey.set(key, left);
  }

  protected override validateToolParamValues(params: NotebookEditParams): string | null {
    if (!/\.ipynb$/i.test(params.notebook_path)) {
      return `notebook_path must name a .ipynb file. For other files use ${ToolNames.EDIT}.`;
    }
    // A mode that was left out counts as replace and needs a source. An empty string is accepted,
    // which gives a cell without text.
    const needsSource = params.edit_mode !== 'delete' && params.new_source === undefined;
    return needsSource ? 'new_source is required for replace and insert operations.' : null;
  }

  /**
   * Building has a side effect: it takes the user's text out of the queue. A second build from the
   * same arguments therefore gets none, unless another one is waiting.
   */
  protected createInvocation(params: NotebookEditParams): NotebookEditInvocation {
    const metadata = this.consumeModifyMetadata(params);
    const key = getModifyMetadataKey(params);
    // Without a text of the user, the remembered one must go too. Otherwise the editor would open
    // with what was made of an earlier call that had the same arguments.
    if (metadata) this.usedModifyMetadata.set(key, metadata);
    else this.usedModifyMetadata.delete(key);
    return new NotebookEditInvocation(this.config, params, metadata);
  }

  /**
   * Both stores get the same object, because `removeQueuedModifyMetadata` later finds it in the
   * queue by identity.
   */
  private keepModifyMetadata(params: NotebookEditParams, metadata: NotebookModifyMetadata): void {
    const key = getModifyMetadataKey(params);
    this.modifyMetadataByParams.set(params, metadata);
    this.modifyMetadataByKey.set(key, [...(this.modifyMetadataByKey.get(key) ?? []), metadata]);
  }
}

export class NotebookEditInvocation extends FileChangeInvocation<NotebookEditParams> {
  protected override readonly question = 'Confirm Notebook Edit';
  private readonly modifyMetadata: NotebookModifyMetadata | undefined;

  constructor(config: Config, params: NotebookEditParams, modifyMetadata?: NotebookModifyMetadata) {
    super(config, params, params.notebook_path);
    this.modifyMetadata = modifyMetadata;
    // Set before anything is proposed: the user has already seen this text, and made the modified
    // one from it.
    this.shownText = modifyMetadata?.originalContent;
  }

  getDescription(): string {
    const { edit_mode: mode = 'replace', cell_id: cellId } = this.params;
    return `${mode} notebook cell ${cellId || 'beginning'} in ${describePath(this.config, this.filePath)}`;
  }

  async propose(signal: AbortSignal): Promise<ProposedText> {
    // The file's `meta` is dropped here, since a preview needs just the two texts.
    const { originalContent, updatedContent } = await this.prepareEdit(signal);
    return { currentContent: originalContent, newContent: updatedContent };
  }

  /**
   * Prepares the edit again instead of reusing the proposal, as the file may have changed while
   * the user was asked. Whatever `prepareEdit` throws ends the call before the write.
   */
  async execute(signal: AbortSignal): Promise<ToolResult> {
    const { meta, ...edit } = await this.prepareEdit(signal);
    const { originalContent, updatedContent, editedCellId, mode } = edit;
    const proposal = { currentContent: originalContent, newContent: updatedContent, meta };
    // A text of the user replaces the entire notebook, while a cell edit touches one part of it.
    await this.writeApproved(proposal, this.modifyMetadata ? 'whole' : 'part', signal);
    const tool = ToolNames.NOTEBOOK_EDIT;
    reportFileOperation(this.config, tool, 'update', this.filePath, updatedContent);

    const done = `${DONE[mode]} cell ${editedCellId} in ${this.filePath}.`;
    const advice =
      ' The ids of its cells may have changed: read the notebook again before you edit it further.';
    // Done after the write, so that the record of the read is dropped for the notebook as it now
    // stands. The advice in the answer tells the model the same.
    if (edit.requiresReadAfterWrite) await forgetRead(this.config, this.filePath);
    return {
      llmContent: edit.requiresReadAfterWrite ? done + advice : done,
      returnDisplay: describeChange(this.filePath, originalContent, updatedContent).display,
    };
  }

  async prepareEdit(signal: AbortSignal): Promise<PreparedNotebookEdit & { meta: TextFileMeta }> {
    await assertPriorRead(this.config, this.filePath, 'editing', signal);
    const current = await readCurrentText(this.config, this.filePath, signal);
    // Editing never creates a notebook: there must be a text in which the cell can be found.
    if (!current) {
      const message = `${this.filePath} does not exist. Create a notebook with ${ToolNames.WRITE_FILE}.`;
      throw new NotebookEditError(message, ToolErrorType.FILE_NOT_FOUND);
    }
    const { meta } = current;
    // Both ways below return this converted text as the original, so the diff and the write start
    // from the same form of it.
    const originalContent = toWorkingLines(current.content, meta);
    if (this.modifyMetadata) {
      const { modifiedContent } = this.modifyMetadata;
      const edit = prepareModifiedNotebookContent(originalContent, modifiedContent, this.params);
      return { originalContent, meta, ...edit };
    }
    const {
      edit_mode: mode = 'replace',
      new_source: source = '',
      cell_id,
      cell_type,
    } = this.params;
    const change = { mode, source, cellId: cell_id, cellType: cell_type };
    const changed = changeNotebookCell(originalContent, change);
    // Replacing moves no cell, so the known ids still fit. After inserting or deleting, they may
    // fit other cells unless the notebook itself holds stable ids.
    return {
      originalContent,
      meta,
      updatedContent: changed.text,
      editedCellId: changed.cellId,
      editedCellType: changed.cellType,
      language: getNotebookLanguage(changed.notebook),
      mode,
      requiresReadAfterWrite: mode !== 'replace' && !hasStableCellIds(changed.notebook),
    };
  }
}

/**
 * Takes the user's text as it is and does not apply the cell change to it. The arguments supply
 * just the id and the mode for the message.
 */
export function prepareModifiedNotebookContent(
  originalContent: string,
  modifiedContent: string,
  params: NotebookEditParams,
): Omit<PreparedNotebookEdit, 'originalContent'> {
  // Both versions are parsed because the ids must be stable in each: the model knows those of the
  // original, and its next edit meets those of the modified one.
  const modified = readNotebook(modifiedContent);
  const original = readNotebook(originalContent);
  return {
    updatedContent: modifiedContent,
    editedCellId: params.cell_id || 'user-modified-notebook',
    language: getNotebookLanguage(modified),
    mode: params.edit_mode ?? 'replace',
    requiresReadAfterWrite: !(hasStableCellIds(original) && hasStableCellIds(modified)),
  };
}

/**
 * Equal arguments give equal keys whatever the order of their properties, and a mode left out
 * gives the same key as 'replace'. JSON keeps the values apart, so that a character within one
 * can't make it run into the next.
 */
function getModifyMetadataKey(params: NotebookEditParams): string {
  const { notebook_path, cell_id, edit_mode = 'replace', new_source, cell_type } = params;
  return JSON.stringify([notebook_path, cell_id, edit_mode, new_source, cell_type]);
}

/**
 * The record type demands an entry for each mode, so a new mode without its word here does not
 * compile.
 */
const DONE: Readonly<Record<NotebookEditMode, string>> = {
  replace: 'Replaced',
  insert: 'Inserted',
  delete: 'Deleted',
};
