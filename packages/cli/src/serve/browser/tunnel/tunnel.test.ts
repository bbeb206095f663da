import { expect, test } from 'vitest';
import {
  buildChromeDevToolsMcpRuntimeConfig,
  formatCdpEndpointHost,
} from './browserAutomationServer.ts';
import { CdpReverseLink } from './cdpReverseLink.ts';
import { CdpTunnelRegistry } from './cdpTunnelRegistry.ts';

test.each([
  [undefined, '127.0.0.1'],
  ['0.0.0.0', '127.0.0.1'],
  ['::', '127.0.0.1'],
  ['[::]', '127.0.0.1'],
  ['[::1]', '[::1]'],
  ['::1', '[::1]'],
  [' localhost ', 'localhost'],
])('a daemon on %s is reached at %s', (host, expected) => {
  expect(formatCdpEndpointHost(host)).toBe(expected);
});

test('without a port or an adapter there is no tool server', () => {
  const lines: string[] = [];
  const build = (port: number, command: string) =>
    buildChromeDevToolsMcpRuntimeConfig(port, '::1', { TARN_BROWSER_MCP_COMMAND: command }, line =>
      lines.push(line),
    );
  expect([build(0, 'x'), build(3.5, 'x'), build(1, ' ')]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
  expect(lines).toEqual([expect.stringContaining('TARN_BROWSER_MCP_COMMAND')]);
  expect(build(1, 'x')).toMatchObject({ command: 'x', args: ['--wsEndpoint', 'ws://[::1]:1/cdp'] });
});

test('the newest offer counts, and only its own client answers for it', () => {
  const lines: string[] = [];
  const gone: string[] = [];
  const registry = new CdpTunnelRegistry(line => lines.push(line));
  const offer = (connectionId: string) =>
    registry.register({
      connectionId,
      send() {},
      routeInbound: () => true,
      onExtensionGone: () => gone.push(connectionId),
    });
  const leaveFirst = offer('first');
  const leaveSecond = offer('second');
  expect([gone, lines]).toEqual([['first'], [expect.stringMatching(/'second'.*'first'/)]]);
  leaveFirst();
  leaveFirst();
  expect(registry.getActive()?.connectionId).toBe('second');
  expect(registry.routeInbound({ type: 'cdp_result' }, 'first')).toBe(false);
  leaveSecond();
  expect([registry.hasActive(), gone]).toEqual([false, ['first', 'first', 'second']]);
});

test('each command ends: by its answer, in time, or with the tab', async () => {
  const sent: object[] = [];
  const lines: string[] = [];
  const detached: string[] = [];
  const link = new CdpReverseLink({
    send: frame => sent.push(frame),
    onEvent() {},
    onDetach: reason => detached.push(reason),
    log: line => lines.push(line),
    commandTimeoutMs: 40,
  });
  const answered = link.sendCommand(1, 'Page.reload', {});
  const silent = link.sendCommand(2, 'Page.crash', {});
  link.handleInbound({ type: 'cdp_result', id: '1', result: {} });
  link.handleInbound({ type: 'cdp_result', id: 1, result: { done: true } });
  expect(await answered).toEqual({ done: true });
  await expect(silent).rejects.toMatchObject({ code: -32000, message: /Page.crash got no answer/ });

  const attach = link.attach();
  link.handleInbound({ type: 'cdp_attached', id: 7 });
  link.handleInbound({ type: 'cdp_detach' });
  await expect(attach).rejects.toEqual({ code: -32000, message: 'tab detached' });
  expect(detached).toEqual(['tab detached']);
  // The next one asks anew.
  const again = link.attach();
  link.handleInbound({ type: 'cdp_attached', id: 2, url: 'https://a', title: 'A' });
  expect(await again).toEqual({ url: 'https://a', title: 'A' });
  expect(lines).toEqual([
    '/cdp dropped cdp_result with non-numeric id',
    '/cdp dropped unexpected cdp_attached (id=7)',
  ]);
  const late = link.sendCommand(3, 'Page.reload', {});
  link.dispose();
  await expect(late).rejects.toMatchObject({ message: 'CDP reverse link closed' });
  await expect(link.attach()).rejects.toMatchObject({ code: -32000 });
});
