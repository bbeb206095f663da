/*
 * Checks how a request gets its sampling values, reasoning effort, thinking switch and response
 * format, and which errors say that a model must think. Most cases are rows of a table, where the
 * model's name or its declared capabilities decide which fields may be sent.
 */
import { expect, test } from 'vitest';
import type { ModelReasoningCapabilities } from '../../models/reasoning/reasoningCapabilities.ts';
import { buildResponseFormat } from './responseFormat.ts';
import {
  applyConfiguredReasoningEffort,
  buildSamplingValues,
  buildThinkingOffFields,
  isRequiredThinkingError,
} from './wireRequest.ts';

// The request's limit lowers a configured one but never raises it: 200 becomes 100, while 50
// stays. For other values the configured one wins, as with the temperature of 0.5.
test.each<[object, object | undefined, string, object]>([
  [{ maxOutputTokens: 100 }, { max_tokens: 200, top_k: 5 }, 'm', { max_tokens: 100, top_k: 5 }],
  [{ maxOutputTokens: 100 }, { max_tokens: 50 }, 'm', { max_tokens: 50 }],
  [{ maxOutputTokens: 9, temperature: 0 }, undefined, 'm', { max_tokens: 9, temperature: 0 }],
  [{ maxOutputTokens: 9, temperature: 0 }, undefined, 'gpt-5', { max_completion_tokens: 9 }],
  [{ temperature: 0, topP: 1 }, { temperature: 0.5 }, 'm', { temperature: 0.5, top_p: 1 }],
  [{}, undefined, 'm', {}],
])('%o with the configured %o for %s', (request, samplingParams, model, values) => {
  const configured = samplingParams && { ...samplingParams };
  expect(buildSamplingValues(request, configured, model)).toEqual(values);
  // The clamping writes into the object it is given, so the user's settings stay whole only as
  // long as it works on a copy.
  expect(configured).toEqual(samplingParams);
});

const TIERS: ModelReasoningCapabilities = {
  thinking: true,
  disableField: 'reasoning_effort',
  efforts: ['low', 'high'],
};
// An undeclared tier such as `max` is dropped, not replaced by a near one. A `reasoning_effort` of
// null counts as set and stays.
test.each<[string, string, object, object]>([
  ['m', 'high', {}, { reasoning_effort: 'high' }],
  ['m', 'high', { reasoning_effort: null }, { reasoning_effort: null }],
  ['m', 'max', {}, {}],
  ['gpt-5', 'high', {}, { reasoning: { effort: 'high' } }],
])('%s with declared tiers is asked for %s', (model, effort, rest, expected) => {
  const request = { model, messages: [], reasoning: { effort }, ...rest };
  expect(applyConfiguredReasoningEffort(request, TIERS)).toEqual({
    model,
    messages: [],
    ...expected,
  });
});

test.each<[string, Partial<ModelReasoningCapabilities> | undefined, object]>([
  ['tarn-max', undefined, { enable_thinking: false }],
  ['glm-5', undefined, {}],
  ['glm-5', { disableField: 'thinking' }, { thinking: { type: 'disabled' } }],
  ['gpt-5.2', { disableField: 'reasoning_effort' }, { reasoning_effort: 'none' }],
  ['gpt-5', { disableField: 'reasoning_effort' }, {}],
  ['glm-5', { canDisable: false }, {}],
])('%s with %j is told not to think by %j', (model, declared, fields) => {
  // Without a declaration the model's name decides. Otherwise the row is laid over TIERS, so `{
  // canDisable: false }` still has a `disableField`, and yet nothing is sent.
  expect(buildThinkingOffFields(model, declared && { ...TIERS, ...declared })).toEqual(fields);
});

// Status, field name and wording must all fit: the last row has the wording but not the field.
test.each([
  [400, 'enable_thinking must be True for this model', true],
  [500, 'enable_thinking must be true for this model', false],
  [400, 'stream must be true', false],
])('%i "%s" asks for thinking: %s', (status, message, verdict) => {
  expect(isRequiredThinkingError(Object.assign(new Error(message), { status }))).toBe(verdict);
});

test('JSON answers are asked for at the official endpoint only', () => {
  const ask = (schema?: object, isOfficial = true) =>
    buildResponseFormat(
      {
        model: 'm',
        contents: '',
        config: { responseMimeType: 'application/json', responseJsonSchema: schema },
      },
      isOfficial,
    ).response_format;
  const text = { type: 'string' };
  const schema = { type: 'object', properties: { a: text, b: text }, required: ['a'] };
  expect(ask(schema, false)).toBeUndefined();
  expect(ask()).toEqual({ type: 'json_object' });
  // An object with free keys has no strict form here, so plain JSON is asked for without the
  // schema.
  expect(ask({ type: 'object', additionalProperties: text })).toEqual({ type: 'json_object' });
  // In the strict form every property is required. The optional `b` therefore also allows null,
  // which lets the model leave it without a value.
  expect(ask(schema)).toMatchObject({
    type: 'json_schema',
    json_schema: {
      name: 'response',
      strict: true,
      schema: {
        properties: { a: text, b: { anyOf: [text, { type: 'null' }] } },
        required: ['a', 'b'],
        additionalProperties: false,
      },
    },
  });
});
