import type { Config } from '../../config/config.ts';
import { resolvePath } from '../../utils/paths/paths.ts';
import { BaseToolInvocation } from '../base/toolBase.ts';
import type {
  EditConfirmationDetails,
  PermissionDecision,
  ToolLocation,
} from '../base/toolTypes.ts';
import { assertStillShown, createEditConfirmation } from './fileChange.ts';

/** A tool's proposal for a file: the whole text before and after. */
export interface ProposedText {
  currentContent: string | null;
  newContent: string;
}

/** A call that changes one text file, and asks before it does. */
export abstract class FileChangeInvocation<
  Params extends object,
> extends BaseToolInvocation<Params> {
  /** The file that is judged, shown and written. */
  readonly filePath: string;
  /** Stands above the diff. */
  protected abstract readonly question: string;
  protected readonly config: Config;
  /** The text whose change somebody was asked about. */
  protected shownText: string | null | undefined;

  constructor(config: Config, params: Params, givenPath: string) {
    super(params);
    this.config = config;
    this.filePath = resolvePath(config.getTargetDir(), givenPath);
  }

  /** Works out the change of the file as it is now. Fails for one that can't be made. */
  abstract propose(signal: AbortSignal): Promise<ProposedText>;

  override toolLocations(): ToolLocation[] {
    return [{ path: this.filePath }];
  }

  override async getDefaultPermission(): Promise<PermissionDecision> {
    return 'ask';
  }

  override async getConfirmationDetails(signal: AbortSignal): Promise<EditConfirmationDetails> {
    const { currentContent, newContent } = await this.propose(signal);
    this.shownText = currentContent;
    const { config, question, filePath } = this;
    return createEditConfirmation(config, question, filePath, currentContent, newContent);
  }

  /** To be called right before writing. */
  protected assertMayWrite(currentContent: string | null, signal: AbortSignal): void {
    assertStillShown(this.filePath, this.shownText, currentContent);
    signal.throwIfAborted();
  }
}
