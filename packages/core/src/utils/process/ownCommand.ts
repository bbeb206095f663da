import { findExecutable } from './findExecutable.ts';
import { quoteForShell } from './processRunner.ts';

/** How the user starts this program again: by its name, or by its file until it is installed. */
export function getOwnCommand(
  program: string | undefined = process.argv[1],
  env: NodeJS.ProcessEnv = process.env,
): string {
  // Outside of the sandbox, where the user goes on, other programs are there.
  if (!program || env['SANDBOX'] || findExecutable('tarn', env)) return 'tarn';
  return /^[\w./-]+$/.test(program) ? `node ${program}` : `node ${quoteForShell(program)}`;
}
