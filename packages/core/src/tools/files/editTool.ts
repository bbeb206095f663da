/*
 * Gives the model a tool that swaps a quoted piece of a file's text for another. A call is built
 * from checked parameters, and its edit is calculated twice: first for the diff put before the
 * user, then afresh when the call runs. In between, the base class holds the text that was shown,
 * and its writeApproved compares the two before writing. A calculation that fails yields an error
 * value, which is thrown while the diff is prepared and becomes a failed result when the call
 * runs.
 */
import type { Config } from '../../config/config.ts';
import { findMisplacedPath } from '../../files/missingFile.ts';
import type { ModifyContext } from '../../ide/modifyWithEditor.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { makeRelative } from '../../utils/paths/paths.ts';
import { BaseDeclarativeTool, StructuredToolError } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createFailure } from '../base/toolResults.ts';
import { Kind, type ToolResult } from '../base/toolTypes.ts';
import { type CalculatedEdit, calculateEdit, type EditParams } from './calculateEdit.ts';
import { type DescribedChange, describeChange, describePath } from './fileChange.ts';
import { FileChangeInvocation } from './fileChangeInvocation.ts';
import { reportFileOperation } from './fileReport.ts';
import { createModifyContext, findChangedPart } from './modifyContext.ts';

const DESCRIPTION = `Replaces a piece of text in a file that you have read. Use ${ToolNames.WRITE_FILE} to create a file or to replace all of its text.

Copy \`old_string\` exactly from the file, with all spaces and indentation. Take whole lines, and enough of them that they occur only once in the file; 2 to 4 lines are usually enough.`;

const SCHEMA = {
  type: 'object',
  properties: {
    file_path: {
      type: 'string',
      minLength: 1,
      description: 'The file to change, absolute or relative to the working folder.',
    },
    old_string: {
      type: 'string',
      description: 'The text to replace. Empty only for a new or empty file.',
    },
    new_string: { type: 'string', description: 'The text to put there. Empty to delete.' },
    replace_all: {
      type: 'boolean',
      description: 'Replace every occurrence of old_string.',
    },
  },
  required: ['file_path', 'old_string', 'new_string'],
  additionalProperties: false,
};

export class EditTool extends BaseDeclarativeTool<EditParams> {
  private readonly config: Config;

  constructor(config: Config) {
    super({
      name: ToolNames.EDIT,
      description: DESCRIPTION,
      kind: Kind.Edit,
      schema: SCHEMA,
    });
    this.config = config;
  }

  getModifyContext(signal: AbortSignal): ModifyContext<EditParams> {
    return createModifyContext(
      signal,
      params => new EditToolInvocation(this.config, params),
      (oldContent, editedContent, { file_path }) => {
        // The user edits a whole text, while the tool takes a pair of old and new text, so his
        // version is cut down to the part that differs. replace_all is not carried over, since the
        // pair stands for that one part.
        const { before, after } = findChangedPart(oldContent, editedContent);
        return { file_path, old_string: before, new_string: after };
      },
    );
  }

  protected override validateToolParamValues(params: EditParams): string | null {
    const { file_path: given, old_string: oldString } = params;
    // An empty old_string may create the file, so a path where nothing stands yet is no mistake
    // then. The final null covers both that case and a search that finds nothing.
    return (oldString && findMisplacedPath(given, this.config.getTargetDir())) || null;
  }

  protected createInvocation(params: EditParams): EditToolInvocation {
    return new EditToolInvocation(this.config, params);
  }
}

export class EditToolInvocation extends FileChangeInvocation<EditParams> {
  protected override readonly question = 'Confirm Edit';

  constructor(config: Config, params: EditParams) {
    super(config, params, params.file_path);
  }

  getDescription(): string {
    const { old_string: oldString, new_string: newString } = this.params;
    const shown = describePath(this.config, this.filePath);
    // Tested first, so a call with two empty texts reads "Create" and not "No file changes".
    if (oldString === '') return `Create ${shown}`;
    return oldString === newString ? `No file changes to ${shown}` : shown;
  }

  async propose(signal: AbortSignal): Promise<CalculatedEdit> {
    const edit = await this.calculateEdit(signal).catch(error => {
      // An abort passes through unwrapped, so the caller can still tell it from a failed edit.
      if (signal.aborted) throw error;
      throw new Error(`Error preparing edit: ${getErrorMessage(error)}`, { cause: error });
    });
    if (edit.error) throw new StructuredToolError(edit.error.raw, edit.error.type);
    return edit;
  }

  async execute(signal: AbortSignal): Promise<ToolResult> {
    const { error, ...edit } = await this.calculateEdit(signal);
    if (error) return createFailure(error.raw, error.type);
    // With 'part', a text that differs from the shown one is still accepted if this session's own
    // changes explain the difference. A refusal throws, so the report below counts only edits that
    // were written.
    await this.writeApproved(edit, 'part', signal);
    const { currentContent, newContent } = edit;
    // Null means that there was no file. An existing empty file has '' and counts as an update.
    const operation = currentContent === null ? 'create' : 'update';
    reportFileOperation(this.config, ToolNames.EDIT, operation, this.filePath, newContent);

    const change = describeChange(this.filePath, currentContent, newContent);
    const llmContent = this.describeForModel(edit, change);
    return { llmContent, returnDisplay: change.display };
  }

  private describeForModel(
    { currentContent, newContent, isAsGiven }: CalculatedEdit,
    { changedLines, excerpt }: DescribedChange,
  ): string {
    const file = makeRelative(this.filePath, this.config.getTargetDir());
    const ownWords = this.describeOwnWords(newContent);
    if (currentContent === null) return `Created ${file}.${ownWords}`;
    const summary = `Changed ${[file, ...changedLines.slice(0, 1)].join(':')}${listFurther(changedLines)}.`;
    if (ownWords) return summary + ownWords;
    // The model knows what it has written, unless that had to be fitted to the file.
    return isAsGiven ? summary : `${summary} The text there is now:\n${excerpt}`;
  }

  calculateEdit(signal: AbortSignal): Promise<CalculatedEdit> {
    return calculateEdit(this.config, this.filePath, this.params, signal);
  }
}

/**
 * Skips the first number, which the caller has put behind the path. Of 12 numbers 11 remain: ten
 * are listed, and "and further lines" stands for the last.
 */
function listFurther([, ...lines]: readonly number[]): string {
  if (lines.length === 0) return '';
  const shown = lines.slice(0, MAX_LISTED_LINES).join(', ');
  return lines.length > MAX_LISTED_LINES ? `, ${shown} and further lines` : `, ${shown}`;
}

const MAX_LISTED_LINES = 10;
