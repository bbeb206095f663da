import { EventEmitter } from 'node:events';

export interface UpdateOffer {
  current: string;
  latest: string;
}

interface UpdateEvents {
  /** For the user to read. */
  'update-info': [{ message: string }];
  /** The user may have the new version with one key. */
  'update-offer': [UpdateOffer];
}

/** Carries what there is to say about updates to whichever interface is showing. */
export const updateEventEmitter = new EventEmitter<UpdateEvents>();
