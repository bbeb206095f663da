/** Puts the answer of a model together, from one response or from pieces, as far as it fits on a span. */
import { isRecord } from '../../utils/json/isRecord.ts';
import { convertMessages, convertOpenAiMessage, type GenAiMessage } from './genAiContent.ts';
import { stringifyGenAiJson } from './genAiJson.ts';
import { anthropicPart, type GenAiPart, llmPart } from './genAiParts.ts';

interface Candidate {
  role: string;
  /**
   * Keyed so that later fragments find their part. A Map keeps the order of first insertion, which
   * becomes the order of the parts in the message.
   */
  parts: Map<string, GenAiPart>;
  finishReason?: string;
}

export class GenAiOutputAccumulator {
  private readonly enabled: boolean;
  private readonly maxLength: number;
  private readonly candidates = new Map<number, Candidate>();
  /**
   * An estimate shared by all candidates, kept while pieces arrive so that memory stays bounded.
   * The exact length is checked when the attribute is written.
   */
  private usedLength = 0;
  /** The answer could not be kept whole, so none of it is written. */
  private overflow = false;

  constructor(enabled: boolean, maxLength: number) {
    this.enabled = enabled;
    this.maxLength = maxLength;
  }

  recordOpenAiResponse({ choices }: { choices?: unknown }): void {
    this.forEachCandidate(choices, (choice, index) => {
      const [message] = convertOpenAiMessage(choice['message']) ?? [];
      // A message that was not understood arrives as undefined, and `setComplete` then gives up
      // the whole answer.
      this.setComplete(index, message && { ...message, role: 'assistant' });
      this.noteFinish(index, choice['finish_reason']);
    });
  }

  recordOpenAiChunk({ choices }: { choices?: unknown }): void {
    this.forEachCandidate(choices, (choice, index) => {
      const delta = isRecord(choice['delta']) ? choice['delta'] : {};
      this.append(index, 'reasoning', 'reasoning', delta['reasoning_content']);
      this.append(index, 'text', 'text', delta['content']);
      const calls = Array.isArray(delta['tool_calls']) ? delta['tool_calls'] : [];
      // Several calls may be streamed side by side; `appendCall` tells them apart by their index.
      for (const call of calls.filter(isRecord)) this.appendCall(index, call);
      this.noteFinish(index, choice['finish_reason']);
    });
  }

  recordAnthropicResponse({
    content,
    stop_reason,
  }: {
    content?: unknown;
    stop_reason?: unknown;
  }): void {
    const messages = convertMessages([{ role: 'assistant', content }], 'content', anthropicPart);
    // An answer that splits into several messages contains a piece with a role of its own, and one
    // candidate cannot hold that.
    this.setComplete(0, messages?.length === 1 ? messages[0] : undefined);
    this.noteFinish(0, stop_reason);
  }

  recordLlmResponse({ candidates }: { candidates?: unknown }): void {
    this.forEachCandidate(candidates, (candidate, index) => {
      // A candidate without content, for example one that was stopped early, counts as an empty
      // answer and not as one that is not understood.
      const { content = { parts: [] } } = candidate;
      const [message] = convertMessages([content], 'parts', llmPart) ?? [];
      this.setComplete(index, message && { ...message, role: 'assistant' });
      this.noteFinish(index, candidate['finishReason']);
    });
  }

  recordLlmChunk({ candidates }: { candidates?: unknown }): void {
    this.forEachCandidate(candidates, (candidate, index) => {
      const { content } = candidate;
      const [message] = isRecord(content)
        ? (convertMessages([content], 'parts', llmPart) ?? [])
        : [];
      for (const part of message?.parts ?? []) {
        const { type } = part;
        // Text comes in fragments that have to be joined, while other parts such as function calls
        // arrive complete and are added as they are.
        if (type === 'text' || type === 'reasoning')
          this.append(index, type, type, part['content']);
        else this.addWhole(index, part);
      }
      this.noteFinish(index, candidate['finishReason']);
    });
  }

