/*
 * Records existing files of the workspace as artifacts of the session, without changing or copying
 * them. The given path is first located inside the workspace; a path that can't be located ends
 * the call with a failed result. What is found there then decides: a folder is expanded into one
 * artifact for each file, anything else becomes a single artifact. Both ways describe a file with
 * the same helper and give the same text to the model and the user.
 */
import { stat } from 'node:fs/promises';
import path from 'node:path';
import type { Config } from '../../config/config.ts';
import { defineTool } from '../base/defineTool.ts';
import { BaseToolInvocation } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import { createFailure } from '../base/toolResults.ts';
import { Kind, ToolErrorType, type ToolLocation, type ToolResult } from '../base/toolTypes.ts';
import { describePath } from '../files/fileChange.ts';
import {
  ARTIFACT_DESCRIPTION_MAX_LENGTH,
  ARTIFACT_TITLE_MAX_LENGTH,
  ARTIFACT_WORKSPACE_PATH_MAX_LENGTH,
  validateManagedId,
  validateMetadata,
  validateString,
} from './artifactText.ts';
import {
  expandDirectory,
  formatDirectoryExpansion,
  MAX_DIRECTORY_ARTIFACT_DEPTH,
  MAX_DIRECTORY_ARTIFACTS,
} from './directoryExpansion.ts';
import { describeWorkspaceFile, type WorkspaceArtifact } from './workspaceFileMetadata.ts';
import { type LocatedPath, resolveWorkspaceArtifactLocator } from './workspaceLocator.ts';

export interface RecordArtifactParams {
  /**
   * Relative paths are counted from the target folder of the session.
   */
  path: string;
  title?: string;
  description?: string;
  managedId?: string;
  /**
   * The only optional value that is also used for a folder, where each file gets a copy of it.
   */
  metadata?: Record<string, unknown>;
}

const DESCRIPTION = `Lists a file of the workspace as a result of this session, so that the user can find it and open it: a report, a page, an image, a data file. Use it for what the user asked for, when it is finished, not for source code or intermediate files.

- ${ToolNames.WRITE_FILE} already lists the documents, pages and images that it writes; use this tool for files that came from somewhere else, such as a shell command.
- A folder gives one artifact for each file in it: at most ${MAX_DIRECTORY_ARTIFACTS} files, ${MAX_DIRECTORY_ARTIFACT_DEPTH} levels deep.`;

const SCHEMA = {
  type: 'object',
  properties: {
    path: {
      type: 'string',
      minLength: 1,
      description: 'An existing file or folder inside the workspace.',
    },
    title: {
      type: 'string',
      description: `What the file is called in the list, at most ${ARTIFACT_TITLE_MAX_LENGTH} characters; its name if left out. Not for folders.`,
    },
    description: {
      type: 'string',
      description: `What the file is, at most ${ARTIFACT_DESCRIPTION_MAX_LENGTH} characters. Not for folders.`,
    },
    managedId: {
      type: 'string',
      description: 'The id that another system has given for this file. Not for folders.',
    },
    metadata: {
      type: 'object',
      description: 'Further facts as texts, numbers or booleans, at most 4096 bytes.',
    },
  },
  required: ['path'],
  additionalProperties: false,
};

export const RecordArtifactTool = defineTool<RecordArtifactParams>({
  name: ToolNames.RECORD_ARTIFACT,
  description: DESCRIPTION,
  kind: Kind.Other,
  schema: SCHEMA,
  // Reports the first fault in the order title, description, managedId, metadata, and null when
  // there is none. The id is checked only if it was given.
  validate(params) {
    const { title, description, managedId, metadata } = params;
    return (
      validateString(title, 'title', ARTIFACT_TITLE_MAX_LENGTH, false) ??
      validateString(description, 'description', ARTIFACT_DESCRIPTION_MAX_LENGTH, false) ??
      (managedId === undefined ? undefined : validateManagedId(managedId)) ??
      validateMetadata(metadata) ??
      null
    );
  },
  invoke: (params, config) => new RecordArtifactInvocation(config, params),
});

