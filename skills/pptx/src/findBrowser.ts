/*
 * Builds a list of candidate paths and returns the first that this process may execute, or
 * undefined when none can run. A path in TARN_BROWSER skips that search. Folders on PATH come
 * before the fixed install locations.
 */
import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';

export const BROWSER_VARIABLE = 'TARN_BROWSER';

const NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'chrome',
  'microsoft-edge',
  'msedge',
];

const MAC_PROGRAMS = ['Google Chrome', 'Chromium', 'Microsoft Edge'].map(
  name => `/Applications/${name}.app/Contents/MacOS/${name}`,
);

const WINDOWS_PROGRAMS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
];

/** The browser that the user has chosen, else one that the machine has. */
export function findBrowser(): string | undefined {
  const { [BROWSER_VARIABLE]: chosen, PATH = '', LOCALAPPDATA, ProgramFiles } = process.env;
  // An empty value counts as unset. The path is not tested here, so a wrong one shows only when
  // the browser is started.
  if (chosen) return chosen;
  const isWindows = process.platform === 'win32';
  // Names form the outer loop, so `chromium` in the last folder of PATH wins over `google-chrome`
  // in the first.
  const onPath = NAMES.flatMap(name =>
    PATH.split(delimiter).map(folder => join(folder, isWindows ? `${name}.exe` : name)),
  );
  // Each of these can be unset, and `join` throws on undefined, hence the test of `folder` below.
  const windowsFolders = [ProgramFiles, process.env['ProgramFiles(x86)'], LOCALAPPDATA];
  const installed = isWindows
    ? windowsFolders.flatMap(folder =>
        folder ? WINDOWS_PROGRAMS.map(program => join(folder, program)) : [],
      )
    : MAC_PROGRAMS;
  return [...onPath, ...installed].find(canRun);
}

/**
 * `accessSync` throws for a missing file as well as for a missing right. On Windows, X_OK tests no
 * more than existence.
 */
function canRun(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
