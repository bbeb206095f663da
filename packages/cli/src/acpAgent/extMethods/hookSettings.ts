import { SETTINGS_EXT_METHODS } from '@tarn-code/acp-bridge/protocol/extMethods';
import type { ExtensionRecord } from '@tarn-code/core/extensions/extensionRecord';
import { validateHookConfig } from '@tarn-code/core/hooks/hookConfig';
import { HOOK_EVENT_NAMES, type HookEventName } from '@tarn-code/core/hooks/hookTypes';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { redactUrlCredentials } from '@tarn-code/core/utils/network/redactUrl';
import {
  redactRecord,
  restoreAddress,
  restoreSecretRecord,
} from '../../config/mcpServers/redactedSecrets.ts';
import { invalidParams } from '../requestErrors.ts';
import type { TarnAgent } from '../tarnAgent.ts';
import type { ExtHandlers, ExtParams } from './extHandler.ts';
import { readChoice, readFolder, readRecord } from './requestFields.ts';
import { openSettings, readScope, readSources, SCOPES, type ScopeName } from './settingsScopes.ts';

type Fields = Record<string, unknown>;

export interface HookDefinition {
  hooks: Fields[];
  matcher?: string;
  sequential?: boolean;
}

export const HOOK_SETTINGS_HANDLERS: ExtHandlers = {
  [SETTINGS_EXT_METHODS.hooksList]: async (agent, params) => {
    const own = readSources(openSettings(params)).flatMap(({ scope, source }) =>
      readHooks(source, scope),
    );
    const extensions = await listExtensions(agent, readFolder(params));
    return {
      hooks: [
        ...own,
        ...extensions.flatMap(({ name, hooks }) => readHooks({ hooks }, 'extension', name)),
      ],
    };
  },
  async [SETTINGS_EXT_METHODS.hooksWrite](_agent, params) {
    const place = openPlace(params);
    const { list, index, event } = place;
    const given = normalizeHookDefinition(params['hook'], event);
    const stored = index === undefined ? undefined : list[index];
    const hook = restoreRedactedHookSecrets(given, stored);
    const changed = index === undefined ? [...list, hook] : list.with(index, hook);
    place.save(changed);
    return { event, index: index ?? list.length, hook: redactDefinition(hook) };
  },
  async [SETTINGS_EXT_METHODS.hooksRemove](_agent, params) {
    const place = openPlace(params);
    if (place.index === undefined) throw invalidParams('Missing index');
    place.save(place.list.toSpliced(place.index, 1));
    return { removed: true };
  },
};

/** A screen for settings shows theirs before there is any session. */
async function listExtensions(
  { sessions, config }: TarnAgent,
  folder: string,
): Promise<readonly ExtensionRecord[]> {
  const [session] = sessions.values();
  if (session) return session.config.getActiveExtensions();
  if (config.isSafeMode() || config.getBareMode()) return [];
  const { ExtensionManager } = await import('@tarn-code/core/extensions/extensionManager');
  const manager = new ExtensionManager({ getWorkspaceDir: () => folder, session: config });
  await manager.refreshCache();
  return manager.getLoadedExtensions().filter(({ isActive }) => isActive);
}

/** The list of an event in one settings file, and the place in it that the client means. */
function openPlace(params: ExtParams) {
  const settings = openSettings(params);
  const scope = SCOPES[readScope(params, settings)];
  const event = readChoice(params['event'], 'event', HOOK_EVENT_NAMES);
  const { hooks } = settings.forScope(scope).originalSettings;
  const present: unknown = isRecord(hooks) ? hooks[event] : undefined;
  const list: unknown[] = Array.isArray(present) ? present : [];
  const { index } = params;
  if (index !== undefined && !(Number.isInteger(index) && Number(index) in list)) {
    throw invalidParams(`There is no hook ${String(index)} for ${event}`);
  }
  return {
    event,
    list,
    index: index === undefined ? undefined : Number(index),
    save: (changed: readonly unknown[]) =>
      settings.setValue(
        scope,
        `hooks.${event}`,
        changed.length > 0 ? changed : undefined,
        undefined,
        { throwOnWriteFailure: true },
      ),
  };
}

/** In the order of the events. One that can't be read leaves its number unused. */
export function readHooks(
  { hooks }: { hooks?: unknown },
  scope: ScopeName | 'extension',
  extensionName?: string,
): object[] {
  if (!isRecord(hooks)) return [];
  return HOOK_EVENT_NAMES.flatMap(event => {
    const list = hooks[event];
    return (Array.isArray(list) ? list : []).flatMap((each: unknown, index) => {
      try {
        const hook = redactDefinition(normalizeHookDefinition(each, event));
        return { event, scope, index, hook, ...(extensionName && { extensionName }) };
      } catch (error) {
        logger.warn(
          `Skipping malformed hook entry [${scope}:${event}:${index}]:`,
          getErrorMessage(error),
        );
        return [];
      }
    });
  });
}

export function normalizeHookDefinition(value: unknown, event: HookEventName): HookDefinition {
  const { hooks, matcher, sequential } = readRecord(value, 'hook');
  if (!Array.isArray(hooks) || hooks.length === 0) {
    throw invalidParams('Hook definition requires at least one hook');
  }
  const isValid = hooks.every(
    hook =>
      isRecord(hook) && hook['type'] !== 'function' && validateHookConfig(hook, event, 'form'),
  );
  if (!isValid) throw invalidParams(`Invalid hook for ${event}: its type or its action is missing`);
  return {
    hooks,
    ...(typeof matcher === 'string' && { matcher }),
    ...(typeof sequential === 'boolean' && { sequential }),
  };
}

function redactDefinition(definition: HookDefinition): HookDefinition {
  return { ...definition, hooks: definition.hooks.map(redactHookSecrets) };
}

export function redactHookSecrets(hook: Fields): Fields {
  return {
    ...hook,
    ...Object.fromEntries(
      SECRET_FIELDS.flatMap(name => (name in hook ? [[name, hide(hook[name])]] : [])),
    ),
    ...(typeof hook['url'] === 'string' && { url: redactUrlCredentials(hook['url']) }),
  };
}

const SECRET_FIELDS = ['env', 'headers'] as const;

/** Whatever somebody has written there by hand, in whatever form. */
function hide(value: unknown): unknown {
  return isRecord(value) ? redactRecord(value) : undefined;
}

/**
 * Each hook gets the secrets of the stored one that does the same. By their places, a secret could end
 * up with another host once a hook was taken out.
 */
export function restoreRedactedHookSecrets(given: HookDefinition, stored: unknown): HookDefinition {
  const before = isRecord(stored) && Array.isArray(stored['hooks']) ? stored['hooks'] : [];
  const left = before.filter(isRecord);
  const hooks = given.hooks.map(hook => {
    const place = left.findIndex(each => getAction(each) === getAction(hook));
    const [match = {}] = place < 0 ? [] : left.splice(place, 1);
    const restored: Fields = { ...hook };
    for (const name of SECRET_FIELDS) {
      const secrets = hook[name];
      const known = match[name];
      if (!isRecord(secrets)) continue;
      restored[name] = restoreSecretRecord(secrets, isRecord(known) ? known : {});
    }
    if (typeof hook['url'] === 'string')
      restored['url'] = restoreAddress(hook['url'], match['url']);
    return restored;
  });
  return { ...given, hooks };
}

function getAction({ type, command, url, prompt }: Fields): string {
  const address = typeof url === 'string' ? redactUrlCredentials(url) : undefined;
  return JSON.stringify([type, command ?? address ?? prompt]);
}

const logger = createDebugLogger('ACP');