  /** Takes the place of what has come in pieces. Without a message it was none that is understood. */
  setComplete(index: number, message: GenAiMessage | undefined): void {
    if (!this.enabled) return;
    const candidate = this.getCandidate(index);
    candidate.parts.clear();
    // Measured exactly here, since the message is whole. `overflow` is never reset, so a later
    // good message does not bring the answer back.
    if (!message || stringifyGenAiJson(message, this.maxLength) === undefined) {
      this.overflow = true;
      return;
    }
    candidate.role = message.role;
    for (const [place, part] of message.parts.entries()) candidate.parts.set(`part:${place}`, part);
  }

  append(index: number, key: string, type: string, fragment: unknown): void {
    if (typeof fragment !== 'string' || !fragment || !this.enabled || this.overflow) return;
    const { parts } = this.getCandidate(index);
    const part = parts.get(key);
    if (part && part.type !== type) this.overflow = true;
    else if (!this.reserve(fragment.length + (part ? 0 : emptyLength(type)))) return;
    else parts.set(key, { type, content: `${part?.['content'] ?? ''}${fragment}` });
  }

  /** Nothing when there is no answer, or not all of it. */
  get messages(): GenAiMessage[] | undefined {
    // A candidate that has only a finish reason still counts as an answer and is given with no
    // parts.
    if (!this.enabled || this.overflow || this.candidates.size === 0) return undefined;
    return [...this.candidates.values()].map(({ role, parts, finishReason }) => ({
      role,
      parts: [...parts.values()],
      ...(finishReason && { finish_reason: finishReason }),
    }));
  }

  private appendCall(index: number, call: Record<string, unknown>): void {
    if (!this.enabled || this.overflow) return;
    const { parts } = this.getCandidate(index);
    // Fragments are matched by index because later ones usually lack the id, which serves only
    // when there is no index.
    const key = `call:${call['index'] ?? call['id']}`;
    const { name, arguments: text = '' } = isRecord(call['function']) ? call['function'] : {};
    const part = parts.get(key);
    if (!this.reserve(String(text).length + (part ? 0 : emptyLength('tool_call')))) return;
    parts.set(key, {
      type: 'tool_call',
      id: part?.['id'] ?? call['id'],
      name: part?.['name'] ?? name,
      arguments: `${part?.['arguments'] ?? ''}${text}`,
    });
  }

  private addWhole(index: number, part: GenAiPart): void {
    if (!this.enabled || this.overflow) return;
    const length = stringifyGenAiJson(part, this.maxLength)?.length;
    // A part that is not plain JSON, or is too long by itself, has no length. Infinity makes the
    // reservation fail, so the answer is dropped and not shown with a hole.
    if (!this.reserve(length ?? Number.POSITIVE_INFINITY)) return;
    const { parts } = this.getCandidate(index);
    // The size works as a fresh number because parts are never removed one by one, so no earlier
    // part is overwritten.
    parts.set(`part:${parts.size}`, part);
  }

  private reserve(length: number): boolean {
    // The length is added before the test and never given back, so one failed reservation is final
    // for all candidates.
    this.usedLength += length;
    if (this.usedLength > this.maxLength) this.overflow = true;
    return !this.overflow;
  }

  private forEachCandidate(
    list: unknown,
    record: (candidate: Record<string, unknown>, index: number) => void,
  ): void {
    if (!Array.isArray(list)) return;
    for (const [place, each] of list.entries()) {
      if (!isRecord(each)) {
        // An entry that cannot be read means that the answer is incomplete. The loop goes on, but
        // `messages` will give nothing.
        this.overflow ||= this.enabled;
        continue;
      }
      const { index } = each;
      // Chunks may carry just one of several candidates, so the index they state goes before the
      // place in the list. With index 2 at place 0, the piece belongs to candidate 2.
      record(each, typeof index === 'number' && Number.isSafeInteger(index) ? index : place);
    }
  }

  private noteFinish(index: number, reason: unknown): void {
    // Most chunks have no reason yet, and their null or undefined must not erase one that is
    // already known.
    if (typeof reason === 'string') this.getCandidate(index).finishReason = reason;
  }

  private getCandidate(index: number): Candidate {
    const known = this.candidates.get(index);
    if (known) return known;
    const candidate: Candidate = { role: 'assistant', parts: new Map() };
    this.candidates.set(index, candidate);
    return candidate;
  }
}

function emptyLength(type: string): number {
  // Gives 28 for 'text', 32 characters of JSON less the shorter type names' difference is not
  // needed: the real text is simply measured.
  return JSON.stringify({ type, content: '' }).length;
}
