/*
 * Declares two sections of the settings table: the rules and hints that decide which tool calls
 * run, ask or are refused, and the settings for signing in and trusting folders. The code runs
 * when the module loads and only builds data with the helpers of settingDefinition.ts. What a mark
 * such as `workspaceRestricted` or `sensitive` leads to is up to the code that reads the table,
 * such as the key lists.
 */
import type { AuthType } from '@tarn-code/core/models/authType';
import { atNextStart, choice, flag, list, number, section, text } from '../settingDefinition.ts';

/**
 * The union strategy is set on each list by itself, so a new list of rules or hints needs its own.
 * Both time-outs have a lower bound of 1,000 and no upper one: 500 lies outside, 60,000 within.
 */
export const permissionSettings = section('Permissions', 'Rules for single tools and commands.', {
  allow: list('Allowed', 'Tool calls that run without asking, such as "Bash(npm test)".', {
    mergeStrategy: 'union',
  }),
  ask: list('Ask', 'Tool calls that always ask.', { mergeStrategy: 'union' }),
  deny: list('Denied', 'Tool calls that never run.', { mergeStrategy: 'union' }),
  autoMode: section('Auto mode', 'What the judge of the auto mode should know.', {
    // Lists of all scopes count, or a project could replace the user's hard limits by nothing.
    hints: section('Hints', 'What you want allowed or blocked.', {
      allow: list('Allow', 'What is fine without asking, in your own words.', {
        mergeStrategy: 'union',
      }),
      softDeny: list('Soft block', 'What is blocked unless you asked for it.', {
        mergeStrategy: 'union',
      }),
      deny: list('Block', 'The same as "softDeny".', { mergeStrategy: 'union' }),
      hardDeny: list('Hard block', 'What is always blocked.', { mergeStrategy: 'union' }),
    }),
    environment: list('Environment', 'Facts about the machine and its services.', {
      mergeStrategy: 'union',
    }),
    classifier: section('Classifier', 'How the judge works.', {
      timeouts: section('Time-outs', 'Milliseconds for each stage.', {
        stage1Ms: number('First stage', 'Milliseconds for a first, short judgement.', {
          default: 15_000,
          range: [1_000],
        }),
        stage2Ms: number('Second stage', 'Milliseconds for a closer look.', {
          default: 45_000,
          range: [1_000],
        }),
      }),
      thinking: section('Thinking', 'Whether the judge thinks first.', {
        stage2Enabled: flag('Second stage', 'Let the second stage think.'),
      }),
    }),
  }),
});

/**
 * A mark on a section counts for its members, as `keysMarked` passes it down, so the API key is in
 * `SECURITY_SENSITIVE_SETTINGS` without a `sensitive` of its own. `workspaceRestricted` stands on
 * single keys instead, because on the section it would also close `selectedType` to workspaces.
 */
export const securitySettings = section(
  'Security',
  'Signing in, and which folders are trusted.',
  {
    auth: section(
      'Sign-in',
      'How you sign in to the models.',
      {
        // A workspace may set it: choosing a model for one project stores its sign-in there.
        selectedType: choice<AuthType>(
          'Sign-in',
          'The kind of sign-in.',
          [
            { value: 'tarn-oauth', label: 'Account' },
            { value: 'openai', label: 'OpenAI-compatible' },
            { value: 'anthropic', label: 'Anthropic' },
            { value: 'vururi', label: 'Vururi' },
            { value: 'vertex-ai', label: 'Vertex AI' },
          ],
          atNextStart,
        ),
        apiKey: text('API key', 'The key for the chosen provider.', {
          requiresRestart: true,
          workspaceRestricted: true,
        }),
      },
      { secret: true },
    ),
    folderTrust: section('Folder trust', 'Asking before a project counts.', {
      enabled: flag('Folder trust', 'Ask whether a folder is trusted before its settings count.', {
        default: true,
        showInDialog: true,
        workspaceRestricted: true,
        requiresRestart: true,
      }),
    }),
  },
  { sensitive: true },
);
