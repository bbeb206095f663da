import { anthropicMessages } from './anthropicMessages.ts';
import { openaiChat } from './openaiChat.ts';
import type { Protocol } from './protocol.ts';
import { vururiContent } from './vururiContent.ts';

/** The first one that owns a request answers it; the last one owns whatever is left. */
export const protocols: readonly Protocol[] = [anthropicMessages, vururiContent, openaiChat];