class RecordArtifactInvocation extends BaseToolInvocation<RecordArtifactParams> {
  private readonly config: Config;

  constructor(config: Config, params: RecordArtifactParams) {
    super(params);
    this.config = config;
  }

  /**
   * Works on the text of the path alone, without looking at the disk, so it can also name a file
   * that doesn't exist.
   */
  override toolLocations(): ToolLocation[] {
    return [{ path: path.resolve(this.config.getTargetDir(), this.params.path) }];
  }

  getDescription(): string {
    return `Record ${describePath(this.config, this.params.path)}`;
  }

  async execute(signal: AbortSignal): Promise<ToolResult> {
    const located = await resolveWorkspaceArtifactLocator(this.params.path, this.config);
    if (!located.ok) return createFailure(located.message, located.type);
    // The size and the kind are taken from the resolved path, the same one that is recorded
    // afterwards.
    const status = await stat(located.resolvedPath);
    return status.isDirectory()
      ? this.recordFolder(located, signal)
      : this.recordFile(located, status.size);
  }

  /**
   * What the caller gives overrides what the file says about itself, because it is spread later. A
   * title or description of only spaces adds nothing, so the title found from the file stays.
   */
  private recordFile({ resolvedPath, workspacePath }: LocatedPath, size: number): ToolResult {
    const { title, description, managedId, metadata } = this.params;
    const artifact: WorkspaceArtifact = {
      ...describeWorkspaceFile(resolvedPath, workspacePath, size),
      ...(title?.trim() && { title: title.trim() }),
      ...(description?.trim() && { description: description.trim() }),
      ...(managedId && { managedId: managedId.trim() }),
      ...(metadata && { metadata }),
    };
    // The name of the file becomes the title, and was not written as one.
    const fault =
      validateString(artifact.title, 'title', ARTIFACT_TITLE_MAX_LENGTH, true) ??
      validateString(workspacePath, 'path', ARTIFACT_WORKSPACE_PATH_MAX_LENGTH, true);
    // The path is checked here too, since its form in the workspace is known only after it has
    // been located.
    if (fault) return createFailure(fault, ToolErrorType.INVALID_TOOL_PARAMS);
    const text = [
      `Recorded artifact "${artifact.title}".`,
      'status: available',
      `workspacePath: ${workspacePath}`,
      `resolvedPath: ${resolvedPath}`,
    ].join('\n');
    return { llmContent: text, returnDisplay: text, artifacts: [artifact] };
  }

  /**
   * Title, description and managedId are not used here, as one value can't fit several files.
   */
  private async recordFolder(folder: LocatedPath, signal: AbortSignal): Promise<ToolResult> {
    const expansion = await expandDirectory(folder.resolvedPath, folder.workspacePath, signal);
    // A folder without a usable file is a failure, so the model doesn't take an empty list for a
    // result.
    if (expansion.files.length === 0) {
      const message = `Failed to record artifact: "${this.params.path}" has no file that can be recorded.`;
      return createFailure(message, ToolErrorType.FILE_NOT_FOUND);
    }
    // The artifacts keep the order of the expansion, which the text below lists too. If the size
    // of one file can't be read, the whole call fails.
    const artifacts = await Promise.all(
      expansion.files.map(async workspacePath => {
        // Leads from the path in the workspace back to the file on disk: for the folder "site",
        // "site/a/b.txt" gives "a/b.txt", which is then joined to the resolved folder. Paths in
        // the workspace are written with slashes on each platform, hence the posix variant.
        const inside = path.posix.relative(folder.workspacePath, workspacePath);
        const file = path.join(folder.resolvedPath, inside);
        const { size } = await stat(file);
        // The mark comes last, so metadata from the caller can't overwrite it.
        const metadata = { ...this.params.metadata, expandedFromDirectory: true };
        return { ...describeWorkspaceFile(file, workspacePath, size), metadata };
      }),
    );
    const text = formatDirectoryExpansion(folder, expansion);
    return { llmContent: text, returnDisplay: text, artifacts };
  }
}
