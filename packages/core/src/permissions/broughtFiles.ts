/**
 * Files whose names stand in no word of a line, but in the archive or the patch that it names. Who allowed `tar` for
 * his downloads did not allow `.git/hooks/pre-commit` out of one of them.
 */
import { existsSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join, posix } from 'node:path';
import { isSteeredByProject } from '../shell/commands/projectSteering.ts';
import { readGitCall } from '../shell/lines/gitOptions.ts';
import { LISTED_NAME, resolvePath, UNKNOWN_TEXT } from '../shell/lines/lineWords.ts';
import { type ReadOption, readOptions } from '../shell/lines/options.ts';
import { readStartedPrograms, type StartedProgram } from '../shell/lines/startedPrograms.ts';
import { type ExecResult, execCommand } from '../utils/process/processRunner.ts';
import { answerOnce } from './answerOnce.ts';
import { isAutoModeProtectedWritePath, isProtectedByName } from './autoMode/protectedWrites.ts';
import { findCopiedFiles, findOverwrittenFiles } from './copiedFiles.ts';
import { hasText } from './outputFiles.ts';
import { extractShellOperationsAcrossCommand } from './shellOperations/extract.ts';

export interface BroughtFiles {
  /** Those that change what the agent or other programs obey. */
  steering: readonly string[];
  /** What was in them is lost. */
  replaced: readonly string[];
  /** All that may come. */
  brought: readonly string[];
  /** The names can't be known: the line makes them, as in `sed s/a/b/ <<X | git apply`, or there are too many. */
  mayBringAny?: boolean;
}

export async function findBroughtFiles(line: string, cwd: string): Promise<BroughtFiles> {
  const programs = readStartedPrograms(line, cwd);
  const overwritten = findOverwrittenFiles(findCopiedFiles(programs), cwd, hasText);
  const calls = programs.flatMap(findCalls);
  const brought: string[] = [];
  const replacing: string[] = [];
  let mayBringAny = false;
  for (const { archive, folder, ...call } of calls) {
    const archives = archive === undefined ? listReadFiles(line, cwd) : [archive];
    for (const path of archives.filter(it => !NO_PLAIN_PATH.test(it))) {
      const names = await call.listNames(path, call.cwd).catch(() => undefined);
      // An archive with very many files can hide one of them behind the limits.
      mayBringAny ||= names === undefined;
      const relative = (names ?? []).map(name => name.replace(/^\/+/, '')).filter(Boolean);
      const files = relative.map(name => resolvePath(name, folder));
      brought.push(...files);
      if (call.replaces) replacing.push(...files);
    }
    if (archive !== undefined) continue;
    mayBringAny ||= programs.some(({ name }) => MAKES_TEXTS.test(name));
    if (call.listNames !== listPatch) continue;
    brought.push(...readPatchedNames(line).map(name => resolvePath(name, folder)));
    mayBringAny ||= programs.some(({ name }) => UNPACKS.test(name)) || hasComputedNames(line);
  }
  const replaced = [...replacing.filter(hasText), ...overwritten];
  const steering = brought.filter(isProtectedByName);
  if (steering.length > 0) return { steering, replaced, brought, mayBringAny };
  // Many of them lie in few folders, and only what is there already can be a link.
  const folders = new Set(brought.map(path => dirname(path)));
  const places = [
    ...[...folders].map(it => join(it, 'x')),
    ...brought.filter(it => existsSync(it)),
  ];
  const isTooMuch = places.length > MAX_PLACES;
  const found = isTooMuch ? [] : places.filter(isAutoModeProtectedWritePath);
  return { steering: found, replaced, brought, mayBringAny };
}

/** What a program gets from a redirection or a pipeline, the line reads from one of its files. */
function listReadFiles(line: string, cwd: string): string[] {
  return extractShellOperationsAcrossCommand(line, cwd).flatMap(({ virtualTool, filePath }) =>
    virtualTool === 'read_file' ? (filePath ?? []) : [],
  );
}

const MAX_PLACES = 500;

interface BringingCall {
  /** Without it, the program reads what the line gives to it. */
  archive?: string | undefined;
  folder: string;
  cwd: string;
  /** Without a word, it puts new files in the place of others. */
  replaces?: boolean;
  /** Nothing when they can't be known. */
  listNames(archive: string, cwd: string): Promise<string[] | undefined>;
}
/** As the words of the call say it. */
type WrittenCall = Pick<BringingCall, 'archive' | 'replaces' | 'listNames'> & {
  folder?: string | undefined;
};
type CallReader = (args: readonly string[], program: string) => WrittenCall | undefined;

/** With absolute paths, and one for each folder in which it may run. Of `tar tf a.tar` there is none. */
function findCalls({ name, words, place }: StartedProgram) {
  const call = READERS.get(name)?.(words.slice(1), name);
  if (!call) return [];
  const { folder = '.' } = call;
  const archive = call.archive === '-' ? undefined : call.archive;
  return place.folders.map(
    (cwd): BringingCall => ({
      // In front of a colon stands another computer.
      ...(archive !== undefined && {
        archive: /^[^/]*:/.test(archive) ? UNKNOWN_TEXT : resolvePath(archive, cwd),
      }),
      replaces: call.replaces === true,
      folder: resolvePath(folder, cwd),
      cwd,
      listNames: call.listNames,
    }),
  );
}

