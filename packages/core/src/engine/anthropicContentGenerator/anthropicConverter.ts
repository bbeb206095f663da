/*
 * Turns a provider-neutral request into the messages, system blocks and tools of the Anthropic
 * protocol. Messages pass through a fixed sequence: open calls are answered, contents become
 * blocks, thoughts are dropped or completed by the endpoint's rules, neighbours of one role are
 * merged, and cache marks come last. Calls and results are paired through state in the instance: a
 * model turn records its calls with the ids they were given, and the results after it take those
 * entries away. Contents therefore have to be converted in order.
 */
import { needsUserAtEnd } from '../../models/claudeVersion.ts';
import type { InputModalities } from '../../models/modelModalities.ts';
import type { Content, FunctionCall, FunctionResponse, Part } from '../content/contentTypes.ts';
import { getFunctionResponseParts } from '../content/parts.ts';
import { placeId } from '../content/placeIds.ts';
import type { GenerateContentRequest, ToolRecord } from '../contentGenerator/contentGenerator.ts';
import {
  findModality,
  readMedia,
  unsupportedModalityPlaceholder,
} from '../openaiContentGenerator/mediaParts.ts';
import {
  extractFunctionResponseContent,
  extractTextFromContentUnion,
  toContents,
} from '../openaiContentGenerator/requestConversion.ts';
import {
  convertLlmToolsToOpenAI,
  type SchemaCompliance,
} from '../openaiContentGenerator/toolConversion.ts';
import type {
  AnthropicBlock,
  AnthropicMediaBlock,
  AnthropicMessage,
  AnthropicTool,
  CacheControl,
  TextBlock,
  ToolResultBlock,
} from './anthropicTypes.ts';
import {
  answerOpenToolUses,
  answersCall,
  dropEmptyTextThinkingBlocks,
  dropThinkingWithoutSignature,
  fillMissingThinkingSignatures,
  keepThoughtsInPlace,
  mergeConsecutiveAssistantMessages,
  mergeConsecutiveUserMessages,
  stripTrailingAssistantPrefill,
} from './historyRepairs.ts';

export interface EndpointRules {
  /** Thoughts without a valid signature are refused. */
  checksSignatures: boolean;
  /** Signatures, and data of hidden thoughts, which this endpoint has refused before. */
  refusedSignatures: ReadonlySet<string>;
}

/**
 * Converts one request. It remembers the ids of the calls it has seen, so every
 * request needs a converter of its own.
 */
export class AnthropicContentConverter {
  private readonly model: string;
  private readonly schemaCompliance: SchemaCompliance | undefined;
  private readonly enableCacheControl: boolean;
  private readonly modalities: InputModalities;
  private readonly usedToolIds = new Set<string>();
  /** Calls of the last model turn that still wait for their results, with the ids they were given. */
  private openCalls: Array<{ call: FunctionCall; id: string }> = [];

  constructor(
    model: string,
    schemaCompliance?: SchemaCompliance,
    enableCacheControl = true,
    modalities: InputModalities = { image: true, pdf: true },
  ) {
    this.model = model;
    this.schemaCompliance = schemaCompliance;
    this.enableCacheControl = enableCacheControl;
    this.modalities = modalities;
  }

  convertMessages(
    { contents }: GenerateContentRequest,
    { checksSignatures, refusedSignatures }: EndpointRules,
  ): AnthropicMessage[] {
    // Open calls are answered before the conversion, while calls and results are still parts that
    // convertContents can pair.
    let messages = this.convertContents(answerOpenToolUses(toContents(contents)));
    messages = dropEmptyTextThinkingBlocks(messages);
    // The first branch returns the messages to go on with; the second changes them in place, so
    // its result is not assigned.
    if (checksSignatures) messages = dropThinkingWithoutSignature(messages, refusedSignatures);
    else fillMissingThinkingSignatures(messages);
    messages = mergeConsecutiveAssistantMessages(keepThoughtsInPlace(messages));
    // Each step above may have taken away what stood between two messages of the user.
    messages = mergeConsecutiveUserMessages(messages);
    if (needsUserAtEnd(this.model)) stripTrailingAssistantPrefill(messages);
    // Marks go on last: a mark set earlier could sit on a block that a repair removes or a merge
    // moves away from the end.
    this.markUserMessages(messages);
    return messages;
  }

