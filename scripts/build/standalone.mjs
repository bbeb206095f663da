// Makes a release that needs nothing else on the machine: the built package, a runtime and a command in
// one folder, as an archive, with its line in SHA256SUMS.
//
//   node scripts/build/standalone.mjs <output folder> [target] [runtime] [private key file]
//
// Without a target and a runtime it is for this machine. The key signs SHA256SUMS, so it comes with the
// last archive of a release.
import { execFileSync } from 'node:child_process';
import { createHash, createPrivateKey, sign } from 'node:crypto';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { projectRoot } from './freshness.mjs';

/**
 * Gives the path of the archive.
 *
 * @param {string} outputFolder
 * @param {{ target?: string, runtime?: string, packageFolder?: string }} [options]
 */
export function buildStandalone(
  outputFolder,
  {
    target = getOwnTarget(),
    runtime = process.execPath,
    packageFolder = join(projectRoot, 'build', 'package'),
  } = {},
) {
  mkdirSync(outputFolder, { recursive: true });
  const work = mkdtempSync(join(outputFolder, '.standalone-'));
  try {
    const root = join(work, 'tarn-code');
    writeInstallation(root, target, runtime, packageFolder);
    const isWindows = target.startsWith('win');
    const name = `tarn-${target}${isWindows ? '.zip' : '.tar.gz'}`;
    const archive = join(resolve(outputFolder), name);
    rmSync(archive, { force: true });
    // The tar of Windows makes ZIP archives, too.
    const options = isWindows ? ['-a', '-c', '-f'] : ['-c', '-z', '-f'];
    execFileSync('tar', [...options, archive, '-C', work, 'tarn-code'], { stdio: 'pipe' });
    addChecksum(outputFolder, name);
    return archive;
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
}

/**
 * @param {string} root
 * @param {string} target
 * @param {string} runtime
 * @param {string} packageFolder
 */
export function writeInstallation(root, target, runtime, packageFolder) {
  const isWindows = target.startsWith('win');
  const library = join(root, 'lib');
  const manifest = JSON.parse(readFileSync(join(packageFolder, 'package.json'), 'utf8'));
  const files = [...manifest.files, 'package.json'];
  // The build has left a search program for this machine. Without it searches are slower.
  if (target === getOwnTarget() && existsSync(join(packageFolder, VENDOR))) files.push(VENDOR);
  for (const file of files) {
    cpSync(join(packageFolder, file), join(library, file), { recursive: true });
  }
  writeFileSync(join(library, 'cli.js'), "require('./index.js');\n");
  const runtimePath = join(root, 'node', isWindows ? 'node.exe' : 'bin/node');
  mkdirSync(dirname(runtimePath), { recursive: true });
  cpSync(runtime, runtimePath, { dereference: true });

  const { name } = manifest;
  writeFileSync(join(root, 'manifest.json'), `${JSON.stringify({ name, target }, null, 2)}\n`);
  const command = join(root, 'bin', isWindows ? 'tarn.cmd' : 'tarn');
  mkdirSync(dirname(command));
  writeFileSync(command, isWindows ? WINDOWS_COMMAND : COMMAND, { mode: 0o755 });
}

const VENDOR = join('dist', 'vendor');

function getOwnTarget() {
  return `${process.platform === 'win32' ? 'win' : process.platform}-${process.arch}`;
}

// A link to the command may lie anywhere.
const COMMAND = `#!/bin/sh
file=$0
while [ -L "$file" ]; do
  link=$(readlink "$file")
  case $link in
    /*) file=$link ;;
    *) file=$(dirname "$file")/$link ;;
  esac
done
dir=$(cd "$(dirname "$file")/.." && pwd -P)
exec "$dir/node/bin/node" "$dir/lib/cli.js" "$@"
`;
const WINDOWS_COMMAND = '@"%~dp0..\\node\\node.exe" "%~dp0..\\lib\\cli.js" %*\r\n';

/**
 * @param {string} folder
 * @param {string} name
 */
function addChecksum(folder, name) {
  const file = join(folder, 'SHA256SUMS');
  const lines = existsSync(file) ? readFileSync(file, 'utf8').split('\n') : [];
  const digest = createHash('sha256')
    .update(readFileSync(join(folder, name)))
    .digest('hex');
  const others = lines.filter(line => line !== '' && !line.endsWith(`  ${name}`));
  writeFileSync(file, [...others, `${digest}  ${name}`, ''].join('\n'));
}

/**
 * @param {string} folder
 * @param {string | Buffer} privateKey in PEM form
 */
export function signChecksums(folder, privateKey) {
  const checksums = readFileSync(join(folder, 'SHA256SUMS'));
  const signature = sign(null, checksums, createPrivateKey(privateKey));
  writeFileSync(join(folder, 'SHA256SUMS.sig'), `${signature.toString('base64')}\n`);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const [outputFolder = 'build/release', target, runtime, keyFile] = process.argv.slice(2);
  console.log(buildStandalone(outputFolder, { target, runtime }));
  if (keyFile) signChecksums(outputFolder, readFileSync(keyFile));
}
