/*
 * Walks the folders of the search path in order and returns the first candidate that is an
 * executable file.
 */
import { accessSync, constants, statSync } from 'node:fs';
import path from 'node:path';

/** The file that a program's name stands for on the search path; nothing when there is none. */
export function findExecutable(
  name: string,
  env: Readonly<Record<string, string | undefined>> = process.env,
  platform: NodeJS.Platform = process.platform,
): string | undefined {
  const isWindows = platform === 'win32';
  // Without `PATHEXT`, `git` is tried on Windows as `git.EXE`, `git.CMD` and `git.BAT`, but
  // `git.exe` only as it stands.
  const endings =
    isWindows && !path.extname(name) ? (env['PATHEXT'] ?? '.EXE;.CMD;.BAT').split(';') : [''];
  // `process.env` ignores case on Windows, but a plain copy of it does not.
  const folders = (env['PATH'] ?? env['Path'] ?? '').split(isWindows ? ';' : ':');
  for (const folder of folders.filter(Boolean)) {
    for (const ending of endings) {
      const candidate = path.join(folder, name + ending);
      if (isExecutableFile(candidate, isWindows)) return candidate;
    }
  }
  return undefined;
}

export function isExecutableFile(
  file: string,
  isWindows: boolean = process.platform === 'win32',
): boolean {
  try {
    if (!isWindows) accessSync(file, constants.X_OK);
    // Folders usually carry the execute permission too, so the kind must be checked.
    return statSync(file).isFile();
  } catch {
    return false;
  }
}