  convertSystem(instruction: unknown, sharedPrefix?: string): TextBlock[] {
    const text = extractTextFromContentUnion(instruction);
    if (!text.trim()) return [];
    if (!this.enableCacheControl) return [{ type: 'text', text }];
    // With the prefix `AB`, the text `ABC` gives `AB` marked SHARED and `C` marked OWN; a text
    // that starts otherwise becomes one block marked OWN. A blank prefix is ruled out first, since
    // every text starts with an empty one.
    const isShared = Boolean(sharedPrefix?.trim()) && text.startsWith(sharedPrefix ?? '');
    const prefix = isShared ? (sharedPrefix ?? '') : '';
    const rest = text.slice(prefix.length);
    return [
      ...(prefix ? [{ type: 'text' as const, text: prefix, cache_control: SHARED }] : []),
      ...(rest.trim() ? [{ type: 'text' as const, text: rest, cache_control: OWN }] : []),
    ];
  }

  /**
   * The schema begins with `type: 'object'`, so a tool without parameters still gets an object
   * schema, while a type given in `parameters` wins.
   */
  async convertTools(tools: readonly ToolRecord[]): Promise<AnthropicTool[]> {
    const converted = await convertLlmToolsToOpenAI(tools, this.schemaCompliance);
    // They stand before the instruction, whose mark covers them.
    return converted.map(({ function: { name, description, parameters } }) => ({
      name,
      ...(description && { description }),
      input_schema: { type: 'object', ...parameters },
    }));
  }

  /**
   * This takes the matching call out of openCalls, so each result may be converted just once and
   * in the order of the history.
   */
  createToolResultBlock(functionResponse: FunctionResponse): ToolResultBlock {
    const { id = '', response } = functionResponse;
    const text = extractFunctionResponseContent(response);
    const media = (getFunctionResponseParts({ functionResponse }) ?? []).flatMap(part =>
      this.convertMedia(part),
    );
    // The key alone decides, whatever its value: `{ error: '' }` is marked as a failure too.
    const isFailure =
      typeof response === 'object' && response !== null && Object.hasOwn(response, 'error');
    return {
      type: 'tool_result',
      tool_use_id: this.takeOpenCall(functionResponse) ?? toAllowedId(id),
      content: media.length > 0 ? [...toTextBlocks(text), ...media] : text,
      ...(isFailure && { is_error: true }),
    };
  }

  /**
   * If `a` and `a_1` are taken, a further `a` becomes `a_2`: the count rises until an id is free,
   * so a suffixed id that was already in the history is not given out twice.
   */
  makeUniqueToolUseId(baseId: string): string {
    let id = baseId;
    for (let count = 1; this.usedToolIds.has(id); count++) id = `${baseId}_${count}`;
    this.usedToolIds.add(id);
    return id;
  }

  private convertContents(contents: readonly Content[]): AnthropicMessage[] {
    return contents.flatMap((content, turn): AnthropicMessage[] => {
      const isModel = content.role === 'model';
      // Model contents in a row count as one turn and gather their calls, as they are merged into
      // one message later. The first after a user content starts afresh, so late results for older
      // calls find nothing.
      if (isModel && contents[turn - 1]?.role !== 'model') this.openCalls = [];
      const blocks = (content.parts ?? []).flatMap((part, index) =>
        isModel ? this.convertAnswerPart(part, placeId(turn, index)) : this.convertUserPart(part),
      );
      // A content of blank texts alone gives no message. Its neighbours may then share a role,
      // which the merges put right.
      if (blocks.length === 0) return [];
      return [{ role: isModel ? 'assistant' : 'user', content: blocks }];
    });
  }

  private convertAnswerPart(part: Part, place: string): AnthropicBlock[] {
    const { functionCall: call, thought, hiddenThought, text = '' } = part;
    if (call) {
      // Ids are cleaned first and made unique afterwards, because cleaning can make them equal:
      // `a.b` and `a:b` become `a_b` and `a_b_1`. A call without an id is named after its place.
      const id = this.makeUniqueToolUseId(toAllowedId(call.id || place));
      // The original call is kept, since results are matched against it and not against the new
      // id.
      this.openCalls.push({ call, id });
      return [{ type: 'tool_use', id, name: call.name ?? '', input: call.args ?? {} }];
    }
    if (hiddenThought) return [{ type: 'redacted_thinking', data: hiddenThought }];
    if (!thought) return toTextBlocks(text);
    const { thoughtSignature: signature } = part;
    return [{ type: 'thinking', thinking: text, ...(signature !== undefined && { signature }) }];
  }

