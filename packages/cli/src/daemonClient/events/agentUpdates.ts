// What the agent tells while it works, as the Agent Client Protocol has it, with our own `_meta`.
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { getNumber } from './accessors.ts';
import { getSessionUpdatePayload, type UiEventBase } from './baseFields.ts';
import { normalizePlanUpdate } from './planUpdates.ts';
import { fallbackDebug, type Normalize } from './shapedEvents.ts';
import { isName, isShaped } from './shapes.ts';
import type { DaemonUiEvent, TextDeltaEvent, TokenUsage, ToolUpdateEvent } from './uiEvents.ts';

/**
 * The payload may come bare or under `update`; both end here as the same record, and its
 * `sessionUpdate` text picks the branch.
 */
export const normalizeSessionUpdate: Normalize<DaemonUiEvent> = (event, base) => {
  const update = getSessionUpdatePayload(event.data);
  const kind = readText(update, 'sessionUpdate');
  switch (kind) {
    case 'user_message_chunk':
      return normalizeMessage(update, base, 'user.text.delta');
    case 'agent_message_chunk':
      return normalizeMessage(update, base, 'assistant.text.delta');
    case 'agent_thought_chunk':
      return normalizeMessage(update, base, 'thought.text.delta');
    case 'tool_call':
    case 'tool_call_update':
      // `normalizeToolCall` answers undefined only for a call it can't name, and `??` turns just
      // that into a diagnostic.
      return normalizeToolCall(update, base) ?? fallbackDebug(event, base, `malformed ${kind}`);
    case 'plan':
      return [normalizePlanUpdate(update, base)];
    case 'shell_output':
    case 'tool_output':
      return normalizeShellOutput(update, base);
    case undefined:
      return fallbackDebug(event, base, 'session_update without a kind');
    default:
      // A kind that has no case above is passed on whole as a fact, so it reaches the caller
      // instead of getting lost.
      return [{ ...base, type: 'session.fact', fact: kind, data: update }];
  }
};

function normalizeMessage(
  update: unknown,
  base: UiEventBase,
  type: TextDeltaEvent['type'],
): DaemonUiEvent[] {
  const meta = readMember(update, '_meta');
  const parentToolCallId = readText(meta, 'parentToolCallId');
  const parent = parentToolCallId ? { parentToolCallId } : {};
  // Figures are looked for before any text, because a chunk that has them becomes a single usage
  // event and none of the branches below may run.
  const usage = extractAssistantUsage(update);
  // The text beside it is empty.
  if (usage) return [{ ...base, type: 'assistant.usage', usage, ...parent }];

  const content = readMember(update, 'content');
  const ownMeta = isRecord(meta) ? { meta } : {};
  const text = readText(content, 'text');
  // Content without a text, such as a picture, is handed on whole if it names its `type`.
  // Otherwise the chunk gives an empty list and not a diagnostic.
  if (text === undefined) {
    return isShaped({ type: isName })(content)
      ? [{ ...base, type: 'user.attachment', attachment: content, ...ownMeta }]
      : [];
  }
  // This must stand before the last return, or output of the user's own shell would be drawn as a
  // message of the given `type`.
  if (readText(meta, 'source') === 'user-shell') return [{ ...base, type: 'shell.output', text }];
  return text ? [{ ...base, type, text, ...parent, ...ownMeta }] : [];
}

function normalizeToolCall(update: unknown, base: UiEventBase): DaemonUiEvent[] | undefined {
  const toolCallId = readText(update, 'toolCallId');
  if (!toolCallId || !isRecord(update)) return undefined;
  const meta = readMember(update, '_meta');
  // Only a real `true` counts, not the text. A discarded call needs nothing but its id, so the
  // other fields are not read.
  if (readMember(meta, 'preparationDiscarded') === true) {
    return [{ ...base, type: 'tool.discarded', toolCallId }];
  }
  const toolName = readText(meta, 'toolName');
  const texts = {
    status: readText(update, 'status'),
    title: readText(update, 'title'),
    toolName,
    toolKind: readText(update, 'kind'),
    parentToolCallId: readText(meta, 'parentToolCallId'),
    progress: readText(meta, 'shellProgress'),
  };
  const given: Partial<ToolUpdateEvent> = {};
  // These may hold any JSON, so they are tested against undefined and not for truth: null, 0 or an
  // empty list is still news and is kept.
  for (const name of ['content', 'locations', 'rawInput', 'rawOutput'] as const) {
    if (update[name] !== undefined) given[name] = update[name];
  }
  const a2uiCommands = readMember(meta, 'a2uiCommands');
  if (a2uiCommands !== undefined) given.a2uiCommands = a2uiCommands;
  // Texts that are missing or empty are left out altogether, so a later update that is silent
  // about the title carries no `title` key.
  const named = Object.entries(texts).filter(([, text]) => text);
  return [
    {
      ...base,
      type: 'tool.update',
      toolCallId,
      ...Object.fromEntries(named),
      ...given,
      ...extractToolProvenance({ ...update, ...(isRecord(meta) && meta) }, toolName),
    },
  ];
}

/**
 * The text may lie beside the kind or inside `content`; the outer one wins. Without a text there
 * is no event.
 */
function normalizeShellOutput(update: unknown, base: UiEventBase): DaemonUiEvent[] {
  const text = readText(update, 'text') ?? readText(readMember(update, 'content'), 'text');
  const stream = readText(update, 'stream');
  return text ? [{ ...base, type: 'shell.output', text, ...(stream && { stream }) }] : [];
}

/** Where a tool comes from. Agents that don't say it are known by the tool's name: `mcp__github__search`. */
export function extractToolProvenance(
  update: unknown,
  toolName = '',
): Pick<ToolUpdateEvent, 'provenance' | 'serverId'> {
  // What the agent says outright goes before the name of the tool. The caller spreads `_meta` over
  // the update, so a provenance in `_meta` wins over one beside it.
  const provenance = readText(update, 'provenance');
  if (provenance === 'mcp') {
    const serverId = readText(update, 'serverId');
    return { provenance, ...(serverId && { serverId }) };
  }
  if (provenance === 'builtin' || provenance === 'subagent') return { provenance };
  // The server is what stands between `mcp__` and the next double underscore: `mcp__my_srv__run`
  // gives `my_srv`. A name with no second double underscore, like `mcp__github`, gives no
  // provenance, and the lookahead refuses an empty server name as in `mcp____run`.
  const serverId = /^mcp__(?!__)(.+?)__/.exec(toolName)?.[1];
  return serverId ? { provenance: 'mcp', serverId } : {};
}

/**
 * One of the two counts is enough, and the other then becomes 0. Cached tokens are left out when
 * unknown, so a reader can tell that from a true 0.
 */
export function extractAssistantUsage(update: unknown): TokenUsage | undefined {
  const usage = readMember(readMember(update, '_meta'), 'usage');
  const inputTokens = getNumber(usage, 'inputTokens');
  const outputTokens = getNumber(usage, 'outputTokens');
  if (inputTokens === undefined && outputTokens === undefined) return undefined;
  const cachedTokens = getNumber(usage, 'cachedReadTokens');
  return {
    inputTokens: inputTokens ?? 0,
    outputTokens: outputTokens ?? 0,
    ...(cachedTokens !== undefined && { cachedTokens }),
  };
}
