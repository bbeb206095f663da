import type { DialogRequest } from '../../slashCommands/model/dialogRequests.ts';
import type { HistoryItemContent } from '../history/historyItem.ts';

/** What the conversation wants of the interface that shows it. */
export type InterfaceRequest =
  /** `isUnasked`: it waits until the user has closed those that he has opened. */
  | { type: 'open_dialog'; request: DialogRequest; isUnasked?: boolean }
  /** The input gets a text that could not be sent, or was taken back. */
  | { type: 'restore_prompt'; text: string }
  | { type: 'quit'; messages: readonly HistoryItemContent[] };

/** Carries them to whoever listens. What comes before anybody does waits. */
export class InterfaceRequests {
  private listener: ((request: InterfaceRequest) => void) | undefined;
  private readonly waiting: InterfaceRequest[] = [];

  readonly send = (request: InterfaceRequest): void => {
    if (this.listener) this.listener(request);
    else this.waiting.push(request);
  };

  /** Gives a function that unsubscribes. */
  readonly listen = (listener: (request: InterfaceRequest) => void): (() => void) => {
    this.listener = listener;
    for (const request of this.waiting.splice(0)) listener(request);
    return () => {
      if (this.listener === listener) this.listener = undefined;
    };
  };
}
