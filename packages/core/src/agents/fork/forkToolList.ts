/** Gives what is wrong with the tools that a fork is to be allowed. */
export function validateForkToolList(tools: unknown): string | undefined {
  const isList = Array.isArray(tools) && tools.every(isCleanName);
  if (!isList) return 'must be an array of non-empty tool names without surrounding whitespace';
  if (tools.includes('*')) {
    return 'does not accept "*"; omit it to allow every otherwise-executable inherited tool';
  }
  if (tools.every(name => !name.includes('*') || name === 'mcp__*' || PATTERN.test(name))) {
    return undefined;
  }
  return 'wildcard entries must be "mcp__*" or a trailing MCP tool-prefix pattern such as "mcp__github__read_*"';
}

/** The name of a server, and the beginning of those of its tools. */
const PATTERN = /^mcp__(?=[^*]*\*$)[^*]+?__/;

function isCleanName(name: unknown): name is string {
  return typeof name === 'string' && name !== '' && name.trim() === name;
}
