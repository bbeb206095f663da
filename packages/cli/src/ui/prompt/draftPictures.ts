import path from 'node:path';
import { notePastedName } from '@tarn-code/core/engine/mentions/clipboardFolder';
import { t } from '../../i18n/translate.ts';
import type { StateStore } from '../../utils/stateStore.ts';
import type { KeypressEvent } from '../input/keypressEvent.ts';
import { clipboardHasImage, saveClipboardImage } from '../selection/clipboardImages.ts';
import {
  type Attachment,
  attachImages,
  createAttachment,
  createClipboardImagePath,
} from './pastedImages.ts';
import type { PromptControllerOptions, PromptState } from './promptHost.ts';

type Surroundings = Pick<PromptControllerOptions, 'buffer' | 'targetDir' | 'host'>;

/** The pictures that go with a draft: how they get there, and the keys of the row that shows them. */
export class DraftPictures {
  private readonly state: StateStore<PromptState>;
  private readonly getOptions: () => Surroundings;
  /** Pictures that are still being copied. */
  private readonly copying = new Set<Promise<readonly Attachment[]>>();

  constructor(state: StateStore<PromptState>, getOptions: () => Surroundings) {
    this.state = state;
    this.getOptions = getOptions;
  }

  addFromClipboard(): void {
    this.attach(this.copyClipboard());
  }

  /** What was pasted becomes text where no file can be copied. */
  addFiles(imagePaths: readonly string[], pasted: string): void {
    this.attach(this.copyFiles(imagePaths, pasted));
  }

  /** For a draft that is sent now, with the pictures that are still on their way. */
  takeCopies(): Array<Promise<readonly Attachment[]>> {
    const copies = [...this.copying];
    this.copying.clear();
    return copies;
  }

  /** True for keys that are used up. */
  handleKey(key: KeypressEvent): boolean {
    const { attachments, attachmentIndex: index } = this.state.get();
    // Above the pictures stand earlier prompts.
    if (index === -1 || key.name === 'up') return false;
    const last = attachments.length - 1;
    if (key.name === 'left') this.change({ attachmentIndex: Math.max(0, index - 1) });
    else if (key.name === 'right') this.change({ attachmentIndex: Math.min(last, index + 1) });
    else if (key.name === 'backspace' || key.name === 'delete') {
      const left = attachments.filter((_, at) => at !== index);
      this.change({ attachments: left, attachmentIndex: Math.min(index, left.length - 1) });
    } else {
      this.change({ attachmentIndex: -1 });
      return key.name === 'down' || key.name === 'escape';
    }
    return true;
  }

  private attach(copy: Promise<readonly Attachment[]>): void {
    this.copying.add(copy);
    void copy.then(added => {
      // Whoever was quicker with Return has sent them already.
      if (!this.copying.delete(copy) || added.length === 0) return;
      this.change({ attachments: [...this.state.get().attachments, ...added] });
    });
  }

  private async copyFiles(
    imagePaths: readonly string[],
    pasted: string,
  ): Promise<readonly Attachment[]> {
    const { buffer, targetDir } = this.getOptions();
    const added = await attachImages(imagePaths, targetDir);
    if (added.length === 0) buffer.insert(pasted);
    return added;
  }

  private async copyClipboard(): Promise<readonly Attachment[]> {
    const index = this.state.get().attachments.length;
    const tellUser = () =>
      this.getOptions().host.showError(
        t('Pictures of the clipboard can not be read on this machine.'),
      );
    if (!(await clipboardHasImage(tellUser))) return [];
    const file = await saveClipboardImage(ending => createClipboardImagePath(ending, index));
    if (!file) return [];
    notePastedName(file, `picture-${index + 1}${path.extname(file)}`);
    return [createAttachment(file, index)];
  }

  private change(change: Partial<PromptState>): void {
    this.state.set({ ...this.state.get(), ...change });
  }
}
