import { REASONING_EFFORTS, type ReasoningEffort } from './reasoningEffort.ts';
import { findManifestReasoning, getGptReasoningCapabilities } from './reasoningModelTables.ts';

/** What a model accepts when the user asks for more or less thinking. */
export interface ModelReasoningCapabilities {
  thinking: true;
  /** The field of the request through which thinking is turned off. */
  disableField: (typeof DISABLE_FIELDS)[number];
  /** Thinking is on or off; there are no tiers. */
  toggleOnly?: boolean;
  canDisable?: false;
  /** Required unless the model is toggle-only. */
  efforts?: readonly ReasoningEffort[];
  defaultEffort?: ReasoningEffort;
  defaultEnabled?: boolean;
}

/** OpenAI's reasoning models need no field of their own to turn thinking off. */
export type AppliedReasoningCapabilities = Omit<ModelReasoningCapabilities, 'disableField'> &
  Partial<Pick<ModelReasoningCapabilities, 'disableField'>>;

export interface ModelConfiguration {
  reasoning?: AppliedReasoningCapabilities;
}

const DISABLE_FIELDS = ['enable_thinking', 'reasoning_effort', 'thinking'] as const;

/** The value itself when it is a valid record, as settings may hold anything. */
export function parseModelReasoningCapabilities(
  value: unknown,
): ModelReasoningCapabilities | undefined {
  return isReasoningCapabilities(value) ? value : undefined;
}

/** The capabilities that apply to a model: as configured, else as known. */
export function getModelConfiguration(
  modelId: string | undefined,
  configured?: unknown,
): ModelConfiguration | undefined {
  const gpt = getGptReasoningCapabilities(modelId);
  const declared = parseModelReasoningCapabilities(configured);
  if (declared) {
    return { reasoning: gpt?.thinkingMandatory ? { ...declared, canDisable: false } : declared };
  }
  if (gpt) {
    const { efforts, defaultEffort, defaultEnabled, thinkingMandatory } = gpt;
    return {
      reasoning: {
        thinking: true,
        efforts,
        ...(defaultEffort ? { defaultEffort } : {}),
        defaultEnabled,
        ...(thinkingMandatory ? { canDisable: false } : {}),
      },
    };
  }
  return modelId ? { reasoning: findManifestReasoning(modelId) } : undefined;
}

function isReasoningCapabilities(value: unknown): value is ModelReasoningCapabilities {
  if (typeof value !== 'object' || value === null) return false;
  const record: Partial<Record<keyof ModelReasoningCapabilities, unknown>> = value;
  if (record.thinking !== true) return false;
  if (!DISABLE_FIELDS.some(field => field === record.disableField)) return false;
  if (record.toggleOnly !== undefined && typeof record.toggleOnly !== 'boolean') return false;
  if (record.canDisable !== undefined && record.canDisable !== false) return false;
  if (record.toggleOnly) return true;

  const { efforts, defaultEffort } = record;
  if (!Array.isArray(efforts) || efforts.length === 0) return false;
  if (!efforts.every(effort => REASONING_EFFORTS.includes(effort))) return false;
  if (new Set(efforts).size !== efforts.length) return false;
  return defaultEffort === undefined || efforts.includes(defaultEffort);
}
