import type { ChannelConfig } from '../config/channelConfig.ts';
import type { SessionTarget } from '../routing/sessionTarget.ts';

type Settings = Pick<ChannelConfig, 'sessionScope' | 'allowedUsers'>;

/** Whether several people talk in the conversation. */
export function isSharedSession(
  { sessionScope }: Pick<Settings, 'sessionScope'>,
  { isGroup }: Pick<SessionTarget, 'isGroup'>,
): boolean {
  return sessionScope === 'single' || (sessionScope !== 'user' && isGroup === true);
}

/** Whether the member may stop, end or change what others share with him. */
export function isAuthorizedForSharedSession(
  settings: Settings,
  target: Pick<SessionTarget, 'senderId' | 'isGroup'>,
): boolean {
  const { allowedUsers } = settings;
  if (allowedUsers.length === 0 || !isSharedSession(settings, target)) return true;
  return allowedUsers.includes(target.senderId);
}
