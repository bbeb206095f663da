/** How a model was asked, without a word of what it was asked. */
import type { Attributes } from '@opentelemetry/api';
import { isRecord } from '../../utils/json/isRecord.ts';

/**
 * The request is copied into a loose record so that fields outside any typed shape can be read by
 * name, each through a reader that checks its type. Prompts and messages are never looked up, so
 * they can't get into the result.
 */
export function extractOpenAiRequestAttributes(request: object): Attributes {
  const fields: Record<string, unknown> = { ...request };
  const { stop } = fields;
  // A lone `stop` string becomes a list of one: 'END' gives ['END'].
  return keepGiven({
    'choice.count': readChoiceCount(fields['n']),
    max_tokens: readOutputBudget(fields),
    ...readSampling(fields, 'top_p', 'frequency_penalty', 'presence_penalty'),
    stop_sequences: readTexts(typeof stop === 'string' ? [stop] : stop),
  });
}

/** Servers differ in how they call it. Those that are given have to agree. */
function readOutputBudget(fields: Record<string, unknown>): number | undefined {
  const names = ['max_tokens', 'max_completion_tokens', 'max_new_tokens'];
  // A null counts as not given, so max_tokens 100 beside a null max_completion_tokens still gives
  // 100.
  const given = names
    .map(name => fields[name])
    .filter(value => value !== undefined && value !== null);
  const [first] = given.map(readInteger);
  // Budgets of 100 and 200 give nothing, and so do 100 and '100', since the text reads as
  // undefined. With no budget given, `first` is undefined too.
  return given.every(value => readInteger(value) === first) ? first : undefined;
}

export function extractAnthropicRequestAttributes(request: object): Attributes {
  const fields: Record<string, unknown> = { ...request };
  return keepGiven({
    max_tokens: readInteger(fields['max_tokens']),
    ...readSampling(fields, 'top_p'),
    stop_sequences: readTexts(fields['stop_sequences']),
  });
}

export function extractLlmRequestAttributes({ config }: { config?: unknown }): Attributes {
  if (!isRecord(config)) return {};
  return keepGiven({
    'choice.count': readChoiceCount(config['candidateCount']),
    max_tokens: readInteger(config['maxOutputTokens']),
    ...readSampling(config, 'topP', 'frequencyPenalty', 'presencePenalty'),
    stop_sequences: readTexts(config['stopSequences']),
  });
}

function readSampling(
  fields: Record<string, unknown>,
  topP: string,
  frequencyPenalty?: string,
  presencePenalty?: string,
): Record<string, number | undefined> {
  // A missing name reads as undefined, which is how Anthropic requests go without the penalties.
  const read = (name: string | undefined) => {
    const value = name === undefined ? undefined : fields[name];
    return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
  };
  return {
    temperature: read('temperature'),
    top_p: read(topP),
    frequency_penalty: read(frequencyPenalty),
    presence_penalty: read(presencePenalty),
  };
}

/**
 * A count of 1 is left out as if not given; 0 or 3 is kept.
 */
function readChoiceCount(value: unknown): number | undefined {
  return value === 1 ? undefined : readInteger(value);
}

function readInteger(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isSafeInteger(value) ? value : undefined;
}

/**
 * One entry that is not a string discards the whole list, so a partial list is never shown.
 */
function readTexts(value: unknown): string[] | undefined {
  return Array.isArray(value) && value.length > 0 && value.every(each => typeof each === 'string')
    ? value
    : undefined;
}

function keepGiven(values: Record<string, number | string[] | undefined>): Attributes {
  // Only undefined is dropped. A temperature of 0 stays, as `gen_ai.request.temperature`.
  return Object.fromEntries(
    Object.entries(values).flatMap(([name, value]) =>
      value === undefined ? [] : [[`gen_ai.request.${name}`, value]],
    ),
  );
}