  private convertUserPart(part: Part): AnthropicBlock[] {
    const { functionResponse } = part;
    if (functionResponse) {
      // A result without its call is refused.
      const isExpected = this.openCalls.some(({ call }) => answersCall(functionResponse, call));
      // The check merely looks; createToolResultBlock then removes the call, so a second result
      // for it is dropped.
      return isExpected ? [this.createToolResultBlock(functionResponse)] : [];
    }
    return part.text === undefined ? this.convertMedia(part) : toTextBlocks(part.text);
  }

  /** Of calls with equal ids the first is answered first. */
  private takeOpenCall(response: FunctionResponse): string | undefined {
    const place = this.openCalls.findIndex(({ call }) => answersCall(response, call));
    // Calls `x` and `x` were sent as `x` and `x_1`. Removing the first lets the next result with
    // that id find the second.
    return place === -1 ? undefined : this.openCalls.splice(place, 1)[0]?.id;
  }

  private convertMedia(part: Part): Array<TextBlock | AnthropicMediaBlock> {
    const media = readMedia(part);
    if (!media) return toTextBlocks(part.text ?? '');
    const modality = findModality(media.mimeType);
    const type = modality && this.modalities[modality] ? BLOCK_TYPES[modality] : undefined;
    // `image/JPG; q=1` becomes `image/jpeg`: parameters are cut off and the alias is replaced, as
    // MEDIA_TYPES lists just the one spelling.
    const mediaType = media.mimeType.toLowerCase().replace(/;.*/, '').replace('/jpg', '/jpeg');
    const isReadable = MEDIA_TYPES.has(mediaType) && (media.data || /^https?:/i.test(media.url));
    if (!type || !isReadable) {
      // The placeholder names the modality if that is what cannot be sent, and the exact MIME type
      // if the modality is fine but the format or source is not.
      const kind = modality && !type ? modality : media.mimeType;
      return [unsupportedModalityPlaceholder(kind, media.displayName, { model: this.model })];
    }
    const source = media.data
      ? ({ type: 'base64', media_type: mediaType, data: media.data } as const)
      : ({ type: 'url', url: media.url } as const);
    return [{ type, source }];
  }

  /**
   * The next request begins with all that is said up to here. The provider looks for what it has kept only
   * a few blocks back, and an answer may hold many calls: so the mark of the last request is set again.
   */
  private markUserMessages(messages: readonly AnthropicMessage[]): void {
    if (!this.enableCacheControl) return;
    // With up to two marks from convertSystem this makes four at most, which is the protocol's
    // limit.
    for (const { content } of messages.filter(({ role }) => role === 'user').slice(-2)) {
      const last = Array.isArray(content) ? content.at(-1) : undefined;
      // Thinking blocks cannot carry a mark. A message that ends in one stays unmarked, and no
      // earlier message takes its place.
      if (!last || last.type === 'thinking' || last.type === 'redacted_thinking') continue;
      last.cache_control = OWN;
    }
  }
}

/**
 * Marked blocks share these objects by reference, so changing one through a block would change it
 * for the others.
 */
const OWN: CacheControl = { type: 'ephemeral' };
const SHARED: CacheControl = { type: 'ephemeral', scope: 'global' };

/**
 * A modality missing here gets a placeholder even if the model is said to support it.
 */
const BLOCK_TYPES: Partial<Record<keyof InputModalities, AnthropicMediaBlock['type']>> = {
  image: 'image',
  pdf: 'document',
};

/** All that the protocol knows. */
const MEDIA_TYPES: ReadonlySet<string> = new Set([
  'application/pdf',
  'image/gif',
  'image/jpeg',
  'image/png',
  'image/webp',
]);

/** Blank texts are refused. */
function toTextBlocks(text: string): TextBlock[] {
  // Trimming is just the test; the text is sent with its white space.
  return text.trim() ? [{ type: 'text', text }] : [];
}

/** Other providers also use dots and colons in ids, which this protocol refuses. */
function toAllowedId(id: string): string {
  return id.replace(/[^\w-]/g, '_');
}
