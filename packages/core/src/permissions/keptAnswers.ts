/**
 * An answer that allows a program always is meant for its everyday work. With a text of the model's choice in a
 * file, two such answers would make any code run: `yq -n '"…"' > a.test.js` and `npm test`.
 */
import { basename } from 'node:path';
import { isInOwnFolder } from '../files/ownFolders.ts';
import { readSimpleCommands } from '../shell/commands/commandSplitting.ts';
import { readWord, resolvePath, UNKNOWN_TEXT } from '../shell/lines/lineWords.ts';
import { canonicalizePath } from './canonicalPaths.ts';
import { isInWorkspace, type PlaceOwner } from './openPlaces.ts';
import type { PermissionRule } from './ruleParser.ts';
import { isPlainRule } from './usualCalls.ts';

/** Whether the system itself offers such a rule, which is wider than what the user was shown, or once did. */
export function isKeptAnswer({ isUsualOnly, specifier = '' }: PermissionRule): boolean {
  return isUsualOnly === true || isPlainRule(specifier) || /^(?:cp|ln|mv) \*$/.test(specifier);
}

/**
 * Whether a text of the line gets into a file of the project by a redirection, since most programs repeat some of
 * their words.
 */
export function writesText(
  owner: PlaceOwner,
  rules: readonly PermissionRule[],
  command: string,
  folders: readonly string[],
): boolean {
  if (!rules.every(isKeptAnswer)) return false;
  const files = (readSimpleCommands(command) ?? [])
    .flatMap(({ redirects }) => redirects)
    .filter(({ operator, target }) => operator.includes('>') && !DESCRIPTOR.test(target ?? '-'))
    .map(({ target = '' }) => readWord(target));
  return files.some(
    file =>
      file.includes(UNKNOWN_TEXT) ||
      TEXT_AS_FILE.test(file) ||
      folders
        .map(folder => resolvePath(file, folder))
        // Behind the name of a log may be a link to another file.
        .some(it => isInWorkspace(owner, it) && ![it, canonicalizePath(it) ?? ''].every(isLog)),
  );
}

/**
 * `a.log`, `out.txt` and `lint-report.json`, which no program takes for code, as it does `tslint.json`. By itself,
 * `pytest` runs the examples in `test-out.txt`, and `node --test result` that file.
 */
export function isLog(path: string): boolean {
  return PLAIN_OUTPUT.test(basename(path));
}

const PLAIN_OUTPUT =
  /^\w.*\.(?:csv|diff|err|log|out|patch|tmp)$|^(?!(?:constraints|requirements|test).*\.txt$)(?:\w.*[._-])?(?:coverage|data|err|lint|list|log|out|output|report|response|results?)\.(?:html|json|md|txt|xml)$/i;

/** What lies there depends on the process that looks. */
const TEXT_AS_FILE = /\/dev\/(?!null\b)|\/proc\/|<\(/;
const DESCRIPTOR = /^(?:\d*-?|\/dev\/null)$/;

/** What the agent or git keeps may be the text of a web page or of the model, and a test runner takes it for code. */
export function isMadeText(owner: PlaceOwner, path: string): boolean {
  return (
    /[\\/]\.git[\\/]/.test(path) || (isInOwnFolder(owner, path) && !isInWorkspace(owner, path))
  );
}
