/**
 * Where commands of the reviewed repository run. The user decides that: neither a settings file nor a
 * `.env` of a repository has a say.
 */
import { createHash } from 'node:crypto';
import { existsSync, readFileSync, realpathSync } from 'node:fs';
import { dirname, join, resolve, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { REVIEW_TMP_DIR } from '@tarn-code/core/git/worktrees/worktreeNames';
import { redirectedAncestor } from '@tarn-code/core/git/worktrees/worktreeRemoval';
import { readMember, readText } from '@tarn-code/core/utils/json/members';
import { parseJson } from '@tarn-code/core/utils/json/parseJson';
import { isFileSourcedEnvKey } from '../../../config/environment/environment.ts';
import { getSandboxCommand, MACOS_SANDBOX } from '../../../sandbox/sandboxCommand.ts';
import { readOnly, type SandboxMount, writable } from '../../../sandbox/sandboxMount.ts';
import { operatorReviewSettings } from '../lib/reviewSettings.ts';

const POLICIES = ['off', 'auto', 'required'] as const;
/** Each one is stricter than those before it. */
export type SandboxPolicy = (typeof POLICIES)[number];

export type SandboxVerdict =
  | { kind: 'direct'; disclose: string }
  | { kind: 'container'; runtime: string }
  | { kind: 'refused'; reason: string };

export function sandboxPolicy(
  env: NodeJS.ProcessEnv = process.env,
  setting: string | undefined = operatorReviewSettings().sandbox,
  isFromFile: (key: string) => boolean = isFileSourcedEnvKey,
): SandboxPolicy {
  const name = 'TARN_REVIEW_SANDBOX';
  const wanted = [isFromFile(name) ? undefined : env[name], setting].flatMap(
    value => POLICIES.find(policy => policy === value?.trim().toLowerCase()) ?? [],
  );
  return POLICIES.findLast(policy => wanted.includes(policy)) ?? 'off';
}

export function sandboxVerdict(
  policy: SandboxPolicy,
  env: NodeJS.ProcessEnv = process.env,
  findRuntime: () => string | undefined = findContainerRuntime,
): SandboxVerdict {
  if (policy === 'off') {
    return {
      kind: 'direct',
      disclose:
        'the PR’s own build and test commands ran as you, in your environment — set review.sandbox to "auto" or "required" to run them in a container',
    };
  }
  const runtime = findRuntime();
  if (runtime !== undefined) return { kind: 'container', runtime };
  const isSandboxed = Boolean(env['SANDBOX']);
  if (policy === 'required') {
    const within = isSandboxed
      ? ' — this session is itself sandboxed, which constrains the filesystem but still hands the PR’s commands this process’s environment, so it does not satisfy "required"'
      : '';
    return {
      kind: 'refused',
      reason: `review.sandbox is "required" and no container runtime answered (tried docker, podman)${within}`,
    };
  }
  return {
    kind: 'direct',
    disclose: isSandboxed
      ? 'no container runtime answered; the PR’s commands ran inside this session’s own sandbox, which does not strip its environment'
      : 'no container runtime answered, so the PR’s commands ran directly',
  };
}

function findContainerRuntime(): string | undefined {
  try {
    const command = getSandboxCommand(undefined);
    return command === MACOS_SANDBOX ? undefined : command;
  } catch {
    return undefined;
  }
}

/** Why a phase must not run at all. Asked before it runs anything. */
export function refuseUnsandboxedPhase(
  treeRoot: string,
  verdict: SandboxVerdict,
  findMountRoot: (directory: string) => string | undefined,
  policy: SandboxPolicy,
): string | undefined {
  if (verdict.kind === 'refused') return verdict.reason;
  if (verdict.kind === 'direct' || policy !== 'required' || findMountRoot(treeRoot)) {
    return undefined;
  }
  return `review.sandbox is "required" and this tree cannot be mounted: it is not under a review temp dir (${treeRoot}), which is the layout the container boundary is built on — a review of a local checkout has no such layout, so its commands cannot be contained`;
}

/** The folder of the project's reviews, if the directory lies in it and no link leads there. */
export function mountRootFor(directory: string): string | undefined {
  const path = resolve(directory);
  const marker = `${sep}${REVIEW_TMP_DIR}`;
  const start = `${path}${sep}`.lastIndexOf(`${marker}${sep}`);
  if (start < 0) return undefined;
  const candidate = path.slice(0, start + marker.length);
  try {
    const third = dirname(dirname(dirname(candidate)));
    if (redirectedAncestor(candidate, third)) return undefined;
    const real = realpathSync.native(candidate);
    return real.includes(':') ? undefined : real;
  } catch {
    return undefined;
  }
}

export function reviewSandboxImage(
  env: NodeJS.ProcessEnv = process.env,
  manifestImage: string | undefined = cliSandboxImage(),
  isFromFile: (key: string) => boolean = isFileSourcedEnvKey,
): string {
  const named = ['TARN_REVIEW_SANDBOX_IMAGE', 'TARN_SANDBOX_IMAGE'].map(name =>
    isFromFile(name) ? '' : env[name]?.trim(),
  );
  return [...named, manifestImage].find(Boolean) ?? DEFAULT_IMAGE;
}

const DEFAULT_IMAGE = 'node:22';

/** By the manifest of the installed program, which is looked up once. */
export function cliSandboxImage(): string | undefined {
  manifestImage ??= { image: readManifestImage() };
  return manifestImage.image;
}

let manifestImage: { image: string | undefined } | undefined;

function readManifestImage(): string | undefined {
  try {
    let folder = dirname(fileURLToPath(import.meta.url));
    while (!existsSync(join(folder, 'package.json'))) {
      if (folder === dirname(folder)) return undefined;
      folder = dirname(folder);
    }
    const manifest = parseJson(readFileSync(join(folder, 'package.json'), 'utf8'));
    return readText(readMember(manifest, 'config'), 'sandboxImageUri')?.trim() || undefined;
  } catch {
    return undefined;
  }
}

/** What a command in a container sees of this machine: its tree, and the packages that the tree borrows. */
export function containerMounts(tree: string, borrowed: readonly string[]): SandboxMount[] {
  // By another `.git` git would later start programs outside, on behalf of the tree.
  const git = join(tree, '.git');
  return [...borrowed.map(readOnly), writable(tree), ...(existsSync(git) ? [readOnly(git)] : [])];
}

/** The same for each command in a tree, so that what a killed step has left is found. */
export function containerName(tree: string): string {
  return `tarn-review-${createHash('sha256').update(tree).digest('hex').slice(0, 12)}`;
}
