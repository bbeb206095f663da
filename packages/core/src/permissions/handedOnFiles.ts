import { countRunnerWords, leaveOutTime } from '../shell/commands/commandSplitting.ts';
import { normalizeExecutableName } from '../shell/commands/commandWrappers.ts';
import { readLineSteps } from '../shell/lines/lineSteps.ts';
import { namesClosedFile } from './openPlaces.ts';
import { getCommandHandler } from './shellOperations/commandTable.ts';

/**
 * Whether a line may send or show a file that the rules close, by a program that a rule allows. The tables of
 * `shellOperations` know what `cat secrets/key` reads. Of any other program, a word that names such a file is enough. What
 * runs the project's code, such as `npm` and `node`, could open it unnamed.
 */
export function handsOnClosedFile(
  line: string,
  cwd: string,
  isClosed: (path: string) => boolean,
): boolean {
  for (const { words, place } of readLineSteps(line, { folders: [cwd], isUnknown: false })) {
    const started = leaveOutTime(words);
    const first = countRunnerWords(started);
    const program = normalizeExecutableName(started[first] ?? '');
    const files = listPossibleFiles(program, started.slice(first + 1));
    if (place.folders.some(folder => namesClosedFile(isClosed, files, folder))) return true;
  }
  return false;
}

function listPossibleFiles(program: string, args: readonly string[]): string[] {
  if (program === 'git') {
    return args.flatMap((word, index) => {
      if (GIT_TEXT_OPTION.test(word)) return args[index + 1] ?? [];
      return GIT_TEXT.exec(word)?.[1] ?? [];
    });
  }
  const readsScripts = READS_SCRIPTS.test(`${program} ${args[0]}`);
  const isKnown =
    getCommandHandler(program) !== undefined ||
    KEEPS_TO_NAMES.test(program) ||
    RUNS_CODE.test(program);
  if (isKnown && !readsScripts && !HANDS_ON.test(program)) return [];
  return args
    .filter((word, index) => !ENV_FILE.test(word) && !ENV_FILE.test(args[index - 1] ?? ''))
    .flatMap(word => {
      // The message of a comment may speak of any file.
      if (/\s/.test(word) && !readsScripts) return word;
      // `-F file=@a.txt,.env`, `-v ./.env:/x`, `file://.env`
      const parts = word.split(/[\s=@:,;<{}"'()#]+/).map(it => it.replace(/^\/\/(?=[\w.])/, ''));
      return [word, ...parts];
    })
    .filter(word => /[./]/.test(word));
}

/** These only tell how a file is called and whether it is there, and `ssh` names those of another computer. */
const KEEPS_TO_NAMES =
  /^(?:\[\[?|:|alias|basename|cd|command|declare|dirname|echo|exit|export|false|hash|local|popd|printf|pushd|read|readlink|readonly|realpath|return|set|shift|sleep|ssh|test|trap|true|type|typeset|unset|wait|which)$/;

const RUNS_CODE =
  /^(?:\.|(?:ba|da|k|z)?sh|bun|cargo|deno|dotnet|g?make|go|java|node|npm|npx|perl|php|pnpm|python[\d.]*|ruby|source|ts-node|tsx|uvx?|yarn)$/;

/** They read more than the table tells, or open files of their own kind. */
const HANDS_ON =
  /^(?:age|ansible|aws|az|convert|curl|docker|firebase|fly|flyctl|gcloud|gh|glab|gsutil|helm|heroku|https?|kubectl|magick|mail|netlify|pandoc|podman|rclone|s3cmd|sftp|sops|supabase|vercel|wget|wrangler|xh|zip)$/;

const READS_SCRIPTS =
  /^(?:duckdb|g?sed|[gmn]?awk|mariadb|mysql|(?:perl|ruby)(?= -\w*[enp])|psql|sqlite3) /;

/** The program in a container gets it, as it does where it runs for real. */
const ENV_FILE = /^--env-file(?:=|$)/;

/** `git commit -F notes.txt` makes a message of a file, and shows how it begins. */
const GIT_TEXT_OPTION = /^(?:-[a-zA-Z]*F|--file|--pathspec-from-file)$/;
const GIT_TEXT = /^(?:-[a-zA-Z]*F|--(?:file|pathspec-from-file)=)(.+)$/s;
