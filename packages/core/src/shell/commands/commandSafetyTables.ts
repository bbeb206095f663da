/**
 * The commands that only read, with the options that keep them so. An option that is missing here
 * makes the user decide, so a list may be too short but never too long.
 */

export interface ReadingCommand {
  /** Letters of short options, which may stand together. A colon follows one that takes a value. */
  short?: string;
  /** Long options. `=` ends one that takes a value, `?` one that may have it behind an equals sign. */
  long?: string;
  /** `-20`, and `+20` as an operand. */
  allowsNumber?: boolean;
  /**
   * On no system does any option or operand of it write, run or ask another computer for anything:
   * words that the shell computes can do no harm.
   */
  isHarmless?: boolean;
  /** Everything behind the name is text. */
  takesAnyText?: boolean;
  /** Further rules, by name; see `simpleCommandSafety.ts`. */
  rule?: ArgumentRule;
}

export type ArgumentRule =
  | 'awk'
  | 'binutils'
  | 'command'
  | 'compression'
  | 'date'
  | 'env'
  | 'find'
  | 'gh'
  | 'git'
  | 'jq'
  | 'printf'
  | 'ps'
  | 'read'
  | 'sed'
  | 'signal'
  | 'sort'
  | 'subcommand'
  | 'syntax'
  | 'tar'
  | 'test'
  | 'tree'
  | 'uniq'
  | 'unzip'
  | 'words'
  | 'xargs';

const COMMON_GREP: ReadingCommand = {
  short: 'EFGPabcHhIiLlnoqRrsTUuVvwxyZzA:B:C:D:d:e:f:m:',
  long:
    'after-context= basic-regexp before-context= binary binary-files= byte-offset color? colour? ' +
    'context= count dereference-recursive devices= directories= exclude= exclude-dir= ' +
    'exclude-from= extended-regexp file= files-with-matches files-without-match fixed-strings ' +
    'ignore-case include= initial-tab invert-match label= line-buffered line-number line-regexp ' +
    'max-count= no-filename no-ignore-case no-messages null null-data only-matching perl-regexp ' +
    'quiet recursive regexp= silent text version with-filename word-regexp',
  allowsNumber: true,
  isHarmless: true,
};

const CHECKSUM: ReadingCommand = {
  short: 'bctwz',
  long: 'binary check ignore-missing quiet status strict tag text warn zero',
  isHarmless: true,
};

const PLAIN: ReadingCommand = { isHarmless: true };

/** With `-c`, `-l` or `-t` it leaves the file as it is. */
const COMPRESSION: ReadingCommand = {
  short: 'cdfklqtv',
  long: 'decompress keep list quiet stdout test to-stdout verbose',
  allowsNumber: true,
  rule: 'compression',
};

const FD: ReadingCommand = {
  short: 'HIuasiFgp01d:e:E:t:S:c:',
  long:
    'absolute-path case-sensitive changed-before= changed-within= color= exclude= extension= ' +
    'fixed-strings full-path glob hidden ignore-case max-depth= max-results= min-depth= ' +
    'no-ignore no-ignore-vcs print0 size= type= unrestricted',
};

const NPM_LIST: ReadingCommand = {
  short: 'aglpw:',
  long: 'all depth= dev global include= json link long omit= only= parseable prod production workspace= workspaces',
};
const PIP_LIST: ReadingCommand = {
  short: 'lv',
  long: 'editable exclude= exclude-editable format= local not-required user verbose',
};
const PIP_FREEZE: ReadingCommand = { short: 'l', long: 'all exclude= exclude-editable local user' };
const PIP_SHOW: ReadingCommand = { short: 'fv', long: 'files verbose' };

