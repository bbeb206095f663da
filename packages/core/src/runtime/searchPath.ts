import path from 'node:path';
import { keepFromChildren } from './envKeys.ts';

/**
 * Takes out of the search path what counts from the current folder, and what `npx` has put in front for
 * it. Else any project could bring a `git` of its own, which would run before the user was asked.
 */
export function dropProjectSearchPath(
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
  folder = getCurrentFolder(),
): void {
  const programs = path.join('node_modules', '.bin');
  const isAboveFolder = (place: string) => path.join(folder, path.sep).startsWith(place);
  // By himself, the user may have put such a folder there as well.
  const isOfNpm = (entry: string) =>
    env['npm_execpath'] !== undefined &&
    entry.endsWith(path.sep + programs) &&
    isAboveFolder(entry.slice(0, -programs.length));
  for (const name of Object.keys(env).filter(key => key.toUpperCase() === 'PATH')) {
    const entries = (env[name] ?? '').split(path.delimiter);
    const fixed = entries.filter(entry => path.isAbsolute(entry) && !isOfNpm(entry));
    if (fixed.length < entries.length) env[name] = fixed.join(path.delimiter);
  }
  // Windows looks there first, whatever the path says. Commands such as `gradlew` count on that.
  if (platform !== 'win32' || WITHOUT_CURRENT_FOLDER in env) return;
  env[WITHOUT_CURRENT_FOLDER] = '1';
  keepFromChildren(WITHOUT_CURRENT_FOLDER, '1');
}

const WITHOUT_CURRENT_FOLDER = 'NoDefaultCurrentDirectoryInExePath';

/** Where it is gone, nothing of a project can lie. The program says so later. */
function getCurrentFolder(): string {
  try {
    return process.cwd();
  } catch {
    return path.sep;
  }
}
