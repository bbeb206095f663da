import { extname } from 'node:path';
import {
  countRunnerWords,
  getCommandRoot,
  leaveOutTime,
} from '../shell/commands/commandSplitting.ts';
import { normalizeExecutableName } from '../shell/commands/commandWrappers.ts';
import { readGitCall } from '../shell/lines/gitOptions.ts';
import { readLineSteps } from '../shell/lines/lineSteps.ts';
import { readFileStatus } from '../utils/files/fileStatus.ts';
import { isNamedLikeKeys } from './keyFiles.ts';
import { namesClosedFile } from './openPlaces.ts';
import { getCommandHandler } from './shellOperations/commandTable.ts';

/**
 * Whether a line may send or show a file that the rules close, by a program that a rule allows. The tables of
 * `shellOperations` know what `cat secrets/key` reads. Of any other program, each word may be a file that it opens.
 */
export function handsOnClosedFile(
  line: string,
  cwd: string,
  isClosed: (path: string) => boolean,
  listFiles = listPossibleFiles,
): boolean {
  for (const { words, place } of readLineSteps(line, { folders: [cwd], isUnknown: false })) {
    const started = leaveOutTime(words);
    const first = countRunnerWords(started);
    const program = normalizeExecutableName(started[first] ?? '');
    const files = listFiles(program, started.slice(first + 1));
    const isShown = (path: string) =>
      (HANDS_ON.test(program) ||
        SENDING.test(program) ||
        SHOWS_BY_SCRIPT.test(program) ||
        isText(path)) &&
      isClosed(path);
    if (place.folders.some(folder => namesClosedFile(isShown, files, folder))) return true;
  }
  return false;
}

/**
 * Whether a line names a file with keys for a program that sends it to any other computer. Who allowed `curl *` did not
 * give away his `.env`. Keys by which it signs in itself stay here.
 */
export function sendsKeyFile(
  line: string,
  cwd: string,
  isNamed: (path: string) => boolean,
): boolean {
  const isClosed = (path: string) => isNamedLikeKeys(path) && !isNamed(path);
  return handsOnClosedFile(line, cwd, isClosed, (program, args) =>
    SENDING.test(program)
      ? splitWords(args.filter((_, index) => !SIGNING_OPTION.test(args[index - 1] ?? '')))
      : [],
  );
}

export function sendsFiles(command: string): boolean {
  return SENDING.test(normalizeExecutableName(getCommandRoot(command) ?? ''));
}

const SENDING =
  /^(?:aws|az|curl|ftp|gcloud|gh|glab|gsutil|https?|mail|nc|ncat|netcat|rclone|rsync|s3cmd|scp|sftp|wget|xh)$/;
const SIGNING_OPTION =
  /^(?:-[a-zA-Z]*[iE]|--(?:cacert|cert|certificate|key|netrc-file|private-key))$/;

function listPossibleFiles(program: string, args: readonly string[]): string[] {
  if (/^(?:bunx|npx)$/.test(program)) {
    const first = args.findIndex(word => !word.startsWith('-'));
    return first < 0 ? [] : listPossibleFiles(args[first] ?? '', args.slice(first + 1));
  }
  if (program === 'git') {
    const readsByF = /^(?:config|grep)$/.test(args[readGitCall(args).subcommand] ?? '');
    return args.flatMap((word, index) => {
      if (GIT_TEXT_OPTION.test(word) || (readsByF && /^-\w*f$/.test(word)))
        return args[index + 1] ?? [];
      return (GIT_TEXT.exec(word) ?? (readsByF ? ATTACHED_FILE.exec(word) : undefined))?.[1] ?? [];
    });
  }
  const readsScripts = SHOWS_BY_SCRIPT.test(program) || RUNS_CODE.test(program);
  const isJudgedByTable =
    getCommandHandler(program) && program !== 'npm' && !readsScripts && !HANDS_ON.test(program);
  if (isJudgedByTable && !args.some(word => NAME_LISTS[program]?.test(word))) return [];
  if (ONLY_NAMES.test(program)) return [];
  return splitWords(
    args.filter(
      (word, index) => !HARMLESS_FILE.test(word) && !HARMLESS_FILE.test(args[index - 1] ?? ''),
    ),
    readsScripts,
  );
}

