/** Command lines of `cmd` and PowerShell, in a form that can be read like those of `bash`. */
import {
  getShellConfiguration,
  type ShellConfiguration,
} from '@tarn-code/core/shell/execution/shellConfiguration';
import type { Run } from './shellRuns.ts';

type ShellKind = ShellConfiguration['shell'];

const WINDOWS_CMD_BOUNDARY_CHARS = ' \t\r\n&|;<>(),=';

export function isWindowsShell(
  platform: NodeJS.Platform = process.platform,
  shell: ShellKind = getShellConfiguration().shell,
): boolean {
  return platform === 'win32' && shell !== 'bash';
}

/** Nothing when the text alone does not tell what will run. */
export function readWindowsLine(
  line: string,
  platform: NodeJS.Platform = process.platform,
  shell: ShellKind = getShellConfiguration().shell,
): string | undefined {
  if (!isWindowsShell(platform, shell)) return line;
  if (containsCmdRewriteSyntax(line, platform, shell) || UNREADABLE[shell].test(line)) {
    return undefined;
  }
  return preserveWindowsPathSeparators(line, platform, shell);
}

// What `bash` reads in another way than these shells, so that something could hide behind it.
const UNREADABLE: Readonly<Record<ShellKind, RegExp>> = {
  bash: /(?!)/,
  cmd: /^(?:"[^"]*"|[^"])*?'|[`#]|<<|\$[({]/,
  powershell: /`|<#|@['"]|<<|\$env:|\.(?:Invoke|Start)\b/i,
};

/** To the reader of words a backslash is an escape. */
export function preserveWindowsPathSeparators(
  segment: string,
  platform: NodeJS.Platform = process.platform,
  shell: ShellKind = getShellConfiguration().shell,
): string {
  if (!isWindowsShell(platform, shell)) return segment;
  let quote = '';
  return [...segment]
    .map((character, index, all) => {
      if (/['"]/.test(character) && (quote === '' || quote === character)) {
        quote = quote === '' ? character : '';
      }
      if (character !== '\\' || quote === "'") return character;
      const next = all[index + 1];
      const isLast =
        quote === '' && next !== undefined && WINDOWS_CMD_BOUNDARY_CHARS.includes(next);
      return isLast ? '"\\\\"' : '\\\\';
    })
    .join('');
}

/** `cmd` takes carets out and puts variables in before it runs anything. */
export function containsCmdRewriteSyntax(
  segment: string,
  platform: NodeJS.Platform = process.platform,
  shell: ShellKind = getShellConfiguration().shell,
): boolean {
  if (platform !== 'win32' || shell !== 'cmd') return false;
  const unquoted = segment.replace(/"[^"]*"?/g, '');
  return unquoted.includes('^') || /%.*%/s.test(segment) || /!.*!/s.test(segment);
}

const FUSED_CHDIR_PATTERN = /^(cd|chdir)([\\/.].*)$/i;

/** `cd..` and `cd\folder` are commands in one word. */
export function splitFusedWindowsChdirs(run: Run): Run {
  const [program, ...rest] = run;
  const [, name, target] =
    (!program?.dynamic && FUSED_CHDIR_PATTERN.exec(program?.text ?? '')) || [];
  if (name === undefined || target === undefined) return run;
  const words = [name, target].map(text => ({ text, written: `'${text}'`, dynamic: false }));
  return [...words, ...rest];
}
