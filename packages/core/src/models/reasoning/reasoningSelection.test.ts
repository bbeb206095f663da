/*
 * Checks the reasoning modules from typed text to the editor's option: spelling and clamping of
 * tiers, validation of declared capabilities, which selections a model accepts, and how a
 * selection reaches the configurations. Most cases are tables of input and expected result that
 * call the real functions with plain objects. Model ids stand for the different kinds of
 * capability record, so a change to the model tables can alter the expected values here.
 */
import { expect, test } from 'vitest';
import type { ContentGeneratorConfig } from '../../engine/contentGenerator/contentGeneratorConfig.ts';
import { buildModelReasoningConfigPreview } from './effortOption.ts';
import { parseModelReasoningCapabilities } from './reasoningCapabilities.ts';
import { clampReasoningEffort, normalizeReasoningEffort } from './reasoningEffort.ts';
import {
  applyReasoningSelection,
  clearReasoningRequestOverrides,
  isReasoningSelectionSupported,
  resolvePersistedReasoningConfigState,
} from './reasoningSelection.ts';

test.each([
  [' MED ', 'medium'],
  ['Extra High', 'xhigh'],
  ['X_HIGH', 'xhigh'],
  ['Maximum', 'max'],
  ['none', undefined],
  ['', undefined],
  [3, undefined],
])('%o is the tier %s', (typed, tier) => {
  expect(normalizeReasoningEffort(typed)).toBe(tier);
});

// An unordered list is ranked first, so 'medium' goes up to 'high' although 'high' is listed
// before 'low'. Above the top tier the highest accepted one is taken, and an empty list counts as
// no restriction.
test.each([
  ['medium', ['high', 'low'], 'high'],
  ['max', ['low', 'medium'], 'medium'],
  ['xhigh', [], 'xhigh'],
] as const)('%s among %o becomes %s', (requested, supported, tier) => {
  expect(clampReasoningEffort(requested, supported)).toBe(tier);
});

const TIERS = { thinking: true, disableField: 'thinking', efforts: ['low', 'high'] } as const;

// Each rejected record breaks one rule: a default outside the tiers, a repeated tier, a canDisable
// other than false, an unknown field, or no tiers without toggleOnly.
test.each([
  [TIERS, true],
  [{ thinking: true, disableField: 'thinking', toggleOnly: true }, true],
  [{ ...TIERS, defaultEffort: 'medium' }, false],
  [{ ...TIERS, efforts: ['high', 'high'] }, false],
  [{ ...TIERS, canDisable: true }, false],
  [{ ...TIERS, disableField: 'other' }, false],
  [{ ...TIERS, efforts: undefined }, false],
])('capabilities %o are valid: %s', (value, valid) => {
  expect(parseModelReasoningCapabilities(value)).toBe(valid ? value : undefined);
});

// coder-model has no record but belongs to the tarn family, so even the default is refused, while
// some-model may take any tier. gpt-5 must think and ends at 'high'; minimax-m2 has no tiers.
test.each([
  ['coder-model', 'default', false],
  ['some-model', 'none', true],
  ['some-model', 'max', true],
  ['gpt-5', 'none', false],
  ['gpt-5', 'max', false],
  ['gpt-5.2', 'none', true],
  ['minimax-m2', 'low', false],
] as const)('%s accepts the selection %s: %s', (model, selection, supported) => {
  expect(isReasoningSelectionSupported(model, selection)).toBe(supported);
});

test('a persisted tier is clamped for a GPT model, and dropped where the entry declares others', () => {
  expect(resolvePersistedReasoningConfigState('gpt-5', 'max')).toEqual({
    thinkingMandatory: true,
    enabled: true,
    effort: 'high',
  });
  expect(resolvePersistedReasoningConfigState('claude-sonnet-4-5', 'max').effort).toBe('high');
  // A valid declared record suppresses clamping. 'max' is not among low and high, so enabled and
  // effort stay absent and the caller leaves its reasoning alone.
  expect(resolvePersistedReasoningConfigState('m', 'max', false, TIERS)).toEqual({
    thinkingMandatory: false,
  });
  expect(resolvePersistedReasoningConfigState('m', 'none', true)).toEqual({
    thinkingMandatory: true,
  });
});

// A tier replaces false with a fresh record but keeps other keys such as summary. The default
// removes the effort, and a record left without keys becomes undefined.
test.each([
  [false, 'high', { effort: 'high' }],
  [{ effort: 'low', summary: 'auto' }, 'high', { effort: 'high', summary: 'auto' }],
  [{ effort: 'low' }, 'default', undefined],
  [{ effort: 'low' }, 'none', false],
  [false, 'default', undefined],
] as const)('reasoning %o with the selection %s becomes %o', (reasoning, selection, result) => {
  const live: ContentGeneratorConfig = { authType: 'openai', reasoning };
  // A separate object from the live one, so the test shows that both the running and the next
  // configuration are changed.
  const next = { reasoning };
  applyReasoningSelection(
    {
      getContentGeneratorConfig: () => live,
      getModelsConfig: () => ({ getGenerationConfig: () => next }),
    },
    selection,
  );
  expect([live.reasoning, next.reasoning]).toEqual([result, result]);
});

test('a selection is not overridden by switches left in the request settings', () => {
  const samplingParams = { reasoning_effort: 'low', max_tokens: 5 };
  const config: ContentGeneratorConfig = { authType: 'openai', model: 'm', samplingParams };
  clearReasoningRequestOverrides(config);
  expect(config.samplingParams).toEqual({ max_tokens: 5 });
  // Reuses the same samplingParams, which works because clearing assigns a filtered copy and never
  // edits the original. For a GPT model the function returns early, hence the identity check.
  const gpt: ContentGeneratorConfig = { authType: 'openai', model: 'gpt-5', samplingParams };
  clearReasoningRequestOverrides(gpt);
  expect(gpt.samplingParams).toBe(samplingParams);
});

const gptConfig = (request: Partial<ContentGeneratorConfig>): ContentGeneratorConfig => ({
  authType: 'openai',
  model: 'gpt-5.2',
  ...request,
});

// Without request switches gpt-5.2 offers all its tiers. In the second case the extra body's 'low'
// beats the nested 'high', the tiers are withheld, and 'low' is appended last as the current
// value.
test.each([
  [
    'the session',
    gptConfig({ reasoning: { effort: 'high' } }),
    'high',
    ['default', 'low', 'medium', 'high', 'xhigh', 'none'],
  ],
  [
    'the extra body, before the sampling parameters',
    gptConfig({
      extra_body: { reasoning_effort: 'low' },
      samplingParams: { reasoning: { effort: 'high' } },
    }),
    'low',
    ['default', 'none', 'low'],
  ],
])('an editor shows the effort that %s decides', (_source, config, current, offered) => {
  const state = config.reasoning ? { enabled: true, effort: config.reasoning.effort } : {};
  // The empty array lets a missing option fail at the expectation instead of throwing while it is
  // destructured.
  const [option] = buildModelReasoningConfigPreview('gpt-5.2', state, undefined, config) ?? [];
  expect(option?.currentValue).toBe(current);
  expect(option?.options.map(({ value }) => value)).toEqual(offered);
});

test('a model that is not known to think has no effort option', () => {
  expect(buildModelReasoningConfigPreview('some-model')).toBeUndefined();
});
