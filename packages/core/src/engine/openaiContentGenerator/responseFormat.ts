/*
 * Builds the field that asks an endpoint for JSON output. A schema is rewritten to strict form
 * from the inside out; if any level can't be expressed, an exception ends the rewrite and the
 * request falls back to plain JSON without a schema.
 */
import { isRecord } from '../../utils/json/isRecord.ts';
import type { JsonSchema } from '../../utils/json/schemaCoercion.ts';
import type { GenerateContentRequest } from '../contentGenerator/contentGenerator.ts';
import { mapSubschemas } from './toolConversion.ts';

export type ResponseFormat =
  | { type: 'json_object' }
  | { type: 'json_schema'; json_schema: { name: string; schema: JsonSchema; strict: true } };

/** Only the official endpoint can be trusted to know the field. */
export function buildResponseFormat(
  request: GenerateContentRequest,
  isOfficialEndpoint: boolean,
): { response_format?: ResponseFormat } {
  const { responseMimeType, responseJsonSchema, responseSchema } = request.config ?? {};
  // An empty object lets the caller spread the result without adding a key.
  if (!isOfficialEndpoint || responseMimeType !== 'application/json') return {};
  const schema = normalizeStrictSchema(responseJsonSchema ?? responseSchema);
  return {
    response_format: schema
      ? { type: 'json_schema', json_schema: { name: 'response', schema, strict: true } }
      : { type: 'json_object' },
  };
}

/**
 * Strict schemas name every property as required and allow no others; a property that may be
 * missing is null then. Nothing is given back when a schema can't be said that way.
 */
export function normalizeStrictSchema(schema: unknown): JsonSchema | undefined {
  // The root must be exactly "object"; a list such as object or null is accepted only further
  // down.
  if (!isRecord(schema) || schema['type'] !== 'object' || 'anyOf' in schema) return undefined;
  try {
    const { $schema: _dialect, ...rest } = schema;
    return toStrict(rest);
  } catch {
    return undefined;
  }
}

function toStrict(schema: JsonSchema): JsonSchema {
  const unknownKeyword = NOT_STRICT.find(keyword => keyword in schema);
  if (unknownKeyword) throw new Error(`Strict schemas have no "${unknownKeyword}".`);
  const converted = mapSubschemas(schema, toStrict);
  // The type may be one name or a list, and flat handles both.
  const isObject = [schema['type']].flat().includes('object') || 'properties' in schema;
  if (!isObject) return converted;
  // An empty schema is truthy, so it is refused as well.
  if (schema['additionalProperties']) throw new Error('Strict objects have no free properties.');

  const properties = isRecord(converted['properties']) ? converted['properties'] : {};
  const required = [converted['required'] ?? []].flat();
  // With a and b of which only a is required, b may also be null, and both end up in "required".
  const entries = Object.entries(properties).map(([name, property]) => [
    name,
    required.includes(name) ? property : { anyOf: [property, { type: 'null' }] },
  ]);
  return {
    ...converted,
    properties: Object.fromEntries(entries),
    required: Object.keys(properties),
    additionalProperties: false,
  };
}

/**
 * Checked at each level that the rewrite visits.
 */
const NOT_STRICT = [
  'oneOf',
  'allOf',
  'not',
  'if',
  'patternProperties',
  'prefixItems',
  'dependentRequired',
  'dependentSchemas',
];
