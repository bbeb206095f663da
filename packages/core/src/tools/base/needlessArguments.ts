import { isRecord } from '../../utils/json/isRecord.ts';

/**
 * Careless models send remarks such as `reason`, for which the schema has no place, and empty values for
 * what they don't want to set. Takes these out, and tells whether there were any. What may have a meaning
 * stays: a wrong `cwd` must be told and not ignored.
 */
export function dropNeedlessArguments(
  args: Record<string, unknown>,
  schema: Record<string, unknown>,
): boolean {
  const properties = isRecord(schema['properties']) ? schema['properties'] : {};
  const required = Array.isArray(schema['required']) ? schema['required'] : [];
  const needless = Object.keys(args).filter(name => {
    if (required.includes(name)) return false;
    const isEmpty = args[name] === '' || args[name] === null;
    return isEmpty || (!Object.hasOwn(properties, name) && COMMENTS.has(name.toLowerCase()));
  });
  for (const name of needless) delete args[name];
  return needless.length > 0;
}

const COMMENTS: ReadonlySet<string> = new Set([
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
