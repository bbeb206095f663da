/**
 * What the members of a chat allow for good counts in their own session, as long as there is one. The settings are
 * those of the machine's owner, and his other sessions go by them.
 */
import { getSessionConfig } from '../config/derivedConfig.ts';
import type { SessionValues } from '../config/values.ts';
import type { ChatRecord } from '../sessions/records/chatRecord.ts';
import { worksForChat } from '../sessions/worksForChat.ts';
import { readText } from '../utils/json/members.ts';
import type { PermissionManager } from './permissionManager.ts';

interface ChatRuleHost extends Pick<SessionValues, 'getSessionSourceType'> {
  getPermissionManager(): Pick<PermissionManager, 'addSessionRule'> | undefined;
  getChatRecordingService(): { recordChatRule(rule: string): void } | undefined;
}

/** Agents ask for the session in which they work, and the answer holds there, too. */
export function keepChatRules(config: ChatRuleHost, rules: readonly string[]): void {
  const session = getSessionConfig(config);
  for (const rule of rules) {
    for (const manager of new Set([session, config].map(it => it.getPermissionManager()))) {
      manager?.addSessionRule(rule, 'allow');
    }
    session.getChatRecordingService()?.recordChatRule(rule);
  }
}

/** For a session that is opened again. A copy that the owner has made for himself has none of them. */
export function restoreChatRules(config: ChatRuleHost, records: readonly ChatRecord[]): void {
  if (!worksForChat(config)) return;
  for (const { subtype, systemPayload } of records) {
    const rule = subtype === 'chat_rule' ? readText(systemPayload, 'rule') : undefined;
    if (rule) config.getPermissionManager()?.addSessionRule(rule, 'allow');
  }
}
