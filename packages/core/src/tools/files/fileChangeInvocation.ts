import type { Config } from '../../config/config.ts';
import type { TextFileMeta } from '../../files/content/textEncoding.ts';
import { judgeMemoryAccess } from '../../memory/store/memoryPaths.ts';
import { assertSafeForTeam } from '../../memory/team/teamMemoryGuard.ts';
import { resolvePath } from '../../utils/paths/paths.ts';
import { BaseToolInvocation } from '../base/toolBase.ts';
import type {
  EditConfirmationDetails,
  PermissionDecision,
  ToolLocation,
} from '../base/toolTypes.ts';
import {
  assertStillShown,
  createEditConfirmation,
  describeChange,
  writeChangedText,
} from './fileChange.ts';
import { assertKeysStay, assertNothingLeftOut } from './leftOutText.ts';
import { isOwnChange, noteOwnChange } from './ownChanges.ts';

/** A tool's proposal for a file: the whole text before and after. */
export interface ProposedText {
  currentContent: string | null;
  newContent: string;
}

/** The whole text would take with it what other calls have changed since it was shown. */
type ChangeScope = 'part' | 'whole';

/** A call that changes one text file, and asks before it does. */
export abstract class FileChangeInvocation<
  Params extends object,
> extends BaseToolInvocation<Params> {
  /** The file that is judged, shown and written. */
  readonly filePath: string;
  /** Stands above the diff. */
  protected abstract readonly question: string;
  protected readonly config: Config;
  /** The text whose change the user was asked about. */
  protected shownText: string | null | undefined;
  private proposedText: string | undefined;

  constructor(config: Config, params: Params, givenPath: string) {
    super(params);
    this.config = config;
    this.filePath = resolvePath(config.getTargetDir(), givenPath);
  }

  setProposedText(text: string): void {
    this.proposedText = text;
  }

  /** For the end of the answer: where the file differs from what the model wanted. */
  protected describeOwnWords(newContent: string): string {
    if (this.proposedText === undefined || this.proposedText === newContent) return '';
    const { excerpt } = describeChange(this.filePath, this.proposedText, newContent);
    return ` The user has changed your proposal before. Where it differs, the file now says:\n${excerpt}`;
  }

  /** Works out the change of the file as it is now. Fails for one that can't be made. */
  abstract propose(signal: AbortSignal): Promise<ProposedText>;

  override toolLocations(): ToolLocation[] {
    return [{ path: this.filePath }];
  }

  override async getDefaultPermission(): Promise<PermissionDecision> {
    return judgeMemoryAccess(this.config, this.filePath, 'write');
  }

  override async getConfirmationDetails(signal: AbortSignal): Promise<EditConfirmationDetails> {
    const { config, question, filePath } = this;
    const { currentContent, newContent } = await this.propose(signal);
    this.assertSound(currentContent, newContent);
    this.shownText = currentContent;
    return createEditConfirmation(config, question, filePath, currentContent, newContent);
  }

  private assertSound(currentContent: string | null, newContent: string): void {
    assertSafeForTeam(this.filePath, newContent, this.config.getProjectRoot());
    // The user may write what he likes.
    if (this.proposedText !== undefined) return;
    assertNothingLeftOut(currentContent, newContent);
    assertKeysStay(currentContent, newContent);
  }

  /** Writes, unless the user was asked about another change than this. */
  protected async writeApproved(
    { currentContent, newContent, meta }: ProposedText & { meta?: TextFileMeta },
    scope: ChangeScope,
    signal: AbortSignal,
  ): Promise<void> {
    const { config, filePath, shownText } = this;
    this.assertSound(currentContent, newContent);
    const cache = config.getFileReadCache();
    const isOwn =
      scope === 'part' &&
      shownText !== undefined &&
      shownText !== currentContent &&
      isOwnChange(cache, filePath, shownText, currentContent);
    if (!isOwn) assertStillShown(filePath, shownText, currentContent);
    signal.throwIfAborted();
    const isWholeText = scope === 'whole' || !currentContent;
    const change = { currentContent, newContent };
    await writeChangedText(config, filePath, change, meta, isWholeText, signal);
    noteOwnChange(cache, filePath, currentContent, newContent);
  }
}
