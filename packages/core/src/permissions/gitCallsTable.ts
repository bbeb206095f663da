/**
 * What a rule such as `Bash(git *)` covers: git as it is used every day. Nothing here starts a program that the line
 * names, works outside of the repository or loses for good what the user has. What is missing makes the user decide,
 * so a list may be too short but never too long.
 */
import { GIT_SUBCOMMANDS, type ReadingCommand } from '../shell/commands/commandSafetyTables.ts';

/** `short` and `long` are written as for commands that only read. */
export interface GitCall extends Pick<ReadingCommand, 'short' | 'long' | 'allowsNumber'> {
  /** Options that give up work. Only a rule that names the subcommand covers them: `Bash(git branch *)`. */
  more?: Pick<ReadingCommand, 'short' | 'long'>;
  /** What the first of the other words may be. A rule that names the subcommand covers all. */
  actions?: RegExp;
  /** The first of the other words is a remote. Where there is none of that name, git takes a folder for one. */
  takesRemote?: true;
  /** A rule that names the subcommand covers all of it, whatever the options are. */
  isOpenWhenNamed?: true;
  /** It works with files and folders anywhere, so the line has to name them. */
  takesPlaces?: true;
  /** With this in all of its words, each with a blank in front, the call is not covered. */
  unusual?: RegExp;
  /** For what no pattern tells, by its operands and by all of its words. */
  accepts?: (operands: readonly string[], words: readonly string[]) => boolean;
}

const STRATEGIES = 'strategy= strategy-option=';
const STRATEGY = '(?:octopus|ort|ours|recursive|resolve|subtree) ';
/** With `a/b`, git runs `git-merge-a/b`, and `subtree=.tarn` puts the files of the other side there. */
const PICKING = new RegExp(
  ` --strategy[= ](?!${STRATEGY})| (?:-\\w*X ?|--strategy-option[= ])subtree`,
);
const MERGING = new RegExp(`${PICKING.source}| -[a-zA-RT-WYZ]*?s(?! ?${STRATEGY})`);

/** The name of a remote, then branches. An address could be anywhere, and tell its owner what stands in it. */
const REMOTE: Pick<GitCall, 'accepts' | 'takesRemote'> = {
  takesRemote: true,
  accepts: ([remote = 'origin', ...references]) =>
    /^\w[\w.-]*$/.test(remote) && references.every(it => /^[\w./@~^-]+(?::[\w./-]+)?$/.test(it)),
};

/** A repository elsewhere, without a user's password or a question in the address. */
const ADDRESS = /^(?:(?:https?|ssh|git):\/\/(?:git@)?[\w.:-]+\/[\w./~+-]+|git@[\w.-]+:[\w./~+-]+)$/;
const NO_ADDRESS = /^(?!.*:)/s;

const FETCH_OPTIONS =
  'all atomic auto-gc deepen= depth= dry-run jobs= no-auto-gc no-recurse-submodules no-tags progress prune ' +
  'quiet set-upstream shallow-since= tags unshallow verbose';
const MERGE_OPTIONS =
  'abort allow-unrelated-histories autostash commit continue edit ff ff-only log? message= no-autostash ' +
  'no-commit no-edit no-ff no-log no-overwrite-ignore no-squash no-stat no-verify progress quiet quit signoff ' +
  `squash stat summary verbose ${STRATEGIES}`;

/** A message out of `"$(echo .env)"`. */
const COMPUTED_FILE = / (?:-\w{0,9}F ?|--file[= ])\S*\0/;

/** Settings that choose no program, no server and no other file. */
const PLAIN_SETTING =
  /^(?:user\.(?:name|email)|color\.\w+|column\.\w+|advice\.\w+|branch\.[\w./-]+\.rebase|commit\.(?:gpgsign|verbose)|core\.(?:abbrev|autocrlf|eol|filemode|ignorecase|longpaths|quotepath|safecrlf|whitespace)|diff\.(?:algorithm|colormoved|context|mnemonicprefix|noprefix|renames|renamelimit)|fetch\.prune|init\.defaultbranch|log\.(?:date|decorate)|merge\.(?:conflictstyle|ff|renames)|pull\.(?:ff|rebase)|push\.(?:autosetupremote|default|followtags)|rebase\.(?:autosquash|autostash|updaterefs)|rerere\.enabled|status\.\w+|tag\.gpgsign)$/i;

/** `color.ui=never`, as it stands behind `-c`. An editor that changes nothing is none. */
export function isPlainSetting(setting: string): boolean {
  const [name = '', value = ''] = setting.split(/=(.*)/s);
  return (
    PLAIN_SETTING.test(name) ||
    (/^(?:core\.(?:editor|pager)|sequence\.editor)$/i.test(name) && /^(?:cat|true|:)$/.test(value))
  );
}

