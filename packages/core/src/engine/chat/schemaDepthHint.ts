import type { ToolRegistry } from '../../tools/base/toolRegistry.ts';

/**
 * Providers refuse all tools together when the schema of one refers to itself, and don't say which
 * one it is. Gives a text that names the likely ones.
 */
export async function buildSchemaDepthHint(
  message: string,
  registry: Pick<ToolRegistry, 'warmAll' | 'getAllTools'> | undefined,
): Promise<string> {
  if (!registry || !SCHEMA_REFUSAL.test(message)) return '';
  await registry.warmAll();
  const names = registry
    .getAllTools()
    .filter(
      tool =>
        hasCycleInSchema(tool.schema.parametersJsonSchema) ||
        hasCycleInSchema(tool.parameterSchema),
    )
    .map(tool => ` - ${tool.displayName}\n`);
  if (names.length === 0) return '';
  return `\n\nThis error was probably caused by cyclic schema references in one of the following tools, try disabling them with excludeTools:\n\n${names.join('')}`;
}

const SCHEMA_REFUSAL =
  /schema[\s\S]{0,1000}(?:depth|too deep|nested)|(?:depth|nesting)[\s\S]{0,1000}schema|invalid[_ ]argument/i;

/** Whether following references from somewhere in the schema leads back to the same place. */
export function hasCycleInSchema(schema: unknown): boolean {
  const finished = new Set<unknown>();
  const visit = (node: unknown, path: ReadonlySet<unknown>): boolean => {
    if (typeof node !== 'object' || node === null || finished.has(node)) return false;
    if (path.has(node)) return true;
    const here = new Set(path).add(node);
    const reference = '$ref' in node ? followReference(schema, node.$ref) : undefined;
    const isCyclic = [...Object.values(node), reference].some(next => visit(next, here));
    finished.add(node);
    return isCyclic;
  };
  return visit(schema, new Set());
}

function followReference(schema: unknown, reference: unknown): unknown {
  if (typeof reference !== 'string' || !reference.startsWith('#')) return undefined;
  const steps = reference.slice(1).split('/').filter(Boolean);
  let node = schema;
  for (const step of steps) {
    const name = decodeURIComponent(step).replaceAll('~1', '/').replaceAll('~0', '~');
    node = typeof node === 'object' && node !== null ? Reflect.get(node, name) : undefined;
  }
  return node;
}
