import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { ToolNames } from '../tools/base/toolNames.ts';
import { EDIT_TOOLS, getSpecifierKind, type PermissionRule } from './ruleParser.ts';
import { readHost } from './shellOperations/operations.ts';

/**
 * What the writer of a rule that forbids or asks has most likely meant as well. Taken by its letter,
 * `Read(secrets)` would leave open all that lies in the folder, `Read(.env)` that of each package,
 * `Read(/home/me/.ssh/**)` would only speak of a folder in the project, and `WebFetch(*.example.org)`
 * of nothing at all.
 */
export function listBroadReadings(rule: PermissionRule): PermissionRule[] {
  const { toolName, specifier } = rule;
  if (!specifier || rule.invalid || rule.paramMatchers) return [];
  const kind = getSpecifierKind(toolName);
  if (kind === 'path') return listPathReadings(rule, specifier);
  const plain = specifier.trim();
  if (kind !== 'command' && /^(?:domain:)?\*+$/i.test(plain)) {
    const { specifier: _, ...anyCall } = rule;
    return [anyCall];
  }
  const meant =
    kind === 'domain'
      ? readMeantHost(plain)
      : kind === 'literal'
        ? plain.replace(/^\/|(?<![:\s])[:\s]+\*$/g, '')
        : plain;
  return meant && meant !== specifier ? [{ ...rule, specifier: meant }] : [];
}

/** Of `https://*.example.org:8080/docs/*`, the host. Each stands for its subdomains, too. */
function readMeantHost(specifier: string): string | undefined {
  const [, host = ''] =
    /^(?:domain:)?\s*(?:[a-z][\w+.-]*:\/\/)?(?:\*\.)?(.*)$/is.exec(specifier) ?? [];
  return readHost(host);
}

function listPathReadings(rule: PermissionRule, specifier: string): PermissionRule[] {
  const { toolName } = rule;
  const listed = specifier.split(COMMA_OF_LIST).map(it => it.trim());
  const specifiers = [...new Set([specifier, ...listed])].flatMap(it => {
    if (it === '') return [];
    const places = [it];
    if (isPlaceOnDisk(it)) places.push(`/${it}`);
    if (!/[\\/~]/.test(it)) places.push(`**/${it}`);
    return places;
  });
  const withFolders = specifiers.flatMap(it =>
    NAME_AT_END.test(it) && !FILES_AT_TOP.test(it) ? [it, `${it}/**`] : it,
  );
  const tool = EDIT_TOOLS.has(toolName) ? ToolNames.EDIT : toolName;
  return withFolders
    .map(it => ({ ...rule, toolName: tool, specifier: it }))
    .filter(it => it.specifier !== specifier || it.toolName !== toolName);
}

/** `Read(.env, secrets/**)`, but not the comma of `{a,b}`. */
const COMMA_OF_LIST = /,(?![^{]*\})/;

/** The name may be that of a folder, also in `*secret*` and `secrets/*`. */
const NAME_AT_END = /(?:^|[\\/])(?!\*\*$)[^\\/[\]{}()]+$/;

/** `Edit(/*)` means the files at the top: with all folders, it would be the whole project. */
const FILES_AT_TOP = /^\.?[\\/]{0,2}\*$/;

/** From the root on, `/src/*.ts` is one name only, and as such says too little. */
function isPlaceOnDisk(specifier: string): boolean {
  const start = /^\/[^/*?[{]+\/[^*?[{]+/.exec(specifier)?.[0];
  return start !== undefined && existsSync(dirname(`${start}x`));
}