const NO_PLAIN_PATH = new RegExp(`[${UNKNOWN_TEXT}${LISTED_NAME}*?[]`);

const readTar: CallReader = (args, program) => {
  const { options } = readAll(spellOutLetters(args), TAR_VALUES);
  const has = (...names: string[]) => options.some(({ name }) => names.includes(name));
  if (has('-c', '-r', '-t', '-u', '-O', '--create', '--list', '--help', '--version'))
    return undefined;
  const folders = getValues(options, '-C', '--directory');
  const [archive] = getValues(options, '-f', '--file');
  const stripped = Number(getValues(options, '--strip-components')[0] ?? 0);
  return {
    archive,
    replaces: !has('-k', '--keep-old-files', '--skip-old-files'),
    folder: folders[0],
    async listNames(path, cwd) {
      const lines = await listArchive(program, ['--numeric-owner', '-tvf'], path, cwd);
      // Some count the dot of `./a/b`, and some do not.
      return lines
        ?.flatMap(line => readTarLine(line) ?? line.split(' '))
        .flatMap(it => [...new Set([it, posix.normalize(it)])])
        .map(it => it.split('/').slice(stripped).join('/'));
    },
  };
};

const TAR_VALUES: ReadonlySet<string> = new Set(
  '-C -f -I -T -X -b --directory --file --exclude --strip-components'.split(' '),
);

/** `xzf a.tgz` is `-x -z -f a.tgz`, and each letter takes its value from the words behind. */
function spellOutLetters([letters = '', ...rest]: readonly string[]): readonly string[] {
  if (!/^[a-zA-Z]+$/.test(letters)) return [letters, ...rest];
  const values = [...rest];
  const spelled = [...letters].flatMap(it =>
    TAR_VALUES.has(`-${it}`) ? [`-${it}`, values.shift() ?? ''] : [`-${it}`],
  );
  return [...spelled, ...values];
}

/**
 * `lrwxrwxrwx 0/0 0 2024-01-01 00:00 name -> target`. Through a link, other files go where that leads. Nothing for a
 * line that can be read in several ways.
 */
function readTarLine(line: string): string[] | undefined {
  const [, kind, path = ''] = TAR_LINE.exec(line) ?? [];
  if (!kind) return undefined;
  if (!/[lh]/.test(kind)) return [path];
  const [name = '', target, ...others] = path.split(kind === 'l' ? ' -> ' : ' link to ');
  if (target === undefined || others.length > 0) return undefined;
  return [name, kind === 'l' ? posix.join(posix.dirname(name), target) : target];
}

const TAR_LINE =
  /^(\S)\S{9,10} +(?:\d+\/\d+|\d+ +\d+ +\d+) +\S+ +(?:\d{4}-\d\d-\d\d \d\d:\d\d(?::\d\d)?|[A-Z][a-z]{2} +\d+ +[\d:]{4,5}) (.+)$/s;

const readUnzip: CallReader = args => {
  const { options, operands } = readAll(args, new Set(['-d', '-P', '-x']));
  if (options.some(({ name }) => /^-[clptvzZ]$/.test(name))) return undefined;
  const isFlat = options.some(({ name }) => name === '-j');
  return {
    archive: operands[0],
    folder: getValues(options, '-d')[0],
    async listNames(path, cwd) {
      const names = await listArchive('unzip', ['-Z1'], path, cwd);
      return names?.map(it =>
        isFlat ? posix.basename(it) : it.replace(/(?:^|\/)\.\.(?=\/)/g, ''),
      );
    },
  };
};

/** An archive for Java is one for `unzip`, and the options are like those of `tar`. */
const readJar: CallReader = args => {
  const { options } = readAll(spellOutLetters(args), new Set(['-C', '-f', '--dir', '--file']));
  if (!options.some(({ name }) => /^(?:-x|--extract)$/.test(name))) return undefined;
  const [archive] = getValues(options, '-f', '--file');
  const listNames = (path: string, cwd: string) => listArchive('jar', ['tf'], path, cwd);
  return { archive, folder: getValues(options, '-C', '--dir')[0], listNames };
};

const readPatch: CallReader = args => {
  const { options, operands } = readAll(args, PATCH_VALUES);
  const archive = getValues(options, '-i', '--input')[0] ?? operands[1];
  const [folder] = getValues(options, '-d', '--directory');
  return { archive, folder, listNames: listPatch };
};

const PATCH_VALUES: ReadonlySet<string> = new Set(
  '-B -d -D -F -g -i -o -p -r -V -Y -z --directory --input --output --strip'.split(' '),
);

const readGit: CallReader = args => {
  const { subcommand } = readGitCall(args);
  if (!/^(?:apply|am)$/.test(args[subcommand] ?? '')) return undefined;
  const { operands } = readAll(args.slice(subcommand + 1), GIT_PATCH_VALUES);
  return { archive: operands[0], listNames: listPatch };
};

