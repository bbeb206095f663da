/*
 * Turns tool declarations into the function tools of a chat completions request. Each parameter
 * schema loses its outermost `$schema` and otherwise passes as it is, unless "openapi" is asked
 * for. Then the schema is rewritten from the inside out: the subschemas first, next the keywords
 * of the schema itself, and last any null variant is lifted out of its unions. The schemas given
 * are not changed, as each step builds new objects.
 */
import { isRecord } from '../../utils/json/isRecord.ts';
import type { JsonSchema } from '../../utils/json/schemaCoercion.ts';
import type { ToolRecord } from '../contentGenerator/contentGenerator.ts';
import type { WireTool } from './wireTypes.ts';

/** "openapi" is for endpoints that know JSON Schema only as OpenAPI 3.0 does. */
export type SchemaCompliance = 'auto' | 'openapi';

export async function convertLlmToolsToOpenAI(
  tools: readonly ToolRecord[],
  schemaCompliance: SchemaCompliance = 'auto',
): Promise<WireTool[]> {
  return tools
    .flatMap(tool => tool.functionDeclarations ?? [])
    .map(({ name, description, parametersJsonSchema }) => ({
      type: 'function',
      function: {
        name,
        ...(description && { description }),
        parameters: convertSchema(parametersJsonSchema, schemaCompliance),
      },
    }));
}

function convertSchema(
  schema: JsonSchema | undefined,
  schemaCompliance: SchemaCompliance,
): JsonSchema {
  // A tool without parameters still gets an object schema, with no properties.
  if (!schema) return { type: 'object', properties: {} };
  const { $schema: _dialect, ...rest } = schema;
  return schemaCompliance === 'openapi' ? toOpenApi(rest) : rest;
}

/** OpenAPI 3.0 has neither constants nor lists of types nor a null type. */
function toOpenApi(schema: JsonSchema): JsonSchema {
  // The subschemas must come first: liftNullVariant knows a null variant only in its converted
  // form.
  const { const: constant, type, ...rest } = mapSubschemas(schema, toOpenApi);
  const converted: JsonSchema = rest;
  // Asking for the key and not for the value keeps constants such as null: `{const: null}` becomes
  // `{enum: [null]}`.
  if ('const' in schema) converted['enum'] = [constant];
  // One name, a list or nothing all become a list. `['string', 'null']` leaves one other name and
  // gives `{type: 'string', nullable: true}`; `'null'` alone gives just `{nullable: true}`.
  const types = [type ?? []].flat();
  const others = types.filter(name => name !== 'null');
  if (others.length === 1) converted['type'] = others[0];
  else if (others.length > 1) converted['anyOf'] = others.map(name => ({ type: name }));
  if (others.length < types.length) converted['nullable'] = true;
  return liftNullVariant(converted);
}

/** `anyOf` with null among its variants says the same as `nullable`. */
function liftNullVariant(schema: JsonSchema): JsonSchema {
  for (const keyword of ['anyOf', 'oneOf']) {
    const variants = schema[keyword];
    if (!Array.isArray(variants)) continue;
    const others = variants.filter(variant => !isNullOnly(variant));
    // Nothing to lift, or nothing would be left of the union.
    if (others.length === variants.length || others.length === 0) continue;
    const { [keyword]: _replaced, ...rest } = schema;
    // A single variant needs no union: `anyOf` of a string and null becomes `{type: 'string',
    // nullable: true}` beside the other keywords.
    return others.length === 1
      ? { ...rest, ...others[0], nullable: true }
      : { ...rest, [keyword]: others, nullable: true };
  }
  return schema;
}

/** What `{type: "null"}` has become by then. */
function isNullOnly(schema: unknown): boolean {
  return isRecord(schema) && schema['nullable'] === true && Object.keys(schema).length === 1;
}

/** A copy in which every schema inside was replaced. Other values, such as examples, stay. */
export function mapSubschemas(
  schema: JsonSchema,
  convert: (schema: JsonSchema) => JsonSchema,
): JsonSchema {
  const convertAny = (value: unknown): unknown => {
    // Lists of variants are converted one by one, while `additionalProperties: false` stays a
    // boolean.
    if (Array.isArray(value)) return value.map(convertAny);
    return isRecord(value) ? convert(value) : value;
  };
  return Object.fromEntries(
    Object.entries(schema).map(([keyword, value]) => {
      // The map itself is no schema: a parameter that is called `type` or `const` must not be
      // taken for the keyword.
      if (SCHEMA_MAPS.includes(keyword) && isRecord(value)) {
        const members = Object.entries(value).map(([name, member]) => [name, convertAny(member)]);
        return [keyword, Object.fromEntries(members)];
      }
      return [keyword, SCHEMA_HOLDERS.includes(keyword) ? convertAny(value) : value];
    }),
  );
}

/** Keywords whose value maps names to schemas. */
const SCHEMA_MAPS = ['properties', 'patternProperties', '$defs', 'definitions'];
const SCHEMA_HOLDERS = [
  'items',
  'prefixItems',
  'additionalProperties',
  'anyOf',
  'oneOf',
  'allOf',
  'not',
];
