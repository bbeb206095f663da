import type { Argv } from 'yargs';
import { CLI_VERSION } from '../../utils/version.ts';
import { declareOptions } from './parseArguments.ts';
import {
  DEFAULT_COMMAND,
  DEFAULT_COMMAND_DESC,
  QUERY_POSITIONAL,
  TOP_LEVEL_COMMANDS,
  TOP_LEVEL_HELP_OPTIONS,
  TOP_LEVEL_USAGE,
} from './topLevelOptions.ts';

/** A parser that is only good for its help. English, whatever the user's language is. */
export async function buildTopLevelHelpParser(): Promise<Argv> {
  const { default: yargs } = await import('yargs');
  const parser = yargs([])
    .detectLocale(false)
    .locale('en')
    .scriptName('tarn')
    .usage(TOP_LEVEL_USAGE)
    .version(CLI_VERSION)
    .alias('v', 'version')
    .help()
    .alias('h', 'help')
    .strict()
    .exitProcess(false)
    .demandCommand(0, 0);
  declareOptions(parser, TOP_LEVEL_HELP_OPTIONS);
  parser.command(DEFAULT_COMMAND, DEFAULT_COMMAND_DESC, command =>
    command.positional('query', { type: 'string', array: true, description: QUERY_POSITIONAL }),
  );
  for (const [name, description] of TOP_LEVEL_COMMANDS) parser.command(name, description);
  return parser.wrap(process.stdout.columns ?? WIDTH_WITHOUT_TERMINAL);
}

const WIDTH_WITHOUT_TERMINAL = 100;

export async function getTopLevelHelp(): Promise<string> {
  const parser = await buildTopLevelHelpParser();
  return parser.getHelp();
}
