/*
 * Replaces or creates one whole text file. The tool class turns parameters into an invocation,
 * both for a plain call and for a session in which the proposed text is edited first. In the
 * invocation, `propose` reads the present text and brings old and new into a comparable form;
 * `execute` starts with it, stops if the two are equal, writes through the inherited
 * `writeApproved`, and then reports the change. A `currentContent` of `null` means that there was
 * no text to replace, and this decides between creating and updating in the report and the answer.
 */
import { stat } from 'node:fs/promises';
import type { Config } from '../../config/config.ts';
import type { TextFileMeta } from '../../files/content/textEncoding.ts';
import { locateFile } from '../../files/fileSystemService.ts';
import { findNewFolder } from '../../files/missingFile.ts';
import type { ModifyContext } from '../../ide/modifyWithEditor.ts';
import { readExactStatus } from '../../utils/files/fileStatus.ts';
import { makeRelative } from '../../utils/paths/paths.ts';
import { buildWorkspaceArtifactMetadata } from '../artifact/workspaceFileMetadata.ts';
import { BaseDeclarativeTool, StructuredToolError } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createResult } from '../base/toolResults.ts';
import { Kind, type ToolResult } from '../base/toolTypes.ts';
import { showWholeText } from './currentPlace.ts';
import {
  checkModelKnows,
  describeChange,
  describePath,
  readCurrentText,
  toWorkingLines,
} from './fileChange.ts';
import { FileChangeInvocation, type ProposedText } from './fileChangeInvocation.ts';
import { countLines, reportFileOperation } from './fileReport.ts';
import { createModifyContext } from './modifyContext.ts';

export interface WriteFileParams {
  file_path: string;
  content: string;
}

const DESCRIPTION = `Creates a file, with the folders it needs, or replaces all of its text. Read an existing file before you replace it, and use ${ToolNames.EDIT} to change a part of it.`;

const SCHEMA = {
  type: 'object',
  properties: {
    file_path: {
      type: 'string',
      minLength: 1,
      description: 'The file to write, absolute or relative to the working folder.',
    },
    content: { type: 'string', description: 'The whole text of the file.' },
  },
  required: ['file_path', 'content'],
  additionalProperties: false,
};

export class WriteFileTool extends BaseDeclarativeTool<WriteFileParams> {
  private readonly config: Config;

  constructor(config: Config) {
    super({
      name: ToolNames.WRITE_FILE,
      description: DESCRIPTION,
      kind: Kind.Edit,
      schema: SCHEMA,
    });
    this.config = config;
  }

  /**
   * The last callback builds new parameters from the edited text and the unchanged path. It
   * ignores the old content, because a write replaces everything and needs no merge.
   */
  getModifyContext(signal: AbortSignal): ModifyContext<WriteFileParams> {
    return createModifyContext(
      signal,
      params => new WriteFileToolInvocation(this.config, params),
      (_oldContent, content, { file_path }) => ({ file_path, content }),
    );
  }

  protected createInvocation(params: WriteFileParams): WriteFileToolInvocation {
    return new WriteFileToolInvocation(this.config, params);
  }
}

export class WriteFileToolInvocation extends FileChangeInvocation<WriteFileParams> {
  protected override readonly question = 'Confirm Write';

  constructor(config: Config, params: WriteFileParams) {
    super(config, params, params.file_path);
  }

  getDescription(): string {
    return `Writing to ${describePath(this.config, this.filePath)}`;
  }

  async execute(signal: AbortSignal): Promise<ToolResult> {
    const proposal = await this.propose(signal);
    const { currentContent, newContent } = proposal;
    // `null` is never equal to a string, so an empty `content` for a file that does not exist
    // still goes on to the write, while the same call on an empty file ends here.
    if (currentContent === newContent) {
      return createResult(`${this.filePath} already has exactly this text. Nothing was written.`);
    }
    // Must come before the write: once the folders are there, none of them would count as new and
    // the note about a stray folder would be lost.
    const newFolder = findNewFolder(this.filePath);
    await this.writeApproved(proposal, 'whole', signal);

    const isNew = currentContent === null;
    const operation = isNew ? 'create' : 'update';
    reportFileOperation(this.config, ToolNames.WRITE_FILE, operation, this.filePath, newContent);
    const verb = isNew ? 'Created' : 'Overwrote';
    const count = countLines(newContent);
    // Without earlier text the new text is counted twice, so both counts agree and the "before"
    // part is left out. A new file of one line gives "1 line"; three lines over five give "3
    // lines, 5 before".
    const countBefore = countLines(currentContent ?? newContent);
    const size = `${count} ${count === 1 ? 'line' : 'lines'}${countBefore === count ? '' : `, ${countBefore} before`}`;
    // Needs the written file on disk, because its size is taken from there. If artifacts are not
    // recorded this is `undefined`, and the result gets no `artifacts` key at all.
    const artifact = await this.describeArtifact();
    return {
      llmContent: `${this.describeStrayFolder(newFolder)}${verb} ${makeRelative(this.filePath, this.config.getTargetDir())} (${size}).${this.describeOwnWords(newContent)}`,
      returnDisplay: describeChange(this.filePath, currentContent, newContent).display,
      ...(artifact && { artifacts: [artifact] }),
    };
  }

  /** Some models write below `/workspace`, whatever folder they work in. */
  private describeStrayFolder(newFolder: string | undefined): string {
    // The answer puts this text directly before the verb, hence the blank at its end and the empty
    // string when there is nothing to tell.
    const folder = this.config.getTargetDir();
    if (!newFolder || this.config.getWorkspaceContext().isPathWithinWorkspace(newFolder)) return '';
    return `The folder ${newFolder} was made for this, outside of the working folder ${folder}. `;
  }

  /**
   * A failed check does not throw at once. The file is located and read first, so that the refusal
   * can carry its present text and the model need not ask for it in a further call.
   */
  async propose(signal: AbortSignal): Promise<ProposedText & { meta?: TextFileMeta }> {
    const read = await checkModelKnows(this.config, this.filePath, 'overwriting', signal);
    const place = await locateFile(this.config, this.filePath);
    const status = readExactStatus(place);
    const current = await readCurrentText(this.config, this.filePath, signal);
    // `text` is empty when the status or the current text is missing, or when `showWholeText`
    // yields nothing; the error then falls back to `rawMessage`.
    if (!read.ok) {
      const text =
        status && current && showWholeText(this.config, this.filePath, status, current.content);
      throw new StructuredToolError(text ? `${read.reason} ${text}` : read.rawMessage, read.type);
    }
    const { content } = this.params;
    // There is no `meta` to adapt to here, so the content is taken exactly as given.
    if (!current) return { currentContent: null, newContent: content };
    const { meta } = current;
    // Both texts go through the same conversion with the `meta` of the existing file. Otherwise
    // the comparison in `execute` could see a difference that lies only in how the text is stored.
    return {
      currentContent: toWorkingLines(current.content, meta),
      newContent: toWorkingLines(content, meta),
      meta,
    };
  }

  private async describeArtifact() {
    if (!this.config.isRecordArtifactEnabled()) return undefined;
    // The size on disk is in bytes and can differ from the length of the string: in UTF-8, "é" is
    // one character but two bytes.
    const { size } = await stat(this.filePath);
    return buildWorkspaceArtifactMetadata(this.config, this.filePath, size);
  }
}
