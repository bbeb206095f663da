import { keepForSession } from '../../config/sessionState.ts';

/**
 * What the model has read in this conversation, with the time of the file. It is not said twice,
 * unless the file has changed or a summary has taken the place of the text.
 */
export const deliveredMemories = keepForSession(() => new Map<string, number | undefined>());
