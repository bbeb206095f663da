/*
 * Takes the companion program through download, unpacking, signature check and start, and then
 * checks how setup requests are parsed. Loopback HTTP servers take the place of the release
 * sources, and shell scripts that of the macOS tools, so the signing rules can be tried with plain
 * folders. A bundle built by `makeApp` carries its own answers: its `signature` file is what
 * `codesign` reports, and a file named `changed` makes the verification fail. `beforeEach` sets
 * `tools` and `appPath` anew, and the later tests hand those tools to the code they try.
 */
import { createHash } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { inspectApp, installApp } from './appBundle.ts';
import { HostInstaller } from './hostInstaller.ts';
import { downloadLiveHostRelease, parseLiveHostReleaseManifest } from './hostRelease.ts';
import { parseUpdate } from './setupRequests.ts';

const home = useTestHome();
const ARCHIVE = Buffer.from('an archive');
const sha256 = createHash('sha256').update(ARCHIVE).digest('hex');
/**
 * Size and digest come from ARCHIVE itself, so the manifest describes exactly the ten bytes that a
 * working source sends.
 */
const asset = (name: string) => ({ name, size: ARCHIVE.length, sha256 });
const MANIFEST = {
  schemaVersion: 1,
  version: '1.2.3',
  protocolVersion: 1,
  bundleId: 'code.tarn.live-host',
  assets: {
    arm64: asset('Tarn-Live-Host-arm64.zip'),
    x64: asset('Tarn-Live-Host-x64.zip'),
  },
};