export const READING_COMMANDS: ReadonlyMap<string, ReadingCommand> = new Map(
  Object.entries<ReadingCommand>({
    ':': { takesAnyText: true },
    '[': { rule: 'test' },
    awk: { rule: 'awk' },
    // On some systems `-o` writes.
    base64: { short: 'dDw:', long: 'decode ignore-garbage wrap=' },
    apt: { rule: 'words' },
    arch: { rule: 'words' },
    bc: { short: 'ilqsw', long: 'mathlib quiet standard warn', isHarmless: true },
    break: PLAIN,
    bunzip2: COMPRESSION,
    bzcat: PLAIN,
    bzip2: COMPRESSION,
    continue: PLAIN,
    cal: { short: '13hjmswy', isHarmless: true },
    bash: { rule: 'syntax' },
    basename: { short: 'as:z', long: 'multiple suffix= zero', isHarmless: true },
    cat: {
      short: 'AbEenstTuv',
      long: 'number number-nonblank show-all show-ends show-nonprinting show-tabs squeeze-blank',
      isHarmless: true,
    },
    cd: { short: 'LP', isHarmless: true },
    cksum: PLAIN,
    cmp: {
      short: 'bi:ln:s',
      long: 'bytes= ignore-initial= print-bytes quiet silent verbose',
      isHarmless: true,
    },
    column: {
      short: 'c:exts:o:N:R:H:J',
      long: 'fillrows json output-separator= separator= table table-columns= table-right=',
      isHarmless: true,
    },
    command: { rule: 'command' },
    comm: { short: '123iz', long: 'check-order nocheck-order total', isHarmless: true },
    crontab: { rule: 'words' },
    cut: {
      short: 'b:c:d:f:nsz',
      long: 'bytes= characters= complement delimiter= fields= only-delimited output-delimiter=',
      isHarmless: true,
    },
    dash: { rule: 'syntax' },
    date: {
      short: 'd:r:uRI',
      long: 'date= iso-8601? reference= rfc-2822 rfc-3339= rfc-email universal utc',
      rule: 'date',
    },
    df: {
      short: 'aBhHiklmPTt:x:',
      long: 'all human-readable inodes local output? portability print-type total type=',
      isHarmless: true,
    },
    diff: {
      short: 'abBcdeEiNnqrstTuwyU:C:x:I:W:F:p',
      long:
        'brief color? context? exclude= expand-tabs ignore-all-space ignore-blank-lines ' +
        'ignore-case ignore-matching-lines= ignore-space-change minimal new-file normal ' +
        'recursive report-identical-files side-by-side strip-trailing-cr ' +
        'suppress-common-lines text unified? width=',
      isHarmless: true,
    },
    dirname: { short: 'z', long: 'zero', isHarmless: true },
    dirs: { rule: 'words' },
    dmesg: { rule: 'words' },
    docker: { rule: 'subcommand' },
    dpkg: { rule: 'words' },
    du: {
      short: 'aBbcDd:hHkLlmPSstx0',
      long:
        'all apparent-size bytes dereference exclude= human-readable max-depth= null ' +
        'one-file-system separate-dirs si summarize threshold= total',
      isHarmless: true,
    },
    echo: { takesAnyText: true },
    // What they show of the user's keys is taken out of the output.
    env: { rule: 'env' },
    printenv: { short: '0', long: 'null', isHarmless: true },
    egrep: COMMON_GREP,
    exit: PLAIN,
    expand: { short: 'it:', long: 'initial tabs=', isHarmless: true },
    expr: { takesAnyText: true },
    false: PLAIN,
    // Others run a program for each file.
    fd: FD,
    fdfind: FD,
    fgrep: COMMON_GREP,
    file: {
      short: 'bhiIkLNnrs0F:',
      long: 'brief dereference keep-going mime mime-encoding mime-type no-dereference',
    },
    find: { rule: 'find' },
    fold: { short: 'bsw:', long: 'bytes spaces width=', isHarmless: true },
    free: {
      short: 'bghkLlmtvw',
      long: 'bytes gibi giga human kibi kilo line lohi mebi mega si total wide',
      isHarmless: true,
    },
    getconf: { rule: 'words' },
    getent: { rule: 'words' },
    gh: { rule: 'gh' },
    git: { rule: 'git' },
    go: { rule: 'words' },
    gofmt: { short: 'dels' },
    grep: COMMON_GREP,
    groups: PLAIN,
    gunzip: COMPRESSION,
    gzip: COMPRESSION,
    head: {
      short: 'c:n:qvz',
      long: 'bytes= lines= quiet silent verbose',
      allowsNumber: true,
      isHarmless: true,
    },
    hexdump: { short: 'bcCdoxve:n:s:', isHarmless: true },
    history: { rule: 'words' },
    // A name would be the new one, and other options ask a name server.
    hostname: { rule: 'words' },
    // `-o` writes.
    iconv: { short: 'clf:t:', long: 'from-code= list to-code=' },
    id: { short: 'agGnruz', long: 'group groups name real user zero', isHarmless: true },
    join: {
      short: 'a:e:ij:o:t:v:1:2:z',
      long: 'check-order header ignore-case nocheck-order',
      isHarmless: true,
    },
    ifconfig: { rule: 'words' },
    ip: { rule: 'words' },
    jobs: { rule: 'words' },
    journalctl: { rule: 'words' },
    jq: {
      short: 'aCcejMnRrSs',
      long:
        'arg args argjson ascii-output color-output compact-output exit-status indent ' +
        'join-output jsonargs monochrome-output null-input raw-input raw-output rawfile slurp ' +
        'slurpfile sort-keys tab',
      rule: 'jq',
    },
    kill: { rule: 'signal' },
    kubectl: { rule: 'words' },
    killall: { rule: 'signal' },
    // `-d` asks a name server.
    last: { short: 'aFiRwxn:', allowsNumber: true },
    locale: { short: 'am', long: 'all-locales charmaps', isHarmless: true },
    ls: {
      short: 'AaBbCcdFfGgHhIikLlmNnopQqRrSsTtUuvXxZ1@',
      long:
        'all almost-all classify? color? directory file-type full-time ' +
        'group-directories-first hide= human-readable ignore= inode no-group ' +
        'numeric-uid-gid recursive reverse size sort= time= time-style=',
      isHarmless: true,
    },
    lsblk: {
      short: 'abdfimnpPrSto:',
      long: 'all fs json nodeps output= output-all paths scsi topology',
      isHarmless: true,
    },
    lscpu: {
      short: 'aBbCceJpxy',
      long: 'all bytes caches? extended? hex json offline online output-all parse? physical',
      isHarmless: true,
    },
    lsof: { rule: 'words' },
    man: { rule: 'words' },
    md5sum: CHECKSUM,
    mount: { rule: 'words' },
    netstat: { rule: 'words' },
    nl: {
      short: 'b:d:f:h:i:l:n:ps:v:w:',
      long: 'body-numbering= number-format= number-separator= number-width=',
      isHarmless: true,
    },
    nm: {
      short: 'aABCDgjnoprSsuvPt:f:',
      long:
        'debug-syms defined-only demangle? dynamic extern-only format= no-demangle no-sort ' +
        'numeric-sort portability print-armap print-file-name print-size radix= reverse-sort ' +
        'size-sort undefined-only',
      rule: 'binutils',
    },
    npm: { rule: 'subcommand' },
    nproc: { long: 'all ignore=', isHarmless: true },
    objdump: {
      short: 'aCDdfhpRrtTwxzj:M:',
      long:
        'archive-headers demangle? disassemble? disassemble-all disassembler-options= ' +
        'disassemble-zeroes dynamic-reloc dynamic-syms file-headers headers no-show-raw-insn ' +
        'private-headers reloc section= section-headers start-address= stop-address= wide',
      rule: 'binutils',
    },
    od: {
      short: 'A:abcdfij:lN:osS:t:vw:x',
      long: 'address-radix= format= output-duplicates read-bytes= skip-bytes= width?',
      isHarmless: true,
    },
    openssl: { rule: 'words' },
    paste: { short: 'd:sz', long: 'delimiters= serial zero-terminated', isHarmless: true },
    pgrep: {
      short: 'aclfinovwxd:g:G:P:s:t:u:U:',
      long: 'count delimiter= euid= exact full group= ignore-case list-full list-name newest oldest parent= uid=',
      isHarmless: true,
    },
    pidof: { short: 'csx', isHarmless: true },
    pip: { rule: 'subcommand' },
    pip3: { rule: 'subcommand' },
    pkill: { rule: 'signal' },
    printf: { rule: 'printf' },
    ps: {
      short: 'AacdeFfHhjLlMmNrTvwXxyZC:G:g:o:O:p:q:s:t:U:u:',
      long: 'cols= format= forest headers no-headers pid= ppid= sort= user=',
      rule: 'ps',
    },
    'pkg-config': { rule: 'words' },
    popd: PLAIN,
    pwd: { short: 'LP', isHarmless: true },
    pstree: { short: 'aAcghlnpstuU', isHarmless: true },
    pushd: PLAIN,
    read: { rule: 'read' },
    readelf: {
      short: 'aACDdehIlnrsStVWg',
      long:
        'arch-specific dynamic demangle? file-header headers histogram notes program-headers ' +
        'relocs section-details section-headers sections segments use-dynamic version-info wide',
      rule: 'binutils',
    },
    readlink: {
      short: 'efmnqsvz',
      long: 'canonicalize canonicalize-existing canonicalize-missing no-newline zero',
      isHarmless: true,
    },
    realpath: {
      short: 'eLmPqsz',
      long:
        'canonicalize-existing canonicalize-missing logical no-symlinks physical quiet ' +
        'relative-base= relative-to= strip zero',
      isHarmless: true,
    },
    rev: { short: '0', isHarmless: true },
    rg: {
      short: 'acFHhIiLlNnoPpqSsUuVvwx0.A:B:C:E:e:f:g:j:M:m:r:T:t:d:',
      long:
        'after-context= before-context= byte-offset case-sensitive color= colors= column ' +
        'context= context-separator= count count-matches crlf encoding= engine= files ' +
        'files-with-matches files-without-match fixed-strings follow glob= glob-case-insensitive ' +
        'heading hidden iglob= ignore-case include-zero invert-match json ' +
        'line-buffered line-number line-regexp max-columns= max-columns-preview max-count= ' +
        'max-depth= max-filesize= multiline multiline-dotall no-config no-filename no-heading ' +
        'no-ignore no-ignore-parent no-ignore-vcs no-line-number no-messages null null-data ' +
        'one-file-system only-matching passthru path-separator= pcre2 pretty quiet regexp= ' +
        'replace= smart-case sort= sortr= stats text threads= trim type= type-list type-not= ' +
        'unrestricted version vimgrep with-filename word-regexp',
    },
    sed: { rule: 'sed' },
    seq: {
      short: 'f:s:w',
      long: 'equal-width format= separator=',
      allowsNumber: true,
      isHarmless: true,
    },
    set: { rule: 'words' },
    sh: { rule: 'syntax' },
    sha1sum: CHECKSUM,
    sha256sum: CHECKSUM,
    sha512sum: CHECKSUM,
    shasum: { short: 'a:bct', long: 'algorithm= binary check text', isHarmless: true },
    // With `-x` and `-a` it shows other files, which the script names.
    shellcheck: {
      short: 'e:f:i:o:s:S:',
      long: 'color? enable= exclude= format= include= norc severity= shell=',
      isHarmless: true,
    },
    shuf: {
      short: 'ei:n:rz',
      long: 'echo head-count= input-range= repeat zero-terminated',
    },
    size: { short: 'ABdGotx', long: 'common format= radix= totals', rule: 'binutils' },
    sleep: PLAIN,
    sort: {
      short: 'bCcdfghiMmnRrsuVzk:t:S:',
      long:
        'check? dictionary-order field-separator= general-numeric-sort human-numeric-sort ' +
        'ignore-case ignore-leading-blanks key= merge month-sort numeric-sort parallel= ' +
        'random-sort reverse sort= stable unique version-sort zero-terminated',
      rule: 'sort',
    },
    ss: { rule: 'words' },
    stat: {
      short: 'c:f:Llnqrst:x',
      long: 'dereference file-system format= printf= terse',
      isHarmless: true,
    },
    strings: {
      short: 'ade:fn:ot:w',
      long: 'all bytes= encoding= print-file-name radix=',
      allowsNumber: true,
      rule: 'binutils',
    },
    systemctl: { rule: 'words' },
    tac: { short: 'brs:', long: 'before regex separator=', isHarmless: true },
    tail: {
      short: 'c:Ffn:qrs:vz',
      long: 'bytes= follow? lines= pid= quiet retry silent sleep-interval= verbose',
      allowsNumber: true,
      isHarmless: true,
    },
    tar: { short: 'ajJtvzf:', long: 'auto-compress file= gzip list verbose', rule: 'tar' },
    // Without a name it writes nothing but what it gets.
    tee: { short: 'ip' },
    test: { rule: 'test' },
    tput: { rule: 'words' },
    top: { short: 'bcHiSd:n:o:p:u:w:' },
    tr: {
      short: 'Ccdst',
      long: 'complement delete squeeze-repeats truncate-set1',
      isHarmless: true,
    },
    tree: {
      short: 'aACDdfFghiJlnNpqQrsStuUvXxL:P:I:',
      long:
        'charset= dirsfirst du filelimit= filesfirst gitignore ignore-case inodes matchdirs ' +
        'noreport prune si sort=',
      rule: 'tree',
    },
    true: PLAIN,
    tty: PLAIN,
    type: { short: 'afPpt', isHarmless: true },
    ulimit: { rule: 'words' },
    umask: { rule: 'words' },
    uname: {
      short: 'aimnoprsv',
      long: 'all kernel-name kernel-release kernel-version machine nodename operating-system',
      isHarmless: true,
    },
    uniq: {
      short: 'cDdiuzf:s:w:',
      long:
        'all-repeated? check-chars= count group? ignore-case repeated skip-chars= skip-fields= ' +
        'unique zero-terminated',
      rule: 'uniq',
    },
    unxz: COMPRESSION,
    wc: {
      short: 'cLlmw',
      long: 'bytes chars lines max-line-length total= words',
      isHarmless: true,
    },
    unzip: { short: 'lpqvZ1', rule: 'unzip' },
    uptime: { short: 'ps', long: 'pretty since', isHarmless: true },
    vmstat: { short: 'adfmnstw', isHarmless: true },
    // With `-p` it evaluates the name of a variable.
    wait: {},
    whereis: { short: 'bmsu', isHarmless: true },
    w: { short: 'fhis' },
    which: { short: 'as', long: 'all', isHarmless: true },
    // `--lookup` asks a name server.
    who: { short: 'abdHlmqrstTu' },
    whoami: PLAIN,
    xargs: { rule: 'xargs' },
    // Has option words of its own, see below.
    xxd: {},
    xz: COMPRESSION,
    xzcat: PLAIN,
    zcat: PLAIN,
    zsh: { rule: 'syntax' },
    zipinfo: { short: '12hlmMsvz', isHarmless: true },
    // A script, which reads names of files in its own way.
    zgrep: { ...COMMON_GREP, isHarmless: false },
  }),
);

