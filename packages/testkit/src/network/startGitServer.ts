/*
 * Bridges HTTP to git's own backend, which speaks CGI. Each request starts a process of its own:
 * the request line and some headers go in as environment variables, the body goes to its standard
 * input, and its output is collected whole before it is split into headers and body for the
 * response. The server keeps no state of its own between requests.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { join } from 'node:path';

export interface GitServer {
  /** The address of the repository in a folder below the root. */
  getAddress(folder: string): string;
  close(): Promise<void>;
}

/** Serves the repositories below a folder over HTTP, by git's own program for that. */
export async function startGitServer(root: string): Promise<GitServer> {
  // The backend lies in git's folder of subprograms, which is usually not on the PATH, so git is
  // asked for it. The output ends in a newline that has to go.
  const backend = join(
    execFileSync('git', ['--exec-path'], { encoding: 'utf8' }).trim(),
    'git-http-backend',
  );
  const server = createServer((request, response) => {
    // The request holds only a path, and URL needs a base to parse it; the host is not used.
    const { pathname, search } = new URL(request.url ?? '/', 'http://localhost');
    const child = spawn(backend, {
      env: {
        ...process.env,
        GIT_PROJECT_ROOT: root,
        GIT_HTTP_EXPORT_ALL: '1',
        PATH_INFO: decodeURIComponent(pathname),
        QUERY_STRING: search.slice(1),
        REQUEST_METHOD: request.method ?? 'GET',
        CONTENT_TYPE: request.headers['content-type'] ?? '',
        HTTP_CONTENT_ENCODING: request.headers['content-encoding'] ?? '',
        GIT_PROTOCOL: String(request.headers['git-protocol'] ?? ''),
        // The owner of the folder is nobody's business in a test.
        GIT_CONFIG_COUNT: '1',
        GIT_CONFIG_KEY_0: 'safe.directory',
        GIT_CONFIG_VALUE_0: '*',
      },
    });
    request.pipe(child.stdin);
    // The process may end before it has read the whole body. Without a listener, the failed write
    // would bring down the test process.
    child.stdin.on('error', () => {});
    const chunks: Buffer[] = [];
    child.stdout.on('data', chunk => chunks.push(chunk));
    // Unlike "exit", "close" comes after the output streams have ended, so no chunk is missing.
    child.on('close', () => {
      const output = Buffer.concat(chunks);
      const end = output.indexOf('\r\n\r\n');
      const lines = output.subarray(0, end).toString().split('\r\n');
      const headers = lines.map(line => line.split(/: (.*)/s));
      // CGI passes the status as a header: "Status: 404 Not Found" parses to 404. Without that
      // line the answer is 200.
      const status = headers.find(([name]) => name === 'Status')?.[1] ?? '200';
      response.statusCode = Number.parseInt(status, 10);
      for (const [name, value] of headers) {
        if (name && value && name !== 'Status') response.setHeader(name, value);
      }
      response.end(output.subarray(end + 4));
    });
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  if (address === null || typeof address === 'string') throw new Error('The server has no port.');
  return {
    getAddress: folder => `http://127.0.0.1:${address.port}/${folder}`,
    async close() {
      // Connections that clients keep alive would hold up the "close" event awaited below.
      server.closeAllConnections();
      server.close();
      await once(server, 'close');
    },
  };
}
