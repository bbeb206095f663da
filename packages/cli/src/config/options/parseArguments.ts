import { ApprovalMode } from '@tarn-code/core/config/approvalMode';
import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import type { Argv } from 'yargs';
import { readPlainOptions } from './plainOptions.ts';
import {
  BASE_VALUE_FLAGS,
  DEFAULT_COMMAND,
  type DEFAULT_COMMAND_OPTIONS,
  KNOWN_FAST_PATH_FLAGS,
  type OptionDefinition,
  type OptionTable,
  TOP_LEVEL_DEPRECATED_OPTIONS,
  type TOP_LEVEL_GLOBAL_OPTIONS,
  TOP_LEVEL_HELP_OPTIONS,
} from './topLevelOptions.ts';

/** What the command line says. Absent means that the option was not given. */
export interface CliArgs
  extends Omit<OptionValues, 'yolo' | 'approvalMode' | 'maxWallTime'>,
    ArgumentsWithoutOption {
  query?: string[];
  /** As it was typed; the code that uses it checks it. `--yolo` is one way to set it. */
  approvalMode?: string;
  maxWallTime?: string | number;
}

type OptionValues = ValuesOf<typeof TOP_LEVEL_GLOBAL_OPTIONS & typeof DEFAULT_COMMAND_OPTIONS>;

type ValuesOf<Table extends OptionTable> = {
  -readonly [Name in keyof Table & string as CamelCase<Name>]?: ValueOf<Table[Name]>;
};

type CamelCase<Name extends string> = Name extends `${infer Head}-${infer Tail}`
  ? `${Head}${Capitalize<CamelCase<Tail>>}`
  : Name;

type ValueOf<Definition extends OptionDefinition> = Definition extends { type: 'boolean' }
  ? boolean
  : Definition extends { type: 'number' }
    ? number
    : Definition extends { type: 'list' }
      ? string[]
      : Definition extends { choices: ReadonlyArray<infer Choice> }
        ? Choice
        : string;

/** A session understands these, but no option sets them yet. One that gets an option leaves here. */
interface ArgumentsWithoutOption {
  extensions?: string[];
}

/**
 * An argument that the program doesn't know, or a value that does not fit its option: the help may
 * be of use.
 */
export class UsageError extends FatalConfigError {
  override name = 'UsageError';
}

/** Reads the arguments of a session, so without a subcommand. Nothing is printed. */
export async function parseArguments(argv: readonly string[]): Promise<CliArgs> {
  const { options: given, words } = separateWords(argv);
  const parsed = readPlainOptions(given) ?? (await parseOptions(given));
  const entries = TOP_LEVEL_HELP_OPTIONS.flatMap(([name, definition]) => {
    const value = readValue(name, definition, parsed[name]);
    return value === undefined ? [] : [[toCamelCase(name), value]];
  });
  const { yolo, ...options }: OptionValues = Object.fromEntries(entries);
  if (Array.isArray(parsed['query'])) words.unshift(...parsed['query'].map(String));
  const args: CliArgs = { ...options, ...(words.length > 0 && { query: words }) };
  refuseContradictions(args, yolo);
  if (args.inputFormat === 'stream-json') args.outputFormat = 'stream-json';
  return yolo ? { ...args, approvalMode: ApprovalMode.YOLO } : args;
}

async function parseOptions(given: readonly string[]): Promise<Record<string, unknown>> {
  const { default: yargs } = await import('yargs');
  const parser = declareOptions(yargs([]), TOP_LEVEL_HELP_OPTIONS)
    .scriptName('tarn')
    .detectLocale(false)
    .parserConfiguration({ 'parse-positional-numbers': false, 'camel-case-expansion': false })
    .help(false)
    .version(false)
    .exitProcess(false)
    .strict()
    .command(DEFAULT_COMMAND, false, command =>
      command.positional('query', { type: 'string', array: true }),
    )
    .fail((message, error) => {
      const fault = error?.message ?? message;
      // Other agents call it so.
      const isResume = /^Unknown argument: continue$/.test(fault);
      throw new UsageError(isResume ? `${fault}. Did you mean --resume?` : fault);
    });
  return parser.parseAsync([...given]);
}

