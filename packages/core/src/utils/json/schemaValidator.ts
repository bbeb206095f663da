import { Ajv, type ErrorObject, type ValidateFunction } from 'ajv';
import { Ajv2020 } from 'ajv/dist/2020.js';
import { OutOfTimeError, runInTime } from '../async/runInTime.ts';
import { getErrorMessage } from '../errors/errors.ts';
import { isRecord } from './isRecord.ts';
import { safeJsonParse } from './safeJsonParse.ts';
import {
  fixNumericValues,
  getAcceptedTypes,
  getEffectiveProperties,
  type JsonSchema,
  PLAIN_DECIMAL,
  readNumber,
  resolveArrayElementSchema,
  resolvePropSchema,
  valueToSchemaType,
} from './schemaCoercion.ts';

/** Checks values against JSON Schemas of drafts 7 and 2020, which tool servers mix. */
export const SchemaValidator = {
  /**
   * Gives a message, or nothing when the data passes. First mends in place what models get wrong
   * about types: numbers, booleans, lists and objects sent as text, numbers in the place of text,
   * and null for nothing.
   */
  validate(
    schema: JsonSchema | undefined,
    data: unknown,
    { isForeign = false }: ValidationOptions = {},
  ): string | null {
    if (!schema) return null;
    if (typeof data !== 'object' || data === null || Array.isArray(data)) {
      return 'The arguments must be a JSON object.';
    }
    // Ours are harmless themselves. Only a text that is held against one of their patterns may take long.
    if (!isForeign) compile(schema, isForeign);
    const check = () => mendAndCheck(schema, data, isForeign);
    try {
      // A few references that each stand for two others need years: to compile, to check and to walk.
      if (isForeign) return runInTime(check, MAX_FOREIGN_MS);
      return hasPatterns(schema) ? runInTime(check, MAX_CHECK_MS) : check();
    } catch (error) {
      // One that stands for itself alone, at once or by others, has no end.
      const isEndless = isForeign && error instanceof RangeError;
      if (!isEndless && !(error instanceof OutOfTimeError)) throw error;
      if (!isForeign) return 'A text is too long to be held against the pattern of its schema.';
      compiled.set(schema, null);
      // It was left in the middle of its work.
      validators.clear();
      return null;
    }
  },
};

function mendAndCheck(schema: JsonSchema, data: object, isForeign: boolean): string | null {
  const check = compile(schema, isForeign);
  // A schema that can't be compiled is its server's fault; the server will judge the call itself.
  if (!check || check(data)) return null;
  fixNumericValues(data, schema);
  fixTextualValues(data, schema, schema);
  if (check(data)) return null;
  const errors = check.errors ?? [];
  const lines = errors.slice(0, MAX_ERRORS).map(error => describeSchemaError(error, data));
  const left = errors.length - lines.length;
  return [...lines, ...(left > 0 ? [`and ${left} more`] : [])].join('\n');
}

const MAX_ERRORS = 50;

export interface ValidationOptions {
  /** The schema comes from a tool server. Its patterns are for the server to check. */
  isForeign?: boolean;
}

const MAX_CHECK_MS = 1_000;
/** On a busy machine, the first schema of a session alone may take a second to compile. */
const MAX_FOREIGN_MS = 3_000;

/** One such as `^(a+)+$` may need years for a short text. */
function hasPatterns(schema: unknown): boolean {
  if (typeof schema !== 'object' || schema === null) return false;
  const known = patterned.get(schema);
  if (known !== undefined) return known;
  const found = /"pattern(?:Properties)?":/.test(JSON.stringify(schema));
  patterned.set(schema, found);
  return found;
}

const patterned = new WeakMap<object, boolean>();

/** Why nothing can be checked against a schema that somebody has written for an answer. */
export function findSchemaFault(schema: unknown): string | undefined {
  if (!isRecord(schema)) return 'It must be a JSON object.';
  if (schema['type'] !== 'object') {
    return 'Its "type" must be "object"; a list or a text can be a member of that.';
  }
  try {
    validatorFor(schema, 'doubtful').compile(withoutId(schema));
    return undefined;
  } catch (error) {
    return getErrorMessage(error);
  }
}

const OPTIONS = {
  strict: false,
  validateFormats: false,
  allErrors: true,
  addUsedSchema: false,
  logger: false,
} as const;