const DOCKER_PS: ReadingCommand = {
  short: 'alqsf:n:',
  long: 'all filter= format= last= latest no-trunc quiet size',
};
const DOCKER_IMAGES: ReadingCommand = {
  short: 'aqf:',
  long: 'all digests filter= format= no-trunc quiet',
};

/** The subcommands that only read, and ask no service but a local one. */
export const SUBCOMMANDS: ReadonlyMap<string, ReadonlyMap<string, ReadingCommand>> = new Map(
  Object.entries<Record<string, ReadingCommand>>({
    docker: {
      'container ls': DOCKER_PS,
      'image ls': DOCKER_IMAGES,
      // Of `compose`, all others read what the project's file names, also from other computers.
      'compose version': { short: 'f:', long: 'format= short' },
      diff: {},
      port: {},
      'context ls': { short: 'q', long: 'format= quiet' },
      history: { short: 'Hq', long: 'format= human no-trunc quiet' },
      inspect: { short: 'f:', long: 'format=' },
      images: DOCKER_IMAGES,
      logs: { short: 'fn:t', long: 'details follow since= tail= timestamps until=' },
      ps: DOCKER_PS,
      'network ls': { short: 'f:q', long: 'filter= format= no-trunc quiet' },
      stats: { short: 'a', long: 'all format= no-stream no-trunc' },
      top: {},
      version: { short: 'f:', long: 'format=' },
      'volume ls': { short: 'f:q', long: 'filter= format= quiet' },
    },
    npm: {
      config: { short: 'g', long: 'global json' },
      explain: { long: 'json' },
      list: NPM_LIST,
      ls: NPM_LIST,
      pkg: { short: 'w:', long: 'json workspace= workspaces' },
      prefix: { short: 'g', long: 'global' },
      root: { short: 'g', long: 'global' },
      // By itself it lists the scripts.
      run: { short: 'sw:', long: 'json silent workspace= workspaces' },
      why: { long: 'json' },
    },
    pip: { check: {}, freeze: PIP_FREEZE, list: PIP_LIST, show: PIP_SHOW },
    pip3: { check: {}, freeze: PIP_FREEZE, list: PIP_LIST, show: PIP_SHOW },
  }).map(([name, subcommands]) => [name, new Map(Object.entries(subcommands))]),
);

