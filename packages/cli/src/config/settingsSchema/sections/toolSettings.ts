/*
 * Describes the settings for tools and tool servers, and holds the two functions that the table
 * needs to judge their values. `approvalStrictness` ranks approval modes so that a workspace can
 * only tighten them, and `anyServerHoldsSecret` tells whether a map of servers has to be kept from
 * web clients. Both stand below the tables that name them, which works because function
 * declarations are hoisted; as `const` arrows they would throw while the module loads.
 */
import type { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import { APPROVAL_MODES, readApprovalMode } from '@tarn-code/core/config/approvalMode';
import type { MCPServerConfig } from '@tarn-code/core/mcp/mcpServerConfig';
import {
  atNextStart,
  checkedByReader,
  choice,
  flag,
  list,
  map,
  mixed,
  number,
  onlyTo,
  section,
  text,
} from '../settingDefinition.ts';

/**
 * A workspace may tighten some of these and not touch others. `webSearch.enabled` ranks false as
 * 1, and true or a missing value as 0, so a project can switch the search off but not on.
 * `sandbox` and `sandboxImage` are never taken from a workspace file. `disabled` is a union, so a
 * scope can add names but not take away those of another.
 */
export const toolSettings = section('Tools', 'Which tools exist and what they may do unasked.', {
  approvalMode: choice<ApprovalMode, 'default'>(
    'Approval mode',
    'What the agent may do without asking.',
    // The names that the interface has for them everywhere.
    [
      { value: 'plan', label: 'plan mode' },
      { value: 'default', label: 'Ask permissions' },
      { value: 'auto-edit', label: 'auto-accept edits' },
      { value: 'auto', label: 'Auto mode' },
      { value: 'yolo', label: 'YOLO mode' },
    ],
    {
      default: 'default',
      strictness: approvalStrictness,
      showInDialog: true,
      requiresRestart: true,
      // What starts the session names the modes for a word that is none.
      accepts: checkedByReader,
    },
  ),
  sandbox: mixed<boolean | string>('Sandbox', 'Run in a container, or the command to start it.', {
    requiresRestart: true,
    workspaceRestricted: true,
    // An empty text passes, as only the type is looked at; null, numbers and objects are ignored
    // with a warning that uses the wording of `accepted`.
    accepts: value => ['boolean', 'string'].includes(typeof value),
    accepted: 'true, false or a command',
  }),
  sandboxImage: text('Sandbox image', 'The image of the container.', {
    requiresRestart: true,
    workspaceRestricted: true,
  }),
  disabled: list('Disabled tools', 'Tools that the model does not get.', {
    requiresRestart: true,
    mergeStrategy: 'union',
  }),
  eager: list(
    'Eager tools',
    'The only tools that the model sees from the start; it searches for the others.',
    atNextStart,
  ),
  webSearch: section('Web search', 'How the model searches the web.', {
    enabled: flag('Web search', 'Let the model search the web.', {
      requiresRestart: true,
      default: true,
      strictness: onlyTo(false, true),
    }),
    model: text('Search model', 'The model that searches.', atNextStart),
    webExtractor: flag('Read pages', 'Let the search read the pages that it finds.', atNextStart),
  }),
  shell: section('Shell', 'How commands run.', {
    defaultTimeoutMs: number('Time-out', 'Milliseconds that a command may take; 0 for no limit.', {
      default: 120_000,
      range: [0],
    }),
  }),
  useBuiltinRipgrep: flag('Built-in search', 'Search with the program that comes along.', {
    requiresRestart: true,
    default: true,
  }),
  workflows: flag('Workflows', 'Let the model run many agents by a script that it writes.', {
    requiresRestart: true,
    default: true,
  }),
  recordArtifact: flag(
    'Record artifacts',
    'Let the model list the files that it made for you.',
    atNextStart,
  ),
});

/** These stand beside the sections. */
export const toolAccessSettings = {
  coreTools: list('Core tools', 'The only tools that the model gets.', {
    requiresRestart: true,
    mergeStrategy: 'commonTools',
  }),
  excludeTools: list('Excluded tools', 'Tools or calls that are forbidden, such as "Bash(rm *)".', {
    mergeStrategy: 'union',
  }),
  mcpServers: map<MCPServerConfig>('MCP servers', 'Servers that bring further tools.', {
    secret: anyServerHoldsSecret,
    webShell: 'always',
  }),
} as const;

/**
 * The two lists merge in opposite ways, and both can only narrow the choice. If one scope allows a
 * and b and another b and c, only b is left, whereas excluded names add up.
 */
export const mcpSettings = section('MCP', 'Which tool servers may be used.', {
  allowed: list('Allowed servers', 'Only these servers are used.', {
    mergeStrategy: 'commonNames',
  }),
  excluded: list('Excluded servers', 'These servers are not used.', { mergeStrategy: 'union' }),
});

/** A word that is no mode makes a session start in the default mode, so it ranks like that. */
function approvalStrictness(value: unknown): number {
  // A higher number is stricter, so this relies on `APPROVAL_MODES` running from the strictest
  // mode to the loosest: index 1 gives -1, which outranks the -3 of index 3.
  return -APPROVAL_MODES.indexOf(readApprovalMode(value) ?? 'default');
}

function anyServerHoldsSecret(servers: unknown): boolean {
  // `typeof null` is "object", and `Object.values(null)` would throw, hence the second test.
  if (typeof servers !== 'object' || servers === null) return false;
  // The mere presence of a key counts, whatever it holds: `{ a: { env: {} } }` gives true. The
  // guards come first because `in` throws on a text or a number.
  return Object.values(servers).some(
    server =>
      typeof server === 'object' &&
      server !== null &&
      ('env' in server || 'headers' in server || 'oauth' in server),
  );
}
