import {
  alwaysThinks,
  anthropicSupportedEffortTiers,
  parseClaudeModelVersion,
} from '../claudeVersion.ts';
import { normalize } from '../modelKey.ts';
import type { ModelReasoningCapabilities } from './reasoningCapabilities.ts';
import type { ReasoningEffort } from './reasoningEffort.ts';

/** What OpenAI's reasoning models accept as `reasoning_effort`. */
export interface GptReasoningCapabilities {
  efforts: readonly ReasoningEffort[];
  defaultEffort?: ReasoningEffort;
  defaultEnabled: boolean;
  thinkingMandatory: boolean;
}

export function getGptReasoningCapabilities(
  modelId: string | undefined,
): GptReasoningCapabilities | undefined {
  const key = normalize(modelId);
  return GPT_REASONING_MODELS.find(([pattern]) => pattern.test(key))?.[1];
}

export function isGptReasoningModel(modelId: string | undefined): boolean {
  return getGptReasoningCapabilities(modelId) !== undefined;
}

/** Capabilities of models outside the GPT family. */
export function findManifestReasoning(modelId: string): ModelReasoningCapabilities | undefined {
  return REASONING_MANIFEST.get(normalize(modelId)) ?? findClaudeReasoning(modelId);
}

/** Their names tell it, also those of models that come later. */
function findClaudeReasoning(modelId: string): ModelReasoningCapabilities | undefined {
  if ((parseClaudeModelVersion(modelId)?.major ?? 0) < 4) return undefined;
  return {
    thinking: true,
    disableField: 'thinking',
    efforts: anthropicSupportedEffortTiers(modelId),
    ...(alwaysThinks(modelId) && { canDisable: false }),
  };
}

/** The maker's own models, whose switches no other family's endpoint understands. */
export function isTarnFamilyWireModel(modelId: string | undefined): boolean {
  const id = modelId?.toLowerCase() ?? '';
  return id.startsWith('tarn') || id === 'coder-model';
}

/** The part of that family that takes a tier and not only an on switch. */
export function isTieredEffortWireModel(modelId: string | undefined): boolean {
  return modelId?.toLowerCase().startsWith('tarn3.8-max') ?? false;
}

const ALWAYS_THINKING: GptReasoningCapabilities = {
  efforts: ['low', 'medium', 'high'],
  defaultEffort: 'medium',
  defaultEnabled: true,
  thinkingMandatory: true,
};
const UP_TO_XHIGH: readonly ReasoningEffort[] = ['low', 'medium', 'high', 'xhigh'];

/** Over normalised ids; the first match decides. */
export const GPT_REASONING_MODELS: ReadonlyArray<readonly [RegExp, GptReasoningCapabilities]> = [
  [/^gpt-5-pro/, { ...ALWAYS_THINKING, efforts: ['high'], defaultEffort: 'high' }],
  [/^gpt-(5\.\d+|[6-9](\.\d+)?)-pro/, { ...ALWAYS_THINKING, efforts: ['medium', 'high', 'xhigh'] }],
  [/^gpt-5(\.1)?-codex(-mini)?$/, ALWAYS_THINKING],
  [/^gpt-5\.\d+-codex/, { ...ALWAYS_THINKING, efforts: UP_TO_XHIGH }],
  [
    /^gpt-5\.1(-(?!chat)|$)/,
    { efforts: ['low', 'medium', 'high'], defaultEnabled: false, thinkingMandatory: false },
  ],
  [
    /^gpt-(5\.\d+|[6-9](\.\d+)?)(-(?!chat)|$)/,
    { efforts: UP_TO_XHIGH, defaultEnabled: false, thinkingMandatory: false },
  ],
  [/^gpt-5(-(?!chat)|$)/, ALWAYS_THINKING],
  [/^gpt-oss/, ALWAYS_THINKING],
  [/^codex-mini/, ALWAYS_THINKING],
  [/^o[134](-(?!mini$)|$)|^o[34]-mini$/, ALWAYS_THINKING],
];

const CANNOT_STOP: ModelReasoningCapabilities = {
  thinking: true,
  disableField: 'thinking',
  toggleOnly: true,
  canDisable: false,
};

/** By normalised id. Models that are missing here accept any tier; their endpoint adapts it. */
export const REASONING_MANIFEST: ReadonlyMap<string, ModelReasoningCapabilities> = new Map([
  [
    'tarn3.8-max',
    {
      thinking: true,
      disableField: 'enable_thinking',
      efforts: ['low', 'medium', 'high', 'xhigh'],
    },
  ],
  ['kimi-k2-thinking', CANNOT_STOP],
  ['minimax-m2', CANNOT_STOP],
  ['minimax-m2.1', CANNOT_STOP],
  ['minimax-m2.5', CANNOT_STOP],
  ['minimax-m2.7', CANNOT_STOP],
] satisfies Array<[string, ModelReasoningCapabilities]>);
