/**
 * Runs commands of the reviewed repository. All of them come through here: in a container or as the user,
 * as he has decided, in a group of their own, which ends with the command.
 */
import { spawn, spawnSync } from 'node:child_process';
import { closeSync, mkdirSync, mkdtempSync, openSync, rmSync, statSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  endWithOwner,
  mayOutliveOwner,
  prepareEndWithOwner,
} from '@tarn-code/core/runtime/endWithOwner';
import { scrubChildEnvironment } from '@tarn-code/core/runtime/envKeys';
import { endProcessGroup, waitForGroupEnd } from '@tarn-code/core/shell/execution/runningProcesses';
import { hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { ensureSandboxImageIsPresent } from '../../../sandbox/sandboxImage.ts';
import { readOnly } from '../../../sandbox/sandboxMount.ts';
import { toMountArguments } from '../../../sandbox/sandboxMounts.ts';
import { getUserArguments } from '../../../sandbox/sandboxUser.ts';
import type { CommandRun } from '../lib/reviewRecords.ts';
import { listDependencyFolders } from '../trees/dependencyLinks.ts';
import {
  containerMounts,
  containerName,
  mountRootFor,
  refuseUnsandboxedPhase,
  reviewSandboxImage,
  type SandboxVerdict,
  sandboxPolicy,
  sandboxVerdict,
} from './reviewSandbox.ts';
import { trimOutput } from './runnerOutput.ts';

export interface ForeignCommand {
  command: string;
  directory: string;
  timeoutMs: number;
  /** Only what installs packages has the network in a container. */
  needsNetwork?: boolean;
  variables?: Readonly<Record<string, string>>;
}

export interface ForeignRun extends CommandRun {
  timedOut: boolean;
  /** All that was printed, up to a limit. */
  fullOutput: string;
}

/** For the commands of one tree. */
export class ForeignCommandRunner {
  private readonly verdict: SandboxVerdict;
  /** Why nothing may run. */
  readonly refusal: string | undefined;
  private readonly tree: string;
  private readonly borrowed: readonly string[];
  private readonly logFolder: string;
  private hasImage: Promise<boolean> | undefined;

  /** `lender`: the tree whose packages this one uses. */
  constructor(tree: string, lender?: string) {
    const policy = sandboxPolicy();
    this.tree = tree;
    this.borrowed = lender === undefined ? [] : listDependencyFolders(lender);
    this.verdict = sandboxVerdict(policy);
    this.refusal = refuseUnsandboxedPhase(tree, this.verdict, mountRootFor, policy);
    this.logFolder = mkdtempSync(join(tmpdir(), 'tarn-review-output-'));
    process.once('exit', () => rmSync(this.logFolder, { recursive: true, force: true }));
  }

  /** What the reader of a report has to know. Empty when a container protects the user. */
  get disclosure(): string {
    if (this.verdict.kind === 'direct') return this.verdict.disclose;
    return this.isContained
      ? ''
      : 'the commands ran as you, in your environment: only trees of a review can be put into a container';
  }

  get isContained(): boolean {
    return this.verdict.kind === 'container' && mountRootFor(this.tree) !== undefined;
  }

  async run(command: ForeignCommand): Promise<ForeignRun> {
    if (this.refusal !== undefined) throw new Error(this.refusal);
    const container = await this.containerise(command);
    prepareEndWithOwner();
    const log = join(this.logFolder, 'output');
    const output = openSync(log, 'w');
    const started = Date.now();
    const [program = '', ...args] = container?.argv ?? [
      ...(process.platform === 'win32' ? ['cmd.exe', '/d', '/s', '/c'] : ['sh', '-c']),
      command.command,
    ];
    const child = spawn(program, args, {
      cwd: command.directory,
      env: container ? process.env : { ...foreignEnvironment(), ...command.variables },
      // Without a terminal nothing waits for a key.
      stdio: ['ignore', output, output],
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
    closeSync(output);
    const { pid } = child;
    if (pid !== undefined) endWithOwner(-pid);
    let timedOut = false;
    const end = () => {
      if (container) spawnSync(container.runtime, ['rm', '--force', container.name], STOP_OPTIONS);
      if (pid !== undefined) {
        endProcessGroup(pid, { graceMs: GRACE_MS, killDirectly: () => child.kill('SIGKILL') });
      }
    };
    const timer = setTimeout(() => {
      timedOut = true;
      end();
    }, command.timeoutMs);
    let isFlooded = false;
    const watch = setInterval(() => {
      isFlooded ||= (statSync(log, { throwIfNoEntry: false })?.size ?? 0) > MAX_LOG_BYTES;
      if (isFlooded) end();
    }, WATCH_MS);
    const exitCode = await new Promise<number | null>(resolve => {
      child.once('error', () => resolve(127));
      child.once('exit', resolve);
    });
    clearTimeout(timer);
    clearInterval(watch);
    // What it has left running would hold the port of the next command.
    end();
    if (pid !== undefined) {
      await waitForGroupEnd(pid);
      mayOutliveOwner(-pid);
    }
    const fullOutput = `${readOutput(log)}${isFlooded ? '\n[It was ended, since it has printed too much.]' : ''}`;
    return {
      command: command.command,
      exitCode: timedOut ? null : exitCode,
      output: trimOutput(fullOutput),
      fullOutput,
      durationMs: Date.now() - started,
      timedOut,
    };
  }

  private async containerise({ command, directory, needsNetwork, variables = {} }: ForeignCommand) {
    const { verdict, tree } = this;
    if (verdict.kind !== 'container' || !this.isContained) return undefined;
    const { runtime } = verdict;
    const image = reviewSandboxImage();
    // Else the first command would have to wait for it, and run out of time.
    this.hasImage ??= ensureSandboxImageIsPresent(runtime, image);
    if (!(await this.hasImage))
      throw new Error(`the image ${image} for the container can't be had`);
    const name = containerName(tree);
    // A step that was killed may have left one.
    spawnSync(runtime, ['rm', '--force', name], STOP_OPTIONS);
    const npmrc = join(homedir(), '.npmrc');
    const isReadable =
      needsNetwork &&
      statSync(npmrc, { throwIfNoEntry: false })?.isFile() &&
      !mayMisleadNpm(readNpmSettings(tree));
    const mounts = [
      ...containerMounts(tree, this.borrowed),
      ...(isReadable ? [{ ...readOnly(npmrc), to: `${CONTAINER_HOME}/.npmrc` }] : []),
    ];
    const settings = { CI: '1', HOME: CONTAINER_HOME, ...variables };
    const emptyFolder = join(this.logFolder, 'empty');
    mkdirSync(emptyFolder, { recursive: true });
    const argv = [
      runtime,
      'run',
      '--rm',
      '--init',
      '--name',
      name,
      ...Object.entries(settings).flatMap(([key, value]) => ['--env', `${key}=${value}`]),
      ...(isRootless(runtime) ? [] : getUserArguments(runtime)),
      ...(needsNetwork ? [] : ['--network', 'none']),
      '--tmpfs',
      `${CONTAINER_HOME}:exec,mode=1777`,
      ...toMountArguments(mounts, emptyFolder),
      '--workdir',
      directory,
      image,
      'sh',
      '-c',
      command,
    ];
    return { argv, name, runtime };
  }
}

function readNpmSettings(tree: string): string {
  try {
    return readRegularText(join(tree, '.npmrc'));
  } catch (error) {
    return hasErrorCode(error, 'ENOENT') ? '' : 'proxy';
  }
}

/** With a proxy and certificates of its own, the change could take the place of the user's registry, and get his token. */
export function mayMisleadNpm(settings: string): boolean {
  return /["'\\]|^[^\S\r\n\u2028\u2029]*(?:[\w-]*proxy|strict-ssl|ca|cafile|userconfig|globalconfig)\b/im.test(
    settings,
  );
}

/** Where Docker itself runs without root, root of the container is the user. Podman keeps his id by itself. */
function isRootless(runtime: string): boolean {
  if (/podman[^/\\]*$/.test(runtime)) return false;
  rootless ??= readInfoDocument(runtime).includes('rootless');
  return rootless;
}

let rootless: boolean | undefined;

function readInfoDocument(runtime: string): string {
  const info = spawnSync(runtime, ['info', '--format', '{{json .}}'], {
    stdio: ['ignore', 'pipe', 'ignore'],
    encoding: 'utf8',
    timeout: 30_000,
    maxBuffer: 8 * 1_024 * 1_024,
    windowsHide: true,
  });
  return info.status === 0 ? info.stdout : '';
}

/** The user's own, without what belongs to the session. */
function foreignEnvironment(): NodeJS.ProcessEnv {
  const env = scrubChildEnvironment(process.env, { CI: '1', FORCE_COLOR: '0' });
  for (const name of Object.keys(env)) {
    // A test of another `tarn` must not work on this session.
    if (/^(?:TARN_CODE_|TARN_REVIEW_|npm_)/i.test(name)) delete env[name];
  }
  return env;
}

function readOutput(log: string): string {
  try {
    return readRegularText(log, MAX_LOG_BYTES * 4);
  } catch (error) {
    return `[The output can't be read: ${error}]`;
  }
}

const CONTAINER_HOME = '/tmp/review-home';
const MAX_LOG_BYTES = 32 * 1_024 * 1_024;
const WATCH_MS = 500;
const GRACE_MS = 2_000;
const STOP_OPTIONS = { stdio: 'ignore', timeout: 30_000, windowsHide: true } as const;
