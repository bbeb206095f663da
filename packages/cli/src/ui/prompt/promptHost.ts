/** What the input shares with all that stands around it. */
import type { KeypressEvent } from '../input/keypressEvent.ts';
import type { TextBuffer } from '../textBuffer/useTextBuffer.ts';
import type { Attachment } from './pastedImages.ts';
import type { SubmitOptions } from './submitPrompt.ts';

export interface PromptState {
  shellModeActive: boolean;
  attachments: readonly Attachment[];
  /** The attachment that keys are meant for, -1 for none. */
  attachmentIndex: number;
  /** Earlier prompts are being looked through. */
  isSearchingHistory: boolean;
}

export const EMPTY_STATE: PromptState = {
  shellModeActive: false,
  attachments: [],
  attachmentIndex: -1,
  isSearchingHistory: false,
};

/** The list above or below the input that some keys belong to while it is open. */
export interface PromptList {
  isOpen: () => boolean;
  takesReturn: () => boolean;
  select: (step: 1 | -1) => void;
  /** Writes the active row. True when the prompt shall be sent with it. */
  accept: () => boolean;
  /**
   * True when the rows for the text are still awaited. Then the key does what it would have done with
   * them: writes the best one, or calls `submit`. `done` is called behind that.
   */
  acceptWhenFound: (done: () => void, submit?: () => void) => boolean;
  close: () => void;
}

/** What the input asks of the interface around it. */
export interface PromptHost {
  submit: (prompt: string, options: SubmitOptions & { shellModeActive: boolean }) => void;
  /** Stops what is under way. False when nothing was. */
  cancel: () => boolean;
  hasQueue: () => boolean;
  takeQueueForEditing: () => string;
  releaseQueue: () => void;
  /** Gives the prompt that stands in grey in the empty input, if there is one. */
  takeSuggestion: () => string | undefined;
  changeApprovalMode: () => void;
  /** The way back to an earlier prompt. */
  openRewind: () => void;
  /** Goes on to what stands below the input. */
  leaveDownwards: () => void;
  /** Gives what the user has made of a text in his own editor. */
  editExternally: (text: string) => Promise<string>;
  showError: (text: string) => void;
}

export interface PromptControllerOptions {
  buffer: TextBuffer;
  targetDir: string;
  /** Sees each key first. */
  vim: { handleInput: (key: KeypressEvent) => boolean; startInserting: () => void };
  host: PromptHost;
  list: PromptList;
}
