import { isRecord } from '../../utils/json/isRecord.ts';

/**
 * Careless models send remarks such as `reason`, for which the schema has no place, and empty values for
 * what they don't want to set. Takes these out. What may have a meaning stays: a wrong `cwd` must be told
 * and not ignored.
 */
export function dropNeedlessArguments(
  args: Record<string, unknown>,
  schema: Record<string, unknown>,
): void {
  const properties = isRecord(schema['properties']) ? schema['properties'] : {};
  const required = Array.isArray(schema['required']) ? schema['required'] : [];
  for (const [name, value] of Object.entries(args)) {
    if (required.includes(name)) continue;
    const isRemark = !Object.hasOwn(properties, name) && REMARKS.has(name.toLowerCase());
    if (isRemark || isUnset(value, properties[name])) delete args[name];
  }
}

/** Such as `limit: 0`, where the least is 1, and a list without members, where some are needed. */
function isUnset(value: unknown, schema: unknown): boolean {
  if (value === '' || value === null) return true;
  if (!isRecord(schema)) return false;
  if (Array.isArray(value)) return value.length === 0 && Number(schema['minItems']) > 0;
  return typeof value === 'number' && value <= 0 && Number(schema['minimum']) > 0;
}

const REMARKS: ReadonlySet<string> = new Set([
  'comment',
  'description',
  'explanation',
  'intent',
  'justification',
  'purpose',
  'rationale',
  'reason',
  'reasoning',
  'summary',
  'thought',
  'thoughts',
]);