/**
 * For programs with options of their own kind, all that may stand behind the name, each word with a
 * blank in front. With anything else they change something, start a program, or ask a server; some
 * do so without any word, as `crontab` does.
 */
export const WORD_PATTERNS: ReadonlyMap<string, RegExp> = new Map(
  Object.entries({
    apt: /^ list(?: --(?:installed|upgradable|all-versions)| \w[\w+.*-]*)*$/,
    // Elsewhere it starts a program for another kind of processor.
    arch: /^$/,
    crontab: /^ -l$/,
    dirs: /^(?: -[lpv]+)*$/,
    // Others throw the messages away.
    dmesg: /^(?: -(?:[ekLrtTuwx]+|-(?:ctime|decode|kernel|reltime|userspace)))*$/,
    // Each of these letters asks what is installed.
    dpkg: /^ -[lLsS](?: [\w+.:*/][\w+.:*/-]*)*$/,
    // `-v` starts another one of its kind.
    getconf: /^(?: -a| [A-Z_]\w*)$/,
    // Of hosts it would ask a name server.
    getent: /^ (?:group|passwd)(?: \w[\w.-]*)*$/,
    // In the templates of `-f` stand names of modules, which it looks up.
    go: /^ (?:version|env(?: -json| -changed| [A-Z]\w*)*|list(?: -m|(?: \.[\w./-]*)*))$/,
    history: /^(?: \d+)?$/,
    hostname: /^(?: -[sI]| --short| --all-ip-addresses)?$/,
    // Others throw old entries away, or read those of other computers.
    journalctl:
      /^(?: -[abefkqrx]+| -[nupot]| --(?:no-pager|since|until|unit|lines|priority|output|boot|user|reverse)(?:=[\w@.:-]*)?| [\w@.:][\w@.:-]*)*$/,
    ifconfig: /^(?: -[as])?$/,
    // `-x` starts a command.
    jobs: /^(?: -[lnprs]+)*$/,
    // All others ask a cluster.
    kubectl: /^ (?:config (?:current-context|get-contexts)|version --client)$/,
    mount: /^(?: -l)?$/,
    openssl:
      /^ x509(?: -(?:text|noout|in|subject|issuer|dates|startdate|enddate|serial|fingerprint|sha1|sha256|purpose|email|ocsp_uri)| [\w./~][\w./~-]*)*$/,
    systemctl:
      /^ (?:status|is-active|is-enabled|list-units)(?: --(?:(?:type|state)=[\w,-]+|all|failed|full|plain|quiet|user|no-(?:pager|legend))| -[al]+| [\w@.:*][\w@.:*-]*)*$/,
    // `ip link a` adds one.
    ip: /^(?: -(?:[46jops]|br|brief|json|stats))* (?:a|addr|address|l|link|r|route|n|neigh)(?: show(?: (?:dev )?(?:(?:eth|en|wl|docker|br-)[\w-]*|lo))?)?$/,
    // It would ask a name server who is at the other end, unless it only tells numbers.
    lsof: /^(?=.* -[alPRUw]*[nt])(?: -[alnPRtUw]*(?:i ?(?:tcp|udp|TCP|UDP)?(?::[\d,-]+)?)?| -s ?TCP:LISTEN| -[cdpu] ?\w[\w,]*| [\w./][\w./-]*)*$/,
    // With a slash it is a file, and others choose the pager.
    man: /^(?: -[afkw]| [\w+.:[][\w+.:-]*)*$/,
    // It would ask a name server for all others.
    netstat: /^ -(?=\w*n)[aeilnoprstux]+$/,
    // With a slash it is a file of the project.
    'pkg-config':
      /^(?: --(?:cflags|exists|libs|list-all|modversion|print-errors|static)| [a-zA-Z\d][\w+-]*(?:\.\d+)*)+$/,
    // How the shell takes failures; any other word or letter changes what the line means.
    set: /^(?: [-+](?:[eu]+|[eu]*o(?: pipefail)?))*$/,
    // Others change what the terminal shows.
    tput: /^ (?:cols|lines|colors)$/,
    // With a number it sets a limit, with a mask the rights of new files.
    ulimit: /^(?: -[HS]?[a-z])*$/,
    umask: /^(?: -[pS])*$/,
    ss: /^(?: -[046aeHilmnOopsStTuwxZ]+| --(?:all|extended|ipv[46]|listening|no-header|numeric|processes|summary|tcp|udp|unix)| (?:state|established|connected|listening|time-wait|close-wait|[sd]port|[=()]|eq|or|and|:\d+))*$/,
  }),
);

/**
 * What `gh` reads of the project's own repository. Numbers and plain words are all that GitHub is told. An address
 * or `--repo` would name another repository, a search as well, and `--web` opens a browser.
 */
export const GH_READING = new RegExp(
  `^(?:(?:issue|pr) (?:view|list|status)|repo view(?!.* #?\\d+(?: |$))|pr (?:diff|checks)|run (?:view|list)|(?:label|release|workflow) list)(?: (?:${[
    '#?\\d+',
    '--(?:comments|name-only|patch|log|log-failed|verbose|draft|required|exit-status)',
    '-[cv]',
    '(?:--(?:json|limit|state|label|author|assignee|base|head|branch|status|job|attempt|color)[ =]|-[LslaABHbj] ?)[\\w][\\w,-]*',
  ].join('|')}))*$`,
);

/** What `docker inspect` may show. By itself, and in other fields, it shows the environment as well. */
export const DOCKER_STATE =
  /^(?:[^{}\0]|\{\{(?:json )?\.(?:Created|Id|Image|Name|NetworkSettings|RestartCount|State)\b[\w.]*\}\})+$/;

/** Settings for one command that only choose its language, its colours, or no pager at all. */
export const HARMLESS_ASSIGNMENT =
  /^(?:(?:GIT_|MAN)?PAGER=(?:cat)?|(?:LC_\w+|LANG)=(?:C|POSIX|en_US)(?:\.(?:UTF-8|utf8))?|TZ=(?:UTC|GMT)|PYTHONWARNINGS=\w*|(?:NO_COLOR|CLICOLOR|FORCE_COLOR|COLUMNS|GIT_OPTIONAL_LOCKS|GIT_TERMINAL_PROMPT)=\d*)$/;

/** Programs that tell their version, or how to use them, without a look at the project. */
export const VERSION_QUESTIONS: ReadonlySet<string> = new Set(
  Object.entries({
    '--version':
      'awk bash c++ cargo cc clang clang++ cmake curl deno docker emacs g++ gcc gdb gh gpg java ' +
      'javac jq ld less lua make meson mysql nano ninja node npm nvim perl php pip pip3 pkg-config ' +
      'patch psql pytest python python2 python3 redis-cli rsync ruby ruff rustc sed sort sqlite3 systemctl tar tmux ' +
      'tree uv vim wget xargs xz yarn zsh',
    '--help':
      'awk bash base64 bzip2 chmod clang clang++ cmake cp ctest curl date dd docker env fd ffmpeg file find g++ ' +
      'gawk gcc gh gzip install java javac jq kubectl ln make mkdir mktemp mv node openssl patch perl php ps ' +
      'psql python python3 rg rm rmdir rsync sed sh sort sqlite3 ssh tar tee timeout tmux touch tree ' +
      'truncate uniq unzip uv vim wget xargs xxd xz zip zsh',
    '-V': 'cargo curl pip pip3 pytest python python2 python3 ruff rustc ssh tmux',
    '-vV': 'cargo rustc',
    '-v': 'npm node lua nginx perl php ruby yarn',
    '-version': 'ffmpeg java javac sqlite3',
    version: 'openssl',
  }).flatMap(([argument, names]) => names.split(' ').map(name => `${name} ${argument}`)),
);

/** Whole words of `xxd`; the second list takes a value. */
export const XXD_OPTIONS = /^-(?:[abeiEu]|p|ps|plain|[cgls]\d+)$/;
export const XXD_OPTIONS_WITH_VALUE = /^-(?:[cgls]|cols|len|seek)$/;

/** With any operand these change something. */
export const WRITING_COMMANDS: ReadonlySet<string> = new Set(
  'rm rmdir unlink shred mv cp ln mkdir touch truncate tee chmod chown install'.split(' '),
);

/** Tests and outputs of `find`. `=` ends those that take a value. */
export const FIND_WORDS: ReadonlySet<string> = new Set(
  (
    '-H -L -P -E -s -x -O0 -O1 -O2 -O3 -a -and -o -or -not -true -false -amin= -anewer= -atime= ' +
    '-cmin= -cnewer= -ctime= -d -daystart -depth -empty -executable -follow -fstype= -gid= ' +
    '-group= -ignore_readdir_race -ilname= -iname= -inum= -ipath= -iregex= -iwholename= -links= ' +
    '-lname= -ls -maxdepth= -mindepth= -mmin= -mount -mtime= -name= -newer= -newermt= -newerct= ' +
    '-newerat= -nogroup -noleaf -nouser -path= -perm= -print -print0 -printf= -prune -quit ' +
    '-readable -regex= -regextype= -samefile= -size= -type= -uid= -used= -user= -wholename= ' +
    '-writable -xdev -xtype='
  ).split(' '),
);

const REVISION_OPTIONS =
  'abbrev? abbrev-commit after= all all-match ancestry-path author= author-date-order before= ' +
  'branches? cherry cherry-mark cherry-pick committer= count date= date-order decorate? ' +
  'exclude= extended-regexp first-parent fixed-strings format= full-history glob= graph grep= ' +
  'invert-grep left-only left-right max-count= max-parents= merges min-parents= name-only ' +
  'no-abbrev-commit no-color no-decorate no-max-parents no-merges no-min-parents no-notes ' +
  'no-walk? not oneline parents perl-regexp pretty? regexp-ignore-case remotes? reverse right-only ' +
  'show-pulls simplify-by-decoration simplify-merges since= skip= source sparse tags? ' +
  'topo-order until= reflog walk-reflogs';
const DIFF_OPTIONS =
  'binary cached cc check color? color-moved? color-words? combined-all-paths compact-summary ' +
  'cumulative diff-algorithm= diff-filter= dirstat? exit-code find-copies? find-copies-harder ' +
  'find-object= find-renames? full-index function-context histogram ignore-all-space ' +
  'ignore-blank-lines ignore-cr-at-eol ignore-space-at-eol ignore-space-change ' +
  'ignore-submodules? inter-hunk-context= irreversible-delete merge-base minimal name-only ' +
  'name-status no-color no-ext-diff no-index no-patch no-prefix no-renames no-textconv numstat ' +
  'patch patch-with-stat patience pickaxe-all pickaxe-regex quiet raw relative? shortstat ' +
  'staged stat? submodule summary text unified? word-diff? word-diff-regex=';
const DIFF_SHORT = 'abBcCDMpqRrstuwWzU:G:S:O:';

/**
 * The subcommands of `git` that only read. Some do so only where they list. `whatchanged` is none: newer
 * versions give it up, and a repository may have an alias of that name.
 */
export const GIT_SUBCOMMANDS: ReadonlyMap<string, ReadingCommand> = new Map(
  Object.entries<ReadingCommand>({
    bisect: {},
    blame: {
      short: 'bcCeflL:Mnpstw',
      long:
        'abbrev? color-by-age color-lines date= first-parent ignore-rev= incremental ' +
        'line-porcelain no-abbrev porcelain reverse root score-debug show-email show-name ' +
        'show-number show-stats since=',
    },
    branch: {
      short: 'arvi',
      long:
        'abbrev? all color? column? contains= format= ignore-case list merged= no-color ' +
        'no-column no-contains= no-merged= points-at= remotes show-current sort= verbose',
    },
    'cat-file': { short: 'epst' },
    'check-attr': { short: 'az', long: 'all cached' },
    'check-ignore': { short: 'nqvz', long: 'no-index non-matching quiet verbose' },
    cherry: { short: 'v', long: 'abbrev? verbose' },
    config: {
      short: 'lz',
      long: 'get get-all get-regexp global list local name-only null show-origin show-scope system',
    },
    'count-objects': { short: 'vH', long: 'human-readable verbose' },
    describe: {
      long:
        'abbrev? all always broken? candidates= contains dirty? exact-match exclude= ' +
        'first-parent long match= tags',
    },
    diff: { short: DIFF_SHORT, long: DIFF_OPTIONS, allowsNumber: true },
    // The changes themselves may go through programs of the repository.
    'diff-tree': {
      short: 'rt',
      long: 'cc diff-filter= find-renames? merge-base name-only name-status no-commit-id numstat root stat?',
    },
    'for-each-ref': {
      long:
        'color? contains= count= exclude= format= ignore-case merged= no-contains= no-merged= ' +
        'points-at= sort=',
    },
    grep: {
      short: 'aEFGHhIiLlnoPpqrvWwzA:B:C:e:f:m:',
      long:
        'after-context= all-match and or not basic-regexp before-context= break cached color? ' +
        'column context= count exclude-standard extended-regexp files-with-matches ' +
        'files-without-match fixed-strings full-name function-context heading ignore-case ' +
        'invert-match line-number max-count= max-depth= name-only no-color no-exclude-standard ' +
        'no-index null only-matching perl-regexp quiet recursive recurse-submodules ' +
        'show-function text threads= untracked word-regexp',
      allowsNumber: true,
    },
    log: {
      short: `${DIFF_SHORT}EFgiPmn:L:`,
      long: `${REVISION_OPTIONS} ${DIFF_OPTIONS} follow full-diff log-size no-mailmap use-mailmap`,
      allowsNumber: true,
    },
    'ls-files': {
      short: 'cdfikmorstuvzx:X:',
      long:
        'abbrev? cached deduplicate deleted directory eol error-unmatch exclude= ' +
        'exclude-standard format= full-name ignored killed modified no-empty-directory others ' +
        'recurse-submodules stage unmerged',
    },
    'ls-tree': {
      short: 'drtlz',
      long: 'abbrev? format= full-name full-tree long name-only name-status object-only',
    },
    'merge-base': { short: 'a', long: 'all fork-point independent is-ancestor octopus' },
    'name-rev': { long: 'all always name-only no-undefined refs= tags' },
    notes: {},
    'range-diff': {
      short: `${DIFF_SHORT}`,
      long: `${DIFF_OPTIONS} creation-factor= left-only no-dual-color right-only`,
    },
    reflog: { short: 'n:', long: `${REVISION_OPTIONS} no-color`, allowsNumber: true },
    remote: { short: 'v', long: 'all push verbose' },
    'rev-list': {
      short: 'gn:',
      long:
        `${REVISION_OPTIONS} boundary children disk-usage? header missing= no-object-names ` +
        'objects objects-edge timestamp',
      allowsNumber: true,
    },
    'rev-parse': {
      short: 'q',
      long:
        'abbrev-ref? absolute-git-dir all branches? default= exclude= git-common-dir git-dir ' +
        'git-path= glob= is-bare-repository is-inside-git-dir is-inside-work-tree ' +
        'is-shallow-repository path-format= quiet remotes? short? show-cdup show-object-format? ' +
        'show-prefix show-toplevel symbolic symbolic-full-name ' +
        'tags? verify',
    },
    shortlog: {
      short: 'censw:',
      long: `${REVISION_OPTIONS} email group= numbered summary`,
      allowsNumber: true,
    },
    show: {
      short: `${DIFF_SHORT}mn:L:`,
      long: `${REVISION_OPTIONS} ${DIFF_OPTIONS} no-mailmap use-mailmap`,
      allowsNumber: true,
    },
    'show-ref': {
      short: 'dhqs',
      long: 'abbrev? branches dereference hash? head heads quiet tags verify',
    },
    stash: {
      short: 'n:pu',
      long:
        'date= format= include-untracked name-only name-status numstat oneline only-untracked ' +
        'patch shortstat stat?',
      allowsNumber: true,
    },
    status: {
      // `-uno` and `-uall` are one option with its value. With `-v` programs show the changes.
      short: 'bsuznoal',
      long:
        'ahead-behind branch column? find-renames? ignore-submodules? ignored? long ' +
        'no-ahead-behind no-column no-renames porcelain? renames short show-stash ' +
        'untracked-files?',
    },
    submodule: { long: 'cached quiet recursive' },
    'symbolic-ref': { short: 'q', long: 'quiet short' },
    tag: {
      short: 'ln:',
      long:
        'color? column? contains= format= ignore-case list merged= no-column no-contains= ' +
        'no-merged= points-at= sort=',
    },
    var: { short: 'l' },
    worktree: { short: 'vz', long: 'porcelain verbose' },
  }),
);
