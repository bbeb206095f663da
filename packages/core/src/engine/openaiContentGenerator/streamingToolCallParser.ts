/**
 * Puts tool calls together from the fragments of a stream. Endpoints disagree on what a fragment
 * carries: some send index 0 for every call, a new id or the full name each time, an id only once
 * or never, arguments before the name. A fragment that could belong to two calls spoils both:
 * running one call with the arguments of another would be worse than running none.
 */
import type { FunctionCall } from '../content/contentTypes.ts';
import { placeId } from '../content/placeIds.ts';
import type { ToolCallPreparation } from '../content/toolCallPreparations.ts';
import { separateSharedIds } from './sharedCallIds.ts';
import { readCallArguments, refuseCallArguments } from './toolCallArguments.ts';

interface ToolCallMeta {
  id?: string;
  name?: string;
}

export class StreamingToolCallParser {
  private readonly buffers = new Map<number, string>();
  /** Open braces and brackets outside of texts. */
  private readonly depths = new Map<number, number>();
  /** Calls whose arguments are more than blanks. To look into a long buffer at each piece takes long. */
  private readonly filledIndices = new Set<number>();
  private readonly inStrings = new Map<number, boolean>();
  private readonly escapes = new Map<number, boolean>();
  private readonly toolCallMeta = new Map<number, ToolCallMeta>();
  private readonly namelessToolCallIndices = new Set<number>();
  private readonly idToIndexMap = new Map<string, number>();
  /** From the index that the provider sends to the one that is used for it. */
  private readonly pendingIndexRemaps = new Map<number, number>();
  /** Calls that got a fragment which may be another's. */
  private readonly ambiguousIndices = new Set<number>();
  /** Calls that were open at the same time under one index. */
  private readonly rivalIndices = new Set<number>();
  /** Calls of which only the name came, beside another call of that name: both may be one. */
  private readonly doubtfulIndices = new Set<number>();
  /** Calls that were not yet given out as begun. */
  private readonly untoldIndices = new Set<number>();
  private lastIndex: number | undefined;
  /** Whether a new id begins another call, or the endpoint makes one up for each fragment. */
  private idHabit: 'keeps' | 'changes' | undefined;
  private nextAvailableIndex = 0;
  /** Two calls were open under one index. */
  private conflictingToolCallIdentity = false;
  /** An index was missing or no index at all. */
  private invalidToolCallIndex = false;

  addChunk(providerIndex: number | undefined, text: string, id?: string, name?: string): void {
    const isUsable = Number.isSafeInteger(providerIndex) && Number(providerIndex) >= 0;
    if (!isUsable) this.invalidToolCallIndex = true;
    const given = isUsable ? providerIndex : undefined;
    const index = id
      ? this.findIndexForId(given, id, text, name)
      : this.findIndexWithoutId(given, text, name);
    if (given !== undefined) {
      if (index === given) this.pendingIndexRemaps.delete(given);
      else this.pendingIndexRemaps.set(given, index);
    }
    const lastName = this.toolCallMeta.get(this.lastIndex ?? -1)?.name;
    const isRepeatedName = !id && name !== undefined && name === lastName && text.trim() === '';
    if (isRepeatedName && !this.buffers.has(index)) this.doubtfulIndices.add(index);
    this.lastIndex = index;
    this.append(index, text, id, name);
  }

  /** Of which id and name have come since this was asked last. */
  takeBegunCalls(): ToolCallPreparation[] {
    return [...this.untoldIndices].flatMap(index => {
      const { id, name } = this.toolCallMeta.get(index) ?? {};
      if (!id || !name) return [];
      this.untoldIndices.delete(index);
      return { callId: id, name };
    });
  }

  /** In the order of their indices. Calls that never got a name can't be answered and are left out. */
  getCompletedToolCalls(turn = 0): FunctionCall[] {
    // What one of them lacks, another one has got too much.
    const isMixedUp = [...this.rivalIndices].some(index => this.isBroken(index));
    if (isMixedUp) this.markAmbiguous([...this.rivalIndices]);
    const calls = [...this.buffers.keys()]
      .sort((a, b) => a - b)
      .filter(index => !this.namelessToolCallIndices.has(index))
      .filter(index => !this.doubtfulIndices.has(index) || !this.isBlank(index))
      .map((index, place) => {
        const { id, name } = this.toolCallMeta.get(index) ?? {};
        const text = this.buffers.get(index) ?? '';
        return {
          id: id ?? placeId(turn, place),
          name,
          ...(this.ambiguousIndices.has(index)
            ? refuseCallArguments('AMBIGUOUS_FRAGMENTS', text)
            : readCallArguments(text)),
        };
      });
    return separateSharedIds(calls);
  }

