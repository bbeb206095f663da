/*
 * Builds headers and request bodies for the Lumeri endpoint, without calling the parent's
 * `buildRequest`. A request first loses its empty thinking knobs, then gets the configured effort
 * in the form its model takes, and its messages are either flattened or marked for caching. The
 * user's `extra_body` is merged over that, and only then are knobs that exclude each other
 * removed, so a value from the user can decide the outcome. The provider instance remembers which
 * warnings it has logged, but nothing about the requests.
 */
import { createDebugLogger } from '../../../log/debugLogger.ts';
import {
  clampReasoningEffort,
  type ReasoningEffort,
} from '../../../models/reasoning/reasoningEffort.ts';
import {
  isGptReasoningModel,
  isTarnFamilyWireModel,
  isTieredEffortWireModel,
} from '../../../models/reasoning/reasoningModelTables.ts';
import { getServiceUrl } from '../../../models/serviceHosts.ts';
import type { WireMessage, WirePart, WireRequest, WireTool } from '../wireTypes.ts';
import { DefaultOpenAICompatibleProvider } from './defaultProvider.ts';

type ThinkingKnob = 'enable_thinking' | 'reasoning_effort' | 'thinking_budget';

/** The setting that carries how much a request thinks. The others give way to it. */
export interface SelectedThinkingKnob {
  /**
   * `enable_thinking` can't be selected; it only stays or gives way.
   */
  field: 'reasoning_effort' | 'thinking_budget';
}

/** "all" also keeps the end of the conversation, which the next request of the turn begins with. */
export type CacheControlMode = 'all' | 'system';

/**
 * The maker's model-serving cloud. It also serves models of other families, which must not see the
 * switches of the maker's own.
 */
export class LumeriOpenAICompatibleProvider extends DefaultOpenAICompatibleProvider {
  /**
   * These two flags limit each warning to once per provider instance. The clamping and dropping go
   * on silently afterwards.
   */
  private effortClampWarned = false;
  private conflictingKnobDropWarned = false;

  override buildHeaders(): Record<string, string> {
    const userAgent = this.getUserAgent();
    // Custom headers are spread last and so replace those of the same name. Replacing `User-Agent`
    // alone leaves `X-Lumeri-UserAgent` as it was.
    return {
      'User-Agent': userAgent,
      'X-Lumeri-CacheControl': 'enable',
      'X-Lumeri-UserAgent': userAgent,
      'X-Lumeri-AuthType': this.contentGeneratorConfig.authType,
      ...this.contentGeneratorConfig.customHeaders,
    };
  }

  override buildRequest(request: WireRequest, _userPromptId: string): WireRequest {
    const { model } = request;
    const { extra_body: extraBody } = this.contentGeneratorConfig;
    // Empty knobs must go before the merging, because later steps test with `in`, which would
    // count a null as set.
    const adapted = withoutNullishThinkingKnobs(this.adaptRequest(request));
    const { reasoning, ...rest } = adapted;
    // Later spreads win: a knob in the request itself beats the one derived from the
    // configuration, and the adapted messages replace the originals. The `reasoning` record is
    // sent on to GPT reasoning models only.
    const body: WireRequest = {
      // Without `reasoning` this one request is not to think.
      ...(reasoning && this.buildTarnEffortConfig(model)),
      ...rest,
      ...(reasoning && isGptReasoningModel(model) && { reasoning }),
      ...this.adaptContent(adapted),
    };
    // Cleaned separately, or a null in the user's fields would overwrite a value already built.
    const extra = withoutNullishThinkingKnobs(extraBody);
    return this.mergeExtraBodyAndResolveKnobs(body, extra, model, this.selectKnob(body, extra));
  }

  /**
   * Merges the user's fields over the request and removes the knobs that can't stand together. It
   * works on a new object, so neither argument is changed.
   */
  mergeExtraBodyAndResolveKnobs(
    request: WireRequest,
    extraBody: Record<string, unknown> | undefined,
    model: string,
    selected: SelectedThinkingKnob | undefined,
  ): WireRequest {
    const merged: WireRequest = { ...request, ...extraBody };
    // Read before the deletions, so that the warning can report the effort even when it was
    // dropped.
    const effort = merged['reasoning_effort'];
    const dropped = new Set<ThinkingKnob>();
    // A budget excludes an effort and a switch set to false, but tolerates `enable_thinking:
    // true`. With budget 9, effort 'low' and the switch at false, only the budget remains.
    if (selected?.field === 'thinking_budget') {
      if ('reasoning_effort' in merged) dropped.add('reasoning_effort');
      if (merged['enable_thinking'] === false) dropped.add('enable_thinking');
    } else if (selected && 'thinking_budget' in merged) dropped.add('thinking_budget');
    for (const knob of dropped) delete merged[knob];

    // Runs after the first deletions, so it sees only knobs that are still there. On a tiered
    // model with both an effort and the switch, the switch goes.
    const conflicting = findConflictingKnob(merged, model);
    if (conflicting) {
      delete merged[conflicting];
      dropped.add(conflicting);
    }
    this.warnConflictingKnobDrop(model, effort, [...dropped]);
    this.flattenGptReasoningEffort(merged);
    return merged;
  }

