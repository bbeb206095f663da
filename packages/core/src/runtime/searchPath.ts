import path from 'node:path';
import { keepFromChildren } from './envKeys.ts';

/**
 * Takes out of the search path what counts from the current folder. With a `.` in it, any project
 * could bring a `git` of its own, which would run before the user was asked.
 */
export function dropRelativeSearchPath(
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): void {
  for (const name of Object.keys(env).filter(key => key.toUpperCase() === 'PATH')) {
    const entries = (env[name] ?? '').split(path.delimiter);
    const absolute = entries.filter(entry => path.isAbsolute(entry));
    if (absolute.length < entries.length) env[name] = absolute.join(path.delimiter);
  }
  // Windows looks there first, whatever the path says. Commands such as `gradlew` count on that.
  if (platform !== 'win32' || WITHOUT_CURRENT_FOLDER in env) return;
  env[WITHOUT_CURRENT_FOLDER] = '1';
  keepFromChildren(WITHOUT_CURRENT_FOLDER, '1');
}

const WITHOUT_CURRENT_FOLDER = 'NoDefaultCurrentDirectoryInExePath';
