/**
 * The session of a subagent has an id like "subagent-<session>.<agent>", both parts in Base64. It can be read like any
 * other, and takes no prompts. Gives the session that has started it.
 */
export function findParentSession(sessionId = ''): string | undefined {
  const part = /^subagent-([\w-]+)\./.exec(sessionId)?.[1];
  if (part === undefined) return undefined;
  try {
    return atob(part.replaceAll('-', '+').replaceAll('_', '/'));
  } catch {
    return undefined;
  }
}
