/**
 * The rules of the operating system's own sandbox on macOS. The last one that fits decides. They are
 * compared with real paths, so one for a link would hold nothing back.
 */
import { dirname, join } from 'node:path';
import { getHomeDir } from '@tarn-code/core/config/storage/homeFolder';
import { realpathNearestExisting } from '@tarn-code/core/utils/paths/symlinks';
import { getDepth, type SandboxMount } from './sandboxMount.ts';

export function buildMacosProfile(
  mounts: readonly SandboxMount[],
  runtime: string = process.execPath,
  home: string = getHomeDir(),
): string {
  const places = mounts
    .map(mount => {
      const path = realpathNearestExisting(mount.kind === 'empty' ? mount.to : mount.from);
      return { kind: mount.kind, path, isReadOnly: mount.kind === 'empty' || mount.isReadOnly };
    })
    .toSorted((first, second) => getDepth(first.path) - getDepth(second.path));
  const runtimeFolder = dirname(realpathNearestExisting(runtime));
  return [
    '(version 1)',
    '(allow default)',
    // What the system starts on request runs outside, and so does what listens at a socket.
    '(deny lsopen appleevent-send job-creation)',
    '(deny network-outbound (subpath "/"))',
    '(allow network-outbound (literal "/private/var/run/mDNSResponder"))',
    '(deny file-write*)',
    // A second name in the project would open a file that is closed under its first one.
    "(if (defined? 'file-link) (deny file-link))",
    `(deny file-read-data ${within(realpathNearestExisting(home))})`,
    // Programs look at the folders above their own. The one above may be the user's home.
    `(allow file-read-data ${within(runtimeFolder)} ${within(join(dirname(runtimeFolder), 'lib'))})`,
    '(allow file-write* (subpath "/private/tmp") (subpath "/private/var/folders"))',
    '(allow file-write* (regex #"^/dev/(tty.*|null|zero|ptmx)$"))',
    ...places.flatMap(({ kind, path, isReadOnly }) => [
      `(${kind === 'empty' ? 'deny' : 'allow'} file-read-data ${within(path)})`,
      `(${isReadOnly ? 'deny' : 'allow'} file-write* ${within(path)})`,
    ]),
    // With a folder around it, what is closed could be moved away, and something else put there.
    ...listParents(places.filter(place => place.isReadOnly).map(({ path }) => path)).map(
      path => `(deny file-write-unlink (literal ${JSON.stringify(path)}))`,
    ),
  ].join('\n');
}

function listParents(paths: readonly string[]): string[] {
  const parents = new Set<string>();
  for (const path of paths) {
    for (let parent = dirname(path); parent !== dirname(parent); parent = dirname(parent)) {
      parents.add(parent);
    }
  }
  return [...parents];
}

function within(path: string): string {
  return `(subpath ${JSON.stringify(path)})`;
}
