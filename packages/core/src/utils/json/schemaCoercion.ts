/**
 * Walks JSON Schema documents, and turns numeric text into numbers where the schema asks for one:
 * models often send `"42"` for 42.
 */
import { isRecord } from './isRecord.ts';

export type JsonSchema = Record<string, unknown>;
export type SchemaType = 'null' | 'boolean' | 'integer' | 'number' | 'string' | 'array' | 'object';

/** Never copied into a merged map of properties. */
export const DANGEROUS_PROP_KEYS: ReadonlySet<string> = new Set([
  '__proto__',
  'constructor',
  'prototype',
]);

/** Resolves a reference inside the same document, such as `#/$defs/name`. */
export function resolveRef(ref: string, root: JsonSchema): JsonSchema | undefined {
  if (!ref.startsWith('#/')) return undefined;
  let current: unknown = root;
  for (const token of ref.slice(2).split('/')) {
    if (typeof current !== 'object' || current === null) return undefined;
    const name = token.replaceAll('~1', '/').replaceAll('~0', '~');
    if (!Object.hasOwn(current, name)) return undefined;
    current = (current as Record<string, unknown>)[name];
  }
  return isRecord(current) ? current : undefined;
}

/** Follows references; one that leads nowhere gives back the schema as it was. */
export function resolvePropSchema(
  schema: JsonSchema | undefined,
  root: JsonSchema,
): JsonSchema | undefined {
  let current = schema;
  for (let followed = 0; followed < MAX_REFERENCES; followed++) {
    const ref = current?.['$ref'];
    if (typeof ref !== 'string') return current;
    const target = resolveRef(ref, root);
    if (!target) return schema;
    current = target;
  }
  return current;
}

export function resolveArrayElementSchema(
  arraySchema: JsonSchema,
  root: JsonSchema,
  index: number,
): JsonSchema | undefined {
  const prefix = arraySchema['prefixItems'];
  if (Array.isArray(prefix) && index < prefix.length) {
    const entry: unknown = prefix[index];
    return isRecord(entry) ? resolvePropSchema(entry, root) : undefined;
  }
  const items = arraySchema['items'];
  return isRecord(items) ? resolvePropSchema(items, root) : undefined;
}

/** The direct variants under `allOf`, `anyOf` and `oneOf`, not flattened further. */
export function getCompositionVariants(
  schema: JsonSchema | undefined,
  root?: JsonSchema,
): JsonSchema[] {
  const variants: JsonSchema[] = [];
  for (const keyword of ['allOf', 'anyOf', 'oneOf']) {
    const list = schema?.[keyword];
    if (!Array.isArray(list)) continue;
    for (const entry of list) {
      if (!isRecord(entry)) continue;
      const resolved = root ? resolvePropSchema(entry, root) : entry;
      if (resolved) variants.push(resolved);
    }
  }
  return variants;
}

/** The properties of a schema and its variants; its own win, then the first variant that names one. */
export function getEffectiveProperties(
  schema: JsonSchema | undefined,
  root?: JsonSchema,
): Record<string, JsonSchema> | undefined {
  const merged: Record<string, JsonSchema> = {};
  for (const variant of getCompositionVariants(schema, root)) {
    for (const [name, property] of ownProperties(variant)) {
      if (!Object.hasOwn(merged, name)) merged[name] = property;
    }
  }
  for (const [name, property] of ownProperties(schema)) merged[name] = property;
  return Object.keys(merged).length > 0 ? merged : undefined;
}

export function valueToSchemaType(value: unknown): SchemaType | undefined {
  switch (typeof value) {
    case 'boolean':
      return 'boolean';
    case 'bigint':
      return 'integer';
    case 'string':
      return 'string';
    case 'number':
      if (!Number.isFinite(value)) return undefined;
      return Number.isInteger(value) ? 'integer' : 'number';
    case 'object':
      if (value === null) return 'null';
      return Array.isArray(value) ? 'array' : 'object';
    default:
      return undefined;
  }
}

/**
 * The types a schema accepts, or nothing when it does not limit them. With the root schema, variants
 * that are references count as what they refer to.
 */
export function getAcceptedTypes(
  schema: JsonSchema,
  root?: JsonSchema,
  depth = 0,
): Set<SchemaType> | undefined {
  const type = schema['type'];
  if (typeof type === 'string') return new Set([type as SchemaType]);
  if (Array.isArray(type)) return new Set(type as SchemaType[]);
  const values = 'const' in schema ? [schema['const']] : schema['enum'];
  if (Array.isArray(values)) {
    return new Set(values.map(valueToSchemaType).filter(found => found !== undefined));
  }
  // A variant may refer to the schema that it stands in.
  const variants = depth < MAX_VARIANT_DEPTH ? getCompositionVariants(schema, root) : [];
  const accepted = new Set<SchemaType>();
  for (const variant of variants) {
    const types = getAcceptedTypes(variant, root, depth + 1);
    if (!types) return undefined;
    for (const entry of types) accepted.add(entry);
  }
  return variants.length > 0 ? accepted : undefined;
}

/** Changes the data in place: text that is a plain decimal number, where only a number is accepted. */
export function fixNumericValues(data: unknown, schema: JsonSchema): void {
  if (typeof data !== 'object' || data === null) return;
  const members = data as Record<string, unknown>;
  for (const name of Object.keys(members)) {
    const memberSchema = memberSchemaOf(data, schema, name);
    const value = members[name];
    if (typeof value === 'object' && value !== null) {
      fixNumericValues(value, memberSchema ?? {});
    } else if (typeof value === 'string' && memberSchema) {
      const number = readNumber(value, getAcceptedTypes(memberSchema));
      if (number !== undefined) members[name] = number;
    }
  }
}

/** A decimal number as text; no sign but minus, no exponent. */
export const PLAIN_DECIMAL = /^-?\d+(?:\.\d+)?$/;

const MAX_REFERENCES = 64;
const MAX_VARIANT_DEPTH = 8;

/** Nothing when the text stands for itself, or is no number that these types allow. */
export function readNumber(
  text: string,
  types: ReadonlySet<SchemaType> | undefined,
): number | undefined {
  if (!types || types.has('string')) return undefined;
  if (!types.has('number') && !types.has('integer')) return undefined;
  const trimmed = text.trim();
  if (!PLAIN_DECIMAL.test(trimmed)) return undefined;
  const value = Number(trimmed);
  if (!Number.isFinite(value)) return undefined;
  // Beyond the safe range the nearest double is another number: another record's id, say.
  if (Number.isInteger(value) && !Number.isSafeInteger(value)) return undefined;
  if (!types.has('number') && !Number.isInteger(value)) return undefined;
  return value;
}

function memberSchemaOf(data: object, schema: JsonSchema, name: string): JsonSchema | undefined {
  const found = Array.isArray(data) ? schema['items'] : ownMember(schema['properties'], name);
  return isRecord(found) ? found : undefined;
}

function ownMember(map: unknown, name: string): unknown {
  return isRecord(map) && Object.hasOwn(map, name) ? map[name] : undefined;
}

function ownProperties(schema: JsonSchema | undefined): Array<[string, JsonSchema]> {
  const properties = schema?.['properties'];
  if (!isRecord(properties)) return [];
  return Object.entries(properties).filter(
    (entry): entry is [string, JsonSchema] =>
      !DANGEROUS_PROP_KEYS.has(entry[0]) && isRecord(entry[1]),
  );
}
