import { resolve } from 'node:path';
import { Storage } from '@tarn-code/core/config/storage/storage';
import { mayRunProjectCode } from '@tarn-code/core/config/trustVerdict';
import { getSpecifierKind, parseRule } from '@tarn-code/core/permissions/ruleParser';
import { foldersUpToRepositoryRoot } from '../environment/environmentFiles.ts';
import type { Settings } from '../settingsSchema/settingsSchema.ts';
import { isWorkspaceTrusted } from '../trust/trustedFolders.ts';
import { resolveSettings } from './resolvedSettings.ts';
import { mergeSettings } from './settingsMerge.ts';
import { getWorkspaceSettingsPath, hasWorkspaceSettings } from './settingsPaths.ts';
import { readSettingsFile } from './settingsReader.ts';

/**
 * What the settings further up in the repository forbid, for a session that works in one folder of it, and those of
 * folders that were added. Their context files come along, too. Nothing else of those settings counts.
 */
export function readOuterRules(
  folder: string,
  merged: Settings,
): { ask: string[]; deny: string[] } {
  const found = readOuterSettings(folder, merged).flatMap(({ other, isAbove, read }) => {
    if (read.kind !== 'read') return [];
    // Without values of the wrong kind.
    const { permissions } = mergeSettings({}, {}, resolveSettings(read.settings), {}, false);
    const { ask = [], deny = [] } = permissions ?? {};
    // A folder that was added has no say about the rest, as `Bash` or `WebFetch(*)` would.
    const isMeant = (rule: string) => isAbove || anchorRule(rule, other) !== rule;
    const place = (rules: readonly string[]) =>
      rules.filter(isMeant).map(rule => anchorRule(rule, other));
    return { ask: place(ask), deny: place(deny) };
  });
  return { ask: found.flatMap(it => it.ask), deny: found.flatMap(it => it.deny) };
}

/** Without them, what they forbid is allowed. */
export function describeBrokenOuterSettings(folder: string, merged: Settings): string[] {
  return readOuterSettings(folder, merged).flatMap(({ path, read }) =>
    read.kind === 'broken'
      ? `${path} can't be read, so what it forbids is not forbidden here: ${read.message}`
      : [],
  );
}

function readOuterSettings(folder: string, merged: Settings) {
  const [own = folder, ...parents] = foldersUpToRepositoryRoot(resolve(folder));
  const added = (merged.context?.includeDirectories ?? []).map(it => Storage.resolvePath(it, own));
  const others = new Set([...parents, ...added]);
  others.delete(own);
  const isTrusted = (it: string) => isWorkspaceTrusted(merged, undefined, it).isTrusted;
  // Who trusts one folder of a repository was not asked about the rest, and these rules only hold back.
  const isHeard = (other: string) =>
    mayRunProjectCode(isTrusted(other)) ||
    (parents.includes(other) && isTrusted(other) !== false && mayRunProjectCode(isTrusted(own)));
  return [...others]
    .filter(other => hasWorkspaceSettings(other) && isHeard(other))
    .map(other => {
      const path = getWorkspaceSettingsPath(other);
      return { other, isAbove: parents.includes(other), path, read: readSettingsFile(path) };
    });
}

/** `Read(./keys/**)` means the folder in which the rule stands: `Read(//home/me/project/keys/**)`. */
export function anchorRule(text: string, folder: string): string {
  const { toolName, specifier, invalid } = parseRule(text);
  if (invalid || specifier === undefined || getSpecifierKind(toolName) !== 'path') return text;
  if (/^(?:\/\/|~|\/?[A-Za-z]:[\\/])/.test(specifier)) return text;
  const top = folder.replaceAll('\\', '/').replace(/^\//, '');
  // A mere name stands for such files in every folder.
  const isName = /^[^/]+\/?$/.test(specifier);
  const path = isName ? `**/${specifier}` : specifier.replace(/^\.?\//, '');
  return `${text.slice(0, text.indexOf('('))}(//${top}/${path})`;
}
