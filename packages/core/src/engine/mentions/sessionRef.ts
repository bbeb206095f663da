import { isValidSessionId } from '../../sessions/sessionId.ts';
import { unescapePath } from '../../utils/paths/paths.ts';
import { SESSION_MENTION_PREFIX } from './mentionSyntax.ts';

export type SessionRef = { id: string } | { title: string };

/** The session that a mention names, or nothing when it names something else. */
export function parseSessionRef(pathName: string): SessionRef | undefined {
  if (!pathName.startsWith(SESSION_MENTION_PREFIX)) return undefined;
  const rest = pathName.slice(SESSION_MENTION_PREFIX.length).trim();
  const name = process.platform === 'win32' ? unescapePath(rest) : rest;
  if (!name) return undefined;
  return isValidSessionId(name) ? { id: name } : { title: name };
}
