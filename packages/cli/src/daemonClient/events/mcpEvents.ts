/*
 * Turns news about tool servers into workspace events and exports them as a table that
 * `normalizeDaemonEvent` merges into its own. Plain payloads are described by their fields alone,
 * while changes of a server and refused batches have normalizers of their own. Whatever doesn't
 * fit ends as a diagnostic, not as an exception.
 */
import { WORKSPACE_EVENTS } from '@tarn-code/acp-bridge/events/eventTypes';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import type { UiEventBase } from './baseFields.ts';
import { fallbackDebug, type Normalize, shapedEvent } from './shapedEvents.ts';
import { isName, isNumber, isOneOf, pickShaped } from './shapes.ts';

/**
 * An action outside this list, such as `restart`, makes the whole event malformed.
 */
const isAction = isOneOf(
  'added',
  'removed',
  'approve',
  'enable',
  'disable',
  'authenticate',
  'clear-auth',
);

interface McpServerChangedEvent extends UiEventBase {
  type: 'workspace.mcp.server_changed';
  serverName: string;
  action: string;
}

/** Servers that come and go are named in another way than those that somebody manages. */
const serverChanged =
  (fixedAction?: 'added' | 'removed'): Normalize<McpServerChangedEvent> =>
  (event, base) => {
    // With a fixed action the payload's own `action` is ignored: `{ name: 'n', action: 'x' }` from
    // the added event gives `added`.
    const serverName = readText(event.data, fixedAction ? 'name' : 'serverName');
    const action = fixedAction ?? readText(event.data, 'action');
    return serverName && isAction(action)
      ? [{ ...base, type: 'workspace.mcp.server_changed', serverName, action }]
      : fallbackDebug(event, base, `malformed ${event.type} payload`);
  };

interface McpChildRefusedEvent extends UiEventBase {
  type: 'workspace.mcp.child_refused';
  refusedServers: { name: string; transport: string; reason: string }[];
  budget: number;
  liveCount: number;
  reservedCount: number;
}

const normalizeMcpChildRefused: Normalize<McpChildRefusedEvent> = (event, base) => {
  const { data } = event;
  if (!isRecord(data)) return fallbackDebug(event, base, 'non-object payload');
  // Anything but a list counts as an empty one, which the last check then refuses.
  const given = Array.isArray(data['refusedServers']) ? data['refusedServers'] : [];
  const server = { name: isName, transport: isName, reason: isOneOf('budget_exhausted') };
  // A server that doesn't fit is dropped alone, and fields not named in `server` are cut off. Of
  // two entries where the second has only a name, the first remains.
  const refusedServers = given.flatMap(each => pickShaped(each, server) ?? []);
  const counts = pickShaped(data, {
    budget: isNumber,
    liveCount: isNumber,
    reservedCount: isNumber,
  });
  // One usable server is enough, but all three counts must be there, since a refusal can't be
  // explained without them.
  return counts && refusedServers.length > 0
    ? [{ ...base, type: 'workspace.mcp.child_refused', refusedServers, ...counts }]
    : fallbackDebug(event, base, 'malformed mcp_child_refused_batch payload');
};

/** What becomes of the tool servers of a project. */
export const mcpEvents = {
  [WORKSPACE_EVENTS.mcpBudgetWarning]: shapedEvent('workspace.mcp.budget_warning', {
    liveCount: isNumber,
    reservedCount: isNumber,
    budget: isNumber,
    thresholdRatio: isNumber,
    mode: isOneOf('warn', 'enforce'),
  }),
  [WORKSPACE_EVENTS.mcpChildRefusedBatch]: normalizeMcpChildRefused,
  [WORKSPACE_EVENTS.mcpServerRestarted]: shapedEvent('workspace.mcp.server_restarted', {
    serverName: isName,
    durationMs: isNumber,
  }),
  [WORKSPACE_EVENTS.mcpServerRestartRefused]: shapedEvent('workspace.mcp.server_restart_refused', {
    serverName: isName,
    reason: isName,
  }),
  [WORKSPACE_EVENTS.mcpServerAdded]: serverChanged('added'),
  [WORKSPACE_EVENTS.mcpServerRemoved]: serverChanged('removed'),
  [WORKSPACE_EVENTS.mcpServerManaged]: serverChanged(),
};
