import { execFile } from 'node:child_process';
import { isAbsolute } from 'node:path';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { scrubChildEnvironment } from '@tarn-code/core/runtime/envKeys';
import { readMember } from '@tarn-code/core/utils/json/members';
import { type Desktop, isNativeDirectoryPickerAvailable, readDesktop } from './desktop.ts';

let open: Promise<string | undefined> | undefined;

/** Lets the user choose a folder in the desktop's own dialog. Nothing when he has closed it. */
export function pickDirectory(desktop: Desktop = readDesktop()): Promise<string | undefined> {
  // A second click must not open a second dialog above the first.
  open ??= askDesktop(desktop).finally(() => {
    open = undefined;
  });
  return open;
}

async function askDesktop(desktop: Desktop): Promise<string | undefined> {
  const picker = PICKERS[desktop.platform];
  if (!picker || !isNativeDirectoryPickerAvailable(desktop)) {
    throw new DirectoryPickerUnavailableError();
  }
  const [command, ...args] = picker;
  const options = { env: scrubChildEnvironment(desktop.env, {}), timeout: PICK_LIMIT_MS };
  return new Promise((resolve, reject) => {
    execFile(command, args, options, (error, stdout) => {
      // With 1 they say that nothing was chosen.
      if (error && readMember(error, 'code') !== 1 && !error.killed) {
        return reject(new DirectoryPickerUnavailableError());
      }
      const path = stdout.replace(/\r?\n$/, '');
      resolve(!error && isAbsolute(path) ? path : undefined);
    });
  });
}

const PICKERS: Partial<Record<NodeJS.Platform, readonly [string, ...string[]]>> = {
  linux: ['zenity', '--file-selection', '--directory'],
  darwin: ['osascript', '-e', 'POSIX path of (choose folder)'],
  win32: [
    'powershell.exe',
    '-NoProfile',
    '-STA',
    '-Command',
    [
      'Add-Type -AssemblyName System.Windows.Forms',
      '[Console]::OutputEncoding = [Text.Encoding]::UTF8',
      '$dialog = New-Object System.Windows.Forms.FolderBrowserDialog',
      'if ($dialog.ShowDialog() -ne "OK") { exit 1 }',
      '[Console]::Out.Write($dialog.SelectedPath)',
    ].join('; '),
  ],
};

class DirectoryPickerUnavailableError extends ServeError {
  override readonly name = 'DirectoryPickerUnavailableError';

  constructor() {
    super('Native directory picker is unavailable', {
      status: 501,
      code: 'directory_picker_unavailable',
    });
  }
}

const PICK_LIMIT_MS = 10 * 60_000;
