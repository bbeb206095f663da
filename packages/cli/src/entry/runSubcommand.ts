import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { writeStderrLine, writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import type { Argv, CommandModule } from 'yargs';
import { declareOptions } from '../config/options/parseArguments.ts';
import { findSubcommand } from '../config/options/subcommands.ts';
import { TOP_LEVEL_GLOBAL_OPTIONS } from '../config/options/topLevelOptions.ts';
import { hasFlag } from './bootstrapRoute.ts';

/** Runs `tarn <name> …`. A failure sets the exit status; the process ends when its work is done. */
export async function runSubcommand(
  name: string,
  argv: readonly string[],
  load: () => Promise<CommandModule> = () => loadSubcommand(name),
): Promise<void> {
  const [{ default: yargs }, command] = await Promise.all([import('yargs'), load()]);
  const parser = declareOptions(yargs([]), Object.entries(TOP_LEVEL_GLOBAL_OPTIONS))
    .scriptName('tarn')
    .detectLocale(false)
    // What stands behind the dashes is another program's business: commands find it in `--`.
    .parserConfiguration({ 'populate--': true })
    .command(command)
    .version(false)
    .help()
    .alias('h', 'help')
    .strict()
    .strictCommands()
    .demandCommand(1, 'You need at least one command before continuing.')
    .exitProcess(false)
    .fail((message, error, failed) => {
      writeStderrLine(message || error?.message || 'Unknown argument error');
      // Once help was shown, the command is not run any more.
      failed.showHelp();
      process.exitCode = 1;
    });
  const wantsHelp = hasFlag(argv, '--help', '-h');
  await (wantsHelp ? parseHelpArguments(parser, argv) : parseCommandArguments(parser, argv));
}

export async function parseHelpArguments(parser: Argv, argv: readonly string[]): Promise<void> {
  const error = await parse(parser, argv);
  if (error) throw error;
}

export async function parseCommandArguments(parser: Argv, argv: readonly string[]): Promise<void> {
  const error = await parse(parser, argv);
  if (!error) return;
  writeStderrLine(error.message);
  process.exitCode = 1;
}

/** Runs the command that the arguments name. Gives its error, and prints what the parser says. */
function parse(parser: Argv, argv: readonly string[]): Promise<Error | undefined> {
  return new Promise((resolve, reject) => {
    const complete = (error: Error | undefined | null, _parsed: unknown, output: string) => {
      // Behind a mistake, the list of all options would push its reason off the screen.
      if (output && process.exitCode) {
        const [command = 'tarn'] = /^tarn(?: [\w-]+)*/m.exec(output) ?? [];
        writeStderrLine(`What it takes: ${command} --help`);
      } else if (output) writeStdoutLine(output);
      resolve(error ?? undefined);
    };
    // The callback has the error already.
    Promise.resolve(parser.parse([...argv], {}, complete)).catch(reject);
  });
}

function loadSubcommand(name: string): Promise<CommandModule> {
  const subcommand = findSubcommand(name);
  if (subcommand) return subcommand.load();
  throw new FatalConfigError(`This version of tarn has no command "${name}".`);
}
