/** The rules of the operating system's own sandbox on macOS. The last one that fits decides. */
import { getHomeDir } from '@tarn-code/core/config/storage/homeFolder';
import type { SandboxMount } from './sandboxMount.ts';

export function buildMacosProfile(
  mounts: readonly SandboxMount[],
  runtimeFolder: string,
  home: string = getHomeDir(),
): string {
  return [
    '(version 1)',
    '(allow default)',
    // What the system starts on request runs outside.
    '(deny lsopen appleevent-send job-creation)',
    '(deny file-write*)',
    `(deny file-read-data (subpath ${quote(home)}))`,
    // Programs look at the folders above their own.
    `(allow file-read-data (subpath ${quote(runtimeFolder)}))`,
    '(allow file-write* (subpath "/private/tmp") (subpath "/private/var/folders"))',
    '(allow file-write* (regex #"^/dev/(tty.*|null|zero|ptmx)$"))',
    ...mounts.flatMap(toRules),
  ].join('\n');
}

function toRules(mount: SandboxMount): string[] {
  if (mount.kind === 'empty') return [`(deny file-read-data (subpath ${quote(mount.to)}))`];
  const place = `(subpath ${quote(mount.from)})`;
  const write = mount.isReadOnly ? 'deny' : 'allow';
  return [`(allow file-read-data ${place})`, `(${write} file-write* ${place})`];
}

function quote(path: string): string {
  return JSON.stringify(path);
}
