/*
 * Turns the text or file given to `--json-schema` into a checked schema object. Failures to read
 * or parse it and faults in the schema itself all end as a `FatalConfigError` with the same
 * opening words.
 */
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { findSchemaFault } from '@tarn-code/core/utils/json/schemaValidator';
import { readJsonArgument } from './jsonArgument.ts';

/** A schema that fits nothing would only be noticed when the answer has been paid for. */
export function parseJsonSchema(argument: string | undefined): Record<string, unknown> | undefined {
  // Only a missing option passes. An empty text is refused further on, being neither a file nor
  // the start of JSON.
  if (argument === undefined) return undefined;
  const schema = readSchema(argument);
  const fault = findSchemaFault(schema);
  if (fault || !isRecord(schema)) throw new FatalConfigError(`${REFUSAL} ${fault}`);
  return schema;
}

function readSchema(argument: string): unknown {
  try {
    return JSON.parse(readJsonArgument(argument));
  } catch (error) {
    throw new FatalConfigError(`${REFUSAL} ${getErrorMessage(error)}`);
  }
}

const REFUSAL = 'The schema of --json-schema can not be used.';
