import { readGitText } from '../../shell/lines/gitOptions.ts';
import { getCommandForms, getCommandPieces } from '../commandForms.ts';

/**
 * Whether git would do something else than its first words say. A rule such as `Bash(git *)` was not
 * meant for that.
 */
export function hidesGitCommand(line: string): boolean {
  if (!/git/i.test(line.replace(/[\\'"]/g, ''))) return false;
  return getCommandPieces(line)
    .flatMap(piece => [...getCommandForms(piece)])
    .some(form => changesGitCommand(form) || COMPUTED.some(it => it.test(readGitText(form).text)));
}

/** The same for a command whose words are all known. */
export function changesGitCommand(form: string): boolean {
  const { text } = readGitText(form);
  return (
    CHANGING.some(pattern => pattern.test(form)) || CHANGING_SUBCOMMANDS.some(it => it.test(text))
  );
}

/** Settings that name programs or further settings, and places in which git looks for programs. */
const STEERING_SETTING =
  '(?:alias|include|includeif|diff|difftool|merge|mergetool|filter|credential|gpg|pager|sequence|url|remote' +
  '|browser|guitool|hook|imap|lfs|man|protocol|receive|sendemail|submodule|tar|trailer|uploadpack|web' +
  '|http\\b\\S*\\.(?:proxy|curlopt|cookie|extraheader|ssl)\\w*' +
  '|(?:gc\\.recentobjectshook|init\\.templatedir|interactive\\.difffilter)' +
  '|core\\.(?:alternaterefscommand|editor|pager|fsmonitor|hookspath|sshcommand|askpass|gitproxy|worktree|attributesfile)' +
  ')\\b(?!\\S*[= ](?:cat|less|true|false)?(?:\\s|$))';

const COMPUTED: readonly RegExp[] = [
  // The shell puts in the command, or an option that makes all the difference.
  /^git\s+[^\s-]*[$`]/,
  /^git\s+(?:reset|clean|checkout|restore|switch|stash|branch)\b.*[$`]/s,
];

/** Options that do so wherever they stand. */
const CHANGING: readonly RegExp[] = [
  new RegExp(`^git\\b.*\\s(?:-c\\s+|--config(?:-env)?[= ])${STEERING_SETTING}`, 'is'),
  /^git\b.*\s--exec-path=/s,
  // These name the program at the other end, or one that shows what was found.
  /^git\b.*\s--(?:upl|rece|ex(?:ec?)?(?=[= ])|extc|open-f)/s,
  // Brings hooks along.
  /^git\b.*\s--te(?:m\w*)?(?=[= ]|$)/s,
];

const OTHER_STRATEGY = '(?![= ]?(?:octopus|ort|ours|recursive|resolve|subtree)(?:\\s|$))';

/** Of a command without the options in front of its subcommand. */
const CHANGING_SUBCOMMANDS: readonly RegExp[] = [
  new RegExp(`^git\\s+config\\b.*\\s${STEERING_SETTING}\\S*\\s+\\S`, 'is'),
  // What stood in a section without a meaning becomes an alias, or names the hooks.
  /^git\s+config\b.*\s(?:--ren\S*|rename-section)\s/s,
  /^git\s+(?:clone\b.*\s-\w*u|grep\b.*\s-\w*O)/s,
  // These run whatever follows.
  /^git\s+(?:submodule\s+foreach|bisect\s+run|filter-branch|difftool|mergetool)\b/,
  /^git\s+rebase\b.*\s(?:-\w*x|--e)/s,
  // With `a/b` it runs `git-merge-a/b`, a file of the repository.
  new RegExp(`^git\\s+.*\\s--strategy(?=[= ])${OTHER_STRATEGY}`, 's'),
  new RegExp(`^git\\s+(?:merge|pull|rebase)\\b.*\\s-[a-ln-rtuvw]*s${OTHER_STRATEGY}`, 's'),
  // Helpers of other commands, such as `bisect--helper run` and `remote-ext x 'sh e'`, start what they are told.
  /^git\s+(?:[\w-]+--|remote-|for-each-repo\b|merge-(?:index|one-file)\b)/,
  // These make a file of any name and text, or a commit with it, which the next checkout brings.
  /^git\s+(?:fast-import|mailinfo|mailsplit|mktree|update-index\b.*\s--(?:cac|ind))/s,
  // The user's passwords.
  /^git\s+credential\b/,
  // What goes on afterwards, or starts a server.
  /^git\s+(?:daemon|instaweb|maintenance\s+(?:start|register)|send-email|web--browse)\b/,
];
