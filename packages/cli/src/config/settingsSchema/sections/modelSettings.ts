/*
 * Declares the settings for the main model, with its budgets and fallbacks, and those beside the
 * sections that name helper models and providers. Values are judged in different ways: by a range,
 * by a function given as `accepts`, or with `checkedByReader` in that place. Where custom headers
 * may hold a key, `holdsHeaders` looks into the value itself to tell whether it is secret.
 */
import type { AuthType } from '@tarn-code/core/models/authType';
import type { ModelGenerationConfig } from '@tarn-code/core/models/generationConfig';
import type { ModelConfig } from '@tarn-code/core/models/modelRegistry';
import {
  parseReasoningSelection,
  type ReasoningSelection,
} from '@tarn-code/core/models/reasoning/reasoningSelection';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import {
  atNextStart,
  checkedByReader,
  choice,
  flag,
  list,
  map,
  mixed,
  number,
  onlyLower,
  onlyTo,
  section,
  text,
} from '../settingDefinition.ts';

/** What is remembered of a provider that was installed from the catalogue. */
export interface ProviderMetadataSetting {
  /** Fingerprint of the installed model list. */
  version?: string;
  baseUrl?: string;
  ignoredVersion?: string;
  postponedVersion?: string;
  /** Milliseconds since the epoch. */
  postponedAt?: number;
}

/**
 * In the time, tool call and token budgets -1 means no limit, so the lowest number is the loosest
 * value and a plain "less than" would misjudge it. `maxToolCallsPerTurn` uses 0 for that and must
 * stay without a default, or the session could no longer tell that it is unset and choose between
 * 1000 and 200. The ten million of `goalTokenBudget` stand there twice, as default and as argument
 * of `onlyLower`; change both together. `generationConfig` is in `SECURITY_SENSITIVE_SETTINGS`
 * whatever it holds, because that list asks only whether `secret` is defined.
 */
export const modelSettings = section('Model', 'The main model and its limits.', {
  name: text('Model', 'The model that answers.', atNextStart),
  baseUrl: text(
    'Model endpoint',
    'Address of that model, in case several have its name.',
    atNextStart,
  ),
  generationConfig: mixed<ModelGenerationConfig>(
    'Generation settings',
    'Time-outs, sampling, headers and the like, for models that have none of their own.',
    { requiresRestart: true, secret: holdsHeaders, accepts: isRecord, accepted: 'an object' },
  ),
  reasoningEffort: choice<ReasoningSelection, 'default'>(
    'Reasoning effort',
    'How much the model thinks before it answers.',
    [
      { value: 'default', label: "The model's own" },
      { value: 'none', label: 'Off' },
      { value: 'low', label: 'Low' },
      { value: 'medium', label: 'Medium' },
      { value: 'high', label: 'High' },
      { value: 'xhigh', label: 'Extra high' },
      { value: 'max', label: 'Maximum' },
    ],
    {
      requiresRestart: true,
      default: 'default',
      // The core's parser decides here and not the options above, so a value counts if the parser
      // can read it; undefined is its answer for the others.
      accepts: value => parseReasoningSelection(value) !== undefined,
    },
  ),
  fallbacks: list(
    'Fallback models',
    'Up to three models to try when the main one does not exist, or does not answer for nearly a minute.',
  ),
  maxWallTimeSeconds: number(
    'Time budget',
    'Seconds that a run without a screen may take; -1 for no limit.',
    { default: -1, strictness: onlyLower() },
  ),
  maxToolCalls: number(
    'Tool call budget',
    'Tool calls in a run without a screen; -1 for no limit.',
    { default: -1, strictness: onlyLower() },
  ),
  // Without it the cap depends on whether the calls repeat themselves.
  maxToolCallsPerTurn: number(
    'Tool calls per turn',
    'Tool calls in one turn; 0 for no limit. If not set, 1000, or 200 once they repeat themselves.',
  ),
  maxSubagentDepth: number('Subagent depth', 'How deep subagents may start further ones, 1 to 5.', {
    requiresRestart: true,
    default: 3,
    range: [1, 5],
  }),
  skipLoopDetection: flag('Skip loop detection', 'Let the model repeat itself.', {
    default: false,
    showInDialog: true,
    strictness: onlyTo(false, false),
  }),
  goalCheckpointTimeoutSeconds: number(
    'Goal checkpoint time-out',
    'Seconds that checking a goal may take.',
    { requiresRestart: true, default: 120, accepts: checkedByReader },
  ),
  goalTokenBudget: number('Goal token budget', 'Tokens a goal may use; -1 for no limit.', {
    requiresRestart: true,
    // Enough for a long night, and an end to what runs unattended.
    default: 10_000_000,
    accepts: checkedByReader,
    strictness: onlyLower(10_000_000),
  }),
  openAILoggingDir: text(
    'Request log folder',
    'Where requests and answers are captured, once "enableOpenAILogging" is on in "model.generationConfig".',
    { requiresRestart: true, workspaceRestricted: true },
  ),
  openAILogRetentionDays: number('Request log days', 'Days that captured requests are kept.', {
    default: 7,
    range: [-1],
  }),
});

/** These stand beside the sections. */
export const modelChoiceSettings = {
  fastModel: text('Fast model', 'For small side tasks, such as titles.', { showInDialog: true }),
  compactionModel: text('Compaction model', 'Writes the summary of a long conversation.'),
  visionModel: text('Vision model', 'Describes images to models that see none.', {
    showInDialog: true,
  }),
  voiceModel: text('Voice model', 'Turns speech into text.', { undocumented: true }),
  advisorModel: text('Advisor model', 'Gives the main model a second opinion.'),
  imageGenerationModel: text('Image model', 'Draws images.'),
  modelProviders: map<ModelConfig[]>('Model providers', 'Your models, by provider.', {
    mergeStrategy: 'models',
    secret: holdsHeaders,
  }),
  providerProtocol: map<AuthType>(
    'Provider protocols',
    'The protocol that each provider of your own speaks.',
    { entries: 'texts' },
  ),
  providerMetadata: map<ProviderMetadataSetting>(
    'Installed providers',
    'Which model lists are installed. Kept by the program.',
    { undocumented: true },
  ),
} as const;

/** Headers of one's own are how many gateways take their key. */
function holdsHeaders(value: unknown): boolean {
  // Texts, numbers and the like end the search. Null needs a test of its own, because its `typeof`
  // is "object" too and `Object.entries` would throw on it.
  if (typeof value !== 'object' || value === null) return false;
  // Searches at every depth, as `modelProviders` keeps its models in lists below each provider.
  // Lists are walked like objects, with the index as key: in { "a": [{ "customHeaders": {} }] }
  // the way leads through "a" and "0" to the headers and gives true. Empty headers count as well,
  // but a `customHeaders` of undefined does not. The value must not contain itself, or the search
  // would not end; parsed JSON cannot.
  return Object.entries(value).some(
    ([key, inner]) => (key === 'customHeaders' && inner !== undefined) || holdsHeaders(inner),
  );
}
