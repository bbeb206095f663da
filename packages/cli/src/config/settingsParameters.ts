/*
 * Turns the merged settings into the flat parameter object that the core takes. Most values only
 * change their name on the way, so undefined travels on for whatever the user left out. Some are
 * settled here: the fallbacks, tool lists, co-author setting, cron age and telemetry limit go
 * through the core's normalisers, and four switches fall back on the default in the schema table.
 * Nothing is kept between calls.
 */
import {
  normalizeDisabledToolList,
  normalizeGitCoAuthor,
  normalizeModelFallbacks,
  resolveCronRecurringMaxAgeDays,
  resolveSensitiveSpanAttributeMaxLength,
} from '@tarn-code/core/config/normalisers';
import type { ConfigParameters } from '@tarn-code/core/config/parameters';
import { getDefaultValue, type Settings } from './settingsSchema/settingsSchema.ts';

/** What the merged settings alone decide. An absent value leaves the session its own default. */
export function readPlainParameters(settings: Settings): ConfigParameters {
  // The sections may be absent, so their members are first reached with `?.`. A section that is
  // missing altogether gives the same parameters as an empty one.
  const { artifact, context, hooks, memory, model, telemetry, tools } = settings;
  // With `enableManagedAutoMemory` unset, `managedAutoMemoryEnabled` takes the schema default,
  // true, while `memoryWantedInScripts` is false, because only an explicit true counts there.
  // `contextFileNames` turns "A.md" into ["A.md"] and leaves a list flat, yet stays undefined when
  // unset, so that the default remains the session's choice. The two publisher configs exist only
  // if their section does; their empty strings come before the spread, so the user's fields win.
  // The telemetry limit comes after its spread for the opposite reason: the resolved number must
  // replace the raw one.
  return {
    fastModel: settings.fastModel,
    compactionModel: settings.compactionModel,
    visionModel: settings.visionModel,
    voiceModel: settings.voiceModel,
    advisorModel: settings.advisorModel,
    imageGenerationModel: settings.imageGenerationModel,
    modelFallbacks: normalizeModelFallbacks(model?.fallbacks),
    outboundAllowDynamicHeaderValues: settings.outboundCorrelation?.allowDynamicHeaderValues,
    outboundCorrelationPropagateTraceContext: settings.outboundCorrelation?.propagateTraceContext,

    maxToolCallsPerTurn: model?.maxToolCallsPerTurn,
    skipLoopDetection: model?.skipLoopDetection,

    fileFilteringOptions: {
      respectGitIgnore: context?.respectGitIgnore ?? getDefaultValue('context.respectGitIgnore'),
      respectTarnIgnore: context?.respectTarnIgnore ?? getDefaultValue('context.respectTarnIgnore'),
      customIgnoreFiles: context?.customIgnoreFiles ?? [],
    },
    contextFileNames: context?.fileNames === undefined ? undefined : [context.fileNames].flat(),
    memoryImportFormat: context?.importFormat,
    contextRuleExcludes: context?.ruleExcludes,
    outputStyleName: settings.general?.outputStyle,
    autoCompactThreshold: context?.autoCompactThreshold,
    compactionSettings: context?.compaction,
    toolResultsThresholdMinutes: context?.toolResultsThresholdMinutes,
    toolResultsKeepRecent: context?.toolResultsKeepRecent,
    plansDirectory: settings.plansDirectory,
    sessionWorkflowEnabled: settings.experimental?.sessionWorkflow === true,

    coreTools: settings.coreTools,
    disabledTools: new Set(normalizeDisabledToolList(tools?.disabled)),
    visibleTools: new Set(normalizeDisabledToolList(tools?.eager)),
    useBuiltinRipgrep: tools?.useBuiltinRipgrep,
    recordArtifactEnabled: tools?.recordArtifact,
    workflowsEnabled: tools?.workflows,
    skipWorkflowUsageWarning: settings.skipWorkflowUsageWarning,
    shellDefaultTimeoutMs: tools?.shell?.defaultTimeoutMs,
    gitCoAuthor: normalizeGitCoAuthor(settings.general?.gitCoAuthor),
    cronRecurringMaxAgeDays: resolveCronRecurringMaxAgeDays(settings.cronRecurringMaxAgeDays),

    autoModeSettings: settings.permissions?.autoMode,
    disableAllHooks: hooks?.disableAll,
    allowedHttpHookUrls: hooks?.allowedHttpUrls,
    allowPrivateNetworkHooks: hooks?.allowPrivateNetwork,
    disabledSkillNames: settings.skills?.disabled,

    agentsSettings: settings.agents,
    managedAutoMemoryEnabled:
      memory?.enableManagedAutoMemory ?? getDefaultValue('memory.enableManagedAutoMemory'),
    memoryWantedInScripts: memory?.enableManagedAutoMemory === true,
    managedAutoDreamEnabled:
      memory?.enableManagedAutoDream ?? getDefaultValue('memory.enableManagedAutoDream'),
    memoryAgentMaxTurns: memory?.agentMaxTurns,
    memoryAgentTimeoutMinutes: memory?.agentTimeoutMinutes,
    autoSkillEnabled: memory?.enableAutoSkill,
    autoSkillConfirm: memory?.autoSkillConfirm,
    teamMemoryEnabled: memory?.enableTeamMemory,
    enableTeamMemorySync: memory?.enableTeamMemorySync,

    bugCommand: settings.advanced?.bugCommand,
    artifactPublisherKind: artifact?.publisher,
    artifactPublisherHostConfig: artifact?.host && {
      uploadCommand: '',
      urlTemplate: '',
      ...artifact.host,
    },
    artifactPublisherKelvoConfig: artifact?.kelvo && {
      bucket: '',
      endpoint: '',
      ...artifact.kelvo,
    },
    telemetrySettings: {
      ...telemetry,
      sensitiveSpanAttributeMaxLength: resolveSensitiveSpanAttributeMaxLength(
        telemetry?.sensitiveSpanAttributeMaxLength,
      ),
    },
  };
}