  /** Whether the stream ended inside the arguments of a call, whatever reason the provider gives. */
  hasIncompleteToolCalls(): boolean {
    return [...this.toolCallMeta].some(
      ([index, { name }]) =>
        name && ((this.depths.get(index) ?? 0) > 0 || this.inStrings.get(index) === true),
    );
  }

  findNextAvailableIndex(): number {
    while (this.buffers.has(this.nextAvailableIndex)) {
      if (!this.isComplete(this.nextAvailableIndex)) return this.nextAvailableIndex;
      this.nextAvailableIndex++;
    }
    return this.nextAvailableIndex++;
  }

  findMostRecentIncompleteIndex(): number {
    const incomplete = [...this.buffers.keys()].filter(index => {
      const buffer = this.buffers.get(index) ?? '';
      const { id, name } = this.toolCallMeta.get(index) ?? {};
      const isOpen = (this.depths.get(index) ?? 0) > 0 || (buffer.trim() === '' && !name);
      return (id && isOpen) || (buffer.trim() !== '' && !this.isFinished(index));
    });
    return incomplete.length > 0 ? Math.max(...incomplete) : this.findNextAvailableIndex();
  }

  resetIndex(index: number): void {
    this.clearBuffer(index);
    this.toolCallMeta.set(index, {});
    this.namelessToolCallIndices.delete(index);
    for (const [from, to] of this.pendingIndexRemaps) {
      if (from === index || to === index) this.pendingIndexRemaps.delete(from);
    }
  }

  reset(): void {
    for (const state of [
      this.buffers,
      this.depths,
      this.inStrings,
      this.escapes,
      this.toolCallMeta,
      this.namelessToolCallIndices,
      this.idToIndexMap,
      this.pendingIndexRemaps,
      this.ambiguousIndices,
      this.rivalIndices,
      this.doubtfulIndices,
      this.untoldIndices,
    ]) {
      state.clear();
    }
    this.nextAvailableIndex = 0;
    this.lastIndex = undefined;
    this.idHabit = undefined;
    this.conflictingToolCallIdentity = false;
    this.invalidToolCallIndex = false;
  }

  private findIndexForId(
    given: number | undefined,
    id: string,
    text: string,
    name: string | undefined,
  ): number {
    const known = this.idToIndexMap.get(id);
    if (known !== undefined && !this.isOtherCallOfId(known, given, name)) {
      this.idHabit = 'keeps';
      return known;
    }
    const current = given === undefined ? this.findOpenIndex() : this.resolve(given);
    const isKnownCall = current !== undefined && this.isContinuation(current, text, name);
    const index = isKnownCall ? current : this.startCall(given);
    if (isKnownCall && this.toolCallMeta.get(index)?.id) this.idHabit ??= 'changes';
    if (current !== undefined && current !== index) {
      const isSameTool = this.toolCallMeta.get(current)?.name === name;
      if (isSameTool && this.isBlank(current)) this.doubtfulIndices.add(current);
    }
    this.idToIndexMap.set(id, index);
    return index;
  }

  /** A whole call takes no more, so a name under a new index begins another one. */
  private isOtherCallOfId(known: number, given?: number, name?: string): boolean {
    if (!name || given === undefined || this.buffers.has(this.resolve(given))) return false;
    const isOtherTool = this.toolCallMeta.get(known)?.name !== name;
    return this.isFinished(known) || (this.isBlank(known) && isOtherTool);
  }

  /** A call that still waits for its id, or one whose endpoint makes up a new id for each fragment. */
  private isContinuation(index: number, text: string, name: string | undefined): boolean {
    if (!this.buffers.has(index) || this.isFinished(index)) return false;
    const call = this.toolCallMeta.get(index) ?? {};
    if (!call.id) return !name || !call.name || name === call.name;
    if (!name) return true;
    if (name !== call.name || this.idHabit === 'keeps') return false;
    return this.idHabit === 'changes' || (!this.isBlank(index) && !startsObject(text));
  }

