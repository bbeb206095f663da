import {
  createReadStream,
  createWriteStream,
  existsSync,
  mkdirSync,
  mkdtempSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createBrotliDecompress } from 'node:zlib';
import { extract } from 'tar';
import { projectFolder } from '../projectFolder.ts';

/** The browser of the tests is built for one platform. Tests that need it are left out on others. */
export const hasBrowser = process.platform === 'linux' && process.arch === 'x64';

/**
 * Unpacks a real browser with its libraries and fonts, so that the machine needs none. It is done once,
 * and gives a program that is started as any other browser.
 */
export async function installBrowser(): Promise<string> {
  const folder = join(projectFolder, 'build', 'browser');
  const program = join(folder, 'browser');
  if (existsSync(program)) return program;

  mkdirSync(dirname(folder), { recursive: true });
  const work = mkdtempSync(`${folder}-`);
  const library = dirname(createRequire(import.meta.url).resolve('@sparticuz/chromium'));
  const unpack = (name: string, target: NodeJS.WritableStream) =>
    pipeline(
      createReadStream(join(library, '..', '..', 'bin', name)),
      createBrotliDecompress(),
      target,
    );
  await Promise.all([
    unpack('chromium.br', createWriteStream(join(work, 'chromium'), { mode: 0o755 })),
    unpack('al2023.tar.br', extract({ cwd: work })),
    unpack('fonts.tar.br', extract({ cwd: work })),
  ]);
  writeFileSync(join(work, 'fonts.conf'), describeFonts(folder));
  writeFileSync(join(work, 'browser'), START, { mode: 0o755 });
  try {
    renameSync(work, folder);
  } catch {
    // Another test file was faster.
    rmSync(work, { recursive: true, force: true });
  }
  return program;
}

// Containers mostly allow no sandbox. A program that runs as root has to know that itself.
const START = `#!/bin/sh
folder=$(dirname "$0")
export LD_LIBRARY_PATH="$folder/lib" FONTCONFIG_FILE="$folder/fonts.conf"
[ "$(id -u)" = 0 ] || set -- --no-sandbox "$@"
exec "$folder/chromium" "$@"
`;

function describeFonts(folder: string): string {
  return `<?xml version="1.0"?>
<!DOCTYPE fontconfig SYSTEM "fonts.dtd">
<fontconfig><dir>${folder}/fonts</dir><cachedir>${folder}/cache</cachedir></fontconfig>
`;
}
