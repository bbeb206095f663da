import { Ajv, type ErrorObject, type ValidateFunction } from 'ajv';
import { Ajv2020 } from 'ajv/dist/2020.js';
import {
  fixNumericValues,
  getAcceptedTypes,
  type JsonSchema,
  PLAIN_DECIMAL,
} from './schemaCoercion.ts';

/** Checks values against JSON Schemas of drafts 7 and 2020, which tool servers mix. */
export const SchemaValidator = {
  /**
   * Gives a message, or nothing when the data passes. First mends in place what models get wrong
   * about types: numbers, booleans, lists and objects sent as text.
   */
  validate(schema: JsonSchema | undefined, data: unknown): string | null {
    if (!schema) return null;
    if (typeof data !== 'object' || data === null || Array.isArray(data)) {
      return 'The arguments must be a JSON object.';
    }
    const check = compile(schema);
    // A schema that can't be compiled is its server's fault; the server will judge the call itself.
    if (!check || check(data)) return null;
    fixNumericValues(data, schema);
    fixTextualValues(data, schema);
    if (check(data)) return null;
    return (check.errors ?? []).map(error => describe(error, data)).join('\n');
  },
};

const OPTIONS = {
  strict: false,
  validateFormats: false,
  allErrors: true,
  addUsedSchema: false,
  logger: false,
} as const;

const compiled = new WeakMap<JsonSchema, ValidateFunction | null>();
let draft7: Ajv | undefined;
let draft2020: Ajv2020 | undefined;

function compile(schema: JsonSchema): ValidateFunction | null {
  const known = compiled.get(schema);
  if (known !== undefined) return known;
  let check: ValidateFunction | null = null;
  try {
    check = validatorFor(schema).compile(withoutId(schema));
  } catch {
    // Left null: see validate().
  }
  compiled.set(schema, check);
  return check;
}

function validatorFor(schema: JsonSchema): Ajv | Ajv2020 {
  const dialect = String(schema['$schema'] ?? '');
  const isDraft7 = dialect.includes('draft-07') || dialect.includes('draft-06');
  if (isDraft7) return (draft7 ??= new Ajv(OPTIONS));
  return (draft2020 ??= new Ajv2020(OPTIONS));
}

/** An `$id` would be registered, so that a second tool with the same one could not be compiled. */
function withoutId(schema: JsonSchema): JsonSchema {
  const { $id: _id, $schema: _schema, ...rest } = schema;
  return rest;
}

/** `"true"` for a boolean, and lists or objects sent as JSON text. */
function fixTextualValues(data: unknown, schema: JsonSchema): void {
  const properties = schema['properties'];
  if (typeof data !== 'object' || data === null || typeof properties !== 'object' || !properties) {
    return;
  }
  const members = data as Record<string, unknown>;
  for (const [name, memberSchema] of Object.entries(properties)) {
    const value = members[name];
    if (typeof memberSchema !== 'object' || memberSchema === null) continue;
    if (typeof value !== 'string') {
      fixTextualValues(value, memberSchema as JsonSchema);
      continue;
    }
    const types = getAcceptedTypes(memberSchema as JsonSchema);
    if (!types || types.has('string')) continue;
    const read = readJson(value.trim());
    if (types.has('boolean') && typeof read === 'boolean') members[name] = read;
    else if (types.has('array') && Array.isArray(read)) members[name] = read;
    else if (types.has('object') && isPlainObject(read)) members[name] = read;
  }
}

function readJson(text: string): unknown {
  try {
    return JSON.parse(
      text.toLowerCase() === 'true' || text.toLowerCase() === 'false' ? text.toLowerCase() : text,
    );
  } catch {
    return undefined;
  }
}

function isPlainObject(value: unknown): boolean {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

function describe(error: ErrorObject, data: unknown): string {
  const where = `params${error.instancePath.replaceAll('/', '.')}`;
  const message = `${where} ${error.message ?? 'is not valid'}`;
  if (error.keyword === 'additionalProperties') {
    return `${message}: ${String(error.params['additionalProperty'])}`;
  }
  if (error.keyword === 'enum') {
    return `${message}: ${JSON.stringify(error.params['allowedValues'])}`;
  }
  if (error.keyword === 'type' && isUnsafeInteger(valueAt(data, error.instancePath))) {
    return `${message}; this whole number is too large to be sent as a number without changing it`;
  }
  return message;
}

function isUnsafeInteger(value: unknown): boolean {
  return (
    typeof value === 'string' &&
    PLAIN_DECIMAL.test(value.trim()) &&
    Number.isInteger(Number(value)) &&
    !Number.isSafeInteger(Number(value))
  );
}

function valueAt(data: unknown, pointer: string): unknown {
  let current = data;
  for (const token of pointer.split('/').slice(1)) {
    if (typeof current !== 'object' || current === null) return undefined;
    current = (current as Record<string, unknown>)[
      token.replaceAll('~1', '/').replaceAll('~0', '~')
    ];
  }
  return current;
}
