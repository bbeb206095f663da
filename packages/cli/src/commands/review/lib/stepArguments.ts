import { type ParseArgsConfig, parseArgs } from 'node:util';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';

/** The caller has to call the step in another way. */
export class ArgumentError extends TypeError {
  override readonly name = 'ArgumentError';
}

/** Reads the arguments of a step. What it does not know, it refuses. */
export function readStepArguments<const Options extends NonNullable<ParseArgsConfig['options']>>(
  stepArguments: string[],
  options: Options,
  maxPositionals = 0,
) {
  const parsed = parse(stepArguments, options);
  const extra = parsed.positionals.slice(maxPositionals);
  if (extra.length > 0) throw new ArgumentError(`unexpected argument ${JSON.stringify(extra[0])}`);
  return parsed;
}

function parse<const Options extends NonNullable<ParseArgsConfig['options']>>(
  args: string[],
  options: Options,
) {
  try {
    return parseArgs({ args, options, strict: true, allowPositionals: true });
  } catch (error) {
    throw new ArgumentError(getErrorMessage(error), { cause: error });
  }
}

export const PLACE_OPTIONS = {
  plan: { type: 'string' },
  repo: { type: 'string' },
  host: { type: 'string' },
  out: { type: 'string' },
} as const;
