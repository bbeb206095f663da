import path from 'node:path';

/**
 * Takes out of the search path what counts from the current folder. With a `.` in it, any project
 * could bring a `git` of its own, which would run before the user was asked.
 */
export function dropRelativeSearchPath(env: NodeJS.ProcessEnv = process.env): void {
  for (const name of Object.keys(env).filter(key => key.toUpperCase() === 'PATH')) {
    const entries = (env[name] ?? '').split(path.delimiter);
    const absolute = entries.filter(entry => path.isAbsolute(entry));
    if (absolute.length < entries.length) env[name] = absolute.join(path.delimiter);
  }
}
