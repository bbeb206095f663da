/*
 * Finds out in which character set the machine's programs write text. Windows is asked for the
 * number of its console code page, which a table turns into a name; elsewhere the locale variables
 * tell it, or failing these a command. Failures end as a logged warning and `undefined`, so
 * callers need no catch.
 */
import { execFileSync } from 'node:child_process';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { getErrorMessage } from '../../utils/errors/errors.ts';

/** How this machine writes text; nothing when it can't be told. */
export function getSystemEncoding(
  env: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
  run: (command: string, args: string[]) => string = runCommand,
): string | undefined {
  return platform === 'win32' ? readCodePage(run) : readLocale(env, run);
}

/** Asked once for each process. A failure is remembered too. */
export function getCachedSystemEncoding(): string | undefined {
  cached ??= { encoding: getSystemEncoding() };
  return cached.encoding;
}

export function windowsCodePageToEncoding(codePage: number): string | undefined {
  const encoding = CODE_PAGES[codePage];
  if (!encoding) log.warn(`Unable to determine encoding for windows code page ${codePage}.`);
  return encoding;
}

/**
 * Wrapped in an object because `??=` would take a bare `undefined` for not yet asked and start the
 * command again after a failure.
 */
let cached: { encoding: string | undefined } | undefined;

function readCodePage(run: (command: string, args: string[]) => string): string | undefined {
  try {
    const output = run('cmd', ['/d', '/c', 'chcp']);
    // The words differ with the system's language, so only the colon and the digits count: `Aktive
    // Codepage: 65001.` gives 65001.
    const [, number] = /:\s*(\d+)/.exec(output) ?? [];
    if (!number) {
      throw new Error(`Unable to parse Windows code page from 'chcp' output "${output}". `);
    }
    return windowsCodePageToEncoding(Number(number));
  } catch (error) {
    log.warn(
      `Failed to get Windows code page using 'chcp' command: ${getErrorMessage(error)}. Will attempt to detect encoding from command output instead.`,
    );
    return undefined;
  }
}

function readLocale(
  env: NodeJS.ProcessEnv,
  run: (command: string, args: string[]) => string,
): string | undefined {
  const locale = env['LC_ALL'] || env['LC_CTYPE'] || env['LANG'];
  // Without a dot `indexOf` gives -1, so the slice starts at 0 and keeps it all: `C` becomes `c`.
  // From `de_DE.UTF-8@euro` comes `utf-8@euro`, modifier included.
  if (locale) return locale.slice(locale.indexOf('.') + 1).toLowerCase() || undefined;
  try {
    // The name of a character set, in which a dot has no meaning: `ANSI_X3.4-1968`.
    return run('locale', ['charmap']).trim().toLowerCase() || undefined;
  } catch {
    log.warn('Failed to get locale charmap.');
    return undefined;
  }
}

function runCommand(command: string, args: string[]): string {
  // Blocks until the command ends. More than five seconds or a failing exit code throws, which
  // both callers catch.
  return execFileSync(command, args, {
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'ignore'],
    timeout: 5_000,
    windowsHide: true,
  });
}

const CODE_PAGES: Readonly<Record<number, string>> = {
  437: 'cp437',
  850: 'cp850',
  852: 'cp852',
  866: 'cp866',
  874: 'windows-874',
  932: 'shift_jis',
  936: 'gbk',
  949: 'euc-kr',
  950: 'big5',
  1200: 'utf-16le',
  1201: 'utf-16be',
  1250: 'windows-1250',
  1251: 'windows-1251',
  1252: 'windows-1252',
  1253: 'windows-1253',
  1254: 'windows-1254',
  1255: 'windows-1255',
  1256: 'windows-1256',
  1257: 'windows-1257',
  1258: 'windows-1258',
  65001: 'utf-8',
};

const log = createDebugLogger('ENCODING');