function splitWords(words: readonly string[], readsScripts = false): string[] {
  return words
    .flatMap(word => {
      // The message of a comment may speak of any file.
      if (/\s/.test(word) && !readsScripts) return word;
      // `-F file=@a.txt,.env`, `-v ./.env:/x`, `file://.env`
      const parts = word.split(/[\s=@:,;<{}"'`()#]+/).map(it => it.replace(/^\/\/(?=[\w.])/, ''));
      const readBySed = readsScripts
        ? [...word.matchAll(SED_READ)].map(([, file = '']) => file)
        : [];
      return [word, ...parts, ...readBySed];
    })
    .filter(word => word !== '');
}

/** What runs or checks the code of a project gets it by name, also where a rule closes it: `node dist/main.js`. */
function isText(path: string): boolean {
  return !CODE.test(extname(path)) && readFileStatus(path)?.isFile() === true;
}

const CODE =
  /^\.(?:[cm]?[jt]sx?|[ch](?:c|pp|xx)?|cs|dart|exs?|go|java|kts?|lua|php|pl|py|rb|rs|scala|sh|swift|vue)$/;

/** They send all that is named to them, folders and code, too. */
const HANDS_ON =
  /^(?:age|ansible|aws|az|convert|curl|docker|firebase|fly|flyctl|gcloud|gh|glab|gsutil|helm|heroku|https?|kubectl|magick|mail|netlify|pandoc|podman|rclone|s3cmd|sftp|sops|supabase|vercel|wget|wrangler|xh|zip)$/;

/** Their scripts name files, too: `sed 'r secrets/key'`. */
const SHOWS_BY_SCRIPT = /^(?:duckdb|g?sed|[gmn]?awk|mariadb|mysql|psql|sqlite3)$/;
/** `1r.env` */
const SED_READ = /(?<![A-Za-z])[rR]((?:[\w.-]|\/[\w.])[^\s;}]*)/g;
const RUNS_CODE = /^(?:(?:ba|da|k|z)?sh|bun|deno|node|perl|php|python[\d.]*|ruby)$/;

/** Their words are texts, files of another computer, or names of which they say no more than whether they exist. */
const ONLY_NAMES =
  /^(?:\[\[?|:|alias|basename|cd|command|declare|dirname|dotenvx?|echo|env-cmd|exit|export|false|hash|local|popd|printf|pushd|read|readlink|readonly|realpath|return|set|shift|sleep|ssh|test|trap|true|type|typeset|unset|wait|whereis|which)$/;

/** Programs of the tables, with the option for a file that lists others. What is no name there is quoted. */
const NAME_LISTS: Readonly<Record<string, RegExp>> = {
  du: /^--files0/,
  file: /^(?:-[a-zA-Z]*f|--files-)/,
  sort: /^--files0/,
  tar: /^(?:-?[a-zA-Z]*T|--files-)/,
  wc: /^--files0/,
};

/**
 * The program in a container gets what stands in `--env-file`, as it does where it runs for real. Others only write
 * the file, or leave it out.
 */
const HARMLESS_FILE = /^(?:--env-file|--(?:exclude|ignore|out)[\w-]*|-o)(?:=|$)/;

/** `git commit -F notes.txt` makes a message of a file, and shows how it begins. */
const GIT_TEXT_OPTION = /^(?:-[a-zA-Z]*F|--file|--pathspec-from-file)$/;
const GIT_TEXT = /^(?:-[a-zA-Z]*F|--(?:file|pathspec-from-file)=)(.+)$/s;
/** `git grep -hf.env` */
const ATTACHED_FILE = /^-\w*?f(.+)$/s;