const GIT_PATCH_VALUES: ReadonlySet<string> = new Set(['-C', '-p', '--exclude', '--include']);

const READERS: ReadonlyMap<string, CallReader> = new Map([
  ['bsdtar', readTar],
  ['git', readGit],
  ['jar', readJar],
  ['patch', readPatch],
  ['tar', readTar],
  ['unzip', readUnzip],
]);

/** Options and other words may take turns. */
function readAll(words: readonly string[], withValue: ReadonlySet<string>) {
  const options: ReadOption[] = [];
  const operands: string[] = [];
  for (let index = 0; index < words.length; ) {
    const read = readOptions(words, index, withValue);
    options.push(...read.options);
    if (read.end < words.length) operands.push(words[read.end]!);
    index = read.end + 1;
  }
  return { options, operands };
}

function getValues(options: readonly ReadOption[], ...names: string[]): string[] {
  return options.flatMap(({ name, value }) => (names.includes(name) ? (value ?? '') : []));
}

/** By the program that unpacks it, so that both read it alike. Where listing fails, unpacking ends, too. */
async function listArchive(
  program: string,
  args: readonly string[],
  path: string,
  cwd: string,
): Promise<string[] | undefined> {
  const status = statSync(path, { throwIfNoEntry: false });
  // `unzip a` looks for `a.zip`, too.
  if (!status && program !== 'unzip') return [];
  if ((status && !status.isFile()) || isSteeredByProject(program, [], cwd)) return undefined;
  try {
    const env = { ...process.env, LC_ALL: 'C' };
    const limits = {
      timeout: MAX_LIST_MS,
      maxBuffer: MAX_LIST_BYTES,
      killSignal: 'SIGKILL',
    } as const;
    const question = [program, args, path, cwd, status?.mtimeMs, status?.size];
    const { stdout } = await answerOnce(question, () =>
      execCommand(program, [...args, path], { cwd, env, ...limits }),
    );
    return stdout.split('\n').filter(Boolean);
  } catch (error) {
    const {
      code,
      stdout = '',
      stderr = '',
    } = error as Partial<Omit<ExecResult, 'code'>> & { code?: unknown };
    if (code === 'ENOENT') return [];
    // Small systems have a program of that name with fewer options.
    const hasListed = typeof code === 'number' && !/\b(?:option|usage)\b/i.test(stderr);
    return hasListed ? stdout.split('\n').filter(Boolean) : undefined;
  }
}

const MAX_LIST_BYTES = 8_000_000;
const MAX_LIST_MS = 5_000;

/** Depending on an option, some of the first folders are left out. */
async function listPatch(path: string): Promise<string[] | undefined> {
  const status = statSync(path, { throwIfNoEntry: false });
  if (!status) return [];
  if (!status.isFile() || status.size > MAX_LIST_BYTES) return undefined;
  return listPatchedNames(await readFile(path, 'utf8'));
}

function listPatchedNames(text: string): string[] {
  const names = [...text.matchAll(PATCHED_FILE)].flatMap(([, rest = '']) =>
    [rest, ...rest.split(/\s+/)].map(it => it.replace(/^"|"$/g, '').replace(ESCAPED, unescapeSign)),
  );
  const isWritten = (name: string) => /\w/.test(name) && name !== '/dev/null';
  return [...new Set(names.filter(isWritten))].flatMap(name => {
    const parts = name.split('/');
    return parts.slice(0, MOST_STRIPPED).map((_, index) => parts.slice(index).join('/'));
  });
}

/** Of a patch in the line itself, with or without its quotes: `git apply <<< $'--- a\\n+++ b'`. */
function readPatchedNames(line: string): string[] {
  const plain = line.replaceAll('\\n', '\n').replace(/['"]/g, '');
  return [...new Set([...listPatchedNames(line), ...listPatchedNames(plain)])];
}

/** Behind `<<'X'` the shell leaves all as it is. */
function hasComputedNames(line: string): boolean {
  if (/<<-?\s*['"\\]/.test(line)) return false;
  const names = [...line.replaceAll('\\n', '\n').matchAll(PATCHED_FILE)];
  return names.some(([, name = '']) => /[$`\\]/.test(name));
}

const MAKES_TEXTS =
  /^(?:[gmn]?awk|base\w+|cut|g?sed|jq|node|openssl|paste|perl|printf|python[\d.]*|rev|ruby|tr|uudecode|xxd)$/;
/** What `tar` lists as it is hides the names of a patch. */
const UNPACKS = /^(?:bunzip2|bzcat|bzip2|gunzip|gzip|unxz|xz|xzcat|zcat|zstd|zstdcat)$/;

const MOST_STRIPPED = 4;
const PATCHED_FILE =
  /^[ \t]*(?:\+\+\+|---|\*\*\*|Index:|diff --git|(?:rename|copy) (?:from|to)) ([^\t\r\n]+)/gm;
/** Git writes `"a/\303\244"` for some names. */
const ESCAPED = /\\([0-7]{1,3}|.)/g;

function unescapeSign(_: string, sign: string): string {
  return /^[0-7]/.test(sign) ? String.fromCharCode(Number.parseInt(sign, 8)) : sign;
}
