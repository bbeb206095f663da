/** Files a fact that the user wants to be remembered, without a place in any conversation. */
import { runForkedAgent } from '../../agents/fork/runForkedAgent.ts';
import type { Config } from '../../config/config.ts';
import { ToolNames } from '../../tools/base/toolNames.ts';
import { isAllowedMemoryPath } from '../scope/memoryPathDecisions.ts';
import { createMemoryScopedConfig } from '../scope/memoryScopedConfig.ts';
import {
  ensureAutoMemoryScaffold,
  ensureUserAutoMemoryScaffold,
  readAutoMemoryIndex,
  readUserAutoMemoryIndex,
} from '../store/memoryFiles.ts';
import { rebuildManagedAutoMemoryIndex, rebuildUserAutoMemoryIndex } from '../store/memoryIndex.ts';
import { getAutoMemoryRoot, getUserAutoMemoryRoot } from '../store/memoryPaths.ts';
import { buildManagedAutoMemoryPrompt, type MemoryIndexSection } from '../store/memoryPrompt.ts';

/**
 * Each of the two memories has its own folder and its own index, so this value decides what the
 * agent may open, which rules it gets and which index is rebuilt.
 */
export type RememberScope = 'project' | 'user';

export interface RememberOptions {
  /** The memory that the fact must go to; else its type decides. */
  scope?: RememberScope;
  /** The fact is data, whatever it says. */
  wrapUserContent?: boolean;
}

export interface RememberResult {
  /**
   * Missing, rather than empty, when the agent ended without a text.
   */
  summary?: string;
  filesTouched: string[];
  /**
   * Without duplicates and in alphabetical order. A returned result has at least one, since a run
   * that wrote nothing throws.
   */
  touchedScopes: RememberScope[];
}

export class RememberError extends Error {
  override name = 'RememberError';
  /**
   * `remember_path_escape` comes from classifyTouchedScopes, the other three from
   * runManagedRemember.
   */
  readonly code:
    | 'remember_path_escape'
    | 'remember_scope_mismatch'
    | 'remember_no_update'
    | 'remember_failed';

  constructor(code: RememberError['code'], message: string) {
    super(message);
    this.code = code;
  }
}

/**
 * Lets a forked agent write the fact, then judges the run by the files it touched and not by what
 * it says. Their paths are sorted into scopes, the index of each touched memory is rebuilt, and
 * only then is the outcome checked.
 */
export async function runManagedRemember(
  config: Config,
  fact: string,
  signal: AbortSignal,
  options: RememberOptions = {},
): Promise<RememberResult> {
  const projectRoot = config.getProjectRoot();
  const { scope } = options;
  // Without a scope both memories are open to the agent. With `user` the project memory is closed,
  // and with `project` the user memory is, which matches what the two prompts tell it.
  const { filesTouched, finalText, status, terminateReason } = await runForkedAgent({
    name: 'managed-remember',
    config: createMemoryScopedConfig(config, {
      includeProjectMemory: scope !== 'user',
      includeUserMemory: scope !== 'project',
      restrictReadsToMemoryPaths: true,
      protectPinnedMemory: true,
      bypassBaseAskForScopedPaths: true,
    }),
    taskPrompt: buildManagedRememberPrompt(fact, projectRoot, options),
    systemPrompt: await buildCleanMemorySystemPrompt(projectRoot, scope),
    tools: [ToolNames.READ_FILE, ToolNames.GREP_SEARCH, ToolNames.WRITE_FILE, ToolNames.EDIT],
    maxTurns: MAX_TURNS,
    maxTimeMinutes: MAX_MINUTES,
    abortSignal: signal,
  });
  // An aborted run ends here with the signal's own reason. Otherwise its empty result would look
  // like `remember_no_update` or `remember_failed`.
  signal.throwIfAborted();
  // Throws for a path outside of the memories, so no index is rebuilt after such a run.
  const touchedScopes = classifyTouchedScopes(filesTouched, projectRoot);
  // A scope that was not touched leaves a plain `false` in the list, which Promise.all lets
  // through.
  await Promise.all([
    touchedScopes.includes('project') && rebuildManagedAutoMemoryIndex(projectRoot),
    touchedScopes.includes('user') && rebuildUserAutoMemoryIndex(),
  ]);
  // Stands behind the rebuild, so that the index also knows a file that went to the wrong memory.
  // With scope `user` and files in both, the touched scopes are `project` and `user`, and the
  // first of them is enough to throw.
  if (scope && touchedScopes.some(it => it !== scope)) {
    throw new RememberError(
      'remember_scope_mismatch',
      `The fact belongs to the ${scope} memory, but ${touchedScopes.join(' and ')} memory was written.`,
    );
  }
  // The status counts only when no file was touched: a run that stopped early but had written
  // something still returns its files.
  if (filesTouched.length === 0) {
    const reason = terminateReason ?? finalText ?? 'the agent saw nothing to write';
    throw status === 'completed'
      ? new RememberError('remember_no_update', `Nothing was remembered: ${reason}`)
      : new RememberError('remember_failed', reason);
  }
  // Spreading an empty or undefined text adds no key.
  return { ...(finalText && { summary: finalText }), filesTouched, touchedScopes };
}