/** `archive`: what is sent in place of the right one. */
async function startSource(
  label: string,
  status: number,
  archive: Buffer = ARCHIVE,
  isCut = false,
) {
  // The manifest goes out with `status` but always has the full body, so a 404 must be noticed by
  // its status. The cut case sends three of the ten bytes and destroys the response only once they
  // are written.
  const server: Server = createServer(({ url = '' }, response) => {
    if (url.endsWith('manifest.json')) response.writeHead(status).end(JSON.stringify(MANIFEST));
    else if (isCut) response.write(archive.subarray(0, 3), () => response.destroy());
    else response.end(archive);
  });
  // Port 0 lets the system pick a free port, which `address()` knows only after listening has
  // begun. Two sources can therefore run side by side.
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  return { label, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

// Each row fails at another point: 404 at the manifest, `no archive` at the digest alone because
// it also has ten bytes, the third by its 19 bytes, and the last by ending after three.
test.each<[string, number, Buffer | undefined, boolean]>([
  ['is down', 404, undefined, false],
  ['sends another file', 200, Buffer.from('no archive'), false],
  ['sends more than it says', 200, Buffer.from('an archive and more'), false],
  ['breaks off', 200, undefined, true],
])('when the first source %s, the program comes from the second', async (_name, ...first) => {
  const file = join(home.home, 'app.zip');
  const broken = await startSource('Kelvo', ...first);
  const sources = [broken, await startSource('GitHub', 200)];
  await downloadLiveHostRelease('arm64', file, () => {}, sources);
  expect(readFileSync(file)).toEqual(ARCHIVE);
  // The destination still holds the good archive of the first download. Two failures must remove
  // that as well, and the message must give a reason for each source, here the same label twice.
  const download = downloadLiveHostRelease('x64', file, () => {}, [broken, broken]);
  await expect(download).rejects.toThrow(/^Tarn Live Host download failed. Kelvo: .* Kelvo: /);
  expect(existsSync(file)).toBe(false);
});

// Each row spoils one thing in a valid manifest. The version matters because it becomes part of
// the download address, where `../..` would lead elsewhere. The expected text is the beginning
// that the parser's different messages share.
test.each([
  { ...MANIFEST, bundleId: 'x' },
  { ...MANIFEST, version: '../..' },
  { ...MANIFEST, assets: { arm64: MANIFEST.assets.arm64 } },
  { ...MANIFEST, assets: { ...MANIFEST.assets, x64: { ...MANIFEST.assets.x64, size: 0 } } },
])('a manifest that fits only in part is refused, %#', manifest => {
  expect(() => parseLiveHostReleaseManifest(manifest)).toThrow('Live Host manifest');
});

const IDENTITY = 'Developer ID Application: Tarn (ABCDE12345)';
const SIGNED = `Authority=${IDENTITY}\nAuthority=Apple Root CA\nTeamIdentifier=ABCDE12345`;
let appPath: string;
let tools: Record<'codesign' | 'spctl' | 'plutil' | 'ditto' | 'open', string>;

/** Programs of these names stand in for those of macOS: the bundle itself says what they answer. */
beforeEach(() => {
  const folder = join(home.home, 'tools');
  // Without `recursive` this throws when the folder exists, so the tests rely on a fresh home each
  // time.
  mkdirSync(folder);
  const write = (name: string, script: string) => {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`);
    chmodSync(join(folder, name), 0o755);
    return join(folder, name);
  };
  // The scripts find the path by its position: third argument for `codesign -dv` and `ditto`,
  // fifth for the verification and `plutil`. Changing the order of arguments in the calls means
  // changing it here. The signature goes to stderr, where the caller has to read it.
  tools = {
    codesign: write(
      'codesign',
      'if [ "$1" = -dv ]; then cat "$3/signature" >&2; else ! [ -e "$5/changed" ]; fi',
    ),
    spctl: write('spctl', 'exit 0'),
    plutil: write('plutil', 'cat "$5"'),
    ditto: write('ditto', 'cp -R "$3"/. "$4"'),
    open: write('open', 'exit 0'),
  };
  appPath = join(home.home, 'Tarn Live Host.app');
});

function makeApp(folder: string, signature = SIGNED, version = '1.2.3'): string {
  const app = join(folder, 'Tarn Live Host.app');
  mkdirSync(join(app, 'Contents'), { recursive: true });
  // Written as JSON although it is named a plist, since the `plutil` script only prints the file
  // in place of converting it.
  const info = { CFBundleIdentifier: 'code.tarn.live-host', CFBundleShortVersionString: version };
  writeFileSync(join(app, 'Contents', 'Info.plist'), JSON.stringify(info));
  writeFileSync(join(app, 'signature'), signature);
  return app;
}

test('only a program that the maker has signed is started, and only as it was signed', async () => {
  const app = makeApp(home.home);
  const checks = { identity: IDENTITY, tools };
  expect(await inspectApp(app, checks)).toEqual({ version: '1.2.3' });
  await expect(inspectApp(app, { tools, identity: undefined })).rejects.toThrow('signing identity');
  // The right identity appears here in the middle of a line, as part of a path. Only a line that
  // begins with `Authority=` may count, or a folder name could pass for a signature.
  writeFileSync(join(app, 'signature'), `Executable=/x/Authority=${IDENTITY}\n`);
  await expect(inspectApp(app, checks)).rejects.toThrow('signing identity');
  writeFileSync(join(app, 'signature'), SIGNED);
  // The signature text is right again, so it is the verification of the contents that has to fail
  // now.
  writeFileSync(join(app, 'changed'), '');
  await expect(inspectApp(app, checks)).rejects.toThrow();
  const link = join(home.home, 'link.app');
  symlinkSync(app, link);
  await expect(inspectApp(link, checks)).rejects.toThrow('not a regular app bundle');
});

test('an archive that is not in order leaves the program that is there', async () => {
  const archive = join(home.home, 'archive');
  const checks = { identity: IDENTITY, tools };
  const app = makeApp(archive);
  // A link that stays inside the bundle is allowed and must survive the installation as an entry.
  // The second install then has to replace a program that is already there.
  symlinkSync('Contents', join(app, 'Current'));
  await installApp(archive, appPath, '1.2.3', checks);
  await installApp(archive, appPath, '1.2.3', checks);
  expect(readdirSync(appPath)).toContain('Current');

  await expect(installApp(archive, appPath, '1.2.4', checks)).rejects.toThrow('not 1.2.4');
  // Seen from `Contents`, two steps up is the folder that holds the bundle, so the target lies
  // outside it.
  symlinkSync('../../outside', join(app, 'Contents', 'link'));
  await expect(installApp(archive, appPath, '1.2.3', checks)).rejects.toThrow('leads out');
  expect(await inspectApp(appPath, checks)).toEqual({ version: '1.2.3' });
  // The failed attempts must also clear away their temporary folders, which are looked for beside
  // the installed program.
  expect(readdirSync(home.home).filter(name => name.startsWith('.install'))).toEqual([]);
});

test('the program is fetched once, started, and offered anew when others have changed it', async () => {
  const source = await startSource('Kelvo', 200);
  // The archive is no archive: unpacking it gives the program of the maker.
  makeApp(join(home.home, 'unpacked'));
  writeFileSync(tools.ditto, `#!/bin/sh\ncp -R '${join(home.home, 'unpacked')}'/. "$4"\n`);
  writeFileSync(tools.open, `#!/bin/sh\necho "$1" >> '${join(home.home, 'opened')}'\n`);
  const options = { platform: 'darwin', sources: [source], identity: IDENTITY, tools } as const;
  expect(() => new HostInstaller({ platform: 'linux' }).begin()).toThrow('made for macOS');
  const installer = new HostInstaller(options);
  expect(await installer.getStatus()).toEqual({ state: 'missing' });
  await expect(installer.launch()).rejects.toThrow('Tarn Live Host is not installed.');
  installer.begin();
  installer.begin();
  const installed = { state: 'installed', version: '1.2.3' };
  // `begin` returns nothing to wait for, so the test asks for the status until the work is done.
  await expect.poll(() => installer.getStatus()).toEqual(installed);
  await installer.launch();
  const opened = () => readFileSync(join(home.home, 'opened'), 'utf8').trim().split('\n');
  expect(opened()).toEqual([expect.stringMatching(/live-host.Tarn Live Host\.app$/)]);
  // The start must inspect the bundle again and not rely on the remembered `installed`. The log
  // keeps its single line, and the next status finds no acceptable program.
  writeFileSync(join(opened()[0] ?? '', 'changed'), '');
  await expect(installer.launch()).rejects.toMatchObject({ code: 'live_host_not_launched' });
  expect(opened()).toHaveLength(1);
  expect(await installer.getStatus()).toEqual({ state: 'missing' });
  installer.begin();
  await expect.poll(() => installer.getStatus()).toEqual(installed);
});

// Unknown names are ignored, so `{ other: 1 }` counts as empty. The shortcut is one character over
// the limit of 128, and a key of blanks is no key.
test.each([
  [{}, 'empty_live_setup_update'],
  [{ other: 1 }, 'empty_live_setup_update'],
  [{ enabled: 'yes' }, 'invalid_live_enabled'],
  [{ shortcut: 'x'.repeat(129) }, 'invalid_live_shortcut'],
  [{ apiKey: 'sk' }, 'invalid_live_api_key'],
  [{ apiKey: { operation: 'replace', value: ' ' } }, 'invalid_live_api_key'],
])('the update %j is refused', (body, code) => {
  expect(() => parseUpdate(body)).toThrow(expect.objectContaining({ code, status: 400 }));
});
