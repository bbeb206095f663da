/*
 * Picks the shell that runs a command line and the arguments that go before its text. Outside
 * Windows that is `bash -c`. On Windows the environment decides: signs of Git Bash come first,
 * then the program that `ComSpec` names, with `cmd.exe` as the last resort. The path of Git Bash
 * is kept after the first search, while the other settings are read again at each call.
 */
import { delimiter, win32 } from 'node:path';
import { isExecutableFile } from '../../utils/process/findExecutable.ts';

/** The shell that runs commands. The command text follows the arguments. */
export interface ShellConfiguration {
  executable: string;
  argsPrefix: string[];
  shell: 'bash' | 'cmd' | 'powershell';
}

export function getShellConfiguration(): ShellConfiguration {
  if (process.platform !== 'win32') {
    return { executable: 'bash', argsPrefix: ['-c'], shell: 'bash' };
  }
  if (isGitBash()) return { executable: findGitBashPath(), argsPrefix: ['-c'], shell: 'bash' };
  const executable = process.env['ComSpec'] || 'cmd.exe';
  return /(?:powershell|pwsh)\.exe$/i.test(executable)
    ? { executable, argsPrefix: ['-NoProfile', '-Command'], shell: 'powershell' }
    : { executable, argsPrefix: ['/d', '/s', '/c'], shell: 'cmd' };
}

function isGitBash(): boolean {
  return (
    /^(?:MINGW|MSYS)/.test(process.env['MSYSTEM'] ?? '') ||
    /msys|cygwin/.test(process.env['TERM'] ?? '')
  );
}

/** Looked for once in the life of the process. */
export function findGitBashPath(): string {
  // The fallback is kept as well: if no candidate can be executed, the bare name `bash` stays the
  // answer, even if `PATH` changes later.
  gitBashPath ??= getGitBashCandidates().find(file => isExecutableFile(file)) ?? 'bash';
  return gitBashPath;
}

let gitBashPath: string | undefined;

function getGitBashCandidates(): string[] {
  // Empty parts, as in `a;;b`, must go: joined with `bash.exe` they would name a file in the
  // current folder.
  const onSearchPath = (process.env['PATH'] ?? '')
    .split(delimiter)
    .filter(Boolean)
    .map(folder => win32.join(folder, 'bash.exe'));
  const programs = 'C:\\Program Files';
  const programs32 = 'C:\\Program Files (x86)';
  return [
    ...onSearchPath,
    `${programs}\\Git\\bin\\bash.exe`,
    `${programs}\\Git\\usr\\bin\\bash.exe`,
    `${programs32}\\Git\\bin\\bash.exe`,
    `${programs32}\\Git\\usr\\bin\\bash.exe`,
    win32.join(process.env['ProgramFiles'] || programs, 'Git\\bin\\bash.exe'),
    win32.join(process.env['ProgramFiles(x86)'] || programs32, 'Git\\bin\\bash.exe'),
  ];
}
