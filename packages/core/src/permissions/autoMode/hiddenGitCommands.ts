import { getCommandForms, getCommandPieces } from '../commandForms.ts';

/**
 * Whether git would do something else than its first words say. A rule such as `Bash(git *)` was not
 * meant for that.
 */
export function hidesGitCommand(line: string): boolean {
  if (!/git/i.test(line.replace(/[\\'"]/g, ''))) return false;
  return getCommandPieces(line)
    .flatMap(piece => [...getCommandForms(piece)])
    .some(form => changesGitCommand(form) || COMPUTED.some(pattern => pattern.test(form)));
}

/** The same for a command whose words are all known. */
export function changesGitCommand(form: string): boolean {
  return CHANGING.some(pattern => pattern.test(form));
}

/** Settings that name programs or further settings, and places in which git looks for programs. */
const STEERING_SETTING =
  '(?:alias|include|includeif|diff|difftool|merge|mergetool|filter|credential|gpg|pager|sequence|url|remote' +
  '|core\\.(?:editor|pager|fsmonitor|hookspath|sshcommand|askpass|gitproxy|worktree|attributesfile)' +
  ')\\b(?!\\S*[= ](?:cat|less|true|false)?(?:\\s|$))';

const OPTIONS = '(?:\\s+(?:-[Cc]\\s+\\S+|(?!-[Cc]\\s)--?[\\w-]+(?:=\\S*)?))*';

const COMPUTED: readonly RegExp[] = [
  // The shell puts in the command, or an option that makes all the difference.
  new RegExp(`^git${OPTIONS}\\s+[^\\s-]*[$\`]`),
  new RegExp(
    `^git${OPTIONS}\\s+(?:reset|clean|checkout|restore|switch|stash|branch)\\b.*[$\`]`,
    's',
  ),
];

const CHANGING: readonly RegExp[] = [
  new RegExp(`^git\\b.*\\s(?:-c\\s+|--config(?:-env)?[= ])${STEERING_SETTING}`, 'is'),
  new RegExp(`^git${OPTIONS}\\s+config\\b.*\\s${STEERING_SETTING}\\S*\\s+\\S`, 'is'),
  /^git\b.*\s--exec-path=/s,
  // These name the program at the other end, or one that shows what was found.
  /^git\b.*\s--(?:upl|rece|ex(?:ec?)?(?=[= ])|extc|open-f)/s,
  new RegExp(`^git${OPTIONS}\\s+(?:clone\\b.*\\s-\\w*u|grep\\b.*\\s-\\w*O)`, 's'),
  // Brings hooks along.
  /^git\b.*\s--template\b/s,
  // These run whatever follows.
  new RegExp(
    `^git${OPTIONS}\\s+(?:submodule\\s+foreach|bisect\\s+run|filter-branch|difftool|mergetool)\\b`,
  ),
  new RegExp(`^git${OPTIONS}\\s+rebase\\b.*\\s(?:-\\w*x|--e)`, 's'),
];
