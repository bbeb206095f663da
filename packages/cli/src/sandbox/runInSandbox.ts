/** Runs this very program in a container that sees the project and little else. */
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { constants } from 'node:os';
import { dirname } from 'node:path';
import type { Readable } from 'node:stream';
import { fileURLToPath } from 'node:url';
import { getHomeDir } from '@tarn-code/core/config/storage/homeFolder';
import { Storage } from '@tarn-code/core/config/storage/storage';
import type { SandboxConfig } from '@tarn-code/core/config/valueTypes';
import { resolveCliGenerationConfig } from '@tarn-code/core/models/generationConfig';
import {
  endWithOwner,
  mayOutliveOwner,
  prepareEndWithOwner,
} from '@tarn-code/core/runtime/endWithOwner';
import { registerSignalHandler } from '@tarn-code/core/runtime/exitCleanup';
import { getHeapOptions, getHeapTargetMb } from '@tarn-code/core/runtime/heapLimit';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { FatalConfigError, FatalError } from '@tarn-code/core/utils/errors/fatalErrors';
import { isThisMachine } from '@tarn-code/core/utils/network/addressRanges';
import { getHostname } from '@tarn-code/core/utils/network/hostname';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { CliArgs } from '../config/options/parseArguments.ts';
import { applyRuntimeFolder } from '../config/runtimeFolder.ts';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { takeOverResult } from '../runtime/owedResult.ts';
import { getPackageJson } from '../utils/version.ts';
import { dropOutsideRequests } from './agentOutput.ts';
import { buildMacosProfile } from './macosProfile.ts';
import { followNewPrograms } from './newPrograms.ts';
import { assertNoOpenDaemon } from './openDaemon.ts';
import { removePlaceholders } from './projectMounts.ts';
import { getSandboxCommand, MACOS_SANDBOX } from './sandboxCommand.ts';
import { loadSandboxConfig } from './sandboxConfig.ts';
import {
  getMacosEnvironment,
  getSandboxNamedEnvArgs,
  getSandboxPassthroughEnvArgs,
  shouldUseCurrentUserInSandbox,
} from './sandboxEnvironment.ts';
import { ensureSandboxImageIsPresent, parseSandboxImageName } from './sandboxImage.ts';
import { coverUnusedKeys, findSandboxKeys, type SandboxKeys } from './sandboxKeys.ts';
import type { SandboxMount } from './sandboxMount.ts';
import {
  assertIsProject,
  collectExtraMounts,
  collectSandboxMounts,
  toMountArguments,
} from './sandboxMounts.ts';
import {
  createSandboxState,
  getSharedFolders,
  isSandboxRunning,
  removeTraps,
  type SandboxState,
} from './sandboxState.ts';
import { getUserArguments } from './sandboxUser.ts';

/**
 * Gives the exit status. Fails, and starts nothing, where the protection can't be had. `output` leads to the
 * client of an agent.
 */
export async function runInSandbox(
  settings: LoadedSettings,
  args: CliArgs,
  programArguments: readonly string[],
  output?: WritableStream<Uint8Array>,
): Promise<number> {
  const project = process.cwd();
  const config = await loadSandboxConfig(settings.merged, args, {
    chooseCommand: getSandboxCommand,
    readPackageJson: async () => getPackageJson(),
  });
  if (!config) throw new FatalConfigError('A sandbox was asked for, but no image is set for it.');
  assertIsProject(project);
  applyRuntimeFolder(settings.merged, project);

  const entry = fileURLToPath(new URL('../index.js', import.meta.url));
  const program = [...getHeapOptions(getHeapTargetMb()), entry, ...programArguments];
  // Of what a client has sent, this process has read the beginning already.
  const isInputTaken = args.acp === true;
  const keys = findSandboxKeys(settings, args);
  const network = getNetworkArguments(settings, args);
  // Elsewhere containers reach this machine by a name that their tool gives it.
  if (process.platform !== 'linux' || network.length > 0) assertNoOpenDaemon();
  if (config.command === MACOS_SANDBOX) {
    return await guardProject(project, undefined, () => {
      const mounts = [...collectMounts(project, dirname(entry)), ...coverUnusedKeys(keys)];
      const command = ['-p', buildMacosProfile(mounts), process.execPath, ...program];
      const env = getMacosEnvironment(settings, mounts, process.env, keys.unused);
      return run(MACOS_SANDBOX, command, env, { isInputTaken, output });
    });
  }
  if (!(await ensureSandboxImageIsPresent(config.command, config.image))) {
    throw new FatalConfigError(
      `A sandbox was asked for, but its image ${config.image} can't be had. Name another one with --sandbox-image.`,
    );
  }
  const { resume } = args;
  // An editor, and the list of sessions, choose theirs only in the container.
  const isAnyAtWork = isInputTaken || resume === '';
  const state = createSandboxState(project, id => isAnyAtWork || id === resume?.toLowerCase());
  return await guardProject(project, state, async () => {
    const mounts = [
      ...collectMounts(project, dirname(entry), state),
      ...coverUnusedKeys(keys, state.keysFolder),
    ];
    const options = await buildContainerOptions(config, settings, mounts, state, keys);
    const status = await run(
      config.command,
      ['run', ...options, ...network, '--workdir', project, config.image, 'node', ...program],
      process.env,
      { isInputTaken, output, onStart: pid => state.noteRunner(pid) },
    );
    return explainStatus(status, config);
  });
}

function collectMounts(
  project: string,
  programFolder: string,
  state?: SandboxState,
): SandboxMount[] {
  try {
    return [
      ...collectSandboxMounts(project, programFolder, state),
      ...collectExtraMounts(project, writeStderrLine),
    ];
  } catch (error) {
    if (error instanceof FatalError) throw error;
    // A pipe in place of settings, or a file in place of a folder.
    const reason = getErrorMessage(error);
    throw new FatalConfigError(`A sandbox can't protect ${project}: ${reason}`, { cause: error });
  }
}