  private findIndexWithoutId(
    given: number | undefined,
    text: string,
    name: string | undefined,
  ): number {
    if (given === undefined) {
      const takers = this.findOpenIndices().filter(index => this.canTake(index, text));
      const index = takers.at(-1) ?? this.findOpenIndex();
      if (index === undefined || this.startsAnotherCall(index, text, name)) return this.startCall();
      if (this.conflictingToolCallIdentity && this.invalidToolCallIndex && takers.length > 1) {
        this.markAmbiguous(takers);
      }
      return index;
    }
    const index = this.resolve(given);
    if (!this.buffers.has(index)) return index;
    if (this.startsAnotherCall(index, text, name)) return this.startCall(given);
    if (text.trim() === '' || this.canTake(index, text)) return index;
    if (this.canTake(given, text)) {
      // Both calls began without arguments, so either text may have been for either call.
      if (this.isBlank(given)) this.markAmbiguous([given, index]);
      return given;
    }
    return this.isFinished(index) ? this.findMostRecentIncompleteIndex() : index;
  }

  /** The redirection counts, as long as there is a call behind it. */
  private resolve(given: number): number {
    return this.pendingIndexRemaps.get(given) ?? given;
  }

  private startsAnotherCall(index: number, text: string, name: string | undefined): boolean {
    if (!name) return false;
    const current = this.toolCallMeta.get(index)?.name;
    if (!current) return false;
    if (this.isFinished(index)) return true;
    return name !== current && (text.trim() === '' || startsObject(text));
  }

  private startCall(given?: number): number {
    if (given !== undefined && !this.buffers.has(given)) return given;
    const open = this.findOpenIndices();
    let index = this.findNextAvailableIndex();
    while (this.buffers.has(index)) index++;
    if (open.length > 0) {
      this.conflictingToolCallIdentity = true;
      for (const rival of [...open, index]) this.rivalIndices.add(rival);
    }
    return index;
  }

  private markAmbiguous(indices: number[]): void {
    for (const index of indices) this.ambiguousIndices.add(index);
  }

  /** The last call that can still take text. */
  private findOpenIndex(): number | undefined {
    return this.findOpenIndices().at(-1);
  }

  private findOpenIndices(): number[] {
    return [...this.buffers.keys()].sort((a, b) => a - b).filter(index => !this.isFinished(index));
  }

  private append(index: number, text: string, id?: string, name?: string): void {
    if (!this.buffers.has(index)) {
      this.clearBuffer(index);
      this.toolCallMeta.set(index, {});
      this.untoldIndices.add(index);
      this.namelessToolCallIndices.add(index);
    }
    const meta = this.toolCallMeta.get(index) ?? {};
    meta.id ??= id;
    if (name) {
      meta.name = name;
      this.namelessToolCallIndices.delete(index);
    }
    this.toolCallMeta.set(index, meta);
    if (text === '') return;
    this.buffers.set(index, (this.buffers.get(index) ?? '') + text);
    if (text.trim() !== '') this.filledIndices.add(index);
    this.follow(index, text);
  }

  private follow(index: number, text: string): void {
    let depth = this.depths.get(index) ?? 0;
    let inString = this.inStrings.get(index) ?? false;
    let escaped = this.escapes.get(index) ?? false;
    for (const character of text) {
      if (inString) {
        if (escaped) escaped = false;
        else if (character === '\\') escaped = true;
        else if (character === '"') inString = false;
      } else if (character === '"') inString = true;
      else if (character === '{' || character === '[') depth++;
      else if (character === '}' || character === ']') depth--;
    }
    this.depths.set(index, depth);
    this.inStrings.set(index, inString);
    this.escapes.set(index, escaped);
  }

  private clearBuffer(index: number): void {
    this.buffers.set(index, '');
    this.filledIndices.delete(index);
    this.depths.set(index, 0);
    this.inStrings.set(index, false);
    this.escapes.set(index, false);
  }

  private isComplete(index: number): boolean {
    const { id, name } = this.toolCallMeta.get(index) ?? {};
    if (!id || !name || this.depths.get(index) !== 0) return false;
    return this.isBlank(index) || this.isFinished(index);
  }

  /** Arguments begin as an object, whatever they go on with. */
  private canTake(index: number, text: string): boolean {
    if (!this.buffers.has(index) || this.isFinished(index)) return false;
    return !this.isBlank(index) || startsObject(text);
  }

  private isBroken(index: number): boolean {
    return !this.isBlank(index) && !this.isFinished(index);
  }

  private isBlank(index: number): boolean {
    return !this.filledIndices.has(index);
  }

  /** Whether the arguments are whole, so that no further text can belong to them. */
  private isFinished(index: number): boolean {
    if (this.depths.get(index) !== 0 || this.inStrings.get(index) || this.isBlank(index)) {
      return false;
    }
    try {
      JSON.parse(this.buffers.get(index) ?? '');
      return true;
    } catch {
      return false;
    }
  }
}

function startsObject(text: string): boolean {
  return text.trimStart().startsWith('{');
}
