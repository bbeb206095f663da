/*
 * Offers the model a tool that has one picture drawn, keeps it as a file and shows it to the user.
 * The tool makes one invocation for each call, which holds the resolved target path. Asking for
 * the permission comes first, as it sets `mayWrite`, which the confirmation and the automatic
 * approval read later. The run then looks up the model and its key, calls generateImage, saves the
 * bytes and gets a PNG ready for the terminal. Failures come back as results with a message, but a
 * stop by the caller is thrown.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import path from 'node:path';
import type { Config } from '../../config/config.ts';
import { formatByteSize } from '../../files/content/downloadedContent.ts';
import { describeFetchError } from '../../utils/network/fetchGuard.ts';
import type { ResolveHost } from '../../utils/network/networkTarget.ts';
import { resolvePath } from '../../utils/paths/paths.ts';
import { BaseDeclarativeTool, BaseToolInvocation } from '../base/toolBase.ts';
import { ToolDisplayNames, ToolNames } from '../base/toolNames.ts';
import { createFailure } from '../base/toolResults.ts';
import {
  type InfoConfirmationDetails,
  Kind,
  type PermissionDecision,
  ToolErrorType,
  type ToolLocation,
  type ToolResult,
} from '../base/toolTypes.ts';
import { type GeneratedImage, generateImage } from './imageClient.ts';
import { isOpenFolder, saveImage, showPng } from './shownImage.ts';

export interface ImageGenParams {
  prompt: string;
  file_path?: string;
}

const DESCRIPTION = `Has an image model draw one picture. You get the path of its file; the user sees it at once, so don't show it again with ${ToolNames.DISPLAY_IMAGE}. It takes up to three minutes and costs money: ask for one good picture, not for variants.`;

const SCHEMA = {
  type: 'object',
  properties: {
    prompt: {
      type: 'string',
      minLength: 1,
      description: 'What the picture shows, its style and its format, in full sentences.',
    },
    file_path: {
      type: 'string',
      minLength: 1,
      description:
        'A new file for the picture, when the user wants it in a certain place. Its ending follows the kind of the picture.',
    },
  },
  required: ['prompt'],
  additionalProperties: false,
};

export class ImageGenTool extends BaseDeclarativeTool<ImageGenParams> {
  private readonly config: Config;
  private readonly resolve: ResolveHost | undefined;

  constructor(config: Config, resolve?: ResolveHost) {
    super({
      name: ToolNames.IMAGE_GEN,
      description: DESCRIPTION,
      kind: Kind.Other,
      schema: SCHEMA,
      isOutputMarkdown: false,
    });
    this.config = config;
    this.resolve = resolve;
  }

  override toAutoClassifierInput({ prompt, file_path }: ImageGenParams): unknown {
    return { prompt, file_path };
  }

  protected createInvocation(params: ImageGenParams): ImageGenInvocation {
    return new ImageGenInvocation(this.config, params, this.resolve);
  }
}

class ImageGenInvocation extends BaseToolInvocation<ImageGenParams> {
  private readonly config: Config;
  private readonly resolve: ResolveHost | undefined;
  private readonly filePath: string | undefined;
  /**
   * Stays true without a `file_path`, since the picture then goes to the image folder of the
   * project's temp directory and no rule for writing is asked.
   */
  private mayWrite = true;

  constructor(config: Config, params: ImageGenParams, resolve?: ResolveHost) {
    super(params);
    this.config = config;
    this.resolve = resolve;
    // Undefined stays undefined, which the other methods read as "no place was chosen".
    this.filePath = params.file_path && resolvePath(config.getTargetDir(), params.file_path);
  }

  getDescription(): string {
    return this.params.prompt;
  }

  override toolLocations(): ToolLocation[] {
    return this.filePath ? [{ path: this.filePath }] : [];
  }

  /** A place that the model has chosen needs what a write there needs. */
  override async getDefaultPermission(): Promise<PermissionDecision> {
    if (!this.filePath) return 'ask';
    const context = {
      toolName: ToolNames.WRITE_FILE,
      cwd: this.config.getTargetDir(),
      filePath: this.filePath,
    };
    // The write is judged as if the tool for writing files did it. Without a permission manager
    // the decision is undefined, so `mayWrite` becomes false. Even an allowed write still gives
    // 'ask' here; only a denied one gives 'deny'.
    const decision = await this.config.getPermissionManager()?.evaluate(context);
    this.mayWrite = decision === 'allow';
    return decision === 'deny' ? 'deny' : 'ask';
  }

  /**
   * False when the write to the chosen place is not plainly allowed. The confirmation then hides
   * its "always allow" choice for the same reason.
   */
  override canAutoApproveOnAllow(): boolean {
    return this.mayWrite;
  }

  override async getConfirmationDetails(_signal: AbortSignal): Promise<InfoConfirmationDetails> {
    const place = this.filePath ? `, and write it to ${this.filePath}` : '';
    // Without a model the question can still be put; execute reports the missing setup afterwards.
    const model = this.findRoute()?.model ?? 'the image model';
    return {
      type: 'info',
      title: 'Confirm Image Generation',
      prompt: `Have ${model} draw a picture${place}: ${this.params.prompt}`,
      permissionRules: [ToolDisplayNames.IMAGE_GEN],
      ...(!this.mayWrite && { hideAlwaysAllow: true }),
      onConfirm: async () => {},
    };
  }

  async execute(signal: AbortSignal): Promise<ToolResult> {
    const route = this.findRoute();
    if (!route) return createImageFailure('No model for pictures is set up.');
    const { model, baseUrl, apiKeyEnv } = route;
    // A key of blanks alone counts as missing.
    const apiKey = process.env[apiKeyEnv]?.trim();
    if (!apiKey)
      return createImageFailure(`The key for ${model} is missing: ${apiKeyEnv} is not set.`);
    try {
      const { prompt } = this.params;
      const { resolve } = this;
      const image = await generateImage({ baseUrl, apiKey, model, prompt, signal, resolve });
      const filePath = await this.save(image);
      const size = formatByteSize(image.bytes.length);
      // The picture is saved by now, so a failed conversion must not turn the call into a failure.
      // The user then sees the path and the size instead.
      const shown = await this.preparePng(image, filePath).catch(() => undefined);
      return {
        llmContent: `The picture was saved to ${filePath} (${size}) and shown to the user.`,
        returnDisplay: shown ? showPng(shown) : `${filePath} (${size})`,
      };
    } catch (error) {
      signal.throwIfAborted();
      // The text of an error may repeat the key, so it is cut out before the model reads it. An
      // empty key cannot get here; replaceAll would put the mark between all characters.
      return createImageFailure(describeFetchError(error).replaceAll(apiKey, '[key]'));
    }
  }

  private findRoute() {
    return this.config.resolveImageGenerationModel(this.config.imageGenerationModel);
  }

  private async save({ bytes, type }: GeneratedImage): Promise<string> {
    if (!this.filePath) return saveImage(this.config, bytes, type.extension);
    const { dir, name, ext } = path.parse(this.filePath);
    // The ending is made to fit the bytes. `cat.JPEG` counts as `jpg` and is kept for a JPEG,
    // while `cat.png` becomes `cat.jpg`. The path in the result can therefore differ from the one
    // asked for.
    const isTrue = type.extension === ext.slice(1).toLowerCase().replace('jpeg', 'jpg');
    const filePath = isTrue ? this.filePath : path.join(dir, `${name}.${type.extension}`);
    await mkdir(dir, { recursive: true });
    try {
      // With `wx` the write fails when the file exists, so nothing is overwritten. The picture
      // then goes to the image folder, and the error names that place.
      await writeFile(filePath, bytes, { flag: 'wx' });
      return filePath;
    } catch (error) {
      // The picture was paid for.
      const kept = await saveImage(this.config, bytes, type.extension);
      const reason = describeFetchError(error);
      throw new Error(`The picture is there, in ${kept}, but not where you want it: ${reason}`);
    }
  }

  /** A terminal draws nothing but PNG. */
  private async preparePng({ bytes, type }: GeneratedImage, filePath: string): Promise<string> {
    // A PNG in an open folder is shown from where it is. Any other picture gets a PNG copy in the
    // image folder, so the user's own file stays as it was saved.
    if (type.extension === 'png' && isOpenFolder(this.config, filePath)) return filePath;
    // Loaded only when a picture has to be converted. If the import fails, execute falls back to
    // the text display.
    const { default: sharp } = await import('sharp');
    return saveImage(this.config, await sharp(bytes).png().toBuffer(), 'png');
  }
}

function createImageFailure(message: string): ToolResult {
  return createFailure(message, ToolErrorType.EXECUTION_FAILED);
}
