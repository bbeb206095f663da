/*
 * Holds the defaults in the settings table against the values that the core falls back on when it
 * is given nothing. The two are written down separately, so a change to one alone makes a test
 * fail here. Most pairs are compared directly; two settings are compared by what the core computes
 * from them, because their defaults have another form.
 */
import { ConfigValues } from '@tarn-code/core/config/values';
import { resolveCompactionTuning } from '@tarn-code/core/engine/compression/compactionTuning';
import { computeThresholds } from '@tarn-code/core/engine/compression/thresholds';
import { parseHeldExpiry } from '@tarn-code/core/peerMessaging/heldExpiry';
import { resolveClassifierSettings } from '@tarn-code/core/permissions/autoMode/classifier';
import { DEFAULT_RECURRING_MAX_AGE_DAYS } from '@tarn-code/core/scheduling/boundTasks';
import { DEFAULT_SENSITIVE_SPAN_ATTRIBUTE_MAX_LENGTH } from '@tarn-code/core/telemetry/sdk/sensitiveAttributeLength';
import { getForegroundTimeout } from '@tarn-code/core/tools/shell/foregroundLimit';
import { expect, test } from 'vitest';
import { getDialogSettingKeys } from './keyLists.ts';
import { getDefaultValue, getSettingDefinition } from './settingsSchema.ts';

const usual = new ConfigValues();
const tuning = resolveCompactionTuning({}, {});
/**
 * The stub has the one method that is called here and returns no settings, so that the classifier
 * falls back on its own time-outs.
 */
const judge = resolveClassifierSettings({ getAutoModeSettings: () => ({}) });

// The guide and the dialogs show the first, and a session works by the second.
test.each<[string, unknown]>([
  ['context.toolResultsThresholdMinutes', usual.toolResultsThresholdMinutes],
  ['context.toolResultsKeepRecent', usual.toolResultsKeepRecent],
  ['context.importFormat', usual.memoryImportFormat],
  ['context.compaction.maxRecentFilesToRetain', tuning.maxRecentFiles],
  ['context.compaction.maxRecentImagesToRetain', tuning.maxRecentImages],
  ['context.compaction.enableScreenshotTrigger', tuning.enableScreenshotTrigger],
  ['context.compaction.screenshotTriggerThreshold', tuning.screenshotTriggerThreshold],
  ['context.compaction.imagePayloadThreshold', tuning.imagePayloadThreshold],
  ['tools.shell.defaultTimeoutMs', getForegroundTimeout(undefined, undefined)],
  ['tools.useBuiltinRipgrep', usual.useBuiltinRipgrep],
  ['tools.workflows', usual.workflowsEnabled],
  ['memory.autoSkillConfirm', usual.autoSkillConfirm],
  ['memory.enableAutoSkill', usual.autoSkillEnabled],
  ['memory.enableTeamMemory', usual.teamMemoryEnabled],
  ['artifact.publisher', usual.artifactPublisherKind],
  ['permissions.autoMode.classifier.timeouts.stage1Ms', judge.stage1TimeoutMs],
  ['permissions.autoMode.classifier.timeouts.stage2Ms', judge.stage2TimeoutMs],
  ['cronRecurringMaxAgeDays', DEFAULT_RECURRING_MAX_AGE_DAYS],
  ['telemetry.sensitiveSpanAttributeMaxLength', DEFAULT_SENSITIVE_SPAN_ATTRIBUTE_MAX_LENGTH],
])('%s is %j until somebody says otherwise', (key, value) => {
  // `toBe` compares by identity, so a row needs a plain value such as a number, text or boolean. A
  // misspelt key gives undefined and fails against any defined value.
  expect(getDefaultValue(key)).toBe(value);
});

test('whatever the dialog switches is on or off from the start', () => {
  const switches = getDialogSettingKeys().filter(
    key => getSettingDefinition(key)?.type === 'boolean',
  );
  // A switch without a default gives undefined and lands in this list, so a failure names the keys
  // at fault. Comparing with an empty list shows more than a count would.
  expect(switches.filter(key => typeof getDefaultValue(key) !== 'boolean')).toEqual([]);
});

test('defaults that are written in another way', () => {
  const share = getDefaultValue('context.autoCompactThreshold');
  // The window of 1,000,000 is only a sample. Left out, the share is the core's own; passed in, it
  // is the table's, and both must lead to equal thresholds.
  expect(computeThresholds(1_000_000)).toEqual(computeThresholds(1_000_000, share));
  expect(parseHeldExpiry(undefined)).toBe(
    parseHeldExpiry(getDefaultValue('agents.crossSessionHeldExpiry')),
  );
});