  /** How this endpoint is told the configured effort. */
  buildTarnEffortConfig(model: string): {
    reasoning_effort?: ReasoningEffort;
    enable_thinking?: true;
  } {
    const effort = this.getConfiguredEffort();
    if (!effort) return {};
    const wireModel = this.resolveWireModel(model);
    // Asked before the family check, so that a tiered model is given its tier and not just the
    // switch. A model in neither group gets no knob.
    if (isTieredEffortWireModel(wireModel)) {
      return { reasoning_effort: this.clampTieredEffort(effort) };
    }
    return isTarnFamilyWireModel(wireModel) ? { enable_thinking: true } : {};
  }

  clampTieredEffort(effort: ReasoningEffort): ReasoningEffort {
    // 'max' isn't in the list and becomes 'xhigh'. An effort from `extra_body` is merged later and
    // never passes through here.
    const clamped = clampReasoningEffort(effort, TIERED_EFFORTS);
    if (clamped !== effort && !this.effortClampWarned) {
      this.effortClampWarned = true;
      debugLogger.warn(
        `reasoning.effort='${effort}' is not accepted by the Lumeri tiered-effort family; using '${clamped}'.`,
      );
    }
    return clamped;
  }

  warnConflictingKnobDrop(model: string, reasoningEffort: unknown, dropped: string[]): void {
    if (dropped.length === 0 || this.conflictingKnobDropWarned) return;
    this.conflictingKnobDropWarned = true;
    debugLogger.warn('Lumeri: dropped conflicting thinking knobs', {
      model: this.resolveWireModel(model),
      reasoningEffort,
      dropped,
    });
  }

  addLumeriCacheControl(
    { messages, tools }: Pick<WireRequest, 'messages' | 'tools'>,
    mode: CacheControlMode,
  ): Pick<WireRequest, 'messages' | 'tools'> {
    // Only the first system message is marked. `findIndex` gives -1 when there is none, which
    // matches no index; `last` uses -1 in the same way.
    const system = messages.findIndex(message => message.role === 'system');
    const last = mode === 'all' ? messages.length - 1 : -1;
    return {
      messages: messages.map((message, index) =>
        index === system || index === last ? markForCaching(message) : message,
      ),
      ...(tools && { tools: mode === 'all' ? this.addCacheControlToTools(tools) : tools }),
    };
  }

  addCacheControlToTools(tools: WireTool[]): WireTool[] {
    // One mark on the last tool is set on a copy, so the caller's list stays as it is. An empty
    // list is returned unchanged.
    const last = tools.at(-1);
    return last ? [...tools.slice(0, -1), { ...last, cache_control: EPHEMERAL }] : tools;
  }

  /**
   * Counts offered tools as well as earlier calls and answers, so a conversation that once used
   * tools still qualifies when the present request offers none.
   */
  hasFunctionCallingContext({ messages, tools }: Pick<WireRequest, 'messages' | 'tools'>): boolean {
    return (
      Boolean(tools?.length) ||
      messages.some(message => message.role === 'tool' || Boolean(message.tool_calls?.length))
    );
  }

  flattenTextContent(messages: WireMessage[]): WireMessage[] {
    return messages.map(message => {
      const { content } = message;
      if (!Array.isArray(content) || content.length === 0) return message;
      // Here undefined stands for a part that isn't text, and one such part leaves the whole
      // message alone. A text part without text counts as ''. The texts 'a' and 'b' become one
      // string with a blank line between them.
      const texts = content.map(part => (part.type === 'text' ? (part.text ?? '') : undefined));
      return texts.includes(undefined) ? message : { ...message, content: texts.join('\n\n') };
    });
  }

