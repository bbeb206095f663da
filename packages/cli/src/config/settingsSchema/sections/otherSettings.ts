/*
 * Declares the less common sections, from advanced and artifact settings to rewritten answers and
 * experiments, and then the settings that stand at the top level, such as variables, proxy, daemon
 * and chat channels. Many of them say where data goes or what is started, and those are often
 * closed to workspace files. The mark for that stands either on a single key or on a section, from
 * where it counts for each member.
 */
import {
  atNextStart,
  checkedByReader,
  choice,
  flag,
  list,
  map,
  number,
  onlyTo,
  section,
  text,
} from '../settingDefinition.ts';

/** An entry of `channels`; its further fields belong to the channel's type. */
export interface ChannelSetting {
  /**
   * The one field that each entry must have; it tells which others to expect.
   */
  type: string;
  /**
   * Other fields come out as unknown, so their type has to be tested before use.
   */
  [field: string]: unknown;
}

/**
 * The table gets this array itself as a default, so treat it as read-only.
 */
export const DEFAULT_EXCLUDED_ENV_VARS = ['DEBUG', 'DEBUG_MODE'];

/**
 * The tilde in the default folder is plain text to the file system and has to be resolved before a
 * path is opened. In `bugCommand` the workspace mark stands on the address and not on the section,
 * so a further member would need its own.
 */
export const advancedSettings = section('Advanced', 'Rarely needed.', {
  runtimeOutputDir: text('Output folder', 'Where sessions and logs are kept.', {
    requiresRestart: true,
    default: '~/.tarn',
    workspaceRestricted: true,
  }),
  dnsResolutionOrder: choice<'ipv4first' | 'verbatim', 'ipv4first'>(
    'DNS order',
    'Which address of a name is tried first.',
    [
      { value: 'ipv4first', label: 'IPv4 first' },
      { value: 'verbatim', label: 'As answered' },
    ],
    { requiresRestart: true, default: 'ipv4first', accepts: checkedByReader },
  ),
  excludedEnvVars: list('Excluded variables', "Variables that a project's .env file may not set.", {
    default: DEFAULT_EXCLUDED_ENV_VARS,
    workspaceRestricted: true,
  }),
  bugCommand: section('Bug reports', 'Where bug reports go.', {
    urlTemplate: text(
      'Address',
      'The address that /bug opens; {title} and {info} stand for what you report.',
      { workspaceRestricted: true },
    ),
  }),
});

/**
 * The workspace mark stands on `host` and `kelvo` but not on `publisher`: a project may choose the
 * kind of publisher, yet neither the command that runs nor the place where pages go. If one of the
 * two sections is given in part, `readPlainParameters` fills its first two fields with empty
 * texts, while a missing `keyPrefix` stays undefined.
 */
export const artifactSettings = section('Artifacts', 'Where pages that the model makes are put.', {
  publisher: choice<'local' | 'host' | 'kelvo', 'local'>(
    'Publisher',
    'Where pages are published.',
    [
      { value: 'local', label: 'This machine' },
      { value: 'host', label: 'Your own host' },
      { value: 'kelvo', label: 'Kelvo' },
    ],
    { default: 'local' },
  ),
  host: section(
    'Your own host',
    'A command that uploads a page.',
    {
      uploadCommand: text(
        'Upload command',
        'Uploads one page; {file} is its place here, {key} its name there.',
      ),
      urlTemplate: text('Address', 'The address of an uploaded page, with {key} for its name.'),
      keyPrefix: text('Prefix', 'Stands before the name of each page.'),
    },
    { workspaceRestricted: true },
  ),
  kelvo: section(
    'Kelvo',
    'A bucket for pages.',
    {
      bucket: text('Bucket', 'The name of the bucket.'),
      endpoint: text('Endpoint', 'The address of the service.'),
      keyPrefix: text('Prefix', 'Stands before the name of each page.'),
    },
    { workspaceRestricted: true },
  ),
});

