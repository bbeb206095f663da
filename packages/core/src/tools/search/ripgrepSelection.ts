/** Which ripgrep runs: the one that comes along, else the one on the search path. */
import { existsSync } from 'node:fs';
import { createRequire } from 'node:module';
import { fileURLToPath } from 'node:url';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';
import { execCommand } from '../../utils/process/processRunner.ts';
import { isCommandAvailable } from '../../utils/process/programVersions.ts';

export interface RipgrepSelection {
  mode: 'builtin' | 'system';
  /** A path, or the name of a command on the search path. */
  command: string;
}

export async function canUseRipgrep(useBuiltin = true): Promise<boolean> {
  return (await resolveHealthyRipgrep(useBuiltin)) !== undefined;
}

/** Nothing when there is none. Fails when there is one and it doesn't work. */
export async function resolveHealthyRipgrep(
  useBuiltin = true,
): Promise<RipgrepSelection | undefined> {
  const selection = await resolveRipgrep(useBuiltin);
  if (!selection) return undefined;
  try {
    await ensureRipgrepHealthy(selection);
    return selection;
  } catch (error) {
    if (selection.mode === 'system') throw error;
    const problem = getErrorMessage(error);
    log.warn(`Bundled ripgrep at ${selection.command} is unusable (${problem}); trying system rg.`);
    const system = await findHealthySystemRipgrep();
    if (!system) throw error;
    selections.set(true, system);
    return system;
  }
}

async function findHealthySystemRipgrep(): Promise<RipgrepSelection | undefined> {
  try {
    const system = await resolveRipgrep(false);
    if (system) await ensureRipgrepHealthy(system);
    return system;
  } catch (error) {
    log.warn(`System rg is unusable as well: ${getErrorMessage(error)}`);
    return undefined;
  }
}

export async function resolveRipgrep(useBuiltin = true): Promise<RipgrepSelection | undefined> {
  const known = selections.get(useBuiltin);
  if (known) return known;
  const builtin = useBuiltin ? getBuiltinRipgrep() : undefined;
  if (builtin && existsSync(builtin)) return remember(useBuiltin, 'builtin', builtin);
  const { available, error } = await isCommandAvailable('rg');
  if (available) return remember(useBuiltin, 'system', 'rg');
  if (error) throw error;
  return undefined;
}

/** Where the binary should lie; nothing on a platform for which there is none. */
export function getBuiltinRipgrep(): string | undefined {
  const { arch, platform } = process;
  if (!PLATFORMS.has(platform) || !ARCHITECTURES.has(arch)) return undefined;
  const name = platform === 'win32' ? 'rg.exe' : 'rg';
  const besideProgram = fileURLToPath(
    new URL(`vendor/ripgrep/${arch}-${platform}/${name}`, import.meta.url),
  );
  if (existsSync(besideProgram)) return besideProgram;
  return findInstalledRipgrep(`@vscode/ripgrep-${platform}-${arch}/bin/${name}`) ?? besideProgram;
}

/** An installed program has it as an optional library, which keeps each platform's in its own. */
function findInstalledRipgrep(file: string): string | undefined {
  try {
    const library = createRequire(import.meta.url).resolve('@vscode/ripgrep');
    return createRequire(library).resolve(file);
  } catch {
    return undefined;
  }
}

export async function ensureRipgrepHealthy(selection: RipgrepSelection): Promise<void> {
  const { command } = selection;
  if (health?.working && health.selection.command === command) return;
  const record = (working: boolean) => {
    health = { working, lastTested: Date.now(), selection };
  };
  const { stdout, code } = await execCommand(command, ['--version'], {
    timeout: PROBE_TIMEOUT_MS,
  }).catch(error => {
    record(false);
    throw error;
  });
  const working = stdout.startsWith('ripgrep');
  record(working);
  if (working) return;
  const output = stdout.trim() || '(no output)';
  throw new Error(`${command} is not a working ripgrep binary (exit ${code}): ${output}`);
}

function remember(useBuiltin: boolean, mode: RipgrepSelection['mode'], command: string) {
  const selection: RipgrepSelection = { mode, command };
  selections.set(useBuiltin, selection);
  return selection;
}

/** The latest probe. What has worked once is not tried again. */
let health: { working: boolean; lastTested: number; selection: RipgrepSelection } | undefined;
const selections = new Map<boolean, RipgrepSelection>();

const PLATFORMS: ReadonlySet<string> = new Set(['darwin', 'linux', 'win32']);
const ARCHITECTURES: ReadonlySet<string> = new Set([
  'arm',
  'arm64',
  'ia32',
  'ppc64',
  'riscv64',
  's390x',
  'x64',
]);
const PROBE_TIMEOUT_MS = 5_000;
const log = createDebugLogger('RIPGREP');
