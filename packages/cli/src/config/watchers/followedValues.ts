/*
 * Writes settings that need no further work straight onto the running config. The table pairs a
 * setting with one name that serves twice, for reading the parsed parameters and for writing to
 * the config. Its keys also decide when the update runs, since they are the keys of one action in
 * settingsActions.ts.
 */
import type { Config } from '@tarn-code/core/config/config';
import { ConfigValues } from '@tarn-code/core/config/values';
import { readPlainParameters } from '../settingsParameters.ts';
import type { SettingKey, Settings } from '../settingsSchema/settingsSchema.ts';

/** The session reads these at their next use, so it is enough to tell it the new value. */
const FOLLOWED_VALUES = {
  'advanced.bugCommand': 'bugCommand',
  agents: 'agentsSettings',
  'artifact.host': 'artifactPublisherHostConfig',
  'artifact.kelvo': 'artifactPublisherKelvoConfig',
  'artifact.publisher': 'artifactPublisherKind',
  'context.autoCompactThreshold': 'autoCompactThreshold',
  'context.compaction': 'compactionSettings',
  'context.fileNames': 'contextFileNames',
  'context.importFormat': 'memoryImportFormat',
  'context.ruleExcludes': 'contextRuleExcludes',
  'context.toolResultsKeepRecent': 'toolResultsKeepRecent',
  'context.toolResultsThresholdMinutes': 'toolResultsThresholdMinutes',
  cronRecurringMaxAgeDays: 'cronRecurringMaxAgeDays',
  'general.gitCoAuthor': 'gitCoAuthor',
  'memory.agentMaxTurns': 'memoryAgentMaxTurns',
  'memory.agentTimeoutMinutes': 'memoryAgentTimeoutMinutes',
  'model.fallbacks': 'modelFallbacks',
  'model.maxToolCallsPerTurn': 'maxToolCallsPerTurn',
  'model.skipLoopDetection': 'skipLoopDetection',
  'outboundCorrelation.allowDynamicHeaderValues': 'outboundAllowDynamicHeaderValues',
  skipWorkflowUsageWarning: 'skipWorkflowUsageWarning',
  'tools.shell.defaultTimeoutMs': 'shellDefaultTimeoutMs',
} as const satisfies { [Key in SettingKey]?: keyof ConfigValues };

export const FOLLOWED_KEYS = Object.keys(FOLLOWED_VALUES);

/** A setting that was taken out gives the session its own default back. */
export function updateFollowedValues(config: Config, settings: Settings): void {
  // Nothing from the user has been put on this instance, so it shows the defaults.
  const usual = new ConfigValues();
  const given = readPlainParameters(settings);
  // Only null and undefined fall back to the default, so a given 0, false or empty text is kept.
  // The whole table is written again, even if a single setting has changed.
  const values = Object.values(FOLLOWED_VALUES).map(name => [name, given[name] ?? usual[name]]);
  Object.assign(config, Object.fromEntries(values));
}