/**
 * The mark on the section covers all three settings, so a workspace file can neither switch the
 * rewriting on nor supply the instruction or the model.
 */
export const messageRewriteSettings = section(
  'Rewritten answers',
  'In an editor, each answer comes once more in the words that you ask for.',
  {
    enabled: flag('On', 'Rewrite answers.', { default: false }),
    prompt: text('Instruction', 'How answers shall be rewritten, like "For a child of ten".'),
    model: text('Model', "Who rewrites them. The session's own model if not given."),
  },
  { workspaceRestricted: true },
);

/**
 * The values of `webShell` sort keys into two lists: "always" puts `sessionWorkflow` into
 * `WEB_SHELL_SETTINGS`, and "liveVoice" puts five keys into `LIVE_WEB_SHELL_SETTINGS`. That mark
 * is repeated on each of the five rather than set on the `liveVoice` section, because there it
 * would pass down to `apiKey` and put the key on the list for web clients. `secret` places
 * `apiKey` in `SECURITY_SENSITIVE_SETTINGS` instead. An unset `sessionWorkflow` and false come to
 * the same, as `readPlainParameters` compares with true.
 */
export const experimentalSettings = section(
  'Experimental',
  'May change or go away.',
  {
    sessionWorkflow: flag('Session workflow', 'Plan a session as a workflow.', {
      requiresRestart: true,
      default: false,
      webShell: 'always',
    }),
    liveVoice: section('Live voice', 'Talk with the agent.', {
      enabled: flag('Live voice', 'Allow spoken conversations.', { webShell: 'liveVoice' }),
      model: text('Model', 'The model that listens and speaks.', { webShell: 'liveVoice' }),
      endpoint: text('Endpoint', 'The address of the service.', { webShell: 'liveVoice' }),
      voice: text('Voice', 'The voice of the model.', { webShell: 'liveVoice' }),
      shortcut: text('Shortcut', 'The key that starts a conversation.', { webShell: 'liveVoice' }),
      apiKey: text('API key', 'The key of the service.', { secret: true }),
    }),
  },
  { undocumented: true },
);

/** These stand beside the sections. */
export const otherSettings = {
  env: map<string>('Environment', 'Variables for this program and what it starts.', {
    workspaceRestricted: true,
    secret: true,
  }),
  proxy: text('Proxy', 'Address of the proxy.', {
    requiresRestart: true,
    workspaceRestricted: true,
    secret: true,
  }),
  plansDirectory: text('Plans folder', 'Where plans are saved, inside the project.', atNextStart),
  cronRecurringMaxAgeDays: number(
    'Repeated tasks',
    'Days after which a repeated task ends; 0 for never.',
    {
      default: 7,
      accepts: checkedByReader,
    },
  ),
  skipWorkflowUsageWarning: flag('No workflow warning', 'Start workflows without a warning.', {
    strictness: onlyTo(false, false),
  }),
  todoStopGuardQueuedPromptPriority: flag(
    'Queued prompts first',
    'A waiting prompt goes before unfinished todo items.',
    { default: true },
  ),
  skills: section('Skills', 'Instructions for certain kinds of work.', {
    disabled: list('Disabled skills', 'Skills that are not offered.', { mergeStrategy: 'union' }),
  }),
  serve: section('Daemon', 'What `tarn serve` does and allows.', {
    channels: list('Channels', 'Chat channels that start with the daemon; "all" for every one.', {
      undocumented: true,
    }),
    maxConcurrentSubSessionsPerCaller: number(
      'Sessions of one session',
      'How many sessions that the model of one session has started may be at work at once.',
      { default: 4, range: [1], requiresRestart: true, workspaceRestricted: true },
    ),
    maxConcurrentSubSessionsTotal: number(
      'Sessions of models',
      'How many sessions that models have started may be at work at once.',
      { default: 16, range: [1], requiresRestart: true, workspaceRestricted: true },
    ),
  }),
  channels: map<ChannelSetting>('Channels', 'Chats in which people talk to the agent.', {
    secret: true,
  }),
} as const;
