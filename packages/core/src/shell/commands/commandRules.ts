/*
 * Turns a shell command into the rules that would cover it, such as `git diff *` and `sort` for
 * `git diff a | sort`. The command is parsed into a tree, the statements at its top are walked
 * down to their simple commands, and each of these gives at most one rule. How many words a rule
 * keeps depends on the tables below: the program alone, with its subcommand, or with one more word
 * behind that. A star at the end says that more words followed.
 */
import type { Node } from 'web-tree-sitter';
import { parseShellCommand } from './shellAstParser.ts';

/**
 * The rules that cover a command and its like, without the tool's name around them: `git diff *`.
 * Fails when there is no parser.
 */
export async function extractCommandRules(command: string): Promise<string[]> {
  // A blank command is answered before the parser is asked, so it gives an empty list even where
  // there is no parser.
  if (typeof command !== 'string' || !command.trim()) return [];
  const tree = await parseShellCommand(command);
  try {
    // Equal rules are kept once, in the order of their first place: `ls a; ls b` gives a single
    // `ls *`.
    return [...new Set(tree.rootNode.namedChildren.flatMap(extractRulesFromStatement))];
  } finally {
    // The tree lies in the memory of WebAssembly, which isn't cleared up by itself. The rules are
    // plain strings by now, so nothing needs the tree any more, and `finally` frees it after an
    // error too.
    tree.delete();
  }
}

/** Commands inside of conditions, loops, functions and substitutions give none. */
function extractRulesFromStatement(node: Node): string[] {
  if (node.type === 'command') return extractRuleFromCommand(node) ?? [];
  if (GROUPS.has(node.type)) return node.namedChildren.flatMap(extractRulesFromStatement);
  const [first] = node.namedChildren;
  // Only the first child is the statement; behind it may stand redirections. So `git diff > a.txt`
  // gives `git diff`, and `! make test` gives `make test`.
  return first && WRAPPERS.has(node.type) ? extractRulesFromStatement(first) : [];
}

/**
 * In these each child may be a statement of its own, unlike in the wrappers. A type that is in
 * neither set gives no rule, so a new kind of statement has to be added to one of them to count.
 */
const GROUPS: ReadonlySet<string> = new Set(['pipeline', 'list', 'compound_statement', 'subshell']);
const WRAPPERS: ReadonlySet<string> = new Set(['redirected_statement', 'negated_command']);

function extractRuleFromCommand(node: Node): string[] | undefined {
  // The name is taken as written. `/usr/bin/git diff` isn't found in the table under `git` and
  // gives `/usr/bin/git *`.
  const root = node.childForFieldName('name')?.text;
  if (!root) return undefined;
  const args = node.childrenForFieldName('argument').map(argument => argument.text);
  const first = args.findIndex(argument => !argument.startsWith('-'));
  // With nothing but options `first` is -1 and this is undefined, so the rule falls back to the
  // program alone.
  const subcommand = args[first];
  // Any file would be any code.
  if (subcommand && /^(?:source|\.)$/.test(root)) return [`${root} ${subcommand}`];
  const isKnown =
    subcommand && (hasWord(SUBCOMMANDS.get(root), subcommand) || isTarget(root, subcommand));
  // An unknown word is taken for an argument: `ls src` gives `ls *`, and `ls` alone stays `ls`.
  if (!isKnown) return [withWildcard(root, args.length > 0)];
  const nested = args[first + 1];
  // Lower case serves only the comparison; the rule keeps the spelling of the command. Only the
  // very next word is looked at, so `npm run --silent lint` gives `npm run *`.
  if (nested && isNested(`${root} ${subcommand.toLowerCase()}`, nested)) {
    // `first + 2` is the place behind the nested word. `npm run lint` has two arguments and gets
    // no star, `npm run lint -- --fix` has four and gives `npm run lint *`.
    return [withWildcard(`${root} ${subcommand} ${nested}`, args.length > first + 2)];
  }
  return [withWildcard(`${root} ${subcommand}`, args.length > first + 1)];
}

/** Each target is a task of its own. */
function isTarget(root: string, word: string): boolean {
  // These programs have no list of subcommands, since the names come from the project. A word with
  // `=` isn't a target: `make CC=gcc all` gives `make *`.
  return /^(?:make|just|rake)$/.test(root) && /^[\w.:-]+$/.test(word);
}

/** Who let `gh pr view` or `npm run lint` run has not let `gh pr merge` or `npm run deploy` run. */
function isNested(group: string, word: string): boolean {
  // Here a fixed list decides, so `docker compose up -d` gives `docker compose up *`, while a word
  // outside the list leaves it at `docker compose *`.
  if (group === 'docker compose') return hasWord(DOCKER_COMPOSE_SUBCOMMANDS, word);
  // The word has to begin with a letter, digit or underscore. An option, a quoted word or a
  // variable fails, and the rule then ends with the group: `npm run "$x"` gives `npm run *`.
  return GROUPS_OF_COMMANDS.test(group) && /^\w[\w.:/-]*$/.test(word);
}

