/** Skills that a client installs from the web. */
import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import { dirname, join } from 'node:path';
import { gzipSync } from 'node:zlib';
import type { AcpTestClient } from '@tarn-code/testkit/acp/acpClient';
import { startConnectProxy } from '@tarn-code/testkit/network/startConnectProxy';
import { startTlsServer } from '@tarn-code/testkit/network/startTlsServer';
import { expect, test } from 'vitest';
import { useAcpScene } from './support/acpClients.ts';

const scene = useAcpScene();
const skill = (name: string, text = 'Look at the moon.') =>
  `---\nname: ${name}\ndescription: Knows tides\n---\n${text}`;
const SOURCE = 'https://github.com/o/r/blob/main/skills/tides/SKILL.md';

interface Web {
  client: AcpTestClient;
  /** Hosts that the agent wanted to reach. */
  hosts: readonly string[];
  install(fields: object): Promise<{ installedPath: string }>;
}

/** All hosts lead to one server here. */
async function withWeb(answer: RequestListener, run: (web: Web) => Promise<void>): Promise<void> {
  const server = await startTlsServer(answer);
  // The proxy leads each tunnel to the local server and keeps the host that was asked for. The
  // answering function tells the hosts apart by their header.
  const proxy = await startConnectProxy(server.port);
  try {
    // The local server cannot show a certificate for the real hosts, so the agent is told not to
    // check it.
    const env = { HTTPS_PROXY: proxy.url, NODE_TLS_REJECT_UNAUTHORIZED: '0' };
    const client = await scene.connect({ env });
    const install = (fields: object) =>
      client.request<{ installedPath: string }>('tarn/settings/skills/install', {
        skill: { slug: 'tides', sourceUrl: SOURCE, ...fields },
      });
    await run({ client, hosts: proxy.tunnels, install });
  } finally {
    await proxy.close();
    await server.close();
  }
}

test('a skill is installed from the web as a whole, or not at all', async () => {
  const { home } = scene;
  const raw = 'https://raw.githubusercontent.com/o/r/main';
  const file = (name: string, address = `${raw}/${name}`) => ({
    type: 'file',
    name,
    download_url: address,
  });
  // Both variables are read anew at each request, so the cases below can change what the web
  // holds. While one is undefined, its host answers 403 or 404.
  let listing: object[] | undefined = [file('SKILL.md'), file('table.csv')];
  let archive: Buffer | undefined;
  const answer: RequestListener = ({ url = '', headers }, response) => {
    if (headers.host === 'api.github.com') {
      response.writeHead(listing ? 200 : 403).end(JSON.stringify(listing));
    } else if (url.endsWith('SKILL.md')) response.end(skill('tides'));
    else if (url.endsWith('away')) response.writeHead(302, { location: 'https://10.0.0.1/' }).end();
    else if (headers.host === 'codeload.github.com') {
      response.writeHead(archive ? 200 : 404).end(archive);
    } else response.end('1,2');
  };
  await withWeb(answer, async ({ client, hosts, install }) => {
    const { installedPath } = await install({});
    const folder = dirname(installedPath);
    expect(readdirSync(folder).sort()).toEqual(['SKILL.md', 'table.csv']);
    for (const [fields, files, message] of [
      [{ slug: '../../x' }, [], 'name of a skill'],
      [{ sourceUrl: 'https://evil.test/SKILL.md' }, [], 'not allowed'],
      [{ slug: 'waves' }, [file('SKILL.md')], 'waves'],
      [{}, [file('SKILL.md'), file('../../x')], 'Invalid skill file path'],
      [{}, [file('SKILL.md'), file('b', `${raw}/away`)], /archive/],
    ] as const) {
      listing = [...files];
      await expect(install(fields)).rejects.toThrow(message);
    }
    // After five failures the first installation must stand as it was, with nothing beside it.
    expect(readdirSync(dirname(folder))).toEqual(['tides']);
    expect(readFileSync(join(folder, 'table.csv'), 'utf8')).toBe('1,2');
    // The forbidden hosts must not even be contacted; an error after the connection would not be
    // enough.
    expect(hosts.filter(host => /evil|10\.0/.test(host))).toEqual([]);

    // Without a listing, the agent has to take the skill from the archive of the whole repository.
    listing = undefined;
    home.write('r-main/skills/tides/SKILL.md', skill('tides'));
    home.write('r-main/skills/tides/moon/phases.md', 'New');
    home.write('r-main/skills/waves/SKILL.md', skill('waves'));
    archive = execFileSync('tar', ['-czf', '-', 'r-main'], { cwd: home.project });
    await install({});
    // The table from the first installation is gone, because the new files replace the folder
    // rather than being added to it. The other skill in the archive is not installed.
    expect(readdirSync(folder, { recursive: true }).sort()).toEqual([
      'SKILL.md',
      'moon',
      join('moon', 'phases.md'),
    ]);

    const named = { skill: { slug: 'tides' } };
    await client.request('tarn/settings/skills/set_enabled', {
      skill: { slug: 'tides', enabled: false },
    });
    expect(readFileSync(installedPath, 'utf8')).toMatch(/disable|enabled/);
    const { skills } = await client.request('tarn/status/workspace/skills');
    expect(skills).toContainEqual(
      expect.objectContaining({ name: 'tides', level: 'user', modelInvocable: false }),
    );
    // The folder has a different name on purpose: the skill is found by the name in its file.
    home.write('.tarn/skills/any-folder/SKILL.md', skill('waves'));
    await client.request('tarn/settings/skills/set_enabled', {
      cwd: home.project,
      skill: { slug: 'waves', scope: 'project', enabled: false },
    });
    expect(home.read('.tarn/skills/any-folder/SKILL.md')).toContain(
      'disable-model-invocation: true',
    );
    await client.request('tarn/settings/skills/delete', named);
    expect(existsSync(folder)).toBe(false);
    // The name "../../x" climbs two folders up, so a stray file would show here.
    expect(readdirSync(home.home)).not.toContain('x');
  });
});

