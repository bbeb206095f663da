/*
 * Stores, lists, reads and removes the attachments of a session. Each call resolves the session,
 * and `requireStore` then yields its store or throws a 501 error. Storing alone runs as a session
 * operation; the other three go straight to the store and return its promise.
 */
import type { SessionAttachmentReference } from '../../attachments/attachmentReferences.ts';
import type { SessionAttachmentStore } from '../../attachments/sessionAttachmentStore.ts';
import { ServeError } from '../../errors/serveErrors.ts';
import { type BridgeState, type ClientContext, requireSession } from '../bridgeState.ts';
import { runSessionOperation } from './askSession.ts';
import type { SessionEntry } from './sessionEntries.ts';

/** Nobody closes the session while a file is on its way into it. */
export function storeSessionAttachment(
  state: BridgeState,
  sessionId: string,
  { bytes, mimeType, name }: { bytes: Buffer; mimeType: string; name: string },
  context?: ClientContext,
): Promise<SessionAttachmentReference> {
  const { entry } = requireSession(state, sessionId, context);
  // The store is looked up inside the operation, so a missing one fails there, after the session
  // itself has been found.
  return runSessionOperation(entry, () => requireStore(entry).store(bytes, mimeType, name));
}

export function listSessionAttachments(
  state: BridgeState,
  sessionId: string,
  context?: ClientContext,
): Promise<SessionAttachmentReference[]> {
  return requireStore(requireSession(state, sessionId, context).entry).list();
}

export function readSessionAttachment(
  state: BridgeState,
  sessionId: string,
  attachmentId: string,
  context?: ClientContext,
): Promise<{ data: Buffer; mimeType: string } | undefined> {
  // The result may be undefined, which is handed on as it is: the caller has to handle it.
  return requireStore(requireSession(state, sessionId, context).entry).read(attachmentId);
}

export function removeSessionAttachment(
  state: BridgeState,
  sessionId: string,
  attachmentId: string,
  context?: ClientContext,
): Promise<boolean> {
  return requireStore(requireSession(state, sessionId, context).entry).remove(attachmentId);
}

/**
 * The field is filled once, when the entry is created, and stays undefined if the daemon's
 * services offer no attachments.
 */
function requireStore({ attachments }: SessionEntry): SessionAttachmentStore {
  if (attachments) return attachments;
  throw new ServeError('This daemon keeps no attachments.', {
    status: 501,
    code: 'attachments_unavailable',
  });
}
