/** Turns what is written for Claude Code into the form of this system. */

/** Takes anything, and never fails: whoever uses the result checks it. */
export function normalizeClaudeMcpServer(entry: Record<string, unknown>): Record<string, unknown> {
  const { type, url, ...rest } = entry;
  const keptType = type === 'sdk' ? { type } : {};
  if (entry['command'] || entry['httpUrl'] || entry['tcp']) {
    return { ...rest, ...(url === undefined ? {} : { url }), ...keptType };
  }
  if (typeof url !== 'string') return entry;
  return { ...rest, ...keptType, ...(type === 'http' ? { httpUrl: url } : { url }) };
}
