/**
 * Files that steer the agent only because others name them: what hooks and the status line run, and what
 * context files import. Nobody is asked when they take effect, so their changes are asked about.
 */
const names = new Set<string>();

/** Called with each command that is run by itself. */
export function noteSelfRunCommand(command: string): void {
  for (const word of command.split(WORD_ENDS)) if (!word.startsWith('-')) noteSteeringFile(word);
}

export function noteSteeringFile(path: string): void {
  const name = toComparable(path).replace(START_FOLDER, '');
  if (name !== '') names.add(`/${name}`);
}

/** The folder that a command starts in is not always known, so the end of a path has to do. */
export function isNamedSteeringFile(path: string): boolean {
  const comparable = `/${toComparable(path).replace(/^\/+/, '')}`;
  for (let at = comparable.length - 1; at >= 0; at--) {
    if (comparable[at] === '/' && names.has(comparable.slice(at))) return true;
  }
  return false;
}

/** Those that would lie in a folder of this path, as seen from there. */
export function findNamedSteeringBelow(folder: string): string[] {
  const comparable = toComparable(folder);
  return [...names].flatMap(name => {
    const parts = name.split('/').slice(1);
    return parts
      .map((_part, index) => index)
      .filter(index => index > 0 && comparable.endsWith(`/${parts.slice(0, index).join('/')}`))
      .map(index => parts.slice(index).join('/'));
  });
}

const WORD_ENDS = /[\s"'`;|&<>()=]+/;
/** `./`, `~/`, `$TARN_CODE_PROJECT_DIR/`, `/`. */
const START_FOLDER = /^(?:(?:\.{1,2}|~|\$\{?\w+\}?|%\w+%)?\/)+/;

/** Some systems ignore the case of file names. */
function toComparable(path: string): string {
  return path.replaceAll('\\', '/').toLowerCase();
}
