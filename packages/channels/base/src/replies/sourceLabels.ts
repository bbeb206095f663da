import { sanitizeSenderName } from '../text/guards.ts';

export interface LabelledReply {
  taskName: string;
  isGroup: boolean | undefined;
  senderId: string;
  senderName?: string | undefined;
}

/** Tells whose task an answer belongs to: "[Ann · deploy]" in a group, else "[deploy]". */
export function createSourceLabel({
  taskName,
  isGroup = true,
  senderId,
  senderName = '',
}: LabelledReply): string {
  if (!isGroup) return `[${taskName}]`;
  const names = [senderName, senderId].map(sanitizeSenderName);
  return `[${names.find(name => name !== 'unknown') ?? 'unknown'} · ${taskName}]`;
}
