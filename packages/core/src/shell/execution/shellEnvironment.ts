import { randomUUID } from 'node:crypto';
import { accessSync, closeSync, constants, readSync, statSync } from 'node:fs';
import { isUnseen } from '../../runtime/asyncContexts.ts';
import { getTraceEnvironment } from '../../runtime/childTraceContext.ts';
import { leaveOutClosedVariables, scrubChildEnvironment } from '../../runtime/envKeys.ts';
import { getMessagingVariables } from '../../runtime/messagingVariables.ts';
import { readSessionModel } from '../../runtime/sessionModels.ts';
import { openRegularFileSync } from '../../utils/files/regularFile.ts';
import type { ShellExecutionSettings, ShellSession } from './executionTypes.ts';
import type { ShellConfiguration } from './shellConfiguration.ts';

type Environment = Readonly<Record<string, string | undefined>>;

/** What a command finds in its environment. */
export function buildCommandEnvironment(
  settings?: ShellExecutionSettings,
  session?: ShellSession,
): NodeJS.ProcessEnv {
  return leaveOutClosedVariables(buildShellEnvironment(settings, session));
}

/** The same for hooks, which may know more than the model. */
export function buildShellEnvironment(
  { pager, editor }: ShellExecutionSettings = {},
  session?: ShellSession,
): NodeJS.ProcessEnv {
  // One process may serve several sessions, each with a model of its own.
  const model = session && readSessionModel(session.id);
  return scrubChildEnvironment(normalizePathEnvForWindows(process.env), {
    // In a terminal git would start the pager that the repository's configuration names.
    ...getPrograms(/PAGER$/, getShellPagerEnv(pager, { includeGitPager: true })),
    ...(editor && getPrograms(/EDITOR$/, getEditorEnv(editor))),
    ...(session && {
      TARN_CODE_SESSION_ID: session.id,
      TARN_CODE_PROJECT_DIR: session.projectDir,
      TARN_CODE_PROMPT_ID: session.promptId ?? '',
    }),
    [COMMAND_MARK]: randomUUID(),
    ...getMessagingVariables(),
    // With these a line means something else than what was judged: `cd notes` may go to `~/notes`.
    CDPATH: undefined,
    // Where tarn was started behind a link, `cd ../a` would lead to a folder beside that link.
    PWD: undefined,
    GLOBIGNORE: undefined,
    BASHOPTS: undefined,
    SHELLOPTS: undefined,
    // Asking for the newest version, npm and pip would hand over what a project's settings tell them.
    npm_config_update_notifier: 'false',
    PIP_DISABLE_PIP_VERSION_CHECK: '1',
    ...getTraceEnvironment(),
    // `git status` would write what it has found out, and the user's own git could fail meanwhile.
    ...(isUnseen() && { GIT_OPTIONAL_LOCKS: '0' }),
    ...(model && { TARN_CODE_MODEL: model.model, TARN_CODE_MODEL_IDENTITY: model.identity }),
  });
}

/** Another one for each command: all that it has started can be told by it. */
export const COMMAND_MARK = 'TARN_CODE_COMMAND_ID';

/** With `MANPAGER`, `KUBE_EDITOR` and their like the user has chosen programs for himself, too. */
function getPrograms(names: RegExp, usual: Readonly<Record<string, string>>) {
  const own = Object.keys(process.env).filter(name => names.test(name) && !(name in usual));
  const [program = ''] = Object.values(usual);
  return { ...Object.fromEntries(own.map(name => [name, program])), ...usual };
}

/** `git rebase -i` would seem to have done what it was meant for, so git says what has happened. */
function getEditorEnv(editor: string): Record<string, string> {
  const note =
    'No editor opens here: git uses its text as it is. Pass -m, or set GIT_SEQUENCE_EDITOR.';
  return { EDITOR: editor, VISUAL: editor, GIT_EDITOR: `echo "${note}" >&2; ${editor}` };
}

export interface PagerOptions {
  platform?: NodeJS.Platform;
  includeGitPager?: boolean;
}

/** An empty pager switches paging off. */
export function getShellPagerEnv(
  pager?: string,
  { platform = process.platform, includeGitPager = false }: PagerOptions = {},
): { PAGER: string; GIT_PAGER?: string } {
  const value = pager ?? (platform === 'win32' ? '' : 'cat');
  return { PAGER: value, ...(includeGitPager && { GIT_PAGER: value }) };
}

/** Joins `Path`, `PATH` and whatever else there is: a child would see only one of them. */
export function normalizePathEnvForWindows(
  env: Environment,
  platform: NodeJS.Platform = process.platform,
): NodeJS.ProcessEnv {
  if (platform !== 'win32') return env;
  const result: NodeJS.ProcessEnv = { ...env };
  const keys = Object.keys(env).filter(key => key.toLowerCase() === 'path');
  if (keys.length === 0) return result;
  const merged = mergeWindowsPathValues(env, keys.sort());
  for (const key of keys) delete result[key];
  if (merged !== undefined) result['PATH'] = merged;
  return result;
}

export function mergeWindowsPathValues(
  env: Environment,
  keys: readonly string[],
): string | undefined {
  const fingerprint = JSON.stringify(keys.map(key => [key, env[key]]));
  if (merge?.fingerprint !== fingerprint) {
    const entries = keys.flatMap(key => env[key]?.split(';') ?? []);
    const value = entries.length > 0 ? [...new Set(entries)].join(';') : undefined;
    merge = { fingerprint, value };
  }
  return merge.value;
}

let merge: { fingerprint: string; value: string | undefined } | undefined;

/** Whether a file can't be started by its path alone. Asked once for each path. */
export function isUnusableScriptEntry(path: string): boolean {
  const known = unusableEntries.get(path);
  if (known !== undefined) return known;
  const verdict = examineScriptEntry(path);
  unusableEntries.set(path, verdict);
  return verdict;
}

const unusableEntries = new Map<string, boolean>();

function examineScriptEntry(path: string): boolean {
  try {
    if (!statSync(path).isFile()) return true;
    accessSync(path, constants.X_OK);
    const file = openRegularFileSync(path);
    try {
      const start = Buffer.alloc(2);
      readSync(file, start, 0, 2, 0);
      return start.toString('latin1') !== '#!' && SCRIPT_NAME.test(path);
    } finally {
      closeSync(file);
    }
  } catch {
    return true;
  }
}

const SCRIPT_NAME = /\.[cm]?[jt]sx?$/i;

/** Has the shell print UTF-8, whatever the system's own character set is. */
export function applyUtf8Prefix(
  command: string,
  shell: ShellConfiguration['shell'],
  platform: NodeJS.Platform = process.platform,
): string {
  if (platform !== 'win32' || shell === 'bash') return command;
  if (shell === 'cmd') return `${CODE_PAGE_PROGRAM} 65001 >nul 2>nul & ${command}`;
  return `[Console]::OutputEncoding=[System.Text.Encoding]::UTF8;${command}`;
}

// By its full path: the search path may lead to a program of the project.
const CODE_PAGE_PROGRAM = '%SystemRoot%\\System32\\chcp.com';
