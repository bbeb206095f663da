// Stands in for `podman` where no containers can be started: node containerTool.mjs <arguments...>
// It carries out `run` in a namespace of its own, with the system's programs, exactly the mounts and
// variables that it is given, and nothing else of the machine.
import { spawn } from 'node:child_process';
import { existsSync, lstatSync, readlinkSync } from 'node:fs';

const FLAGS = new Set(['--rm', '--init', '--interactive', '--tty']);

const [command, ...options] = process.argv.slice(2);
if (command === 'run') run(options);
else console.log(command === 'version' ? 'Version: 5.0.0' : 'sha256:0123');

/** @param {string[]} options */
function run(options) {
  /** @type {Record<string, string | undefined>} */
  const env = { PATH: process.env.PATH };
  /** @type {Record<string, string>[]} */
  const mounts = [];
  let folder = '/';
  let index = 0;
  for (; options[index]?.startsWith('--'); index++) {
    const option = options[index] ?? '';
    if (FLAGS.has(option) || option.includes('=')) continue;
    index += 1;
    const value = options[index] ?? '';
    if (option === '--workdir') folder = value;
    if (option === '--tmpfs') mounts.push({ type: 'tmpfs', target: value.split(':')[0] ?? '' });
    if (option === '--mount') {
      mounts.push(Object.fromEntries(value.split(',').map(field => field.split('='))));
    }
    if (option === '--env') {
      const [name = '', ...rest] = value.split('=');
      env[name] = rest.length > 0 ? rest.join('=') : process.env[name];
    }
  }
  const [, ...program] = options.slice(index);
  const script = buildScript(mounts, folder);
  const variables = Object.entries(env).map(([name, value]) => `${name}=${value}`);
  const child = spawn(
    'unshare',
    ['--user', '--map-root-user', '--mount', 'sh', '-c', script, 'sh', ...variables, ...program],
    { stdio: 'inherit' },
  );
  for (const signal of /** @type {const} */ (['SIGINT', 'SIGTERM', 'SIGHUP'])) {
    process.on(signal, () => child.kill(signal));
  }
  child.on('exit', (code, signal) => process.exit(signal ? 130 : (code ?? 1)));
}

/**
 * Every step ends in an `exec`, so that signals reach the program itself.
 *
 * @param {Record<string, string>[]} mounts
 * @param {string} folder
 */
function buildScript(mounts, folder) {
  const lines = ['set -e', 'root=$(mktemp -d)', 'mount -t tmpfs none "$root"', 'cd /'];
  for (const name of ['usr', 'bin', 'sbin', 'lib', 'lib64', 'etc', 'dev', 'proc']) {
    if (!existsSync(`/${name}`)) continue;
    if (lstatSync(`/${name}`).isSymbolicLink()) {
      lines.push(`ln -s ${quote(readlinkSync(`/${name}`))} "$root/${name}"`);
    } else lines.push(`mkdir "$root/${name}"`, `mount --rbind /${name} "$root/${name}"`);
  }
  lines.push('mkdir -m 1777 "$root/tmp"');
  // Deeper places lie on top, whatever the order in which they were given.
  const depth = (/** @type {Record<string, string>} */ { target = '' }) => target.split('/').length;
  for (const mount of mounts.toSorted((a, b) => depth(a) - depth(b))) {
    const { type, source = '', target = '' } = mount;
    const place = `"$root"${quote(target)}`;
    if (type === 'tmpfs') {
      // Like the real one, it fills the new file system with what lay there before.
      const copy = '"$root/tmp/before"';
      lines.push(`mkdir -p ${place}`, `cp -a ${place} ${copy}`, `mount -t tmpfs none ${place}`);
      lines.push(`cp -a ${copy}/. ${place}`, `rm -r ${copy}`);
      continue;
    }
    if (lstatSync(source).isDirectory()) lines.push(`mkdir -p ${place}`);
    else lines.push(`mkdir -p "$(dirname ${place})"`, `[ -e ${place} ] || : > ${place}`);
    lines.push(`mount --bind ${quote(source)} ${place}`);
    if (!('readonly' in mount)) continue;
    // A mount keeps the limits of the one that it comes from.
    const change = `mount -o remount,bind,ro`;
    lines.push(`${change} ${place} 2>/dev/null || ${change},nosuid,nodev ${place}`);
  }
  const enter = `cd ${quote(folder)} && exec env -i "$@"`;
  lines.push(`exec chroot "$root" sh -c ${quote(enter)} sh "$@"`);
  return lines.join('\n');
}

/** @param {string} text */
function quote(text) {
  return `'${text.replaceAll("'", "'\\''")}'`;
}
