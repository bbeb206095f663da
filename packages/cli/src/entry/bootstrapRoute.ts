// Decides from the bare arguments what has to be loaded at all.
import {
  BASE_VALUE_FLAGS,
  KNOWN_FAST_PATH_FLAGS,
  skipOptionValues,
} from '../config/options/topLevelOptions.ts';
import { normalizeServeFastPathArgv } from '../runtime/launcherArguments.ts';

export type BootstrapRoute = 'version' | 'help' | 'serve' | 'mcp' | 'review' | 'default';

export function resolveBootstrapRoute(rawArgv: readonly string[]): BootstrapRoute {
  const argv = normalizeServeFastPathArgv(rawArgv);
  // `mcp add files server -v`: the option is one of the server that is added.
  if (argv[0] === 'mcp' && argv[1] === 'add') return 'mcp';
  if (hasVersionToken(argv)) return 'version';
  if (
    argvSafeForFastPath(argv) &&
    hasFlag(argv, '--help', '-h') &&
    firstPositionalArg(argv) === undefined
  ) {
    return 'help';
  }
  const [name] = argv;
  return name === 'serve' || name === 'mcp' || name === 'review' ? name : 'default';
}

/** Whether there is nothing but top-level options, so that no parser needs to judge them. */
export function argvSafeForFastPath(argv: readonly string[]): boolean {
  for (let index = 0; index < argv.length; index++) {
    const token = argv[index] ?? '';
    if (token === '--') return true;
    if (!KNOWN_FAST_PATH_FLAGS.has(token)) return false;
    index = skipOptionValues(argv, index);
  }
  return true;
}

export function hasFlag(argv: readonly string[], long: string, short: string): boolean {
  for (let index = 0; index < argv.length; index++) {
    const token = argv[index] ?? '';
    if (token === '--') return false;
    if (!BASE_VALUE_FLAGS.has(token) && (token === long || token === short)) return true;
    index = skipOptionValues(argv, index);
  }
  return false;
}

export function firstPositionalArg(argv: readonly string[]): string | undefined {
  for (let index = 0; index < argv.length; index++) {
    const token = argv[index] ?? '';
    if (token === '--') return undefined;
    if (!token.startsWith('-')) return token;
    index = skipOptionValues(argv, index);
  }
  return undefined;
}

/** What belongs to another program or is an option's value is no question to us. */
function hasVersionToken(argv: readonly string[]): boolean {
  return hasFlag(argv, '--version', '-v');
}
