/** Runs this very program in a container that sees the project and little else. */
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { constants, userInfo } from 'node:os';
import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';
import { getHomeDir } from '@tarn-code/core/config/storage/homeFolder';
import type { SandboxConfig } from '@tarn-code/core/config/valueTypes';
import { resolveCliGenerationConfig } from '@tarn-code/core/models/generationConfig';
import { registerSignalHandler } from '@tarn-code/core/runtime/exitCleanup';
import { getHeapTargetMb } from '@tarn-code/core/runtime/heapLimit';
import { FatalConfigError } from '@tarn-code/core/utils/errors/fatalErrors';
import { isLoopbackAddress, toPlainHost } from '@tarn-code/core/utils/network/addressRanges';
import { getHostname } from '@tarn-code/core/utils/network/hostname';
import { writeStderrLine } from '@tarn-code/core/utils/process/standardStreams';
import type { CliArgs } from '../config/options/parseArguments.ts';
import { applyRuntimeFolder } from '../config/runtimeFolder.ts';
import type { LoadedSettings } from '../config/settings/settings.ts';
import { getPackageJson } from '../utils/version.ts';
import { buildMacosProfile } from './macosProfile.ts';
import { getSandboxCommand, MACOS_SANDBOX } from './sandboxCommand.ts';
import { loadSandboxConfig } from './sandboxConfig.ts';
import {
  getSandboxNamedEnvArgs,
  getSandboxPassthroughEnvArgs,
  shouldUseCurrentUserInSandbox,
} from './sandboxEnvironment.ts';
import { ensureSandboxImageIsPresent, parseSandboxImageName } from './sandboxImage.ts';
import {
  collectExtraMounts,
  collectSandboxMounts,
  type SandboxMount,
  toMountArguments,
} from './sandboxMounts.ts';

/** Gives the exit status. Fails, and starts nothing, where the protection can't be had. */
export async function runInSandbox(
  settings: LoadedSettings,
  args: CliArgs,
  programArguments: readonly string[],
): Promise<number> {
  const project = process.cwd();
  const config = await loadSandboxConfig(settings.merged, args, {
    chooseCommand: getSandboxCommand,
    readPackageJson: async () => getPackageJson(),
  });
  if (!config) throw new FatalConfigError('A sandbox was asked for, but no image is set for it.');
  applyRuntimeFolder(settings.merged, project);

  const entry = fileURLToPath(new URL('../index.js', import.meta.url));
  const mounts = [
    ...collectSandboxMounts(project, dirname(entry)),
    ...collectExtraMounts(project, writeStderrLine),
  ];
  const program = [`--max-old-space-size=${getHeapTargetMb()}`, entry, ...programArguments];
  if (config.command === MACOS_SANDBOX) {
    const profile = buildMacosProfile(mounts, dirname(dirname(process.execPath)));
    const command = ['-p', profile, process.execPath, ...program];
    return run(MACOS_SANDBOX, command, { ...process.env, SANDBOX: MACOS_SANDBOX });
  }
  if (!(await ensureSandboxImageIsPresent(config.command, config.image))) {
    throw new FatalConfigError(
      `A sandbox was asked for, but its image ${config.image} can't be had. Name another one with --sandbox-image.`,
    );
  }
  const options = await buildContainerOptions(config, settings, args, mounts);
  const status = await run(
    config.command,
    ['run', ...options, '--workdir', project, config.image, 'node', ...program],
    process.env,
  );
  return explainStatus(status, config);
}

async function buildContainerOptions(
  { command, image }: SandboxConfig,
  settings: LoadedSettings,
  args: CliArgs,
  mounts: readonly SandboxMount[],
): Promise<string[]> {
  const name = `${parseSandboxImageName(image)}-${process.pid}`.replace(/[^\w.-]/g, '-');
  const hasTerminal = process.stdin.isTTY && process.stdout.isTTY;
  return [
    ...['--rm', '--init', '--interactive', ...(hasTerminal ? ['--tty'] : [])],
    ...['--name', name, '--env', `SANDBOX=${name}`, '--env', `HOME=${getHomeDir()}`],
    ...getSandboxPassthroughEnvArgs(),
    ...getSandboxNamedEnvArgs(settings),
    ...((await shouldUseCurrentUserInSandbox()) ? getUserArguments(command) : []),
    // Else the system's own protection refuses every mounted file.
    ...(existsSync('/sys/fs/selinux/enforce') ? ['--security-opt', 'label=disable'] : []),
    ...getNetworkArguments(settings, args),
    ...toMountArguments(mounts),
  ];
}

function getUserArguments(command: string): string[] {
  const { uid, gid } = userInfo();
  // Without root, podman gives the user's own id to root of the container.
  const keepsIds = uid !== 0 && /podman[^/]*$/.test(command);
  return [...(keepsIds ? ['--userns=keep-id'] : []), '--user', `${uid}:${gid}`];
}

/** A model on this machine can't be reached from a network of the container's own. */
function getNetworkArguments({ merged }: LoadedSettings, argv: CliArgs): string[] {
  const { generationConfig } = resolveCliGenerationConfig({ argv, settings: merged });
  const host = getHostname(generationConfig.baseUrl);
  if (host === undefined) return [];
  if (host !== 'localhost' && !isLoopbackAddress(toPlainHost(host))) return [];
  if (process.platform !== 'linux') return [];
  writeStderrLine(`The sandbox uses the network of this machine, to reach the model at ${host}.`);
  return ['--network', 'host'];
}

function run(command: string, args: readonly string[], env: NodeJS.ProcessEnv): Promise<number> {
  // What a terminal sends reaches the whole group. Without one, every signal is passed on here.
  const hasTerminal = Boolean(process.stdin.isTTY);
  const child = spawn(command, args, { stdio: 'inherit', env, detached: !hasTerminal });
  const unregister = registerSignalHandler(signal => {
    if (signal !== 'SIGINT' || !hasTerminal) child.kill(signal);
    return true;
  });
  return new Promise<number>((resolve, reject) => {
    child.once('error', reject);
    child.once('exit', (code, signal) =>
      resolve(signal === null ? (code ?? 1) : 128 + constants.signals[signal]),
    );
  }).finally(unregister);
}

/** Container tools have numbers of their own for what went wrong before the program began. */
function explainStatus(status: number, { command, image }: SandboxConfig): number {
  if (status === 125) throw new FatalConfigError(`${command} could not start the sandbox.`);
  if (status === 126 || status === 127) {
    throw new FatalConfigError(`The image ${image} has no Node.js that could run tarn.`);
  }
  return status;
}
