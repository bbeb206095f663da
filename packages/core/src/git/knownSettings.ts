/**
 * The settings that start nothing as long as git only reads, apart from those that
 * `repositoryPrograms.ts` looks at one by one. Newer versions of git bring new programs, so a setting
 * that is missing here may start one.
 */
export function isKnownSetting(name: string): boolean {
  const section = name.slice(0, name.indexOf('.'));
  const key = name.slice(name.lastIndexOf('.') + 1);
  return KNOWN_KEYS.get(section)?.has(key) ?? KNOWN_SECTIONS.has(section);
}

const PERSON = 'email name signingkey useconfigonly';

/** In these sections new programs are likely, or other tools keep their passwords. */
const KNOWN_KEYS: ReadonlyMap<string, ReadonlySet<string>> = new Map(
  Object.entries({
    core:
      'abbrev alternaterefscommand alternaterefsprefixes askpass attributesfile autocrlf bare ' +
      'bigfilethreshold checkroundtripencoding checkstat commentchar commentstring commitgraph ' +
      'compression createobject deltabasecachelimit editor eol excludesfile filemode ' +
      'filesreflocktimeout fscache fsmonitor fsmonitorhookversion fsync fsyncmethod ' +
      'fsyncobjectfiles gitproxy hidedotfiles hookspath ignorecase ignorestat logallrefupdates ' +
      'longpaths loosecompression maxtreedepth multipackindex notesref packedgitlimit ' +
      'packedgitwindowsize packedrefstimeout pager precomposeunicode prefersymlinkrefs ' +
      'preloadindex protecthfs protectntfs quotepath repositoryformatversion ' +
      'restrictinheritedhandles safecrlf sharedrepository sparsecheckout sparsecheckoutcone ' +
      'splitindex sshcommand symlinks trustctime unsetenvvars untrackedcache usereplacerefs ' +
      'warnambiguousrefs whitespace worktree',
    diff:
      'algorithm autorefreshindex binary cachetextconv colormoved colormovedws command context ' +
      'dirstat dstprefix external guitool ignoresubmodules indentheuristic interhunkcontext ' +
      'mnemonicprefix noprefix orderfile relative renamelimit renames srcprefix statgraphwidth ' +
      'statnamewidth submodule suppressblankempty textconv tool trustexitcode wordregex ' +
      'wserrorhighlight xfuncname',
    user: PERSON,
    author: PERSON,
    committer: PERSON,
  }).map(([section, keys]) => [section, new Set(keys.split(' '))]),
);

const KNOWN_SECTIONS: ReadonlySet<string> = new Set([
  ...(
    'add advice alias am apply blame branch browser bundle checkout clean clone color column commit ' +
    'commitgraph completion credential credentialcache credentialstore difftool extensions ' +
    'fastimport feature fetch filter format fsck fsmonitor gc gitweb gpg grep gui guitool help http ' +
    'i18n index init instaweb interactive log mailinfo mailmap maintenance man merge mergetool notes ' +
    'pack pager pretty protocol pull push rebase receive remote remotes repack rerere revert safe ' +
    'sequence showbranch sparse splitindex ssh stash status submodule tag tar transfer uploadarchive ' +
    'uploadpack url versionsort web worktree'
  ).split(' '),
  // Of other tools: git itself does not read them.
  ...(
    'absorb annex branchless bugtraq codespaces-theme delta devcontainers-theme gerrit git-p4 ' +
    'git-town gitbutler gitflow gitreview graphite husky lfs machete magit oh-my-zsh secrets spr ' +
    'stgit svn svn-remote tig'
  ).split(' '),
]);
