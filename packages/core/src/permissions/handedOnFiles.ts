import {
  countRunnerWords,
  getCommandRoot,
  leaveOutTime,
} from '../shell/commands/commandSplitting.ts';
import { normalizeExecutableName } from '../shell/commands/commandWrappers.ts';
import { readLineSteps } from '../shell/lines/lineSteps.ts';
import { isNamedLikeKeys } from './keyFiles.ts';
import { namesClosedFile } from './openPlaces.ts';

/**
 * Whether a line may send or show a file that the rules close, by a program that a rule allows. The tables of
 * `shellOperations` know what `cat secrets/key` reads; each of these programs has too many ways to name a file. What runs
 * the project's code, such as `npm` and `node`, could open any file, and `make build` names none.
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
    if (place.folders.some(folder => namesClosedFile(isClosed, files, folder))) return true;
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
  if (program === 'git') {
    return args.flatMap((word, index) => {
      if (GIT_TEXT_OPTION.test(word)) return args[index + 1] ?? [];
      return GIT_TEXT.exec(word)?.[1] ?? [];
    });
  }
  const readsScripts = READS_SCRIPTS.test(program);
  if (!readsScripts && !HANDS_ON.test(program)) return [];
  return splitWords(
    args.filter((word, index) => !ENV_FILE.test(word) && !ENV_FILE.test(args[index - 1] ?? '')),
    readsScripts,
  );
}

function splitWords(words: readonly string[], readsScripts = false): string[] {
  return words
    .flatMap(word => {
      // The message of a comment may speak of any file.
      if (/\s/.test(word) && !readsScripts) return word;
      // `-F file=@a.txt,.env`, `-v ./.env:/x`, `file://.env`
      const parts = word.split(/[\s=@:,;<{}"'()#]+/).map(it => it.replace(/^\/\/(?=[\w.])/, ''));
      return [word, ...parts];
    })
    .filter(word => /[./]/.test(word));
}

const HANDS_ON =
  /^(?:age|ansible|aws|az|convert|curl|docker|firebase|fly|flyctl|gcloud|gh|glab|gsutil|helm|heroku|https?|kubectl|magick|mail|netlify|pandoc|podman|rclone|s3cmd|sftp|sops|supabase|vercel|wget|wrangler|xh)$/;

const READS_SCRIPTS = /^(?:duckdb|g?sed|[gmn]?awk|mariadb|mysql|psql|sqlite3)$/;

/** The program in a container gets it, as it does where it runs for real. */
const ENV_FILE = /^--env-file(?:=|$)/;

/** `git commit -F notes.txt` makes a message of a file, and shows how it begins. */
const GIT_TEXT_OPTION = /^(?:-[a-zA-Z]*F|--file|--pathspec-from-file)$/;
const GIT_TEXT = /^(?:-[a-zA-Z]*F|--(?:file|pathspec-from-file)=)(.+)$/s;
