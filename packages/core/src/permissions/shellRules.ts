import { isFreeAssignment } from '../shell/commands/steeringVariables.ts';
import { UNKNOWN_TEXT } from '../shell/lines/lineWords.ts';
import { getRealPath, makeRelative } from '../utils/paths/paths.ts';
import { quoteForShell } from '../utils/process/processRunner.ts';
import {
  matchesCommandPattern,
  matchesNormalisedCommand,
  matchesWholeCommand,
  stripLeadingVariableAssignments,
} from './commandPatterns.ts';
import { type CommandSurroundings, coversGitCall } from './gitCalls.ts';
import { deletesFoundFiles, startsHiddenProgram } from './hiddenPrograms.ts';
import { coversEveryCall } from './ruleMatchers.ts';
import { EDIT_TOOLS, type PermissionRule } from './ruleParser.ts';
import type { ShellCommand } from './shellLine.ts';
import { extractShellOperationsAcrossCommand } from './shellOperations/extract.ts';
import { coversUsualCall } from './usualCalls.ts';

/** Whether a rule that asks or refuses knows a command under any of its forms. */
export function restrictsCommand(
  { specifier }: PermissionRule,
  forms: ReadonlySet<string>,
): boolean {
  if (specifier === undefined) return true;
  return [...forms].some(form => matchesNormalisedCommand(specifier, form));
}

/**
 * Whether the program of a command, of which the line tells only a part or nothing, may be the one
 * that a rule is about.
 */
export function mayRestrictCommand(
  { specifier = '' }: PermissionRule,
  forms: ReadonlySet<string>,
): boolean {
  const [program = ''] = /^[^\s:]+/.exec(specifier) ?? [];
  return [...forms].some(form => {
    const [name = ''] = form.split(' ', 1);
    if (!name.includes(UNKNOWN_TEXT)) return false;
    const pieces = name.split(UNKNOWN_TEXT).map(piece => piece.replace(/[^\w]/g, '\\$&'));
    return program.includes('*') || new RegExp(`^${pieces.join('.*')}$`, 's').test(program);
  });
}

/** A pattern such as `curl * | sh` can match nothing but a whole line. */
export function restrictsLine({ specifier }: PermissionRule, line: string): boolean {
  return (
    specifier !== undefined && /[|&;]/.test(specifier) && matchesCommandPattern(specifier, line)
  );
}

/**
 * Finds the rules that allow a command. Only the command as it is written counts, with no more in
 * front of it than harmless variables. `directory` is where the command runs, as far as that is known, and
 * `isElsewhere` says that this is not the folder of the project.
 */
export function findAllowingRules(
  rules: readonly PermissionRule[],
  { text, fullText, steersOthers, isFed }: ShellCommand,
  surroundings: CommandSurroundings = {},
  isElsewhere = surroundings.directory === undefined,
): PermissionRule[] {
  const general = rules.filter(allowsAnyCommand);
  if (general.length > 0 || rules.length === 0 || steersOthers || text === '') return general;
  const command = stripLeadingVariableAssignments(text, isFreeAssignment);
  // Who approves a command sees where its output goes. What a skill brings no user has approved, and
  // the output may be the words of a stranger.
  const isRedirected = countWrites(fullText) > countWrites(text);
  const needsLine = dependsOnLine({ text: command, isFed }, isElsewhere);
  const covering = rules.filter(rule => {
    const { specifier = '', fromSkill, isUsualOnly } = rule;
    if (fromSkill && isRedirected) return false;
    if (!isUsualOnly && !coversGitCall(specifier || '*', text, surroundings)) return false;
    if (coversEveryCall(rule)) return true;
    return isUsualOnly
      ? coversUsualCall(specifier.slice(0, -' *'.length), text, surroundings.directory, isFed)
      : (!needsLine || specifier.includes('*')) &&
          [command, text].some(form => matchesWholeCommand(specifier, form));
  });
  if (covering.length === 0) return covering;
  // Who allowed `find *` wanted to search.
  const isBeyond = [startsHiddenProgram, deletesFoundFiles].filter(it => it(text));
  return covering.filter(({ specifier = '' }) => isBeyond.every(it => it(specifier)));
}

