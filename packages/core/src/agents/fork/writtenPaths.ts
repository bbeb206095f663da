/** The texts among the arguments of a call that name files, whatever the tool calls them. */
export function extractFilePathsFromArgs(args: unknown): string[] {
  const paths = new Set<string>();
  const walk = (value: unknown, key = ''): void => {
    if (typeof value === 'string') {
      if (/path|file|target/i.test(key)) paths.add(value);
    } else if (Array.isArray(value)) {
      for (const item of value) walk(item, key);
    } else if (typeof value === 'object' && value !== null) {
      for (const [name, member] of Object.entries(value)) walk(member, name);
    }
  };
  walk(args);
  return [...paths];
}