/** For this parser, for the help and for subcommands. */
export function declareOptions(
  parser: Argv,
  options: ReadonlyArray<readonly [string, OptionDefinition]>,
): Argv {
  for (const [name, { alias, type, choices, normalize, description, hidden }] of options) {
    const deprecated = TOP_LEVEL_DEPRECATED_OPTIONS[name];
    parser.option(name, {
      ...(alias && { alias }),
      // The parser's own lists would swallow the prompt that follows them.
      type: type === 'list' ? 'string' : type,
      ...(choices && { choices }),
      // An option that is given twice comes as a list.
      ...(normalize && {
        coerce: (given: string | string[]) =>
          typeof given === 'string' ? normalize(given) : given.map(normalize),
      }),
      ...(hidden && { hidden }),
      ...(deprecated && { deprecated }),
      description,
    });
  }
  return parser;
}

/**
 * Takes off what stands after `--`, and ties each value to its option: the parser takes none that
 * begins with a dash, but a prompt may well be a list.
 */
function separateWords(argv: readonly string[]): { options: string[]; words: string[] } {
  const options: string[] = [];
  for (let index = 0; index < argv.length; index++) {
    const token = argv[index] ?? '';
    if (token === '--') return { options, words: argv.slice(index + 1) };
    if (!BASE_VALUE_FLAGS.has(token)) {
      options.push(token);
      continue;
    }
    index += 1;
    const value = argv[index];
    if (value === undefined || KNOWN_FAST_PATH_FLAGS.has(value)) {
      throw new UsageError(`${token} needs a value.`);
    }
    options.push(`${token}=${value}`);
  }
  return { options, words: [] };
}

function readValue(
  name: string,
  { type }: OptionDefinition,
  parsed: unknown,
): boolean | number | string | string[] | undefined {
  if (parsed === undefined) return undefined;
  const given = Array.isArray(parsed) ? parsed : [parsed];
  if (type === 'list') return given.flatMap(value => splitList(String(value)));
  const last: unknown = given.at(-1);
  if (type === 'boolean') return last === true;
  if (type === 'string') return String(last);
  if (typeof last === 'number' && Number.isFinite(last)) return last;
  throw new UsageError(`--${name} needs a number.`);
}

/** Commas inside of parentheses belong to a rule, as in `run_shell_command(echo a, b)`. */
function splitList(text: string): string[] {
  const parts = text.split(/,(?![^(]{0,5000}\))/).map(part => part.trim());
  return parts.filter(Boolean);
}

function refuseContradictions(args: CliArgs, yolo: boolean | undefined): void {
  if (args.promptInteractive !== undefined && (args.prompt !== undefined || args.query)) {
    throw new FatalConfigError(
      'Give the prompt once: with -i/--prompt-interactive for the interface, else with -p/--prompt.',
    );
  }
  if (args.prompt !== undefined && args.query) {
    throw new FatalConfigError(
      `Give the prompt once: either with -p/--prompt or as plain words, not both. Beside it stands "${args.query.join(' ')}"; several values of one option need commas between them.`,
    );
  }
  const { inputFormat, outputFormat } = args;
  if (inputFormat === 'stream-json' && (outputFormat ?? inputFormat) !== inputFormat) {
    throw new FatalConfigError(
      `--input-format stream-json needs the same output format, not ${outputFormat}.`,
    );
  }
  if (yolo && args.approvalMode !== undefined && args.approvalMode !== ApprovalMode.YOLO) {
    throw new FatalConfigError(
      `--yolo and --approval-mode ${args.approvalMode} contradict each other. Use one of them.`,
    );
  }
}

function toCamelCase(name: string): string {
  return name.replace(/-(\w)/g, (_, letter: string) => letter.toUpperCase());
}