/** `Bash` alone, from the user himself. Of a skill it is a rule like its others, with all that they leave closed. */
export function allowsAnyCommand(rule: PermissionRule): boolean {
  return coversEveryCall(rule) && !rule.fromSkill;
}

/**
 * Whether the rest of the line decides what a command does, so that an answer for these words alone would allow more
 * than the user has seen: by a variable, by the folder in which it works, and by what it reads. Who allowed
 * `psql shop` with one text did not allow it with any other, and `rm -rf src` in a copy is not meant for the original.
 */
export function dependsOnLine(
  { text, isFed }: Pick<ShellCommand, 'text' | 'isFed'>,
  isElsewhere: boolean,
): boolean {
  return (
    (isFed && !TAKES_ONLY_DATA.test(text)) ||
    /[$`]/.test(text.replace(SAME_ANYWHERE, '')) ||
    (isElsewhere && (!RUNS_PROJECT.test(text) || countWrites(text) > 0))
  );
}

/** In each folder these build, run or show what is there. `git push`, `terraform destroy` and the rest reach further. */
const RUNS_PROJECT =
  /^(?:\w+=\S* )*(?:\.{1,2}\/|(?:node|deno|python[\d.]*|ruby|php|(?:ba|z)?sh) [^\s-]|(?:make|just|cargo(?! publish)|git (?:diff|log|show|status)|go|(?:npm|pnpm|yarn|bun) (?:ci|install|run|test)|(?:uv|poetry) (?:install|run|sync)|\S*(?:gradlew?|mvnw?))(?: |$))/;

/** As in `docker run -v "$(pwd)":/work`, where the folder is one of the project. */
const SAME_ANYWHERE = /\$(?:HOME|PWD|\{(?:HOME|PWD)\}|\((?:pwd|nproc|id -[gu])\))(?!\w)/g;

/** What `psql`, a shell or a console reads are commands. For these programs it is no more than data. */
const TAKES_ONLY_DATA = /^(?:sort|pbcopy|xclip|wl-copy|python3? -m json\.tool)(?: |$)/;

/**
 * `timeout 60 npm test` is no more than `npm test`, and `git -C sub add .` no more than `git add .`, once the
 * folder is known to be one of the project. The command as it is written comes first.
 */
export function readPlainForms(command: ShellCommand): ShellCommand[] {
  const forms = [command.text];
  for (const detour of [LIMIT, GIT_FOLDER]) {
    const text = forms.at(-1)!.replace(detour, '');
    if (text !== forms.at(-1)) forms.push(text);
  }
  return forms.map(text => ({ ...command, text }));
}

// Read before quotes are taken away: `git -C 'x add' push` is a push.
const LIMIT = /^(?:time |timeout \d+(?:\.\d+)?[smhd]? )+(?=[a-z.])(?!\w+\+?=)/;
const GIT_FOLDER = /(?<=^git )-C [\w./-]+ (?=[a-z])/;

function countWrites(command: string): number {
  return extractShellOperationsAcrossCommand(command, '/').filter(({ virtualTool }) =>
    EDIT_TOOLS.has(virtualTool),
  ).length;
}

/** The steps of a review work in the changes of others, and run nothing of them. */
export function coversForeignTrees(rule: PermissionRule): boolean {
  return allowsAnyCommand(rule) || rule.specifier?.startsWith('"${TARN_CODE_CLI:-tarn}" ') === true;
}

/** A line that runs in another folder of the project is kept, and found, as one that goes there first. */
export function writeWithFolder(line: string, folder: string, project: string): string {
  const path = makeRelative(getRealPath(folder), getRealPath(project));
  if (path === '.') return line;
  return `cd ${/^[\w./@+-]+$/.test(path) ? path : quoteForShell(path)} && ${line}`;
}

export function allowsWholeLine({ specifier }: PermissionRule, line: string): boolean {
  return specifier !== undefined && specifier.trim() === line.trim();
}
