/*
 * Turns a request for permission into a block and later writes the outcome into it.
 * `permissionBlockByRequestId` links the two events: the request enters its block there, and the
 * outcome is looked up by the same id. An outcome for which no block can be found changes nothing.
 */
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { getFirstString } from '../events/accessors.ts';
import type { PermissionRequestEvent, PermissionResolvedEvent } from '../events/uiEvents.ts';
import { createToolPreview } from '../previews/toolPreviews.ts';
import type { TranscriptDraft } from './copyOnWrite.ts';
import { clearActiveText } from './textStreams.ts';
import { type PermissionToolIdentity, TRIMMED_PERMISSION_BLOCK_ID } from './transcriptState.ts';

export function applyPermissionRequest(
  draft: TranscriptDraft,
  event: PermissionRequestEvent,
): void {
  const { requestId, title, options, toolCall } = event;
  // A client that joins late hears of the same question twice.
  if (draft.state.permissionBlockByRequestId.has(requestId)) return;
  const tool = getPermissionToolIdentity(toolCall);
  const preview = createToolPreview(readMember(toolCall, 'rawInput'), tool);
  const block = draft.append('permission', event, {
    requestId,
    title,
    options,
    tool,
    ...(toolCall !== undefined && { toolCall }),
    ...(preview && { preview }),
  });
  // Without this entry a repeated request would add a second block, and the outcome would find
  // none.
  draft.map('permissionBlockByRequestId').set(requestId, block.id);
  clearActiveText(draft);
}

export function resolvePermissionBlock(
  draft: TranscriptDraft,
  event: PermissionResolvedEvent,
): void {
  const { requestId, outcome, eventId } = event;
  const blockId = draft.state.permissionBlockByRequestId.get(requestId);
  // The marker means that the block was trimmed; a late outcome must not bring it back.
  if (blockId === undefined || blockId === TRIMMED_PERMISSION_BLOCK_ID) return;
  const block = draft.findBlock(blockId);
  if (block?.kind !== 'permission') return;
  // The block takes over the event id of the outcome, if there is one, so in the order by event
  // ids it moves to where it was resolved.
  draft.update(block, { resolved: outcome, ...(eventId !== undefined && { eventId }) });
}

/** Which call the question is about. */
export function getPermissionToolIdentity(toolCall: unknown): PermissionToolIdentity {
  const toolCallId = getFirstString(toolCall, ['toolCallId', 'id']);
  const toolName =
    readText(readMember(toolCall, '_meta'), 'toolName') ||
    getFirstString(toolCall, ['toolName', 'name']);
  const toolKind = readText(toolCall, 'kind');
  // What is missing or empty is left out, so a call that tells nothing gives `{}`. A `toolName`
  // under `_meta` goes before the names in the call itself.
  return {
    ...(toolCallId && { toolCallId }),
    ...(toolName && { toolName }),
    ...(toolKind && { toolKind }),
  };
}
