/** Keeps the text of all responses of one batch within a budget that they share fairly. */
import type { ToolCallResponseInfo } from '../../tools/base/toolTypes.ts';
import { getPlanModeLifecyclePrefix } from '../../tools/planMode/planModeLifecycle.ts';
import { cutText, cutTextStart } from '../../utils/text/formatters.ts';
import type { Part } from '../content/contentTypes.ts';
import { PERSISTED_OUTPUT_CLOSE, PERSISTED_OUTPUT_OPEN } from '../toolOutput/stubTexts.ts';

export interface FinalizerEntry {
  callId: string;
  toolName: string;
  responseParts: Part[];
  persistedOutputFiles?: string[];
  artifacts?: ToolCallResponseInfo['artifacts'];
}

/** One place in which text of a response lives. */
export interface TextSlot {
  entryIndex: number;
  partIndex: number;
  /** `text` of a text part, else the field of the function response. */
  field: string;
  /** What may be cut. */
  text: string;
  /** Stands before the text, is never cut, and costs nothing. */
  protectedPrefix?: string;
}

export function enforceFunctionResponseBudget(
  entries: FinalizerEntry[],
  budget: number,
): FinalizerEntry[] {
  if (!Number.isFinite(budget) || budget <= 0) return entries;
  const slots = collectTextSlots(entries);
  const lengths = slots.map(slot => slot.text.length);
  if (sum(lengths) <= budget) return entries;
  return replaceTextSlots(entries, slots, allocateTextBudget(lengths, budget));
}

/** Short texts are kept whole, and what they leave over goes to the long ones. */
export function allocateTextBudget(lengths: readonly number[], budget: number): number[] {
  const allowances = lengths.map(() => 0);
  let remaining = Math.max(0, Math.floor(budget));
  let active = lengths.map((_, index) => index);
  while (active.length > 0) {
    const share = Math.floor(remaining / active.length);
    const fitting = active.filter(index => lengths[index]! <= share);
    if (fitting.length === 0) {
      const rest = remaining - share * active.length;
      active.forEach((index, place) => {
        allowances[index] = share + (place < rest ? 1 : 0);
      });
      return allowances;
    }
    for (const index of fitting) {
      allowances[index] = lengths[index]!;
      remaining -= lengths[index]!;
    }
    active = active.filter(index => lengths[index]! > share);
  }
  return allowances;
}

/** Tells where the whole output lies, then keeps a little of the beginning and more of the end. */
export function fitText(text: string, max: number, persistedFiles: readonly string[] = []): string {
  if (text.length <= max) return text;
  if (max <= 0) return '';
  const header = describeTruncation(persistedFiles);
  const preview = max - header.length - SEPARATOR.length;
  if (preview <= 0) return cutText(header, max);
  if (preview <= GAP.length) return header + SEPARATOR + cutText(text, preview);
  const content = preview - GAP.length;
  const head = Math.floor(content / 5);
  return header + SEPARATOR + cutText(text, head) + GAP + cutTextStart(text, content - head);
}

export function replaceTextSlots(
  entries: readonly FinalizerEntry[],
  slots: readonly TextSlot[],
  allowances: readonly number[],
): FinalizerEntry[] {
  const replaced = entries.map(entry => ({ ...entry, responseParts: [...entry.responseParts] }));
  slots.forEach(({ entryIndex, partIndex, field, text, protectedPrefix = '' }, index) => {
    const entry = replaced[entryIndex];
    const part = entry?.responseParts[partIndex];
    const allowance = allowances[index] ?? 0;
    if (!entry || !part || text.length <= allowance) return;
    const fitted = protectedPrefix + fitText(text, allowance, entry.persistedOutputFiles);
    if (field === 'text') {
      entry.responseParts[partIndex] = { ...part, text: fitted };
    } else if (part.functionResponse) {
      const { functionResponse } = part;
      const response = { ...functionResponse.response, [field]: fitted };
      entry.responseParts[partIndex] = {
        ...part,
        functionResponse: { ...functionResponse, response },
      };
    }
  });
  return replaced;
}

/** In the order of the calls, which also decides who gets the units left over. */
export function collectTextSlots(entries: readonly FinalizerEntry[]): TextSlot[] {
  return entries.flatMap((entry, entryIndex) =>
    entry.responseParts.flatMap((part, partIndex) =>
      textFields(part).map(([field, text]) => ({
        entryIndex,
        partIndex,
        field,
        ...protectBeginning(entry.toolName, text),
      })),
    ),
  );
}

/** The characters of text that the model gets, without those of nested media. */
export function getResponseTextLength(parts: readonly Part[]): number {
  return sum(parts.flatMap(part => textFields(part).map(([, text]) => text.length)));
}

const TEXT_FIELDS = ['output', 'error', 'content'];
const SEPARATOR = '\n\n';
const GAP = '\n...\n';

function textFields(part: Part): Array<[field: string, text: string]> {
  const fields: Array<[string, string]> = [];
  if (typeof part.text === 'string') fields.push(['text', part.text]);
  for (const field of TEXT_FIELDS) {
    const text = part.functionResponse?.response?.[field];
    if (typeof text === 'string') fields.push([field, text]);
  }
  return fields;
}

/**
 * A stub is short and holds the only way to the full output, and the rules of plan mode count as long
 * as it is on. Only what follows them may be cut.
 */
function protectBeginning(
  toolName: string,
  text: string,
): Pick<TextSlot, 'text' | 'protectedPrefix'> {
  const protectedPrefix = findStub(text) ?? getPlanModeLifecyclePrefix(toolName, text);
  if (!protectedPrefix) return { text };
  return { text: text.slice(protectedPrefix.length), protectedPrefix };
}

function findStub(text: string): string | undefined {
  if (!text.startsWith(`${PERSISTED_OUTPUT_OPEN}\n`)) return undefined;
  const end = text.indexOf(PERSISTED_OUTPUT_CLOSE);
  return end < 0 ? undefined : text.slice(0, end + PERSISTED_OUTPUT_CLOSE.length);
}

function describeTruncation(files: readonly string[]): string {
  const [first] = files;
  if (first === undefined) return 'Tool output truncated.';
  if (files.length === 1) {
    return `Tool output truncated. Persisted tool-output artifact: ${first}`;
  }
  const list = files.map(file => `\n- ${file}`).join('');
  return `Tool output truncated. Persisted tool-output artifacts:${list}`;
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}
