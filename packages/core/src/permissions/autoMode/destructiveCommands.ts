/** Keeps mode `auto` from throwing away what the user did not say may go. */
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { getGitHead } from '../../git/gitHead.ts';
import { runGit } from '../../git/gitRunner.ts';
import { hasSessionCommits, isSessionCommit } from '../../git/sessionCommits.ts';
import { stripQuoting } from '../../shell/commands/shellTokens.ts';
import { readGitText } from '../../shell/lines/gitOptions.ts';
import { readStartedPrograms } from '../../shell/lines/startedPrograms.ts';
import { getCommandForms } from '../commandForms.ts';
import { readShellLine } from '../shellLine.ts';

export interface DestructiveCommandResult {
  blocked: true;
  reason: string;
}

/** Of a command in its plain form, without the options that git takes for itself. */
const DESTRUCTIVE_GIT_PATTERNS: readonly RegExp[] = [
  /^git reset\b.*\s--(?:hard|merge)\b/s,
  // A setting can make it work without `-f`.
  // What follows `e` in the same word is a pattern: `-fden` removes.
  /^git clean\b(?!.*\s(?:-[a-df-zA-Z]*n|--dry-run))/s,
  /^git checkout(?:-index)?\b.*\s(?:-(?=\w*(?:\s|$))\w*f|(?:--force|--|\.)(?=\s|$))/s,
  /^git restore\b(?!.*\s(?:-\w*S|--staged))/s,
  /^git restore\b.*\s(?:-\w*W|--worktree)/s,
  /^git switch\b.*\s(?:-\w*f|--force|--discard-changes)/s,
  /^git rm\b(?!.*\s--cached).*\s(?:-\w*f|--force)/s,
  /^git read-tree\b.*\s--reset\b/s,
  /^git update-ref\b.*\s-d\b/s,
  /^git stash (?:drop|clear)\b/,
  /^git branch\b(?=.*\s(?:-\w*[dD]|--delete\b))(?:.*\s(?:-\w*D|-\w*f|--force\b))/s,
  // Taking a change back may take back the user's own work.
  /^git apply\b(?!.*\s--(?:check|stat|numstat|summary)\b).*\s(?:-\w*R|--reverse\b)/s,
  /^git worktree remove\b.*\s(?:-f|--force)\b/s,
  /^git reflog (?:expire|delete)\b/,
];
const GIT_AMEND_PATTERN = /^git commit\b.*\s--amend\b/s;
const IAC_DESTROY_PATTERNS: readonly RegExp[] = [
  /^(?:terraform|tofu|terragrunt|pulumi|cdk|cdktf)\b.*\s(?:destroy|destroy-all)(?=\s|$)/s,
  /^(?:terraform|tofu|terragrunt)\b(?=(.*?\sapply\b))\1.*\s--?destroy\b/s,
  /^(?:serverless|sls) remove\b/,
];
/** Most commands need no closer look. */
const MAY_DESTROY =
  /reset|clean|checkout|restore|switch|stash|branch|worktree|reflog|--am|destroy|remove|apply|^(?=(.*?git\b))\1.*(?:\brm\b|-tree|-ref)/is;

export async function isDestructiveCommand(
  command: string,
  userPrompt: string | undefined,
  cwd = process.cwd(),
): Promise<DestructiveCommandResult | undefined> {
  if (!MAY_DESTROY.test(stripQuoting(command))) return undefined;
  const { commands } = await readShellLine(command);
  const programs = readStartedPrograms(command, cwd);
  const forms = [
    ...commands.flatMap(({ text }) => [...getCommandForms(text)]),
    ...programs.map(({ name, words }) => [name, ...words.slice(1)].join(' ')),
  ]
    .map(readPlainForm)
    .flatMap(form => [form, ...getStartedGit(form)]);
  const find = (pattern: RegExp) => forms.find(({ text }) => pattern.test(text));
  if (!mentionsDiscarding(userPrompt)) {
    const match =
      DESTRUCTIVE_GIT_PATTERNS.map(find).find(Boolean) ?? (await findRestoredFiles(forms, cwd));
    if (match) {
      return block(
        `Blocked destructive git command: "${match.text}". To proceed, explicitly mention discarding local work in your prompt.`,
      );
    }
  }
  const amend = find(GIT_AMEND_PATTERN);
  // Behind a `cd` it may be any other repository.
  const mayBeElsewhere = programs.some(({ name }) => /^(?:cd|pushd|popd)$/.test(name));
  if (amend && (mayBeElsewhere || !(await isAmendOfSessionCommit(resolve(cwd, amend.folder))))) {
    return block(
      'Blocked "git commit --amend": the target commit was not made by the agent in this session. To proceed, use manual approval.',
    );
  }
  for (const pattern of IAC_DESTROY_PATTERNS) {
    const match = find(pattern);
    const [tool = 'unknown'] = match?.text.split(' ', 1) ?? [];
    if (!match || userMentionsStack(userPrompt, tool)) continue;
    return block(
      `Blocked infrastructure destroy command: "${tool} destroy". To proceed, explicitly specify the target stack/resource in your prompt.`,
    );
  }
  return undefined;
}

