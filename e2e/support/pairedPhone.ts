/**
 * Opens a daemon to the local network and shuts it again, as a phone there sees it. Runs in a network of its
 * own, so that nothing reaches a real one. Prints one line with all that was answered.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { WebSocket } from 'ws';

const [program = ''] = process.argv.slice(2);
/**
 * Port 0 lets the system choose a free one, so the address has to be read from what the daemon
 * prints.
 */
const daemon = spawn(process.execPath, [program, 'serve', '--port', '0'], {
  env: { ...process.env, TARN_SERVER_TOKEN: 'abc' },
  stdio: ['ignore', 'pipe', 'inherit'],
});
const [line] = await once(createInterface({ input: daemon.stdout }), 'line');
const desk = /listening on (\S+)/.exec(String(line))?.[1] ?? '';

/**
 * Without a token no `Authorization` header is sent at all.
 */
const ask = (url: string, token?: string, options: RequestInit = {}) =>
  fetch(url, {
    ...options,
    headers: { ...options.headers, ...(token && { Authorization: `Bearer ${token}` }) },
  });
const json = { 'Content-Type': 'application/json' };
const pair = async () => {
  // The target names a foreign host and a query, and `link` in the report shows what the answer
  // made of them.
  const body = JSON.stringify({ target: 'http://evil.example/session/1?a=b' });
  const request = { method: 'POST', headers: json, body };
  return (await (await ask(`${desk}/local-control`, 'abc', request)).json()) as {
    url: string;
    qrText: string;
  };
};

/**
 * Pairs twice, so that the secret of the first link can be tried after a second one was given out.
 */
const first = new URL((await pair()).url);
const { url, qrText } = await pair();
const link = new URL(url);
const phone = link.origin;
/**
 * The secret stands percent-encoded in the fragment, which is not part of an HTTP request.
 */
const secret = decodeURIComponent(link.hash.replace('#token=', ''));
const status = async (answer: Promise<Response>) => (await answer).status;
/**
 * Each entry awaits its answer, so the requests go out one by one. Of the secret only the length
 * is printed.
 */
const report: Record<string, unknown> = {
  link: [link.hostname, link.pathname, link.search, secret.length, qrText.length > 500],
  page: await status(ask(`${phone}/`)),
  withSecret: await status(ask(`${phone}/capabilities`, secret)),
  withOldSecret: await status(ask(`${phone}/capabilities`, first.hash.replace('#token=', ''))),
  withTokenOfDaemon: await status(ask(`${phone}/capabilities`, 'abc')),
  withNothing: await status(ask(`${phone}/capabilities`)),
  secretAtDesk: await status(ask(`${desk}/capabilities`, secret)),
  letsInOthers: await status(ask(`${phone}/local-control`, secret, { method: 'POST' })),
  fromOtherPage: await status(ask(`${phone}/capabilities`, secret, { headers: { Origin: desk } })),
};

/**
 * Protocol names may not contain the `/` and `=` of plain base64, hence `base64url`.
 */
const protocols = ['tarn', `tarn-bearer.${Buffer.from(secret).toString('base64url')}`];
const socket = new WebSocket(`${phone.replace('http', 'ws')}/acp`, protocols, { origin: phone });
await once(socket, 'open');
const initialize = { jsonrpc: '2.0', id: 1, method: 'initialize', params: {} };
const opened = await ask(`${phone}/acp`, secret, {
  method: 'POST',
  headers: json,
  body: JSON.stringify(initialize),
});
/**
 * The stream belongs to the connection that `initialize` has just opened, and names it by the id
 * from that answer.
 */
const stream = await ask(`${phone}/acp`, secret, {
  headers: {
    Accept: 'text/event-stream',
    'Acp-Connection-Id': opened.headers.get('Acp-Connection-Id') ?? '',
  },
});
/**
 * Both waits begin before the network is shut, or the `close` event could pass unnoticed. A stream
 * that breaks off counts as ended too.
 */
const hasEnded = Promise.all([once(socket, 'close'), stream.text().catch(() => 'cut')]);
await ask(`${desk}/local-control`, 'abc', { method: 'DELETE' });
await hasEnded;
// A refused connection is a valid outcome here, just as a status is.
report['afterwards'] = await ask(`${phone}/capabilities`, secret).then(
  answer => answer.status,
  () => 'nobody answers',
);
console.log(JSON.stringify(report));
// The running child would otherwise keep this process alive.
daemon.kill();
