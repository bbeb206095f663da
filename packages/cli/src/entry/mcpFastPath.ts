import type { CommandModule } from 'yargs';
import { normalizeServeFastPathArgv } from '../runtime/launcherArguments.ts';
import { runSubcommand } from './runSubcommand.ts';

/** Manages tool servers without loading the engine. `load` gives another command tree. */
export async function runMcpFastPath(
  rawArgv: readonly string[],
  load?: () => Promise<CommandModule>,
): Promise<void> {
  const argv = normalizeServeFastPathArgv(rawArgv);
  const hasSubcommand = argv[1] !== undefined && !argv[1].startsWith('-');
  if (!hasSubcommand) return runSubcommand('mcp', ['mcp', '--help'], load);
  const { separateServerWords } = await import('../commands/mcp/serverWords.ts');
  await runSubcommand('mcp', separateServerWords(argv), load);
}
