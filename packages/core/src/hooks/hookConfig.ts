import { createDebugLogger } from '../log/debugLogger.ts';
import { isRecord } from '../utils/json/isRecord.ts';
import { isFilledText } from '../utils/text/isFilledText.ts';
import type { HookConfig, HookEventName, HookSource } from './hookTypes.ts';

/** One hook with everything that decides when it runs. */
export interface HookRegistryEntry {
  config: HookConfig;
  source: HookSource;
  eventName: HookEventName;
  matcher?: string;
  sequential?: boolean;
  enabled: boolean;
  /** The kind of subagent that the hook belongs to. */
  agentScope?: string;
  /** The extension that has brought it. */
  extensionName?: string;
}

/** Keys of the `hooks` settings that say how hooks work, beside the names of events. */
export const HOOKS_CONFIG_FIELDS: readonly string[] = [
  'disableAll',
  'allowedHttpUrls',
  'allowPrivateNetwork',
];

/** Whether the hook can run. Settings may hold anything. */
export function validateHookConfig(
  hook: unknown,
  eventName: string,
  source: string,
  warnUser: (text: string) => void = () => {},
): hook is HookConfig {
  const fields = isRecord(hook) ? hook : {};
  const place = `${eventName} from ${source}`;
  const type = fields['type'];
  const fault =
    typeof type === 'string' && Object.hasOwn(CHECKS, type)
      ? CHECKS[type as HookConfig['type']](fields, place)
      : `Invalid hook ${place} type: ${type}`;
  if (!fault) return true;
  log.warn(fault);
  // It may have been meant as a guard.
  warnUser(`${fault}. Skipping.`);
  return false;
}

type Check = (fields: Record<string, unknown>, place: string) => string | undefined;

const CHECKS: Readonly<Record<HookConfig['type'], Check>> = {
  command: ({ command }, place) =>
    isFilledText(command) ? undefined : `Command hook ${place} missing command field`,
  http: ({ url }, place) =>
    isFilledText(url) ? undefined : `HTTP hook ${place} missing url field`,
  function: ({ callback }, place) =>
    typeof callback === 'function'
      ? undefined
      : `Function hook ${place} missing or invalid callback`,
  prompt: ({ prompt }, place) =>
    isFilledText(prompt) ? undefined : `Prompt hook ${place} missing prompt field`,
};

/** Two entries with the same identity count as the same hook. */
export function getHookIdentity({ config }: Pick<HookRegistryEntry, 'config'>): string {
  if (config.name) return config.name;
  switch (config.type) {
    case 'command':
      return config.command || 'unknown-command';
    case 'http':
      return config.url || 'unknown-url';
    case 'function':
      return config.id || 'unknown-function';
    case 'prompt':
      return config.prompt || 'prompt-hook';
    default:
      return 'unknown-hook';
  }
}

const log = createDebugLogger('HOOKS');