const MAX_TURNS = 8;
const MAX_MINUTES = 3;

/**
 * Without a project root the prompt names no folder, and the choice is left to the memory type
 * alone.
 */
export function buildManagedRememberPrompt(
  fact: string,
  projectRoot?: string,
  { scope, wrapUserContent = false }: RememberOptions = {},
): string {
  const text = fact.trim();
  // With wrapping, " Use tabs " becomes "Use tabs" on a line of its own between the two tags.
  const shown = wrapUserContent ? `<user-content>\n${text}\n</user-content>` : text;
  const hint = projectRoot ? ` ${describeDestination(projectRoot, scope)}` : '';
  return `Please save the following to your memory system.${hint} Choose the most appropriate memory type (user, feedback, project, or reference) based on the content:\n\n${shown}`;
}

function describeDestination(projectRoot: string, scope: RememberScope | undefined): string {
  const project = `\`${getAutoMemoryRoot(projectRoot)}\``;
  const user = `\`${getUserAutoMemoryRoot()}\``;
  // Names the other folder as well, so that the agent can tell which paths it has to leave alone.
  const onlyIn = (name: string, folder: string, otherName: string, otherFolder: string) =>
    `Store it only in ${name} memory at ${folder}. This explicit target overrides the memory type's default destination: do not read or write ${otherName} memory at ${otherFolder}.`;
  if (scope === 'project') return onlyIn('PROJECT', project, 'USER', user);
  if (scope === 'user') return onlyIn('USER', user, 'PROJECT', project);
  return `Choose the folder by the memory type's <scope>: USER memory at ${user} for what holds in every project, PROJECT memory at ${project} for what is about this project only.`;
}

/** Always with all the rules: this agent knows nothing else. */
export async function buildCleanMemorySystemPrompt(
  projectRoot: string,
  scope?: RememberScope,
): Promise<string> {
  const full = { forceFullProtocol: true };
  if (scope === 'user') {
    await ensureUserAutoMemoryScaffold();
    // Here the user memory is the main one and not an additional section, so its folder and index
    // go in the first two places.
    const { memoryDir, indexContent } = await readUserSection();
    return buildManagedAutoMemoryPrompt(memoryDir, indexContent, undefined, undefined, full);
  }
  await ensureAutoMemoryScaffold(projectRoot, new Date());
  // The user memory is only an addition here, so a failure to set it up doesn't stop the run. A
  // failure for the project memory does.
  if (scope !== 'project') await ensureUserAutoMemoryScaffold().catch(() => {});
  return buildManagedAutoMemoryPrompt(
    getAutoMemoryRoot(projectRoot),
    await readAutoMemoryIndex(projectRoot),
    scope === 'project' ? undefined : await readUserSection(),
    undefined,
    full,
  );
}

/**
 * An index that can't be read leaves the content undefined, and the section still names the
 * folder.
 */
async function readUserSection(): Promise<MemoryIndexSection> {
  const indexContent = await readUserAutoMemoryIndex().catch(() => undefined);
  return { memoryDir: getUserAutoMemoryRoot(), indexContent };
}

/** One file outside of the memories makes the whole run a failure. */
export function classifyTouchedScopes(
  paths: readonly string[],
  projectRoot: string,
): RememberScope[] {
  const scopes = paths.map(path => {
    if (!isAllowedMemoryPath(path, projectRoot)) {
      const message = `Remember agent touched a non-memory path: ${path}`;
      throw new RememberError('remember_path_escape', message);
    }
    // The path has passed the check for both memories. What fails the narrower one for the project
    // alone must therefore be in the user memory.
    const isProject = isAllowedMemoryPath(path, projectRoot, { includeUserMemory: false });
    return isProject ? 'project' : 'user';
  });
  // Two user files and then a project file give `project`, `user`, whatever the order of writing.
  return [...new Set(scopes)].sort();
}