/** Nothing that was left in the sandbox may do outside what could not be done inside. */
async function guardProject(
  project: string,
  state: SandboxState | undefined,
  work: () => Promise<number>,
): Promise<number> {
  const listNewPrograms = followNewPrograms(project);
  try {
    return await work();
  } finally {
    try {
      state?.putBack();
      removeTraces(project, state ? [] : getSharedFolders().map(({ path }) => path));
    } catch (error) {
      writeStderrLine(`The sandbox has left what can't be removed: ${getErrorMessage(error)}`);
    }
    const made = listNewPrograms();
    if (made.length > 0) {
      writeStderrLine(
        `New since the sandbox began: ${made.join(', ')}. Look at it before you go on outside, since it can start programs there.`,
      );
    }
  }
}

function removeTraces(project: string, sharedFolders: readonly string[]): void {
  const storage = new Storage(project);
  for (const folder of [storage.getProjectDir(), storage.getProjectTempDir(), ...sharedFolders]) {
    removeTraps(folder);
  }
  // Else they still protect the project there.
  if (!isSandboxRunning()) removePlaceholders(project);
}

async function buildContainerOptions(
  { command, image }: SandboxConfig,
  settings: LoadedSettings,
  mounts: readonly SandboxMount[],
  state: SandboxState,
  keys: SandboxKeys,
): Promise<string[]> {
  const name = `${parseSandboxImageName(image)}-${process.pid}`.replace(/[^\w.-]/g, '-');
  const hasTerminal = process.stdin.isTTY && process.stdout.isTTY;
  return [
    '--rm',
    '--init',
    '--interactive',
    ...(hasTerminal ? ['--tty'] : []),
    '--name',
    name,
    '--env',
    `SANDBOX=${name}`,
    '--env',
    `HOME=${getHomeDir()}`,
    ...getSandboxPassthroughEnvArgs(),
    ...getSandboxNamedEnvArgs(settings, process.env, keys.unused),
    ...((await shouldUseCurrentUserInSandbox()) ? getUserArguments(command) : []),
    // Else the system's own protection refuses every mounted file.
    ...(existsSync('/sys/fs/selinux/enforce') ? ['--security-opt', 'label=disable'] : []),
    ...getHomeArguments(mounts),
    ...toMountArguments(mounts, state.emptyFolder),
  ];
}

/** For the caches of the user's programs. By itself the tool would let nothing there be started. */
function getHomeArguments(mounts: readonly SandboxMount[]): string[] {
  const home = getHomeDir();
  if (home === '/' || mounts.some(({ to }) => to === home)) return [];
  return ['--tmpfs', `${home}:exec,mode=1777`];
}

/** A model on this machine can't be reached from a network of the container's own. */
function getNetworkArguments({ merged }: LoadedSettings, argv: CliArgs): string[] {
  const { generationConfig } = resolveCliGenerationConfig({ argv, settings: merged });
  const host = getHostname(generationConfig.baseUrl);
  if (host === undefined || !isThisMachine(host)) return [];
  if (process.platform !== 'linux') return [];
  writeStderrLine(`The sandbox uses the network of this machine, to reach the model at ${host}.`);
  return ['--network', 'host'];
}

interface RunOptions {
  isInputTaken: boolean;
  output: WritableStream<Uint8Array> | undefined;
  onStart?: (pid: number) => void;
}

function run(
  command: string,
  args: readonly string[],
  env: NodeJS.ProcessEnv,
  { isInputTaken, output, onStart }: RunOptions,
): Promise<number> {
  // What a terminal sends reaches the whole group. Without one, every signal is passed on here.
  const hasTerminal = Boolean(process.stdin.isTTY);
  prepareEndWithOwner();
  const child = spawn(command, args, {
    stdio: [isInputTaken ? 'pipe' : 'inherit', output ? 'pipe' : 'inherit', 'inherit'],
    env,
    detached: !hasTerminal,
  });
  if (child.stdin) process.stdin.pipe(child.stdin).on('error', () => {});
  // Of a client that has left, the agent learns by the end of its input.
  const isTold = child.stdout && output && passOn(child.stdout, output).catch(() => {});
  // The program inside writes its own.
  takeOverResult();
  const { pid } = child;
  if (pid !== undefined) {
    onStart?.(pid);
    endWithOwner(pid);
  }
  const unregister = registerSignalHandler(signal => {
    if (signal !== 'SIGINT' || !hasTerminal) child.kill(signal);
    return true;
  });
  return new Promise<number>((resolve, reject) => {
    child.once('error', reject);
    child.once('exit', (code, signal) =>
      resolve(signal === null ? (code ?? 1) : 128 + constants.signals[signal]),
    );
  }).finally(async () => {
    await isTold;
    unregister();
    if (pid !== undefined) mayOutliveOwner(pid);
  });
}

async function passOn(frames: Readable, output: WritableStream<Uint8Array>): Promise<void> {
  const writer = output.getWriter();
  try {
    for await (const line of dropOutsideRequests(frames)) await writer.write(Buffer.from(line));
  } finally {
    writer.releaseLock();
  }
}

/** Container tools have numbers of their own for what went wrong before the program began. */
function explainStatus(status: number, { command, image }: SandboxConfig): number {
  if (status === 125) throw new FatalConfigError(`${command} could not start the sandbox.`);
  if (status === 126 || status === 127) {
    throw new FatalConfigError(`The image ${image} has no Node.js that could run tarn.`);
  }
  return status;
}