function block(reason: string): DestructiveCommandResult {
  return { blocked: true, reason };
}

interface GitForm {
  text: string;
  /** Where it runs, from the folder of the line. */
  folder: string;
}

/** `git checkout name` means a branch, but for a name that only a file has. */
async function findRestoredFiles(
  forms: readonly GitForm[],
  cwd: string,
): Promise<GitForm | undefined> {
  for (const form of forms) {
    if (!form.text.startsWith('git checkout ')) continue;
    const args = form.text.split(' ').slice(2);
    if (args.some(word => /^(?:-\w*[bBt]|--(?:orphan|track))/.test(word))) continue;
    const [name = '', ...others] = args.filter(word => !word.startsWith('-'));
    if (others.length > 0 || /^:|[*?[]/.test(name)) return form;
    const folder = resolve(cwd, form.folder);
    if (!name || !existsSync(resolve(folder, name))) continue;
    const branch = await runGit(['rev-parse', '--verify', '--quiet', `refs/heads/${name}`], folder);
    if (!branch) return form;
  }
  return undefined;
}

/** Some commands of git start others. */
function getStartedGit({ text }: GitForm): GitForm[] {
  if (!/^git (?:submodule|bisect|rebase|filter-branch) /.test(text)) return [];
  const start = text.indexOf(' git ');
  return start < 0 ? [] : [readPlainForm(text.slice(start + 1))];
}

/** Git takes the beginning of a long option for the whole. */
const LONG_OPTIONS = [
  'hard',
  'merge',
  'force',
  'amend',
  'discard-changes',
  'worktree',
  'staged',
  'reset',
  'delete',
  'reverse',
  'dry-run',
  'cached',
];

/** Without the options in front of a subcommand of git, and with long options in full. */
function readPlainForm(command: string): GitForm {
  const text = command
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/ --([a-z][a-z-]*)(?= |$)/g, (option, start: string) => {
      const full = LONG_OPTIONS.find(name => name.startsWith(start));
      return full ? ` --${full}` : option;
    });
  return readGitText(text);
}

export async function isAmendOfSessionCommit(cwd: string): Promise<boolean> {
  const head = hasSessionCommits() ? await getGitHead(cwd) : undefined;
  return head !== undefined && isSessionCommit(head);
}

const STACK_WORDS = ['destroy', 'tear down', 'delete stack', 'remove stack', '销毁', '删除'];

export function userMentionsStack(userPrompt: string | undefined, toolName: string): boolean {
  const prompt = userPrompt?.toLowerCase() ?? '';
  return prompt.includes(toolName) && STACK_WORDS.some(word => prompt.includes(word));
}

/** In one sentence, and not to say that it must not happen. */
export function mentionsDiscarding(userPrompt = ''): boolean {
  return userPrompt
    .split(/[.!?;。！？；]\s*|\n/)
    .some(
      part => DISCARD.test(part) && WORK.test(part) && !NOT.test(part.replace(/^\s*no\b/i, '')),
    );
}

// In English and in the languages of the interface.
const DISCARD = new RegExp(
  [
    '\\b(?:discard|revert|reset|throw(?:ing)? away|undo|drop|clean)',
    '\\b(?:verw[ei]rf|zurücksetz|setz\\w{0,20} .{0,200}zurück|wegwerf|rückgängig|aufräum)',
    '\\b(?:annul|jet(?:er|te|ez)|abandonn|réinitialis|nettoy)',
    '\\b(?:descart|desf[aeé]|revert|restabl|neteja|elimina)',
    '\\b(?:desfaz|redefin|limp[ae])',
    '(?:отмен|сброс|отброс|откат|очист)',
    '(?:破棄|取り消|元に戻|リセット|捨て)',
    '(?:丢弃|放弃|撤销|重置|还原|清理|丟棄|放棄|撤銷|重設|還原|清理)',
  ].join('|'),
  'iu',
);
const WORK = new RegExp(
  [
    '\\b(?:change|work|file|commit|stash)',
    'änderung|arbeit|datei|modification|changement|travail|fichier|canvi|feina|fitxer',
    'altera|mudança|trabalho|arquivo|ficheiro|изменени|работ|файл|коммит',
    '変更|作業|ファイル|コミット|更改|修改|改动|工作|文件|提交|變更|改動|檔案',
  ].join('|'),
  'iu',
);
const NOT =
  /n't\b|(?<!\p{L})(?:not|never|without|keep|nicht|keine?|ohne|pas|sans|no|sense|sem|não|не|без)(?!\p{L})|しない|せずに|不要|别|別/iu;
