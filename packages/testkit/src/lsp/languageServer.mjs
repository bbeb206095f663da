// A language server that does what its only argument says. Each line with the word "bad" is an error.
// See languageServer.ts for what it can be told.
import { appendFileSync } from 'node:fs';
import { createServer } from 'node:net';

/** @typedef {{ id?: number, method?: string, params?: any, result?: unknown, error?: object }} Message */

/** @type {import('./languageServer.ts').ServerBehaviour} */
const behaviour = JSON.parse(process.argv[2] ?? '{}');

/** @type {Map<string, string>} */
const documents = new Map();
/** @type {(message: Message) => void} */
let send = () => {};
let isLoading = false;

// A handler, even an empty one, replaces the default action of SIGTERM, which would end the
// process.
if (behaviour.ignoresEnd) process.on('SIGTERM', () => {});
record({ started: process.pid });

if (behaviour.port === undefined && behaviour.path === undefined) {
  serve(process.stdin, process.stdout);
  // Once the input has closed, nothing else would keep the process running; the timer does.
  if (behaviour.ignoresEnd) setInterval(() => {}, 1_000);
} else {
  // Each connection sets `send` anew, so messages go to the latest one, while the open documents
  // are shared between connections.
  const server = createServer(socket => serve(socket, socket));
  setTimeout(
    () => server.listen(behaviour.path ?? { port: behaviour.port, host: '127.0.0.1' }),
    behaviour.listensAfterMs ?? 0,
  );
}

/**
 * @param {NodeJS.ReadableStream} input
 * @param {NodeJS.WritableStream} output
 */
function serve(input, output) {
  send = message => {
    // The header counts bytes, not characters: an "é" is one character but two bytes, so the
    // length comes from the buffer.
    const body = Buffer.from(JSON.stringify({ jsonrpc: '2.0', ...message }));
    output.write(`Content-Length: ${body.length}\r\n\r\n`);
    output.write(body);
  };
  let rest = Buffer.alloc(0);
  input.on('data', chunk => {
    // A chunk may hold part of a message or several, so the remainder is kept and the loop takes
    // out whole messages until one is incomplete. With `Content-Length: 20` the blank line begins
    // at byte 18, and 18 + 4 + 20 = 42 bytes must be there.
    rest = Buffer.concat([rest, Buffer.from(chunk)]);
    for (;;) {
      const end = rest.indexOf('\r\n\r\n');
      if (end < 0) return;
      const length = Number(/Content-Length: (\d+)/i.exec(rest.subarray(0, end).toString())?.[1]);
      if (rest.length < end + 4 + length) return;
      const message = JSON.parse(rest.subarray(end + 4, end + 4 + length).toString());
      rest = rest.subarray(end + 4 + length);
      receive(message);
    }
  });
}

/** @param {Message} message */
function receive({ id, method, params, result }) {
  record({ method, params, result });
  // Without a method it is the client's answer to a request from `says`; the log entry is all that
  // comes of it.
  if (method === undefined) return;
  if (behaviour.crashesOn === method) {
    process.stderr.write(`can't do ${method}\n`);
    process.exit(3);
  }
  if (behaviour.hangsOn === method) return;
  follow(method, params);
  if (id === undefined) return;
  // Counts down with each refusal: with 2, the first two requests after `initialize` fail and the
  // third is answered. A refused request does not start the loading.
  if (behaviour.overtakenTimes && method !== 'initialize') {
    behaviour.overtakenTimes -= 1;
    send({ id, error: { code: -32801, message: 'content modified' } });
    return;
  }
  if (method !== 'initialize') load();
  // Chosen before the delay, so a question that comes during loading gets null even if loading
  // ends before the answer is sent. The question that starts the loading gets null too.
  const answer = isLoading ? null : (behaviour.answers?.[method] ?? answerTo(method, params));
  setTimeout(() => send({ id, result: answer }), behaviour.answersAfterMs ?? 0);
}

function load() {
  if (behaviour.loadsMs === undefined) return;
  const report = (/** @type {string} */ kind) =>
    send({ method: '$/progress', params: { token: 'load', value: { kind, title: 'Loading' } } });
  isLoading = true;
  report('begin');
  setTimeout(() => {
    isLoading = false;
    report('end');
  }, behaviour.loadsMs);
  // Makes loading happen once; the timer above has already taken its delay.
  behaviour.loadsMs = undefined;
}

/**
 * @param {string} method
 * @param {any} params
 */
function answerTo(method, params) {
  switch (method) {
    case 'initialize':
      // 1 asks for the full text with each change, which is why `follow` takes the first change as
      // the whole document.
      return { capabilities: { textDocumentSync: 1, ...behaviour.capabilities } };
    case 'textDocument/diagnostic':
      return { kind: 'full', items: findErrors(params.textDocument.uri) };
    default:
      return null;
  }
}

/**
 * @param {string} method
 * @param {any} params
 */
function follow(method, params) {
  if (method === 'initialized') for (const message of behaviour.says ?? []) send(message);
  if (method === 'exit' && !behaviour.ignoresEnd) process.exit(0);
  const { uri, text } = params?.textDocument ?? {};
  if (method === 'textDocument/didOpen') documents.set(uri, text);
  else if (method === 'textDocument/didChange') documents.set(uri, params.contentChanges[0].text);
  else if (method === 'textDocument/didClose') documents.delete(uri);
  else if (method !== 'workspace/didChangeWatchedFiles') return;
  if (behaviour.publishesAfterMs === undefined) return;
  // Texts are read when the timer fires, so the errors are those of the latest text, and a
  // document closed meanwhile is left out.
  setTimeout(() => {
    for (const each of documents.keys()) {
      const diagnostics = findErrors(each);
      send({ method: 'textDocument/publishDiagnostics', params: { uri: each, diagnostics } });
    }
  }, behaviour.publishesAfterMs);
}

/** @param {string} uri */
function findErrors(uri) {
  const lines = (documents.get(uri) ?? '').split('\n');
  return lines.flatMap((text, line) => {
    const character = text.indexOf('bad');
    if (character < 0) return [];
    const range = { start: { line, character }, end: { line, character: character + 3 } };
    return [{ range, severity: 1, message: `bad in line ${line + 1}` }];
  });
}

/** @param {object} entry */
function record(entry) {
  // Writes synchronously, so that the entry is in the file before a crash or exit that follows.
  if (behaviour.log) appendFileSync(behaviour.log, `${JSON.stringify(entry)}\n`);
}
