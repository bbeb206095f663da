import { basename } from 'node:path';
import type { ChannelEnvelope } from '../inbound/envelope.ts';
import { sanitizeQuotedText } from '../text/guards.ts';
import type { ChannelCommand, CommandHost } from './commandTable.ts';

const refusal = 'Only authorized members can view this shared session.';

export const WHO_STATUS_COMMANDS: readonly ChannelCommand[] = [
  {
    name: 'who',
    description: 'who the agent is here, and who shares this conversation',
    refusal,
    run(host, envelope) {
      const { identity = {}, memoryScope = {}, cwd } = host.config;
      const quote = (text = host.name) => sanitizeQuotedText(text, 128);
      return [
        `Channel: ${host.name}`,
        `Identity: ${quote(identity.displayName)}`,
        `Memory: ${quote(memoryScope.namespace)}`,
        // Members of a group read it, and the whole path is none of their business.
        `Workspace: ${basename(cwd)}`,
        `Session: ${describeSession(host, envelope)}${describeSharing(host, envelope)}`,
      ].join('\n');
    },
  },
  {
    name: 'status',
    description: 'whether a conversation is open',
    refusal,
    run(host, envelope) {
      const { senderPolicy, identity = {}, memoryScope = {} } = host.config;
      return [
        `Session: ${describeSession(host, envelope)}`,
        `Access: ${senderPolicy}`,
        `Channel: ${host.name}`,
        `Identity: ${sanitizeQuotedText(identity.id ?? host.name, 128)}`,
        `Memory: ${memoryScope.mode ?? 'metadata-only'}`,
      ].join('\n');
    },
  },
];

function describeSession(host: CommandHost, envelope: ChannelEnvelope): 'active' | 'none' {
  return host.getSessionId(envelope) === undefined ? 'none' : 'active';
}

function describeSharing(host: CommandHost, envelope: ChannelEnvelope): string {
  if (host.config.sessionScope === 'single') return ' (shared channel-wide)';
  if (!envelope.isGroup) return '';
  return host.isSharedSession(envelope) ? ' (shared by this group)' : ' (private to you)';
}