const READS = Object.fromEntries(
  (
    'blame cat-file check-attr check-ignore cherry count-objects describe diff diff-tree for-each-ref grep log ' +
    'ls-files ls-tree merge-base name-rev range-diff rev-list rev-parse shortlog show show-ref status var'
  )
    .split(' ')
    .map(name => [name, GIT_SUBCOMMANDS.get(name)!]),
);

const GIT_CALLS: ReadonlyMap<string, GitCall> = new Map(
  Object.entries<GitCall>({
    ...READS,
    // With `-f` it takes in what the user keeps out of it, such as his keys.
    add: {
      more: { short: 'f', long: 'force' },
      short: 'AiNnpuv',
      long:
        'all chmod= dry-run ignore-errors intent-to-add interactive no-all patch refresh renormalize sparse update ' +
        'verbose',
    },
    am: {
      takesPlaces: true,
      short: '3qs',
      long: '3way abort continue keep-cr no-verify quiet quit signoff skip',
    },
    apply: {
      takesPlaces: true,
      short: '3Rvp:C:',
      long:
        '3way allow-empty cached check directory= exclude= ignore-space-change ignore-whitespace include= index ' +
        'numstat quiet recount reject reverse stat summary unidiff-zero verbose whitespace=',
      // What more it leaves out of the names is not looked at.
      unusual: / -\w*p ?(?![0-3] )/,
    },
    archive: {
      takesPlaces: true,
      short: 'lo:v',
      long: 'format= list output= prefix= verbose',
      allowsNumber: true,
    },
    bisect: { actions: /^log$/, accepts: ([action]) => action !== 'run' },
    branch: {
      more: { short: 'CDfM', long: 'force' },
      short: 'acdimqrtu:v',
      long: `${GIT_SUBCOMMANDS.get('branch')!.long} copy delete move no-track quiet set-upstream-to= track? unset-upstream`,
    },
    checkout: {
      more: { short: 'f', long: 'force' },
      short: 'b:dqt',
      long: 'detach guess no-guess no-overwrite-ignore no-progress no-track orphan= ours progress quiet theirs track?',
    },
    'cherry-pick': {
      short: 'em:nsxX:',
      long: `abort allow-empty continue edit ff keep-redundant-commits mainline= no-commit quit signoff skip ${STRATEGIES}`,
      unusual: PICKING,
    },
    // What it deletes no commit gives back.
    clean: {
      short: 'dnq',
      long: 'dry-run quiet',
      more: { short: 'f', long: 'force' },
      // Without either, the user's settings decide.
      accepts: (_, words) => words.some(it => /^(?:-\w*[nf]|--(?:dry-run|force))/.test(it)),
    },
    clone: {
      takesPlaces: true,
      short: 'b:j:lnqsvo:',
      long:
        'bare branch= depth= filter= jobs= mirror no-checkout no-single-branch no-tags origin= progress quiet ' +
        'recurse-submodules? recursive shallow-since= shallow-submodules single-branch sparse verbose',
      accepts: ([source = '', folder = '']) =>
        (ADDRESS.test(source) || NO_ADDRESS.test(source)) && NO_ADDRESS.test(folder),
    },
    commit: {
      unusual: COMPUTED_FILE,
      short: 'aC:F:im:nopqsSuv',
      long:
        'all allow-empty allow-empty-message amend author= cleanup= date= dry-run file= fixup= gpg-sign? include long message= ' +
        'no-edit no-gpg-sign no-signoff no-status no-verify only patch porcelain quiet reset-author reuse-message= short ' +
        'signoff squash= status trailer= verbose',
    },
    config: {
      takesPlaces: true,
      short: 'f:lz',
      long: `${GIT_SUBCOMMANDS.get('config')!.long} add bool default= file= int replace-all type= unset unset-all`,
      accepts: acceptsConfig,
    },
    fetch: {
      short: 'aj:npqtv',
      long: FETCH_OPTIONS,
      ...REMOTE,
    },
    'format-patch': {
      short: 'nNs',
      long: 'cover-letter no-numbered numbered root signoff stdout subject-prefix= thread?',
      allowsNumber: true,
    },
    gc: { short: 'q', long: 'auto quiet' },
    init: { takesPlaces: true, short: 'b:q', long: 'bare initial-branch= quiet' },
    'ls-remote': {
      short: 'hqt',
      long: 'exit-code get-url heads branches quiet refs sort= symref tags',
      ...REMOTE,
    },
    // It brings the content of large files, which a checkout would bring as well.
    lfs: {
      isOpenWhenNamed: true,
      short: 'alns',
      long: 'all json long name-only porcelain size',
      actions: /^(?:env|fetch|ls-files|pull|status|version)$/,
      accepts: ([action = '', remote]) =>
        !/^(?:fetch|pull)$/.test(action) || remote === undefined || remote === 'origin',
    },
    merge: { short: 'em:nqs:vX:', long: MERGE_OPTIONS, unusual: MERGING },
    mv: { takesPlaces: true, short: 'knv', long: 'dry-run verbose' },
    notes: { short: 'F:m:', long: 'file= message=', actions: /^(?:list|show)$/ },
    pull: {
      short: 'aj:npqrs:tvX:',
      long: `${FETCH_OPTIONS} ${MERGE_OPTIONS} no-rebase rebase?`,
      unusual: MERGING,
      ...REMOTE,
    },
    push: {
      more: { short: 'df', long: 'delete force force-if-includes force-with-lease? mirror prune' },
      short: 'nquv',
      long:
        'all atomic branches dry-run follow-tags no-follow-tags no-progress no-verify porcelain progress quiet ' +
        'set-upstream tags verbose',
      ...REMOTE,
    },
    rebase: {
      short: 'ikmnqrs:vX:',
      long:
        'abort autosquash autostash committer-date-is-author-date continue empty= force-rebase fork-point ' +
        'interactive keep-base keep-empty merge no-autosquash no-autostash no-ff no-fork-point no-keep-empty ' +
        `no-stat no-update-refs no-verify onto= quiet quit rebase-merges? reapply-cherry-picks signoff skip stat ` +
        `update-refs verbose ${STRATEGIES}`,
      unusual: MERGING,
    },
    reflog: { ...GIT_SUBCOMMANDS.get('reflog')!, actions: /^(?!delete$|expire$)/ },
    // A new address is where the next push goes.
    remote: {
      short: 'npv',
      long: 'all dry-run prune push verbose',
      actions: /^(?:get-url|prune|show|update)$/,
    },
    reset: { short: 'Npq', long: 'hard intent-to-add keep mixed no-refresh patch quiet soft' },
    restore: {
      short: 'qs:SW',
      long: 'ignore-unmerged no-progress ours progress quiet source= staged theirs worktree',
    },
    revert: {
      short: 'em:nsX:',
      long: `abort continue edit mainline= no-commit no-edit quit reference signoff skip ${STRATEGIES}`,
      unusual: PICKING,
    },
    rm: {
      short: 'nqr',
      long: 'cached dry-run ignore-unmatch quiet',
      more: { short: 'f', long: 'force' },
    },
    'sparse-checkout': { isOpenWhenNamed: true, actions: /^list$/ },
    // `--all` puts ignored files away as well, such as installed packages and keys.
    stash: {
      short: 'km:n:pqSu',
      long: `${GIT_SUBCOMMANDS.get('stash')!.long} index keep-index message= no-keep-index quiet staged`,
      allowsNumber: true,
      actions: /^(?:apply|branch|list|pop|push|save|show)$/,
    },
    submodule: {
      takesPlaces: true,
      short: 'b:q',
      long: 'cached depth= init jobs= quiet recursive remote',
      actions: /^(?:add|init|status|summary|sync|update)$/,
      accepts: ([action, address = '']) =>
        action !== 'foreach' && (ADDRESS.test(address) || NO_ADDRESS.test(address)),
    },
    switch: {
      more: { short: 'C:f', long: 'discard-changes force force-create=' },
      short: 'c:dqt',
      long: 'create= detach guess no-guess no-progress no-track orphan= progress quiet track?',
    },
    tag: {
      unusual: COMPUTED_FILE,
      short: 'adF:ilm:n:s',
      long: `${GIT_SUBCOMMANDS.get('tag')!.long} annotate delete file= message= sign`,
    },
    'update-index': { short: 'q', long: 'chmod= refresh' },
    worktree: {
      takesPlaces: true,
      short: 'b:dqvz',
      long: 'checkout detach guess-remote lock no-checkout no-track orphan porcelain quiet track verbose',
      actions: /^(?:add|list|lock|move|unlock)$/,
    },
  }),
);

export function getGitCall(subcommand: string): GitCall | undefined {
  return GIT_CALLS.get(subcommand);
}

/** Whatever it only reads, and changes of plain settings of this repository. */
function acceptsConfig(operands: readonly string[], words: readonly string[]): boolean {
  const has = (pattern: RegExp) => words.some(it => pattern.test(it));
  const isChange = has(/^--(?:add|replace-all|unset(?:-all)?)$/) || operands.length > 1;
  if (!isChange || has(/^(?:--(?:get(?:-all|-regexp)?|list)|-l)$/)) return true;
  return !has(/^(?:-\w*f|--(?:file|global|system)\b)/) && PLAIN_SETTING.test(operands[0] ?? '');
}
