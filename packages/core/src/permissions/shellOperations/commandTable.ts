/** What known programs do to files and hosts, by their arguments. */
import { existsSync } from 'node:fs';
import { posix } from 'node:path';
import { findGitRoot } from '../../git/gitFolders.ts';
import { listOwnFiles } from '../../git/gitKeys.ts';
import { leavesArchive } from '../../shell/commands/compressionOptions.ts';
import {
  enterGitFolders,
  type GitCall,
  namesRepository,
  readGitCall,
} from '../../shell/lines/gitOptions.ts';
import {
  getFlagValue,
  getPositionalArgs,
  resolvePath,
  UNKNOWN_TEXT,
} from '../../shell/lines/lineWords.ts';
import { enterFolders } from '../../shell/lines/workingFolders.ts';
import { expandWildcards } from '../wildcardExpansion.ts';
import { readFileFilter } from './fileFilters.ts';
import {
  fetchOperations,
  fileOperations,
  outputOperations,
  type Place,
  reachingBelow,
  type ShellVirtualOp,
} from './operations.ts';

export type CommandHandler = (args: readonly string[], place: Place) => ShellVirtualOp[];

/** Options whose value is the next word. All others have none, or carry it behind `=`. */
function flags(names: string): ReadonlySet<string> {
  return new Set(names.split(' '));
}

type FileTool = Parameters<typeof fileOperations>[0];

/** Every operand is a file. */
function each(tool: FileTool, withValue = ''): CommandHandler {
  const valueFlags = flags(withValue);
  return (args, place) => fileOperations(tool, getPositionalArgs(args, valueFlags), place);
}

/** The first operand is no file, unless an option takes its place. */
function afterFirst(tool: FileTool, withValue: string, replacement: RegExp): CommandHandler {
  const valueFlags = flags(withValue);
  return (args, place) => {
    const operands = getPositionalArgs(args, valueFlags);
    const isReplaced = args.some(word => replacement.test(word));
    return fileOperations(tool, isReplaced ? operands : operands.slice(1), place);
  };
}

/** Without an operand the working folder is meant. */
export function listOps(withValue: string): CommandHandler {
  const valueFlags = flags(withValue);
  return (args, place) => {
    const operands = getPositionalArgs(args, valueFlags);
    return fileOperations('list_directory', operands.length > 0 ? operands : ['.'], place);
  };
}

/** With such an option the command goes through folders; what it writes lies elsewhere. */
function deep(handler: CommandHandler, option: RegExp, followsLinks = false): CommandHandler {
  return (args, place) => {
    const operations = handler(args, place);
    if (!args.some(word => option.test(word))) return operations;
    const isWrite = (it: ShellVirtualOp) => it.virtualTool === 'write_file';
    return [
      ...reachingBelow(
        operations.filter(it => !isWrite(it)),
        followsLinks,
      ),
      ...operations.filter(isWrite),
    ];
  };
}

const RECURSIVE_CHANGE = /^(?:-[a-zA-Z]*R|--recursive$)/;
const RECURSIVE = /^(?:-[a-zA-Z]*[rRa]|--(?:recursive|archive)$)/;

/** Files, and then the one or the folder where they go. */
function transfer(
  sourceTool: FileTool,
  withValue: string,
  { readsSingle = false, hasRemotes = false, keepsFolders = /^--par/ } = {},
): CommandHandler {
  const valueFlags = flags(`${withValue} -t --target-directory`);
  return (args, place) => {
    const operands = getPositionalArgs(args, valueFlags);
    if (hasRemotes && operands.some(word => REMOTE.test(word))) {
      const isUpload = REMOTE.test(operands.at(-1) ?? '');
      const local = operands.filter(word => !REMOTE.test(word));
      return fileOperations(isUpload ? 'read_file' : 'write_file', local, place);
    }
    return transferLocally(operands, args, place);
  };

  function transferLocally(words: string[], args: readonly string[], place: Place) {
    const getName = args.some(word => keepsFolders.test(word)) ? getKeptPath : posix.basename;
    const target = getFlagValue(args, '-t', '--target-directory', valueFlags);
    if (target !== undefined) {
      return [
        ...fileOperations(sourceTool, words, place),
        ...words.flatMap(word => putInto(target, word, place, getName)),
      ];
    }
    if (words.length < 2) return readsSingle ? fileOperations(sourceTool, words, place) : [];
    const sources = words.slice(0, -1);
    const destination = words.at(-1)!;
    // Then all of the path that was named comes to lie there.
    if (args.includes('--parents')) {
      return [
        ...fileOperations(sourceTool, sources, place),
        ...fileOperations(
          'write_file',
          sources.map(word => posix.join(destination, word)),
          place,
        ),
      ];
    }
    const isMerged = args.some(word => /^(?:-[a-zA-Z]*T|--no-target-directory$)/.test(word));
    return [
      ...fileOperations(sourceTool, sources, place),
      ...fileOperations('write_file', [destination], place),
      // When it is a folder, the files get their names in it.
      ...sources.flatMap(word =>
        putInto(destination, isMerged ? `${word}/` : word, place, getName),
      ),
    ];
  }
}

/** What `cp a.ts folder` writes. `cp -r a/. folder` and, for some programs, `a/` mean what is in `a`. */
function putInto(
  folder: string,
  source: string,
  place: Place,
  getName: (path: string) => string,
): ShellVirtualOp[] {
  const isContent = /(?:^|\/)\.{0,2}\/?$/.test(source);
  const [pattern] = fileOperations('read_file', [isContent ? `${source}/*` : source], place);
  const isKnown = pattern?.hasWildcards && !pattern.cwdUnknown;
  // Hidden files come along as well.
  const end = isContent ? '{*,.*}' : '*';
  const namedLike = isKnown ? pattern.filePath?.replace(/\*$/, end) : undefined;
  const written = posix.join(folder, getName(source));
  return fileOperations('write_file', [written], place).map(operation => ({
    ...operation,
    ...(namedLike && { namedLike }),
  }));
}

