/** Who reaches the daemon by other ways than a route, and what he can do there. */
import { execFileSync } from 'node:child_process';
import { tarnProgram } from '@tarn-code/testkit/projectFolder';
import { expect, test } from 'vitest';
import { buildScript } from './support/runScript.ts';
import { home, useModelAndHome } from './support/scenario.ts';

useModelAndHome({ git: false });

/** A network of its own with one address, as the user's phone would see it. */
const NETWORK = [
  'ip link set lo up',
  'ip link add lan0 type veth peer name lan1',
  'ip address add 192.168.77.1/24 dev lan0',
  'ip link set lan0 up && ip link set lan1 up',
].join(' && ');

const inOwnNetwork = (command: string, ...more: string[]) =>
  execFileSync('unshare', ['-rn', 'sh', '-c', `${NETWORK} && ${command}`, 'sh', ...more], {
    cwd: home.project,
    env: { ...process.env, ...home.env },
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'pipe'],
    timeout: 60_000,
  });

const hasNetworks = () => {
  try {
    execFileSync('unshare', ['-rn', 'sh', '-c', NETWORK], { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
};

test.skipIf(!hasNetworks())('a phone comes in by the code, and is out with one click', () => {
  const script = buildScript('e2e/support/pairedPhone.ts');
  const output = inOwnNetwork('exec "$@"', process.execPath, script, tarnProgram);
  expect(JSON.parse(output)).toEqual({
    link: ['192.168.77.1', '/session/1', '?a=b', 43, true],
    page: 200,
    withSecret: 200,
    withOldSecret: 401,
    withTokenOfDaemon: 401,
    withNothing: 401,
    secretAtDesk: 401,
    letsInOthers: 403,
    fromOtherPage: 403,
    afterwards: 'nobody answers',
  });
});
