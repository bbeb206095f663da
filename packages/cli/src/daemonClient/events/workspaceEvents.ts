/*
 * Turns the daemon's events about a whole project, such as memory, settings, tools and extensions,
 * into events for the screen. The table is keyed by the daemon's event names. Where members only
 * need a check, `shapedEvent` builds the entry; memory chooses between two shapes, and settings
 * and the GitHub setup fill in defaults. A payload that fails its required checks becomes a
 * diagnostic.
 */
import { WORKSPACE_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember } from '@tarn-code/core/utils/json/members';
import type { UiEventBase } from './baseFields.ts';
import { isDaemonSkillToggleMutation } from './payloadGuards.ts';
import { fallbackDebug, type Normalize, shapedEvent } from './shapedEvents.ts';
import {
  isAnything,
  isFlag,
  isListOf,
  isName,
  isNumber,
  isOneOf,
  isOptional,
  isText,
  pickShaped,
} from './shapes.ts';

const isMemoryScope = isOneOf('user', 'project');

/**
 * Two forms share one event type, and `scope` tells them apart. The table picks the form by scope
 * before any check, so a malformed managed payload isn't tried as a file, and an unknown scope
 * fails in `memoryFile`.
 */
const memoryTask = shapedEvent('workspace.memory.changed', {
  scope: isOneOf('managed'),
  source: isName,
  taskId: isName,
  touchedScopes: isListOf(isMemoryScope),
});
/**
 * `isNumber` takes any finite number, so a write of 0 bytes passes.
 */
const memoryFile = shapedEvent('workspace.memory.changed', {
  scope: isOneOf('workspace', 'global'),
  filePath: isName,
  mode: isOneOf('append', 'replace'),
  bytesWritten: isNumber,
});

/**
 * Derived from the results of both normalisers, so it includes the diagnostic and follows the
 * shapes when they change.
 */
type MemoryEvent = ReturnType<typeof memoryTask>[number] | ReturnType<typeof memoryFile>[number];

/**
 * Serves both for one changed setting and for a reload of all, which `key` tells apart.
 */
interface SettingsChangedEvent extends UiEventBase {
  type: 'workspace.settings.changed';
  /** With dots, or "settings_reloaded" for all of them. */
  key: string;
  scope: string;
  /**
   * The value of the one setting, or the whole payload after a reload.
   */
  value?: unknown;
  /**
   * A shallow copy, present only when the payload's mutation passes the guard for skill toggles.
   */
  mutation?: Readonly<Record<string, unknown>>;
}

const normalizeSettingsChanged: Normalize<SettingsChangedEvent> = (event, base) => {
  // `isAnything` accepts undefined too, so a change without a value is still good: `{ key: 'a.b'
  // }` passes, and `pickShaped` then leaves `value` out. A null value is kept.
  const fields = pickShaped(event.data, { key: isName, value: isAnything });
  if (!fields) return fallbackDebug(event, base, 'malformed settings_changed payload');
  // Scope and mutation are read outside the shape, so that a bad one costs only itself: scope
  // becomes "workspace" unless it is a text, and the mutation is left out.
  const scope = readMember(event.data, 'scope');
  const mutation = readMember(event.data, 'mutation');
  return [
    {
      ...base,
      type: 'workspace.settings.changed',
      ...fields,
      scope: isText(scope) ? scope : 'workspace',
      ...(isDaemonSkillToggleMutation(mutation) && { mutation: { ...mutation } }),
    },
  ];
};

/**
 * Checks only that the payload is a record, and hands on that same record as `value`. Consumers
 * have to check its members themselves.
 */
const normalizeSettingsReloaded: Normalize<SettingsChangedEvent> = (event, base) =>
  isRecord(event.data)
    ? [
        {
          ...base,
          type: 'workspace.settings.changed',
          key: 'settings_reloaded',
          scope: 'workspace',
          value: event.data,
        },
      ]
    : fallbackDebug(event, base, 'malformed settings_reloaded payload');

interface GithubSetupEvent extends UiEventBase {
  type: 'workspace.github.setup.completed';
  releaseTag: string;
  readmeUrl: string;
  secretsUrl?: string;
  workflows: unknown[];
  /**
   * Passed on unchecked, and undefined when the daemon sends none.
   */
  gitignore: unknown;
  warnings: string[];
}

const normalizeGithubSetupCompleted: Normalize<GithubSetupEvent> = (event, base) => {
  // Only these two members are required; without either of them the event becomes a diagnostic.
  const fields = pickShaped(event.data, { releaseTag: isName, readmeUrl: isName });
  if (!fields) return fallbackDebug(event, base, 'malformed github_setup_completed payload');
  // Optional members are read apart, so that a bad one doesn't spoil the event. What isn't a list
  // becomes an empty one. Warnings keep only their texts, so `['a', 3]` becomes `['a']`, while the
  // entries of `workflows` aren't checked.
  const [secretsUrl, workflows, warnings] = ['secretsUrl', 'workflows', 'warnings'].map(name =>
    readMember(event.data, name),
  );
  return [
    {
      ...base,
      type: 'workspace.github.setup.completed',
      ...fields,
      ...(isText(secretsUrl) && { secretsUrl }),
      workflows: Array.isArray(workflows) ? workflows : [],
      gitignore: readMember(event.data, 'gitignore'),
      warnings: Array.isArray(warnings) ? warnings.filter(isText) : [],
    },
  ];
};

/** What has changed for all sessions of a project, by the daemon's name of the event. */
export const workspaceEvents = {
  [WORKSPACE_EVENTS.memoryChanged]: ((event, base) =>
    readMember(event.data, 'scope') === 'managed'
      ? memoryTask(event, base)
      : memoryFile(event, base)) satisfies Normalize<MemoryEvent>,
  [WORKSPACE_EVENTS.agentChanged]: shapedEvent('workspace.agent.changed', {
    change: isOneOf('created', 'updated', 'deleted'),
    name: isName,
    level: isOneOf('project', 'user'),
  }),
  [WORKSPACE_EVENTS.toolToggled]: shapedEvent('workspace.tool.toggled', {
    toolName: isName,
    enabled: isFlag,
  }),
  [WORKSPACE_EVENTS.settingsChanged]: normalizeSettingsChanged,
  [WORKSPACE_EVENTS.settingsReloaded]: normalizeSettingsReloaded,
  [WORKSPACE_EVENTS.initialized]: shapedEvent('workspace.initialized', {
    path: isName,
    action: isOneOf('created', 'overwrote', 'noop'),
  }),
  [WORKSPACE_EVENTS.trustChangeRequested]: shapedEvent(
    'workspace.trust.change.requested',
    { workspaceCwd: isName, desiredState: isOneOf('trusted', 'untrusted') },
    { extras: { reason: isText }, reason: 'bad trust_change_requested payload' },
  ),
  [WORKSPACE_EVENTS.githubSetupCompleted]: normalizeGithubSetupCompleted,
  [WORKSPACE_EVENTS.gitStatusChanged]: shapedEvent(
    'workspace.git.changed',
    { workspaceCwd: isName, available: isFlag },
    { extras: { status: isRecord } },
  ),
  [WORKSPACE_EVENTS.extensionsChanged]: shapedEvent(
    'workspace.extensions.changed',
    {
      refreshed: isNumber,
      failed: isNumber,
      status: isOptional(
        isOneOf('installed', 'enabled', 'disabled', 'updated', 'uninstalled', 'failed'),
      ),
    },
    { extras: { source: isName, name: isName, version: isName, error: isName } },
  ),
};