/**
 * A group takes effect only if its second word also stands in `SUBCOMMANDS`, because that is asked
 * first. For `gh`, each subcommand is a group except the four named here, so `gh api repos/x`
 * gives `gh api *`.
 */
const GROUPS_OF_COMMANDS =
  /^(?:(?:npm|pnpm|yarn) (?:run|run-script|cache|config|dist-tag|pkg|workspace)|docker (?:builder|buildx|config|container|context|image|manifest|network|node|plugin|secret|service|stack|swarm|system|volume)|gh (?!(?:api|browse|search|status)$)[\w-]+|git (?:bisect|bundle|notes|reflog|remote|sparse-checkout|stash|submodule|worktree)|go (?:mod|telemetry|work)|kubectl (?:auth|config|rollout|set)|pip (?:cache|config|index)|terraform (?:providers|state|workspace))$/;

function hasWord(words: string | undefined, word: string): boolean {
  // Compares whole words, and lowers only the word that is looked for, so the lists themselves
  // must stay in lower case. A program without a list gives false.
  return words?.split(' ').includes(word.toLowerCase()) ?? false;
}

function withWildcard(rule: string, hasMore: boolean): string {
  return hasMore ? `${rule} *` : rule;
}

const DOCKER_COMPOSE_SUBCOMMANDS =
  'build config cp create down events exec images kill logs ls pause port ps pull push restart rm ' +
  'run start stop top unpause up version wait watch';

/**
 * Each string that goes on in the next line must end with a space, or two subcommands melt into
 * one word and neither is found. A map, unlike a plain object, finds nothing for a program called
 * `constructor`.
 */
const SUBCOMMANDS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    git:
      'add am apply archive bisect blame branch bundle cat-file checkout cherry-pick clean clone ' +
      'commit config describe diff difftool fetch for-each-ref format-patch fsck gc grep init log ' +
      'ls-files ls-remote ls-tree merge merge-base mergetool mv notes pull push range-diff rebase ' +
      'reflog remote reset restore rev-list rev-parse revert rm shortlog show sparse-checkout ' +
      'stash status submodule switch tag worktree',
    npm:
      'access add audit bin cache ci config create dedupe deprecate dist-tag doctor exec explain ' +
      'fund help info init install link list login logout ls outdated pack ping pkg prefix prune ' +
      'publish rebuild restart root run run-script search start stop test uninstall unlink ' +
      'unpublish update version view whoami',
    pnpm:
      'add audit create deploy dlx exec fetch import init install licenses link list outdated pack ' +
      'patch prune publish rebuild remove run setup start store test unlink update why',
    yarn:
      'add audit cache config create dedupe dlx exec info init install link list node npm outdated ' +
      'pack patch publish rebuild remove run start test unlink up upgrade version why workspace ' +
      'workspaces',
    cargo:
      'add bench build check clean clippy doc fetch fix fmt generate-lockfile init install locate-project ' +
      'metadata new nextest owner package publish remove run rustc search test tree uninstall ' +
      'update vendor version yank',
    go: 'build clean doc env fix fmt generate get install list mod run telemetry test tool version vet work',
    pip:
      'cache check config debug download freeze hash index inspect install list lock search show ' +
      'uninstall wheel',
    docker:
      'attach build builder buildx commit compose container context cp create diff events exec ' +
      'export history image images import info inspect kill load login logout logs manifest network ' +
      'node pause plugin port ps pull push rename restart rm rmi run save search secret service ' +
      'stack start stats stop swarm system tag top unpause update version volume wait',
    kubectl:
      'annotate api-resources api-versions apply attach auth autoscale certificate cluster-info ' +
      'config cordon cp create debug delete describe diff drain edit events exec explain expose get ' +
      'kustomize label logs patch plugin port-forward proxy replace rollout run scale set taint top ' +
      'uncordon version wait',
    gh:
      'alias api attestation auth browse cache codespace config extension gist gpg-key issue label ' +
      'org pr project release repo ruleset run search secret ssh-key status variable workflow',
    apt:
      'autoclean autoremove clean download edit-sources full-upgrade install list purge reinstall ' +
      'remove search show update upgrade',
    brew:
      'autoremove bundle cask cleanup config deps doctor fetch info install leaves link list ' +
      'outdated pin reinstall search services tap uninstall unlink unpin untap update upgrade uses',
    systemctl:
      'cat daemon-reload disable edit enable get-default is-active is-enabled is-failed kill ' +
      'list-dependencies list-timers list-unit-files list-units mask reload restart show start ' +
      'status stop unmask',
    terraform:
      'apply console destroy fmt force-unlock get graph import init login logout output plan ' +
      'providers refresh show state taint test untaint validate version workspace',
  }),
);