/** With `cp --parents` and `rsync -R`, `a/b` becomes `folder/a/b`. Of `a/./b/c`, `rsync` keeps `b/c`. */
function getKeptPath(path: string): string {
  return path.replace(/^.*\/\.\//s, '');
}

/** `host:path`. */
const REMOTE = /^(?![A-Za-z]:[\\/])[^/\0]+:/;

const GREP_FLAGS =
  '-e -f -m -A -B -C -D -d --regexp --file --max-count --after-context --before-context --context --include --exclude --exclude-dir --exclude-from --label --devices --directories --binary-files';
const RIPGREP_FLAGS =
  '-e -f -m -A -B -C -g -t -T -j -M -E -r -d --regexp --file --max-count --after-context --before-context --context --glob --iglob --type --type-not --threads --max-columns --encoding --replace --max-depth --sort --sortr --pre --ignore-file --max-filesize';

function search(name: string, withValue: string, isAlwaysRecursive = false): CommandHandler {
  const valueFlags = flags(withValue);
  return (args, place) => {
    if (args.length === 1 && /^--(?:help|type-list|version)$/.test(args[0]!)) return [];
    const hasPattern = args.some(word => /^(?:-[a-zA-Z]*[ef]|--regexp|--file|--files$)/.test(word));
    const isRecursive =
      isAlwaysRecursive ||
      args.some(word => /^(?:-(?=[a-zA-Z]*$).*[rR]|--(?:dereference-)?recursive$)/.test(word));
    // For `grep` the letter is another: there `-L` only names files.
    const following = isAlwaysRecursive ? /^(?:-[a-zA-Z]*L|--follow$)/ : /^(?:-[a-zA-Z]*R|--deref)/;
    const followsLinks = args.some(word => following.test(word));
    const operands = getPositionalArgs(args, valueFlags);
    const files = hasPattern ? operands : operands.slice(1);
    const patternFile = getFlagValue(args, '-f', '--file', valueFlags);
    const searched = isRecursive && files.length === 0 ? ['.'] : files;
    const found = fileOperations(isRecursive ? 'list_directory' : 'read_file', searched, place);
    // It only tells which files there are.
    if (args.includes('--files')) return found;
    const onlyFiles = readFileFilter(name, args);
    return [
      ...fileOperations('read_file', patternFile ? [patternFile] : [], place),
      ...(isRecursive
        ? reachingBelow(found, followsLinks).map(it => ({ ...it, ...(onlyFiles && { onlyFiles }) }))
        : found),
    ];
  };
}

const SED_FLAGS = flags('-e -f -l --expression --file --line-length');

/** The command `w` of a script, alone or behind a replacement. The script may stand in one word with its option. */
const SED_OUTPUT = /(?:^(?:--\w+=|-\w*e)?|[;{}\n\d$]|\/[gpiIm\d]*)[ \t]*w[ \t]+([^\n]+)/;

const editStream: CommandHandler = (given, place) => {
  // What follows `i` in the same word is the suffix of a copy, whatever letters it has.
  const args = given.map(word => (/^-[nErsuz]*i/.test(word) ? '-i' : word));
  // Behind the two dashes, `-i` is a file.
  const options = args.slice(0, args.indexOf('--') >>> 0);
  const isInPlace = options.some(word => /^(?:-i$|--in-place(?:=|$))/.test(word));
  const hasScript = options.some(word => /^(?:-[a-zA-Z]*[ef]|--expression|--file)/.test(word));
  const operands = getPositionalArgs(args, SED_FLAGS);
  const files = hasScript ? operands : operands.slice(1);
  const written = args.flatMap(word => SED_OUTPUT.exec(word)?.[1] ?? []);
  return [
    ...fileOperations(isInPlace ? 'edit' : 'read_file', files, place),
    ...fileOperations('write_file', written, place),
  ];
};

/** `perl -pi -e` changes files as `sed -i` does, and `perl -ne` shows them. */
const runOverFiles: CommandHandler = (args, place) => {
  const isInPlace = args.some(word => /^-[acflnpsw\d]*i/.test(word));
  const isScript = (word = '') => /^-[a-z\d]*[eE]$/.test(word);
  const operands = args.filter(
    (word, index) => !word.startsWith('-') && !isScript(args[index - 1]),
  );
  const files = args.some(isScript) ? operands : operands.slice(1);
  return fileOperations(isInPlace ? 'edit' : 'read_file', files, place);
};

const AWK_FLAGS = '-f -F -v -i -l --file --field-separator --assign --include';
const runAwk: CommandHandler = (args, place) => {
  const isInPlace = /(?:^|\n)(?:-i|--include)[=\n]?inplace(?:\n|$)/.test(args.join('\n'));
  const tool = isInPlace ? 'edit' : 'read_file';
  return afterFirst(tool, AWK_FLAGS, /^(?:-f|--file)/)(args, place);
};

const editor: CommandHandler = (args, place) =>
  (['read_file', 'edit'] as const).flatMap(it => each(it, '-c -S -s -u -U -T --cmd')(args, place));

const CURL_FLAGS = flags(
  '-o --output -u --user -A --user-agent -H --header -d --data --data-ascii --data-binary --data-raw --data-urlencode --json -X --request -F --form --form-string -e --referer -T --upload-file --cacert --capath --cert --key --pass -m --max-time --connect-timeout -r --range --limit-rate -b --cookie -c --cookie-jar --proxy -U --proxy-user -K --config --netrc-file --resolve --connect-to -w --write-out -x -Y --speed-limit --speed-time -y --max-filesize --proto --proto-redir -E --cert-type --key-type --retry --retry-delay --retry-max-time --output-dir --url -C --continue-at -D --dump-header -P --ftp-port -Q --quote -t --telnet-option -z --time-cond --max-redirs --interface --stderr --trace --trace-ascii --unix-socket --dns-servers --ciphers --tls-max',
);
const WGET_FLAGS = flags(
  '-O --output-document -P --directory-prefix -o --output-file -a --append-output -U --user-agent --header -e --execute --tries -t -T --timeout --wait -w --quota -Q --bind-address --limit-rate --user --password --proxy-user --proxy-password -i --input-file --base -B --config --referer -D --domains --exclude-domains -I --include-directories -X --exclude-directories --regex-type -A -R --accept --reject --ca-certificate --ca-directory --certificate --private-key --post-data --post-file --body-data --body-file --method -l --level --load-cookies --save-cookies',
);

const curl: CommandHandler = (args, place) => {
  const output = getFlagValue(args, '-o', '--output', CURL_FLAGS);
  const upload = getFlagValue(args, '-T', '--upload-file', CURL_FLAGS);
  const url = getFlagValue(args, '', '--url', CURL_FLAGS);
  const addresses = [...getPositionalArgs(args, CURL_FLAGS), ...(url ? [url] : [])];
  const local = addresses.flatMap(word => /^file:\/\/(?:localhost)?(.+)$/i.exec(word)?.[1] ?? []);
  const keepsName = args.some(word => /^(?:-(?=[a-zA-Z]*$).*O|--remote-name(?:-all)?$)/.test(word));
  // `-d @file` and `-F name=@file` send a file's text.
  const sent = args.flatMap(
    word => /^(?:-[dF]|--[\w-]+=)?(?:[\w-]+=)?[@<](.+)$/.exec(word)?.[1] ?? [],
  );
  const folder = getFlagValue(args, '', '--output-dir', CURL_FLAGS);
  const target = folder === undefined ? place : enterFolders(place, [folder]);
  return [
    ...fileOperations('read_file', [...(upload ? [upload] : []), ...sent, ...local], place),
    ...outputOperations(output, target),
    ...(keepsName ? addresses.flatMap(it => outputOperations(getLastName(it), target)) : []),
    ...writeNamed(CURL_RECORDS, CURL_FLAGS)(args, place),
    ...fetchOperations(addresses),
  ];
};

const CURL_RECORDS = [
  ['-D', '--dump-header'],
  ['-c', '--cookie-jar'],
  ['', '--trace'],
  ['', '--trace-ascii'],
  ['', '--stderr'],
  ['', '--etag-save'],
  ['', '--alt-svc'],
  ['', '--hsts'],
  ['', '--libcurl'],
] as const;

const wget: CommandHandler = (args, place) => {
  const output = getFlagValue(args, '-O', '--output-document', WGET_FLAGS);
  const sent = getFlagValue(args, '', '--post-file', WGET_FLAGS);
  const addresses = getPositionalArgs(args, WGET_FLAGS);
  const folder = getFlagValue(args, '-P', '--directory-prefix', WGET_FLAGS);
  const target = folder === undefined ? place : enterFolders(place, [folder]);
  return [
    ...fileOperations('read_file', sent ? [sent] : [], place),
    ...outputOperations(output, place),
    ...fileOperations('write_file', output ? [] : addresses.map(getLastName), target),
    ...writeNamed(WGET_RECORDS, WGET_FLAGS)(args, place),
    ...fetchOperations(addresses),
  ];
};

const WGET_RECORDS = [
  ['-o', '--output-file'],
  ['-a', '--append-output'],
  ['', '--save-cookies'],
  ['', '--warc-file'],
] as const;

/** What options name, such as `-D headers.txt`. */
function writeNamed(
  options: ReadonlyArray<readonly [string, string]>,
  withValue: ReadonlySet<string>,
): CommandHandler {
  return (args, place) => {
    const files = options.flatMap(
      ([short, long]) => getFlagValue(args, short, long, withValue) ?? [],
    );
    // The next call goes on with these.
    const isKept = (file: string) => /cookie|etag|headers|hsts|jar/i.test(file);
    return files.flatMap(file =>
      isKept(file) ? fileOperations('write_file', [file], place) : outputOperations(file, place),
    );
  };
}

/** It reads its operands, and `-o` names what it writes. */
function reading(withValue: string): CommandHandler {
  const written = writeNamed([['-o', '--output']], flags(`${withValue} -o --output`));
  const read = each('read_file', `${withValue} -o --output`);
  return (args, place) => [...read(args, place), ...written(args, place)];
}

function getLastName(address: string): string {
  const [path = ''] = address.replace(/^[a-z][\w+.-]*:\/\//i, '').split(/[?#]/, 1);
  return /\/([^/]+)$/.exec(path)?.[1] ?? '';
}

/** Commands whose target is the value of an option, such as `tar -C`. */
function intoFolder(shortName: string, longName: string, withValue: string): CommandHandler {
  const valueFlags = flags(`${withValue} ${shortName} ${longName}`);
  return (args, place) => {
    const folder = getFlagValue(args, shortName, longName, valueFlags);
    return fileOperations('write_file', folder ? [folder] : [], place);
  };
}

/** Packing reads all that is named, and may delete it; unpacking writes into a folder. */
const tar: CommandHandler = (args, place) => {
  const [first = ''] = args;
  const letters = /^[a-zA-Z]+$/.test(first) ? first : '';
  const packs = /[cru]/.test(letters) || args.some(word => PACKING_TAR_OPTION.test(word));
  if (!packs) {
    return [
      ...intoFolder('-C', '--directory', TAR_FLAGS)(args, place),
      ...intoFolder('', '--one-top-level', TAR_FLAGS)(args, place),
    ];
  }
  // The letters without a dash take their values from the words that follow, also a mere `-`.
  const values = letters ? 1 + [...letters].filter(it => TAR_LETTERS.test(it)).length : 0;
  const operands = getPositionalArgs(args.slice(values), flags(`${TAR_FLAGS} -C --directory`));
  const folder = getFlagValue(args, '-C', '--directory', flags(`${TAR_FLAGS} -C --directory`));
  const from = enterFolders(place, folder === undefined ? [] : [folder]);
  const archive = letters
    ? args[1 + [...letters].filter(it => TAR_LETTERS.test(it)).indexOf('f')]
    : getFlagValue(args, '-f', '--file', flags(`${TAR_FLAGS} -C --directory`));
  const removes = args.some(word => /^--remove-f/.test(word));
  const isListedElsewhere = args.some(word => TAR_NAME_LIST.test(word)) || letters.includes('T');
  const named = isListedElsewhere ? [...operands, UNKNOWN_TEXT] : operands;
  return [
    ...reachingBelow(fileOperations('read_file', named, from)),
    ...reachingBelow(fileOperations('edit', removes ? operands : [], from)),
    ...fileOperations('write_file', archive && /f/.test(letters || 'f') ? [archive] : [], place),
  ];
};

const TAR_LETTERS = /[fbCTXLNgHVFK]/;

const TAR_FLAGS = '-f -T -X -b -L -N --file --exclude --files-from';
/** `-T names.txt`: only that file tells what is packed. */
const TAR_NAME_LIST = /^(?:-[a-zA-Z]*T|--files-from)/;
const PACKING_TAR_OPTION = /^(?:-[a-zA-Z]*[cru]|--(?:create|append|update|cat|conc))/;

const compress: CommandHandler = (args, place) => {
  const operands = getPositionalArgs(args, flags('-S --suffix'));
  if (leavesArchive(args)) return fileOperations('read_file', operands, place);
  const isRecursive = args.some(word => /^(?:-[a-zA-Z]*r|--recursive$)/.test(word));
  const changed = fileOperations('edit', operands, place);
  const packed = isRecursive ? reachingBelow(changed) : changed;
  // `a.gz` becomes `a`.
  const unpacked = packed.flatMap(it => expandWildcards(it) ?? [it]);
  return [
    ...packed,
    // Whoever reads the new file reads the old one.
    ...packed.map(operation => ({ ...operation, virtualTool: 'read_file' as const })),
    ...unpacked.flatMap(({ filePath = '', ...operation }): ShellVirtualOp[] => {
      const [, path] = /^(.+[^/])\.\w+$/s.exec(filePath) ?? [];
      return path ? [{ ...operation, virtualTool: 'write_file', filePath: path }] : [];
    }),
  ];
};

const unzip: CommandHandler = (args, place) => [
  ...fileOperations('read_file', getPositionalArgs(args, flags('-d -x -P')).slice(0, 1), place),
  ...intoFolder('-d', '-d', '-x -P')(args, place),
];

const zip: CommandHandler = (args, place) => {
  const operands = getPositionalArgs(args, flags('-b -n -t -tt -P -x -i'));
  // `zip -r - .` prints the archive.
  const [archive = '', ...named] = args.includes('-') ? ['-', ...operands] : operands;
  // With `-@` it is told their names.
  const files = args.some(word => /^-[a-zA-Z]*@/.test(word)) ? [...named, UNKNOWN_TEXT] : named;
  const moves = args.some(word => /^(?:-[a-zA-Z]*m|--move$)/.test(word));
  return [
    ...fileOperations('write_file', [archive], place),
    ...reachingBelow(fileOperations('read_file', files, place)),
    ...reachingBelow(fileOperations('edit', moves ? files : [], place)),
  ];
};

/** `aws s3 sync . s3://backup` sends all that lies there. What comes down is for the rule that allows the program. */
const upload: CommandHandler = (args, place) => {
  const words = getPositionalArgs(args, CLOUD_FLAGS);
  const verb = words.findIndex(word => CLOUD_COPY.test(word));
  if (verb < 0 || !REMOTE.test(words.at(-1) ?? '')) return [];
  const local = words.slice(verb + 1).filter(word => !REMOTE.test(word));
  return fileOperations('read_file', local, place);
};

const CLOUD_FLAGS = flags(
  '--profile --region --endpoint-url --project --account --exclude --include --acl --storage-class --config --transfers',
);
const CLOUD_COPY = /^(?:copy|cp|move|mv|r?sync)$/;
const CLOUD_FOLDER = /^(?:copy|move|r?sync|-[a-zA-Z]*[rR]|--recursive)$/;

const rsync: CommandHandler = (args, place) => {
  const operations = copyTree(args, place);
  if (!args.some(word => /^--remove-s/.test(word))) return operations;
  const sources = operations.filter(it => it.virtualTool === 'read_file');
  return [...operations, ...sources.map(it => ({ ...it, virtualTool: 'edit' as const }))];
};

const copyTree = deep(
  transfer(
    'read_file',
    '-e -B -f -M -T --rsh --exclude --include --exclude-from --include-from --files-from --filter --max-size --min-size --backup-dir --suffix --log-file --bwlimit --port --timeout --chmod --chown',
    { readsSingle: true, hasRemotes: true, keepsFolders: /^(?:--rel|-[a-zA-Z]*R)/ },
  ),
  RECURSIVE,
);

/** With a second file it writes that one. */
const dumpHex: CommandHandler = (args, place) => {
  const [input, output] = getPositionalArgs(args, flags('-c -g -l -n -o -s -R -cols -len -seek'));
  return [
    ...fileOperations('read_file', input ? [input] : [], place),
    ...outputOperations(output, place),
  ];
};

const split: CommandHandler = (args, place) => {
  const withValue = flags('-a -b -C -l -n -t --bytes --lines --number --suffix-length');
  const [input, prefix = 'x'] = getPositionalArgs(args, withValue);
  return [
    ...fileOperations('read_file', input ? [input] : [], place),
    ...fileOperations('write_file', [`${prefix}aa`], place),
  ];
};

const splitByContext: CommandHandler = (args, place) => {
  const withValue = flags('-b -f -n --prefix --suffix-format --digits');
  const prefix = getFlagValue(args, '-f', '--prefix', withValue) ?? 'xx';
  return [
    ...fileOperations('read_file', getPositionalArgs(args, withValue).slice(0, 1), place),
    ...fileOperations('write_file', [`${prefix}00`], place),
  ];
};

/** Under its new name a file could be read past the rules. */
function alsoReads(handler: CommandHandler, withValue: string): CommandHandler {
  const valueFlags = flags(`${withValue} -t --target-directory`);
  return (args, place) => {
    const operands = getPositionalArgs(args, valueFlags);
    const isInto = getFlagValue(args, '-t', '--target-directory', valueFlags) !== undefined;
    const sources = isInto || operands.length < 2 ? operands : operands.slice(0, -1);
    return [...handler(args, place), ...reachingBelow(fileOperations('read_file', sources, place))];
  };
}

/** They quote what they find in the files of a project, and open these also where a link leads elsewhere. */
function quotesProject(subcommand: RegExp, names: readonly string[]): CommandHandler {
  return ([first = ''], place) =>
    subcommand.test(first)
      ? reachingBelow(fileOperations('list_directory', ['.'], place)).map(operation => ({
          ...operation,
          opensLinks: true,
          onlyFiles: { names },
        }))
      : [];
}

/** With `pkg`, or without the name of a script, it prints the one file. */
const npm: CommandHandler = (args, place) =>
  /^(?:pkg|run$)/.test(getPositionalArgs(args, new Set()).join(' '))
    ? fileOperations('read_file', ['package.json'], place)
    : quotesProject(/^(?:explain|list|ls|why)$/, ['package.json'])(args, place);

/** What a service has of the repository in which it runs. */
const showRepository: CommandHandler = (_, place) => fileOperations('read_file', ['.'], place);

/** It also downloads, and clones to a place that is named. */
const gh: CommandHandler = (args, place) => {
  const [group, action, , folder] = getPositionalArgs(args, flags('-u --upstream-remote-name'));
  const isCopy = /^(?:gist|repo)$/.test(group ?? '') && action === 'clone';
  const downloads = writeNamed(
    [
      ['-D', '--dir'],
      ['-O', '--output'],
    ],
    flags('-D -n -O -p -R --dir --name --output --pattern --repo'),
  );
  return [
    ...showRepository(args, place),
    ...(action === 'download' ? downloads(args, place) : []),
    ...fileOperations('write_file', isCopy && folder ? [folder] : [], place),
  ];
};

const copyFromContainer = transfer('read_file', '', { hasRemotes: true });
const exportImage = writeNamed([['-o', '--output']], flags('-o --output'));
const docker: CommandHandler = ([first = '', ...args], place) => {
  if (/^(?:export|save)$/.test(first)) return exportImage(args, place);
  if (first === 'compose') return dockerCompose(args, place);
  return first === 'cp' ? copyFromContainer(args, place).map(markOutput) : [];
};

/** `config` puts in the values of `.env`, and of the files that a service names: `env_file: web/app.env`. */
const dockerCompose: CommandHandler = (args, place) => {
  const [subcommand] = getPositionalArgs(args, COMPOSE_FLAGS);
  const showsNames = args.some(word =>
    /^(?:-q|--(?:hash|networks|profiles|quiet|services|volumes))(?:=|$)/.test(word),
  );
  if (!/^(?:config|convert)$/.test(subcommand ?? '') || showsNames) return [];
  const folder = getFlagValue(args, '', '--project-directory', COMPOSE_FLAGS) ?? '.';
  const named = getFlagValue(args, '', '--env-file', COMPOSE_FLAGS);
  return [
    ...fileOperations('read_file', named ? [named] : [], place),
    ...reachingBelow(fileOperations('list_directory', [folder], place)).map(operation => ({
      ...operation,
      opensLinks: true,
      onlyFiles: { names: ['.env', '.env.*', '*.env'] },
    })),
  ];
};

const COMPOSE_FLAGS = flags(
  '-f -p --ansi --env-file --file --parallel --profile --progress --project-directory --project-name',
);

function markOutput(operation: ShellVirtualOp): ShellVirtualOp {
  return operation.virtualTool === 'write_file' ? { ...operation, isOutput: true } : operation;
}

const queryDatabase = writeNamed(
  [
    ['-o', '--output'],
    ['-L', '--log-file'],
  ],
  flags(
    '-c -d -f -h -L -o -p -P -U -v --command --dbname --file --host --log-file --output --port',
  ),
);

const moveFiles = alsoReads(deep(transfer('edit', '-S --suffix'), /^/), '-S --suffix');

const convertFile: CommandHandler = (args, place) => {
  const getFiles = (name: string) =>
    args.filter(word => word.startsWith(name)).map(word => word.slice(name.length));
  return [
    ...fileOperations('read_file', getFiles('if='), place),
    ...fileOperations('write_file', getFiles('of='), place),
  ];
};

const LINK_FLAGS = flags('-S --suffix -t --target-directory');

const link: CommandHandler = (args, place) => {
  const folder = getFlagValue(args, '-t', '--target-directory', LINK_FLAGS);
  const words = getPositionalArgs(args, LINK_FLAGS);
  if (folder !== undefined) {
    const inside = words.map(word => posix.join(folder, posix.basename(word)));
    return fileOperations('edit', [folder, ...inside], place);
  }
  // With one word only, the link gets its name, here.
  if (words.length < 2) return fileOperations('edit', [posix.basename(words[0] ?? '')], place);
  const target = words.at(-1)!;
  const inside = words.slice(0, -1).map(word => posix.join(target, posix.basename(word)));
  return fileOperations('edit', [target, ...inside], place);
};

const sort: CommandHandler = (args, place) => {
  const withValue = flags(
    '-k -t -o -S -T --key --field-separator --output --buffer-size --parallel --files0-from',
  );
  const output = getFlagValue(args, '-o', '--output', withValue);
  return [
    ...fileOperations('read_file', getPositionalArgs(args, withValue), place),
    ...outputOperations(output, place),
  ];
};

const uniq: CommandHandler = (args, place) => {
  const [input, output] = getPositionalArgs(
    args,
    flags('-f -s -w --skip-fields --skip-chars --check-chars'),
  );
  return [
    ...fileOperations('read_file', input ? [input] : [], place),
    ...outputOperations(output, place),
  ];
};

// With `-f` the first operand is a file, too.
const queryJson = afterFirst('read_file', '-L --indent', /^(?:-[a-zA-Z]*f|--from-file)/);

const jq: CommandHandler = (args, place) => {
  const files: string[] = [];
  const rest: string[] = [];
  for (let index = 0; index < args.length; index++) {
    const named = /^--(?:arg|argjson|(rawfile|slurpfile))$/.exec(args[index]!);
    if (!named) rest.push(args[index]!);
    else if (named[1]) files.push(args[index + 2] ?? '');
    // A name, and what gets it.
    if (named) index += 2;
  }
  return [...fileOperations('read_file', files, place), ...queryJson(rest, place)];
};

const searchRepository = search('git grep', GREP_FLAGS, true);

/** What `git` shows of files, in the folder or in a commit (`HEAD:file`). */
const git: CommandHandler = (given, start) => {
  const call = readGitCall(given);
  const [subcommand = '', ...args] = given.slice(call.subcommand);
  const place = enterGitFolders(start, call);
  const written = outputOperations(findGitOutput(subcommand, args), place);
  return [
    ...written,
    ...changeGitFiles(subcommand, args, place),
    ...fileOperations('write_file', findGitPlaces(call, subcommand, args), place),
    ...readGitFiles(subcommand, args, place),
    ...readGitObjects(subcommand, args, place, namesRepository(call)),
    ...listGitSettings(subcommand, args, place),
    ...readNamedTexts(subcommand, args, place),
  ];
};

/** The user's own settings are open to git, unless a rule closes their files. */
function listGitSettings(
  subcommand: string,
  args: readonly string[],
  place: Place,
): ShellVirtualOp[] {
  const isListing =
    /^(?:config|var)$/.test(subcommand) &&
    args.some(word => /^(?:-[^\Wl]*l\w*|--list|--get-regexp|list)$/.test(word));
  return fileOperations('list_directory', isListing ? listOwnFiles() : [], place);
}

function readGitObjects(
  subcommand: string,
  args: readonly string[],
  place: Place,
  isElsewhere: boolean,
): ShellVirtualOp[] {
  const { isUnchanged = false, storedFiles } = place;
  const isReading =
    showsChangesBeside(subcommand, args) ||
    (SHOWING_GIT_COMMANDS.test(subcommand) &&
      !args.includes('--no-index') &&
      (/^(?:archive|grep)$/.test(subcommand) || showsChanges(subcommand, args)));
  return fileOperations('list_directory', isReading ? ['.'] : [], place).map(operation => ({
    ...operation,
    gitReading: { subcommand, args, isUnchanged, isElsewhere, storedFiles },
  }));
}

const CLONE_FLAGS = flags(
  '-b -c -j -o -u --branch --config --depth --filter --jobs --origin --reference --upload-pack',
);

/** What it changes by name. A branch may bring anything. */
function changeGitFiles(
  subcommand: string,
  args: readonly string[],
  place: Place,
): ShellVirtualOp[] {
  if (subcommand === 'mv') return moveFiles(args, place);
  if (subcommand === 'clone') {
    const [, folder] = getPositionalArgs(args, CLONE_FLAGS);
    return fileOperations('write_file', folder ? [folder] : [], place);
  }
  if (subcommand === 'checkout-index') {
    return intoFolder('', '--prefix', '--stage')(args, place);
  }
  if (subcommand === 'clean' || (subcommand === 'reset' && args.includes('--hard'))) {
    const isTrial = args.some(word => /^(?:-[a-zA-Z]*n|--dry-run$)/.test(word));
    const named = subcommand === 'clean' ? getPositionalArgs(args, flags('-e --exclude')) : [];
    const cleaned = named.length > 0 ? named : ['.'];
    return reachingBelow(fileOperations('edit', isTrial ? [] : cleaned, place));
  }
  if (!/^(?:checkout|restore|rm)$/.test(subcommand)) return [];
  const separator = args.indexOf('--');
  const names = getPositionalArgs(args, flags('-b -B -s --source --pathspec-from-file'));
  // `main` is mostly a branch, and `.` never.
  const isFile = (word: string) =>
    subcommand !== 'checkout' || place.folders.some(it => existsSync(resolvePath(word, it)));
  const files = separator < 0 ? names.filter(isFile) : args.slice(separator + 1);
  return reachingBelow(fileOperations('edit', files, place));
}

/** Files and folders that git fills, or makes, at a place of the caller's choice: `git config -f ~/.profile a.b c`. */
function findGitPlaces(
  { options }: GitCall,
  subcommand: string,
  args: readonly string[],
): string[] {
  const workTree = options.findLast(({ name }) => name === '--work-tree')?.value;
  const filled = FILLING_GIT_COMMANDS.test(subcommand) ? workTree : undefined;
  // `merge -X subtree=a` puts all of the other branch below that folder.
  const shifted = /(?:^|\n)(?:-X\n?|--strategy-o[\w-]*[=\n])subtree=([^\n]+)/.exec(
    args.join('\n'),
  )?.[1];
  const named = [filled, shifted, findNamedPlace(subcommand, args)];
  return named.filter(it => it !== undefined);
}

function findNamedPlace(subcommand: string, args: readonly string[]): string | undefined {
  const [first, second, third] = getPositionalArgs(args, GIT_PLACE_FLAGS);
  switch (subcommand) {
    case 'apply':
      return getFlagValue(args, '', '--directory');
    case 'read-tree':
      return getFlagValue(args, '', '--prefix');
    case 'subtree':
      return getFlagValue(args, '-P', '--prefix');
    case 'init':
      return first;
    case 'bundle':
      return first === 'create' ? second : undefined;
    case 'submodule':
      return first === 'add' ? third : undefined;
    case 'worktree':
      if (first === 'move') return third;
      return first === 'add' ? second : undefined;
    case 'merge-file':
      return args.some(word => /^(?:-\w*p|--stdout$)/.test(word)) ? undefined : first;
    case 'interpret-trailers':
      return args.some(word => /^--in/.test(word)) ? first : undefined;
    case 'config': {
      const isChange = second !== undefined || args.some(word => CHANGING_SETTINGS.test(word));
      const onlyReads = args.some(word => /^(?:-l|--?(?:get|list)\b.*|get|list)$/.test(word));
      return isChange && !onlyReads ? getFlagValue(args, '-f', '--file') : undefined;
    }
    default:
      return undefined;
  }
}

const FILLING_GIT_COMMANDS =
  /^(?:am|apply|checkout|checkout-index|cherry-pick|clean|merge|pull|read-tree|rebase|reset|restore|revert|rm|stash|switch)$/;
const GIT_PLACE_FLAGS = flags('-b -B -f -L --file --initial-branch --reason --trailer --type');
const CHANGING_SETTINGS = /^(?:-e$|--(?:ed|re|un))/;

function readGitFiles(
  subcommand: string,
  given: readonly string[],
  place: Place,
): ShellVirtualOp[] {
  if (!SHOWING_GIT_COMMANDS.test(subcommand)) return [];
  const areFiles = given.includes('--no-index');
  // Of `'secret\s'`, git takes the backslash away, where that stands for no slash.
  const isPlain = areFiles || process.platform === 'win32';
  const args = isPlain ? given : given.map(word => word.replace(/\\(.)/gs, '$1'));
  // `rev-parse` names what `show` then shows, and mostly only commits.
  const words = getPositionalArgs(args, new Set())
    // `HEAD:a..HEAD:b` are two files.
    .flatMap(word => word.split(/\.{2,3}(?=(?:[^./:][^:]{0,250})?:)/))
    .filter(word => subcommand !== 'rev-parse' || word.includes(':'))
    .filter(word => subcommand !== 'blame' || !PATTERN_OF_LINES.test(word));
  // What is computed is mostly the name of a commit.
  const isComputed = (word: string) => {
    const path = word.replace(BEFORE_PATH, '');
    return !areFiles && path.includes(UNKNOWN_TEXT) && !path.startsWith(`${UNKNOWN_TEXT}/`);
  };
  const paths = words.filter(it => !isComputed(it)).map(word => word.replace(BEFORE_PATH, ''));
  const fromTop = paths.filter(path => !/^\.{0,2}\//.test(path) && !words.includes(path));
  const top = place.origin ? { ...place, folders: [place.origin] } : place;
  const mayShowAny = words.some(
    word =>
      (isComputed(word) && COMPUTED_FILE.test(word)) ||
      (subcommand === 'grep' && PATTERN_OF_FILES.test(word)),
  );
  const any = mayShowAny ? reachingBelow(fileOperations('read_file', ['.'], top)) : [];
  if (subcommand === 'grep') {
    // Of a commit it searches all files, too.
    const commits = findSearchedCommits(args, place);
    const searched = args.filter(word => !commits.includes(word));
    return [
      ...fileOperations('read_file', paths, place),
      ...[...searchRepository(searched, place), ...searchFromRoot(args, place)].map(it => ({
        ...it,
        isNamedByGit: true,
      })),
      ...any,
    ];
  }
  // `-L1,9:file` shows lines of the file.
  const followed = args.flatMap((word, index) => {
    const range = args[index - 1] === '-L' ? `-L${word}` : word;
    return /^-L.*:([^:]+)$/s.exec(range)?.[1] ?? [];
  });
  const files = [
    ...fileOperations('read_file', [...paths, ...followed], place),
    ...(place.folders.join() === place.origin ? [] : fileOperations('read_file', fromTop, top)),
  ];
  if (areFiles) return reachingBelow(files);
  // Of a commit without a path it takes everything.
  if (subcommand === 'archive' && words.length < 2 && !words[0]?.includes(':')) {
    return reachingBelow(fileOperations('read_file', ['.'], place));
  }
  if (!showsChanges(subcommand, args)) return [...files, ...any];
  const all = paths.length === 0 ? fileOperations('read_file', ['.'], place) : [];
  const found = paths.flatMap(it => readPathPattern(it, fromTop.includes(it) ? top : place));
  return [...files, ...all, ...any, ...found];
}

/** `:/` is the whole repository, from whichever of its folders, and `:/src` a folder of it. */
function searchFromRoot(args: readonly string[], place: Place): ShellVirtualOp[] {
  const paths = args.flatMap(word => {
    const [, kind = '', path = ''] = /^:([/!^]+|\([^)]*\))(.*)$/s.exec(word) ?? [];
    if (!/\/|\btop\b/.test(kind)) return [];
    const isPlain = kind === '/' || kind === '(top)';
    return place.folders.map(folder =>
      resolvePath(isPlain ? path : '.', findGitRoot(folder) ?? '/'),
    );
  });
  return reachingBelow(fileOperations('read_file', paths, place));
}

/** For git a star also stands for slashes: `sec*` is all that lies in `secrets`. */
function readPathPattern(path: string, place: Place): ShellVirtualOp[] {
  const [, folder = '', pattern = ''] = /^(?=.*[*?[])([^*?[]*\/)?(.*)$/s.exec(path) ?? [];
  if (!pattern) return [];
  const found = reachingBelow(fileOperations('read_file', [folder || '.'], place));
  // `*.ts` is about the end of a path, and so of a name.
  const isEnding = /^\*[^*?[/]+$/.test(pattern);
  return found.map(it => ({ ...it, ...(isEnding && { onlyFiles: { names: [pattern] } }) }));
}

const GREP_FLAG_SET = flags(GREP_FLAGS);

/** In `git grep x main`, `main` is a commit where no file is called so. */
function findSearchedCommits(args: readonly string[], { folders }: Place): string[] {
  const end = args.indexOf('--') >>> 0;
  const operands = getPositionalArgs(args.slice(0, end), GREP_FLAG_SET);
  const places = args.some(word => /^-[a-zA-Z]*[ef]/.test(word)) ? operands : operands.slice(1);
  const isFile = (word: string) => folders.some(it => existsSync(resolvePath(word, it)));
  return places.filter(word => /^[^:*?[]+:?$/.test(word) && !isFile(word));
}

/** A commit (`HEAD:`, `HEAD^{/fix: it}:`), a stage (`:0:`) or the kind of a pattern (`:/`, `:(top)`). */
const BEFORE_PATH = /^(?::[0-3]:|(?:\{[^}]*\}|[^:{])*:(?:\/|\([^)]*\))?)/;

/** `HEAD:$F` and `HEAD$F` may be any file of the commit, but `main..$B` is a list of commits. */
const COMPUTED_FILE = new RegExp(`:|^(?!.*\\.\\.)[^${UNKNOWN_TEXT}]`, 's');

/** `-L '/^function main/,+10'`, and `/^}/` as the end. */
const PATTERN_OF_LINES = /^\/(?:.*\/,\+?\d+$|(?=.*\/$).*\/,\/.)/s;

/** `:!a` means all but one, and `:(icase)A` also `a`. */
const PATTERN_OF_FILES = /^:(?!\/|\(top\)|[0-3]:)/;

/** The file, or the folder for many, into which it writes what it would show. */
function findGitOutput(subcommand: string, args: readonly string[]): string | undefined {
  const hasShortName = /^(?:archive|format-patch)$/.test(subcommand);
  return (
    getFlagValue(args, hasShortName ? '-o' : '', '--output') ??
    getFlagValue(args, '', '--output-directory')
  );
}

const SHOWING_GIT_COMMANDS =
  /^(?:annotate|archive|blame|cat-file|diff(?:-files|-index|-tree|tool)?|format-patch|grep|log|ls-files|ls-tree|range-diff|reflog|rev-parse|show|stash|whatchanged)$/;

/** What is there for something else, and prints changed lines by the way. */
function showsChangesBeside(subcommand: string, args: readonly string[]): boolean {
  const has = (option: RegExp) => args.some(word => option.test(word));
  if (subcommand === 'status') return has(/^(?:-[a-tw-z]*v|--verb)/);
  if (subcommand === 'commit') return has(/^--dry-run$/) && has(/^(?:-[a-z]*v|--verb)/);
  if (/^(?:add|checkout|reset|restore)$/.test(subcommand)) return has(/^(?:-p|--patch)$/);
  return subcommand === 'fast-export' || (subcommand === 'request-pull' && has(/^-p$/));
}

/** Files that git reads for something else, and prints. */
function readNamedTexts(
  subcommand: string,
  args: readonly string[],
  place: Place,
): ShellVirtualOp[] {
  if (/^(?:interpret-trailers|merge-file)$/.test(subcommand)) {
    return fileOperations('read_file', getPositionalArgs(args, flags('-L --trailer')), place);
  }
  const named =
    subcommand === 'config'
      ? [getFlagValue(args, '-f', '--file'), getFlagValue(args, '', '--blob')]
      : [subcommand === 'blame' ? getFlagValue(args, '', '--contents') : undefined];
  const files = named.flatMap(it => it?.replace(BEFORE_PATH, '') || []);
  return fileOperations('read_file', files, place);
}

/** Rather than names and numbers. */
function showsChanges(subcommand: string, args: readonly string[]): boolean {
  if (subcommand === 'cat-file') {
    return (
      args.some(word => /^(?:--batch|[\da-f]{4,}$|\0)|:/.test(word)) && !/^-[est]$/.test(args[0]!)
    );
  }
  if (
    /^(?:format-patch|range-diff)$/.test(subcommand) ||
    args.some(word => PATCH_OPTION.test(word))
  )
    return true;
  const isSummary = args.some(word => /^--(?:\w*stat|name-|summary|no-patch|quiet)/.test(word));
  return /^(?:diff|show)$/.test(subcommand) && !isSummary;
}

/** Some of them also where only a summary or nothing was asked for: `--stat -U3`, `-sp`. */
const PATCH_OPTION =
  /^(?:-[^-BCGLMOSXn]*[cpuU]|--(?:binary|cc|check|dd|patch|remerge-diff|unified)(?:$|[=-]))/;

const firstOnly: CommandHandler = (args, place) =>
  fileOperations('read_file', args.slice(0, 1), place);

/** Of a script with a mistake, `bash -n` shows the line. */
const checkSyntax: CommandHandler = ([option, ...scripts], place) =>
  option === '-n' ? fileOperations('read_file', scripts, place) : [];

const PATCH_FLAGS = '-B -d -D -F -g -i -o -p -r -V -Y -z';
const REMOTE_COPY = { readsSingle: true, hasRemotes: true };
const LINES_AND_BYTES = '-n -c --lines --bytes';

/** All that run unasked and show what is in a file must be here, or they would read past the rules. */
const HANDLERS: Readonly<Record<string, CommandHandler>> = {
  cat: each('read_file'),
  head: each('read_file', LINES_AND_BYTES),
  tail: each('read_file', `${LINES_AND_BYTES} -s --sleep-interval --pid`),
  less: each('read_file', '-b -h -j -k -o -O -p -P -t -T -x -y -z'),
  more: each('read_file', '-n --lines'),
  tac: each('read_file', '-s --separator'),
  zipinfo: each('read_file'),
  paste: each('read_file', '-d --delimiters'),
  join: each('read_file', '-a -e -j -o -t -v -1 -2'),
  comm: each('read_file'),
  column: each('read_file', '-c -s -o -N -R -H --separator --output-separator --table-columns'),
  nl: each('read_file', '-b -d -f -h -i -l -n -s -v -w'),
  wc: each('read_file'),
  sort,
  uniq,
  cut: each('read_file', '-b -c -d -f --bytes --characters --delimiter --fields'),
  // Of two folders it compares at least the files in them.
  diff: deep(
    each('read_file', '-C -U -F -I -L -W -x -X -S --label --exclude --exclude-from --width'),
    /^/,
    true,
  ),
  cmp: each('read_file', '-i -n --ignore-initial --bytes'),
  file: each('read_file', '-e -F -f -m -P --exclude --separator --files-from --magic-file'),
  stat: each('read_file', '-c -f --format --printf'),
  strings: each('read_file', '-n -t -e -T -s --bytes --radix --encoding'),
  // The width stands in the same word: `-w16`.
  od: each('read_file', '-A -j -N -S -t --address-radix --skip-bytes --read-bytes --format'),
  hexdump: each('read_file', '-e -f -n -s'),
  cksum: each('read_file'),
  md5sum: each('read_file'),
  sha1sum: each('read_file'),
  sha256sum: each('read_file'),
  sha512sum: each('read_file'),
  xxd: dumpHex,
  base64: each('read_file', '-w --wrap'),
  zcat: each('read_file'),
  bzcat: each('read_file'),
  xzcat: each('read_file'),
  bc: each('read_file'),
  iconv: reading('-f -t --from-code --to-code'),
  shasum: each('read_file', '-a --algorithm'),
  openssl: (args, place) =>
    fileOperations(
      'read_file',
      args.filter((_, index) => args[index - 1] === '-in'),
      place,
    ),
  shellcheck: each(
    'read_file',
    '-e -f -i -o -P -s -S -W --enable --exclude --format --include --severity --shell --source-path',
  ),
  bash: checkSyntax,
  dash: checkSyntax,
  sh: checkSyntax,
  zsh: checkSyntax,
  // Of a folder it takes all below.
  gofmt: deep(each('read_file'), /^/, true),
  go: quotesProject(/^list$/, ['*.go', 'go.mod', 'modules.txt']),
  docker,
  'docker-compose': dockerCompose,
  psql: queryDatabase,
  gh,
  npm,
  nm: each('read_file', '-t -f --format --radix'),
  objdump: each(
    'read_file',
    '-j -M --disassembler-options --section --start-address --stop-address',
  ),
  size: each('read_file', '--format --radix'),
  readelf: each('read_file', '-p -R -x --string-dump'),
  jq,
  awk: runAwk,
  bat: each('read_file', '-l -r -H --language --line-range --highlight-line --theme --style'),
  expand: each('read_file', '-t --tabs'),
  csplit: splitByContext,
  look: afterFirst('read_file', '-t --terminate', /^$/),
  nano: each('read_file', '-r -s -T --fill --speller --tabsize'),
  ed: editor,
  vim: editor,
  sdiff: each('read_file', '-I -w --ignore-matching-lines --width'),
  split,
  yq: (args, place) => {
    const isInPlace = args.some(word => /^(?:-[a-zA-Z]*i|--in-?place)/.test(word));
    const tool = isInPlace ? 'edit' : 'read_file';
    return afterFirst(tool, '-I -o -p --indent --output-format --input-format', /^$/)(args, place);
  },
  fmt: each('read_file', '-g -p -w --goal --prefix --width'),
  fold: each('read_file', '-w --width'),
  pr: each('read_file', '-D -h -l -o -w -W --header --length --width'),
  rev: each('read_file'),
  shuf: reading('-i -n --input-range --head-count --random-source'),
  // On Windows it shows files.
  type: each('read_file'),
  source: firstOnly,
  '.': firstOnly,

  git,
  grep: search('grep', GREP_FLAGS),
  egrep: search('egrep', GREP_FLAGS),
  fgrep: search('fgrep', GREP_FLAGS),
  zgrep: search('zgrep', GREP_FLAGS),
  rg: search('rg', RIPGREP_FLAGS, true),
  ag: search(
    'ag',
    '-A -B -C -G -m -p -W --after --before --context --ignore --ignore-dir --depth --max-count',
    true,
  ),

  ls: listOps('-I -w -T --ignore --width --tabsize'),
  tree: (args, place) => [
    ...listOps('-L -P -I -o -H -T --filelimit --charset')(args, place),
    ...writeNamed([['-o', '--output']], flags('-L -P -I -o -H -T'))(args, place),
  ],
  du: listOps('-d -B -t -X --max-depth --block-size --threshold --exclude --exclude-from'),

  cp: deep(transfer('read_file', '-S --suffix --sparse', { readsSingle: true }), RECURSIVE),
  mv: moveFiles,
  install: transfer('read_file', '-m --mode -o --owner -g --group -S --suffix --strip-program'),
  scp: deep(transfer('read_file', '-c -D -F -i -J -l -o -P -S -X', REMOTE_COPY), RECURSIVE),
  rsync,
  aws: deep(upload, CLOUD_FOLDER),
  gcloud: deep(upload, CLOUD_FOLDER),
  gsutil: deep(upload, CLOUD_FOLDER),
  rclone: deep(upload, CLOUD_FOLDER),

  rm: deep(each('edit'), RECURSIVE),
  rmdir: each('edit'),
  unlink: each('edit'),
  shred: each('edit', '-n -s --iterations --size --random-source'),
  truncate: each('edit', '-s -r --size --reference'),
  // A mode may begin with a dash.
  chmod: deep(afterFirst('edit', '', /^(?:--reference|-[rwxXstugo])/), RECURSIVE_CHANGE),
  chown: deep(afterFirst('edit', '--from', /^--reference/), RECURSIVE_CHANGE),
  chgrp: deep(afterFirst('edit', '', /^--reference/), RECURSIVE_CHANGE),
  chattr: deep(afterFirst('edit', '-p -v', /^-[^RVfpv]/), RECURSIVE_CHANGE),
  touch: each('edit', '-d -r -t --date --reference --time'),
  ln: alsoReads(link, '-S --suffix'),
  bunzip2: compress,
  bzip2: compress,
  gunzip: compress,
  gzip: compress,
  unxz: compress,
  xz: compress,
  patch: (args, place) => [
    ...each('edit', PATCH_FLAGS)(args, place),
    ...writeNamed(
      [
        ['-o', '--output'],
        ['-r', '--reject-file'],
      ],
      flags(PATCH_FLAGS),
    )(args, place),
  ],
  perl: runOverFiles,
  ruby: runOverFiles,
  sed: editStream,

  mkdir: each('write_file', '-m --mode'),
  tee: (args, place) =>
    each('write_file')(args, place).map(operation => ({ ...operation, isOutput: true })),
  sponge: each('write_file'),
  dd: convertFile,
  tar,
  zip,
  unzip,

  curl,
  wget,
};

const BY_NAME: ReadonlyMap<string, CommandHandler> = new Map(Object.entries(HANDLERS));

/** Whether a command that reads files tells no more than their size, kind or checksum. */
export function tellsOnlyAbout(name: string): boolean {
  return /^(?:wc|stat|file|cksum|\w+sum)$/.test(name);
}

/** Names under which systems have the same program a second time. */
const OTHER_NAMES: Readonly<Record<string, string>> = {
  base32: 'base64',
  batcat: 'bat',
  ex: 'vim',
  gawk: 'awk',
  hd: 'hexdump',
  mawk: 'awk',
  nawk: 'awk',
  nvim: 'vim',
  vi: 'vim',
  view: 'vim',
};

export function getCommandHandler(name: string): CommandHandler | undefined {
  // Where the system's own programs are others, those of GNU have a `g` in front: `gsed`.
  return BY_NAME.get(name) ?? BY_NAME.get(OTHER_NAMES[name] ?? name.replace(/^g/, ''));
}
