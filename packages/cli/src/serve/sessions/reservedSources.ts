/** For whom the daemon keeps a source of sessions to itself. */
export function isReservedSessionSource(sourceType: unknown): string | undefined {
  return typeof sourceType === 'string' ? RESERVED_SOURCES.get(sourceType) : undefined;
}

const RESERVED_SOURCES: ReadonlyMap<string, string> = new Map([
  ['standalone', 'standalone'],
  ['live_voice', 'Live Voice'],
]);
