/*
 * Declares two sections of the settings table: what the model gets to know of a project and when a
 * conversation is compacted, and what the agent remembers by itself. `readPlainParameters` asks
 * the table for four of the defaults given here, the two for ignore files and the two for
 * automatic memory and its upkeep. The compaction settings it hands on as undefined when they are
 * unset.
 */
import { choice, flag, list, mixed, number, onlyTo, section } from '../settingDefinition.ts';

/**
 * The threshold is a share and not a percentage, so 0.8 lies in its range and 80 does not. The
 * minutes for old tool results have no range, since -1 is a valid answer there. The two image
 * thresholds begin at 1, because 0 would be reached without a single image.
 */
export const contextSettings = section('Context', 'What the model knows of the project.', {
  fileNames: mixed<string | string[], string>(
    'Context files',
    'Names of the files with instructions for the model. Without it, AGENTS.md is read where a folder has no TARN.md.',
    { default: 'TARN.md', accepts: isTextOrTexts, accepted: 'a text or a list of texts' },
  ),
  importFormat: choice<'tree' | 'flat', 'tree'>(
    'Import format',
    'How imported files are put into the context.',
    [
      { value: 'tree', label: 'Tree' },
      { value: 'flat', label: 'Flat' },
    ],
    { default: 'tree' },
  ),
  ruleExcludes: list('Excluded rules', 'Rule files that are not loaded.'),
  includeDirectories: list(
    'Further folders',
    'Folders that belong to the workspace as well. A project can name its own; others count once you have entered "/directory add".',
    {
      mergeStrategy: 'union',
    },
  ),
  customIgnoreFiles: list('Ignore files', 'Further files that name what to ignore.', {
    mergeStrategy: 'union',
  }),
  respectGitIgnore: flag('Respect .gitignore', 'Skip what git ignores.', {
    default: true,
    showInDialog: true,
  }),
  respectTarnIgnore: flag('Respect .tarnignore', 'Skip what .tarnignore names.', {
    default: true,
    showInDialog: true,
  }),
  autoCompactThreshold: number(
    'Compaction threshold',
    'Share of the context window at which the conversation is compacted.',
    { default: 0.8, range: [0, 1] },
  ),
  toolResultsThresholdMinutes: number(
    'Old tool results',
    'Minutes without a request after which old tool results are dropped; -1 for never.',
    { default: 60 },
  ),
  toolResultsKeepRecent: number('Kept tool results', 'Recent tool results that always stay.', {
    default: 5,
    range: [0],
  }),
  compaction: section('Compaction', 'What is put back beside the summary.', {
    maxRecentFilesToRetain: number(
      'Recent files',
      'Files to put back after compacting; 0 for none.',
      { default: 5, range: [0] },
    ),
    maxRecentImagesToRetain: number(
      'Recent images',
      'Images to put back after compacting; 0 for none.',
      { default: 3, range: [0] },
    ),
    enableScreenshotTrigger: flag('Compact on screenshots', 'Compact when screenshots pile up.', {
      default: true,
    }),
    screenshotTriggerThreshold: number('Screenshots', 'Screenshots at which that happens.', {
      default: 20,
      range: [1],
    }),
    imagePayloadThreshold: number(
      'Image payload',
      'Characters of encoded images at which that happens, too.',
      { default: 12_000_000, range: [1] },
    ),
  }),
});

/**
 * The first argument of `onlyTo` is the careful side of a switch: false for what acts by itself,
 * but true for the confirmation. The second equals the default of the same setting in all four
 * cases, so change the two together. `enableTeamMemory` is open to a workspace file, while the
 * sync, which pushes by itself, is not.
 */
export const memorySettings = section('Memory', 'What the agent remembers by itself.', {
  enableManagedAutoMemory: flag('Automatic memory', 'Remember facts from conversations.', {
    default: true,
    strictness: onlyTo(false, true),
    requiresRestart: true,
    showInDialog: true,
  }),
  enableManagedAutoDream: flag('Memory upkeep', 'Tidy the memory now and then.', {
    default: true,
    strictness: onlyTo(false, true),
    requiresRestart: true,
    showInDialog: true,
  }),
  enableAutoSkill: flag('Automatic skills', 'Turn repeated work into skills.', {
    default: false,
    strictness: onlyTo(false, false),
    requiresRestart: true,
  }),
  autoSkillConfirm: flag('Confirm skills', 'Ask before an automatic skill is kept.', {
    default: true,
    strictness: onlyTo(true, true),
    requiresRestart: true,
  }),
  enableTeamMemory: flag('Team memory', 'Share a memory through the repository.', {
    default: false,
    requiresRestart: true,
  }),
  agentMaxTurns: number('Memory turns', 'How often the agents of the memory may ask the model.', {
    range: [1],
  }),
  agentTimeoutMinutes: number('Memory time', 'Minutes after which such an agent is ended.', {
    range: [0.1],
  }),
  enableTeamMemorySync: flag('Team memory sync', 'Push and pull the team memory by itself.', {
    requiresRestart: true,
    default: false,
    workspaceRestricted: true,
  }),
});

/**
 * A function declaration, so that the section above can name it while the module loads.
 */
function isTextOrTexts(value: unknown): boolean {
  // Wrapping and then flattening lets one test serve both forms: "A.md" and ["A.md", "B.md"] pass,
  // ["A.md", 3] fails. Only one level is opened, so a list inside a list fails too. An empty list
  // passes, as `every` is true for no elements; undefined does not.
  return [value].flat().every(name => typeof name === 'string');
}
