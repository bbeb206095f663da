/** A subagent that clients open like a session has an id made of that of its session and its own. */
import { isValidSessionId } from '@tarn-code/core/sessions/sessionId';

export const MAX_VIRTUAL_SESSION_ID_PART_LENGTH = 256;
const MAX_VIRTUAL_SESSION_ID_LENGTH = 768;
const PREFIX = 'subagent-';

export interface VirtualSession {
  parentSessionId: string;
  agentId: string;
}

export function createVirtualSubagentSessionId(parentSessionId: string, agentId: string): string {
  if (!isValidSessionId(parentSessionId) || !isValidVirtualAgentId(agentId)) {
    throw new Error('Virtual subagent session ids require valid id parts');
  }
  const id = `${PREFIX}${encodePart(parentSessionId)}.${encodePart(agentId)}`;
  if (id.length <= MAX_VIRTUAL_SESSION_ID_LENGTH) return id;
  throw new Error(
    `Virtual subagent session id exceeds ${MAX_VIRTUAL_SESSION_ID_LENGTH} characters`,
  );
}

/** Nothing for the id of a real session. */
export function parseVirtualSubagentSessionId(sessionId: string): VirtualSession | undefined {
  if (!sessionId.startsWith(PREFIX) || sessionId.length > MAX_VIRTUAL_SESSION_ID_LENGTH) {
    return undefined;
  }
  const parts = sessionId.slice(PREFIX.length).split('.');
  const [parentSessionId = '', agentId = ''] = parts.map(decodePart);
  // Each subagent has one id only.
  const isCanonical =
    parts.length === 2 &&
    [parentSessionId, agentId].every((text, at) => encodePart(text) === parts[at]);
  const isValid = isValidSessionId(parentSessionId) && isValidVirtualAgentId(agentId);
  return isCanonical && isValid ? { parentSessionId, agentId } : undefined;
}

/** It becomes a part of the names of files. */
export function isValidVirtualAgentId(id: string): boolean {
  return id !== '' && !/[/\\\x00-\x1f]/.test(id) && id.length <= MAX_VIRTUAL_SESSION_ID_PART_LENGTH;
}

function encodePart(text: string): string {
  return Buffer.from(text).toString('base64url');
}

function decodePart(part: string): string {
  return Buffer.from(part, 'base64url').toString('utf8');
}
