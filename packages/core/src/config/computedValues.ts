import path from 'node:path';
import type { ExtensionRecord } from '../extensions/extensionRecord.ts';
import { createDebugLogger } from '../log/debugLogger.ts';
import type { Config } from './config.ts';
import { mayRunProjectCode } from './trustVerdict.ts';
import type { ShellExecutionConfig } from './valueTypes.ts';

export const debugLogger = createDebugLogger('CONFIG');

export function getTranscriptPath(config: Config): string {
  return path.join(config.getStorage().getProjectDir(), 'chats', `${config.getSessionId()}.jsonl`);
}

/** A live voice conversation has instructions of its own, on top of the session's. */
export function getAppendSystemPrompt(config: Config): string | undefined {
  const texts = [config.appendSystemPrompt, config.liveAppendSystemPrompt].filter(Boolean);
  return texts.length > 0 ? texts.join('\n\n') : undefined;
}

export function getMaxToolCallsPerTurn(config: Config): number {
  const limit = config.maxToolCallsPerTurn ?? DEFAULT_TOOL_CALLS_PER_TURN;
  // Other limits say -1 for none, so people write it here too.
  return limit > 0 ? limit : Number.POSITIVE_INFINITY;
}

/** The rules of the settings, then those that a host gave beside them. */
export function joinRules(rules: readonly string[], added: readonly string[]): readonly string[] {
  return added.length === 0 ? rules : [...new Set([...rules, ...added.filter(Boolean)])];
}

/** Trust in the folder that the session has moved to says nothing about the hooks it came with. */
export function getProjectHooks(config: Config): Record<string, unknown> | undefined {
  const isTrusted = config.readFolderTrust(config.settingsDir);
  return mayRunProjectCode(isTrusted) ? config.projectHooks : undefined;
}

/** Those that the user has not excluded by naming others. */
export function getExtensions(config: Config): ExtensionRecord[] {
  const wanted = config.overrideExtensions?.map(name => name.toLowerCase());
  const loaded = config.getExtensionManager()?.getLoadedExtensions() ?? [];
  return loaded.filter(({ name }) => !wanted || wanted.includes(name.toLowerCase()));
}

/** A pager without a value is given too: it brings back the platform's own. */
export function mergeShellSettings(
  current: ShellExecutionConfig,
  given: ShellExecutionConfig,
): ShellExecutionConfig {
  const values = Object.entries(given).filter(
    ([name, value]) => value !== undefined || name === 'pager',
  );
  return { ...current, ...Object.fromEntries(values) };
}

const DEFAULT_TOOL_CALLS_PER_TURN = 200;
