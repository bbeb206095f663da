import type { Content, Part } from './contentTypes.ts';
import { getFunctionResponseParts } from './parts.ts';

export const DEFAULT_IMAGE_TOKEN_ESTIMATE = 1_600;

/** New content is estimated, not counted, so it gets some room. */
export const CONSERVATIVE_NEW_CONTENT_SAFETY_FACTOR = 1.3;

/** Roughly what a tokenizer makes of a text: four ASCII characters a token, others more than one. */
export function estimateContextTextTokens(text: string): number {
  let ascii = 0;
  for (let index = 0; index < text.length; index++) {
    if (text.charCodeAt(index) < 128) ascii++;
  }
  return Math.ceil(ascii / 4 + (text.length - ascii) * 1.5);
}

/** Texts, thoughts, calls and responses with their nested parts; an image or file counts as given. */
export function estimateContentTokens(
  contents: readonly Content[],
  imageTokens = DEFAULT_IMAGE_TOKEN_ESTIMATE,
): number {
  let tokens = 0;
  for (const content of contents) {
    for (const part of content.parts ?? []) tokens += recallPartTokens(part, imageTokens);
  }
  return tokens;
}

/** Long conversations are estimated again and again, but what was said in them stays as it is. */
const knownPartTokens = new WeakMap<Part, number>();

function recallPartTokens(part: Part, imageTokens: number): number {
  if (imageTokens !== DEFAULT_IMAGE_TOKEN_ESTIMATE) return estimatePartTokens(part, imageTokens);
  const tokens = knownPartTokens.get(part) ?? estimatePartTokens(part, imageTokens);
  knownPartTokens.set(part, tokens);
  return tokens;
}

/** The turn without its reasoning; nothing when it held nothing else. */
export function stripThoughtsFromContent(content: Content): Content | undefined {
  const parts = content.parts?.filter(part => !part.thought) ?? [];
  return parts.length > 0 ? { ...content, parts } : undefined;
}

function estimatePartTokens(part: Part, imageTokens: number): number {
  let tokens = part.text ? estimateContextTextTokens(part.text) : 0;
  if (part.inlineData || part.fileData) tokens += imageTokens;
  if (part.functionCall) {
    const { name = '', args = {} } = part.functionCall;
    tokens += estimateContextTextTokens(name + JSON.stringify(args));
  }
  if (part.functionResponse) {
    const { name, response } = part.functionResponse;
    tokens += estimateContextTextTokens(name + JSON.stringify(response));
    for (const nested of getFunctionResponseParts(part) ?? []) {
      tokens += estimatePartTokens(nested, imageTokens);
    }
  }
  return tokens;
}