const compiled = new WeakMap<JsonSchema, ValidateFunction | null>();
const validators = new Map<string, Ajv>();

function compile(schema: JsonSchema, isForeign: boolean): ValidateFunction | null {
  const known = compiled.get(schema);
  if (known !== undefined) return known;
  let check: ValidateFunction | null = null;
  try {
    check = validatorFor(schema, isForeign ? 'foreign' : 'known').compile(withoutId(schema));
  } catch {
    // Left null: see validate().
  }
  compiled.set(schema, check);
  return check;
}

/** Known schemas are our own, or have passed `findSchemaFault`. */
type SchemaOrigin = 'known' | 'doubtful' | 'foreign';

function validatorFor(schema: JsonSchema, origin: SchemaOrigin): Ajv {
  const isDraft7 = /draft-0[67]/.test(String(schema['$schema'] ?? ''));
  const key = `${isDraft7} ${origin}`;
  const known = validators.get(key);
  if (known) return known;
  // To check a schema, the schema of all schemas is compiled. The first call of a session would wait for that.
  const options = { ...OPTIONS, validateSchema: origin !== 'known' };
  const validator = isDraft7 ? new Ajv(options) : new Ajv2020(options);
  if (origin === 'foreign') validator.removeKeyword('pattern');
  validators.set(key, validator);
  return validator;
}

/** An `$id` would be registered, so that a second tool with the same one could not be compiled. */
function withoutId(schema: JsonSchema): JsonSchema {
  const { $id: _id, $schema: _schema, ...rest } = schema;
  return rest;
}

/**
 * Numbers, booleans, lists and objects sent as text, also where the schema names their type only by a
 * reference or as one of several variants.
 */
function fixTextualValues(data: unknown, schema: JsonSchema, root: JsonSchema): void {
  if (typeof data !== 'object' || data === null) return;
  const members = data as Record<string, unknown>;
  const properties = Array.isArray(data) ? {} : getEffectiveProperties(schema, root);
  for (const name of Object.keys(members)) {
    const memberSchema = Array.isArray(data)
      ? resolveArrayElementSchema(schema, root, Number(name))
      : resolvePropSchema(ownSchema(properties, name), root);
    if (!memberSchema) continue;
    const value = members[name];
    if (value === null && mayBeLeftOut(schema, name) && refusesNull(memberSchema, root)) {
      delete members[name];
      continue;
    }
    if (typeof value === 'string') members[name] = readTextAsSchema(value, memberSchema, root);
    // An id, mostly: `1` where text is wanted.
    else if (Number.isSafeInteger(value) && isForText(memberSchema, root)) {
      members[name] = String(value);
    }
    fixTextualValues(members[name], memberSchema, root);
  }
}

/** Models write null for what they don't want to set. */
function refusesNull(schema: JsonSchema, root: JsonSchema): boolean {
  return getAcceptedTypes(schema, root)?.has('null') === false;
}

function isForText(schema: JsonSchema, root: JsonSchema): boolean {
  const types = getAcceptedTypes(schema, root);
  return types !== undefined && [...types].every(type => type === 'string' || type === 'null');
}

function mayBeLeftOut({ type, required }: JsonSchema, name: string): boolean {
  return type === 'object' && !(Array.isArray(required) && required.includes(name));
}

function ownSchema(
  properties: Record<string, JsonSchema> | undefined,
  name: string,
): JsonSchema | undefined {
  return properties && Object.hasOwn(properties, name) ? properties[name] : undefined;
}

function readTextAsSchema(text: string, schema: JsonSchema, root: JsonSchema): unknown {
  const types = getAcceptedTypes(schema, root);
  if (!types || types.has('string')) return text;
  const read = readJson(text.trim());
  const type = valueToSchemaType(read);
  const isMeant = type === 'boolean' || type === 'array' || type === 'object';
  return isMeant && types.has(type) ? read : (readNumber(text, types) ?? text);
}

/** Models write lists and objects loosely when they write them as text. */
function readJson(text: string): unknown {
  if (/^[[{]/.test(text)) return safeJsonParse(text, null);
  return /^(?:true|false)$/i.test(text) ? text.toLowerCase() === 'true' : undefined;
}

function describeSchemaError(error: ErrorObject, data: unknown): string {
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