/**
 * The test reads /proc and uses prlimit, which are there on Linux only.
 */
const onLinux = test.runIf(process.platform === 'linux');
onLinux('an archive that is a bomb costs nothing, and a full disk no skill', async () => {
  const { home } = scene;
  home.write('r-main/skills/tides/SKILL.md', skill('tides'));
  const tar = execFileSync('tar', ['-cf', '-', 'r-main'], { cwd: home.project });
  // Only the first 512 bytes are kept, the tar header that announces a file of 1 GiB.
  const makeHeader = 'truncate -s 1G zeros; tar -cf - zeros | head -c 512';
  const header = execFileSync('sh', ['-c', makeHeader], { cwd: home.project });
  // 2 ** 26 bytes are 64 MiB, and 16 of them make the announced 1 GiB. Gzip parts in a row unpack
  // as one stream, so a small download becomes one huge file.
  const zeros = gzipSync(Buffer.alloc(2 ** 26));
  let archive = Buffer.concat([gzipSync(header), ...Array.from({ length: 16 }, () => zeros)]);
  let text = skill('tides');
  const answer: RequestListener = ({ url = '', headers }, response) => {
    if (headers.host === 'api.github.com') response.writeHead(403).end();
    else if (headers.host === 'codeload.github.com') response.end(archive);
    else if (url === '/o/r/main/README.md') response.end(text);
    else response.writeHead(404).end();
  };
  await withWeb(answer, async ({ client, install }) => {
    // VmHWM is the highest memory use so far and does not fall again, so even a short peak is
    // caught.
    const memory = () =>
      Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${client.child.pid}/status`, 'utf8'))?.[1]);
    // This request names no skill and its outcome is ignored. What a first request costs in memory
    // is thus already part of `before`.
    await client.request('tarn/settings/skills/install', {}).catch(() => {});
    const before = memory();
    await expect(install({})).rejects.toThrow('unpacks to more than');
    // In kilobytes.
    expect(memory() - before).toBeLessThan(100_000);
    archive = gzipSync(tar);
    const { installedPath } = await install({});
    const sourceUrl = 'https://github.com/o/r/blob/main/README.md';
    await install({ sourceUrl });
    const folder = dirname(dirname(installedPath));

    // From here on the running agent can write no file beyond 8,192 bytes. The new text has more
    // than 9,000, so writing fails midway, much as on a full disk.
    execFileSync('prlimit', ['--pid', `${client.child.pid}`, '--fsize=8192']);
    text = skill('tides', 'x'.repeat(9_000));
    await expect(install({ sourceUrl })).rejects.toThrow('EFBIG');
    // The failed attempt must leave no half-made folder behind, and the old skill must still be
    // complete.
    expect(readdirSync(folder)).toEqual(['tides']);
    expect(readFileSync(installedPath, 'utf8')).toBe(skill('tides'));
  });
});
