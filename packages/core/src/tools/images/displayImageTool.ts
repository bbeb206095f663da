/*
 * Shows the user a PNG file in the terminal and tells the model only that this was done. The
 * invocation resolves the path once, asks for permission if the file lies outside of the open
 * folders, reads and checks the bytes, and passes a path to `showPng`. A file from elsewhere is
 * first saved as a copy that the terminal may draw. Expected refusals travel as a string from
 * `readPng`, and thrown errors are turned into results, except after an abort.
 */
import path from 'node:path';
import type { Config } from '../../config/config.ts';
import { formatByteSize } from '../../files/content/downloadedContent.ts';
import { isInForkExecution } from '../../runtime/asyncContexts.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { MAX_TERMINAL_IMAGE_BYTES } from '../../utils/files/imageTypes.ts';
import { openRegularFile } from '../../utils/files/regularFile.ts';
import { makeRelative, resolvePath, shortenPath } from '../../utils/paths/paths.ts';
import { defineTool } from '../base/defineTool.ts';
import { BaseToolInvocation } from '../base/toolBase.ts';
import { ToolNames } from '../base/toolNames.ts';
import {
  Kind,
  type PermissionDecision,
  ToolErrorType,
  type ToolLocation,
  type ToolResult,
} from '../base/toolTypes.ts';
import { isOpenFolder, saveImage, showPng } from './shownImage.ts';

export interface DisplayImageParams {
  file_path: string;
}

/**
 * The eight bytes with which each PNG file begins, in lower-case hex as `Buffer.toString` writes
 * them.
 */
const PNG_SIGNATURE = '89504e470d0a1a0a';

const DESCRIPTION = `Shows the user a PNG file in the terminal, at most ${MAX_TERMINAL_IMAGE_BYTES / 1024 / 1024} MB. You don't see it; use ${ToolNames.READ_FILE} for that. A picture from ${ToolNames.IMAGE_GEN} has been shown already.`;

const SCHEMA = {
  type: 'object',
  properties: {
    file_path: {
      type: 'string',
      minLength: 1,
      description: 'The PNG file: an absolute path, or one relative to the working folder.',
    },
  },
  required: ['file_path'],
  additionalProperties: false,
};

export const DisplayImageTool = defineTool<DisplayImageParams>({
  name: ToolNames.DISPLAY_IMAGE,
  description: DESCRIPTION,
  kind: Kind.Read,
  schema: SCHEMA,
  isOutputMarkdown: false,
  invoke: (params, config) => new DisplayImageInvocation(config, params),
});

class DisplayImageInvocation extends BaseToolInvocation<DisplayImageParams> {
  private readonly config: Config;
  private readonly filePath: string;

  constructor(config: Config, params: DisplayImageParams) {
    super(params);
    this.config = config;
    // Resolved once, so that the permission, the reported location and the reading all refer to
    // the same path.
    this.filePath = resolvePath(config.getTargetDir(), params.file_path);
  }

  getDescription(): string {
    return shortenPath(makeRelative(this.filePath, this.config.getTargetDir()));
  }

  override toolLocations(): ToolLocation[] {
    return [{ path: this.filePath }];
  }

  /**
   * The same test returns in `execute`, where it decides whether a copy is needed.
   */
  override async getDefaultPermission(): Promise<PermissionDecision> {
    return isOpenFolder(this.config, this.filePath) ? 'allow' : 'ask';
  }

  async execute(signal: AbortSignal): Promise<ToolResult> {
    if (isInForkExecution()) {
      return errorResult(
        `${ToolNames.DISPLAY_IMAGE} is not available in a fork.`,
        ToolErrorType.EXECUTION_DENIED,
      );
    }
    try {
      const image = await readPng(this.filePath, signal);
      // A string is the reason why the picture can't be shown; a buffer holds its bytes.
      if (typeof image === 'string') return errorResult(image, ToolErrorType.EXECUTION_FAILED);
      // The terminal draws nothing from elsewhere, also not what the user has just agreed to.
      const shown = isOpenFolder(this.config, this.filePath)
        ? this.filePath
        : await saveImage(this.config, image, 'png');
      const size = formatByteSize(image.length);
      return {
        llmContent: `The user sees ${this.filePath} (${size}), if the terminal can draw pictures; if not, its name.`,
        returnDisplay: showPng(shown),
      };
    } catch (error) {
      // An aborted read also ends up here. It has to leave as an abort and not be reported as a
      // problem with the file.
      signal.throwIfAborted();
      // Only a missing file gets its own error type; other failures share the general one.
      const isMissing = error instanceof Error && 'code' in error && error.code === 'ENOENT';
      const type = isMissing ? ToolErrorType.FILE_NOT_FOUND : ToolErrorType.EXECUTION_FAILED;
      return errorResult(getErrorMessage(error), type);
    }
  }
}

/** The bytes of the file, or why it can't be shown. */
async function readPng(filePath: string, signal: AbortSignal): Promise<Buffer | string> {
  const name = path.basename(filePath);
  const file = await openRegularFile(filePath);
  try {
    // Size and content are read through one open handle, so both belong to the same file even if
    // the path is replaced in between. The size comes first, which keeps a file that is too large
    // out of memory.
    const { size } = await file.stat();
    if (size > MAX_TERMINAL_IMAGE_BYTES) {
      return `${name} is too large to be shown (${formatByteSize(size)}; at most ${formatByteSize(MAX_TERMINAL_IMAGE_BYTES)}).`;
    }
    const bytes = await file.readFile({ signal });
    // Two hex digits stand for one byte, so 16 digits cover bytes 0 to 7. A shorter or empty file
    // gives a shorter string and is refused as well. The file's extension plays no part.
    const isPng = bytes.toString('hex', 0, PNG_SIGNATURE.length / 2) === PNG_SIGNATURE;
    return isPng ? bytes : `${name} is not a PNG image.`;
  } finally {
    // Runs on each way out, also after a refusal or an aborted read, so the handle does not stay
    // open.
    await file.close();
  }
}

/**
 * The model gets the plain message, the user sees it with "Error:" in front, and `error` carries
 * the type for the program.
 */
function errorResult(message: string, type: ToolErrorType): ToolResult {
  return { llmContent: message, returnDisplay: `Error: ${message}`, error: { message, type } };
}