  isVisionModel(model: string): boolean {
    // Lowercased because the tables are in lower case: 'GLM-4.5V-x' matches the prefix 'glm-4.5v'.
    const id = model.toLowerCase();
    if (!id) return false;
    return (
      VISION_MODEL_EXACT_MATCHES.has(id) ||
      VISION_MODEL_PREFIX_PATTERNS.some(prefix => id.startsWith(prefix))
    );
  }

  protected override getBaseUrl(): string {
    // An empty base URL falls back to the service's own, just like a missing one.
    return this.contentGeneratorConfig.baseUrl || getServiceUrl('lumeri');
  }

  private getConfiguredEffort(): ReasoningEffort | undefined {
    const { reasoning } = this.contentGeneratorConfig;
    return reasoning ? reasoning.effort : undefined;
  }

  private resolveWireModel(model: string): string {
    return model || this.contentGeneratorConfig.model || '';
  }

  /** The endpoint drops lists of texts that glm models get without tools; all others can be cached. */
  private adaptContent(request: WireRequest): Partial<WireRequest> {
    const isTextOnlyGlm = /^glm/i.test(request.model) && !this.isVisionModel(request.model);
    if (isTextOnlyGlm && !this.hasFunctionCallingContext(request)) {
      return { messages: this.flattenTextContent(request.messages) };
    }
    // Only an explicit false turns marking off; an unset option leaves it on.
    if (this.contentGeneratorConfig.enableCacheControl === false) return {};
    return this.addLumeriCacheControl(request, request.stream ? 'all' : 'system');
  }

  private selectKnob(
    body: WireRequest,
    extraBody: Record<string, unknown> | undefined,
  ): SelectedThinkingKnob | undefined {
    const has = (knob: ThinkingKnob) => knob in body || (extraBody && knob in extraBody);
    // A budget wins only while no effort is configured. With an effort configured but no
    // `reasoning_effort` in either layer, nothing is selected and the budget stays in the request.
    if (has('thinking_budget') && !this.getConfiguredEffort()) return { field: 'thinking_budget' };
    return has('reasoning_effort') ? { field: 'reasoning_effort' } : undefined;
  }
}

/** A knob that is written as null means "not set", which the endpoint doesn't understand. */
export function withoutNullishThinkingKnobs<Layer extends Record<string, unknown> | undefined>(
  layer: Layer,
): Layer {
  // Undefined counts as empty like null, while false and 0 are real values and stay.
  const empty = THINKING_KNOBS.filter(
    knob => layer && knob in layer && (layer[knob] ?? null) === null,
  );
  if (!layer || empty.length === 0) return layer;
  // The layer may be the user's configured `extra_body`, which later requests read again, so the
  // knobs are deleted from a copy.
  const copy = { ...layer };
  for (const knob of empty) Reflect.deleteProperty(copy, knob);
  return copy;
}

const THINKING_KNOBS: readonly ThinkingKnob[] = [
  'enable_thinking',
  'reasoning_effort',
  'thinking_budget',
];

/** Models with tiers are told the tier, the maker's others only whether to think at all. */
function findConflictingKnob(body: WireRequest, model: string): ThinkingKnob | undefined {
  // For models outside the family both knobs pass as they are.
  if (!isTarnFamilyWireModel(model)) return undefined;
  if (!('enable_thinking' in body) || !('reasoning_effort' in body)) return undefined;
  return isTieredEffortWireModel(model) ? 'enable_thinking' : 'reasoning_effort';
}

function markForCaching(message: WireMessage): WireMessage {
  const { content } = message;
  // Null or empty content has no text to carry a mark.
  if (!content) return message;
  const parts: WirePart[] =
    typeof content === 'string' ? [{ type: 'text', text: content }] : content;
  // The mark goes on the last text even when an image follows it. Without a text part the index is
  // -1 and nothing is marked.
  const lastText = parts.findLastIndex(part => part.type === 'text');
  const marked = parts.map((part, index) =>
    index === lastText && part.type === 'text' ? { ...part, cache_control: EPHEMERAL } : part,
  );
  return { ...message, content: marked };
}

const EPHEMERAL = { type: 'ephemeral' } as const;
const TIERED_EFFORTS: readonly ReasoningEffort[] = ['low', 'medium', 'high', 'xhigh'];
const VISION_MODEL_EXACT_MATCHES: ReadonlySet<string> = new Set(['vision-model']);
const VISION_MODEL_PREFIX_PATTERNS = ['tarn-vl', 'tarn2.5-vl', 'tarn3-vl', 'glm-4.5v', 'glm-4.6v'];
const debugLogger = createDebugLogger('LUMERI');
