import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { Changes } from '../conditions/changes.ts';

interface Answer {
  id: number | string | null;
  result?: { content?: Array<{ text?: string; data?: string }>; isError?: boolean } & Record<
    string,
    unknown
  >;
  error?: { code: number; message: string };
}

export interface ToolServer {
  /** Everything that came, in order. */
  answers: readonly Answer[];
  /** What it has written to its error output. */
  readonly log: string;
  /** Sends bytes as they are. */
  write(text: string | Uint8Array): void;
  request(method: string, params?: object): Promise<Answer>;
  /** Calls a tool and gives its text; that of an error when there is no result. */
  call(name: string, values?: object): Promise<string>;
  waitForAnswers(count: number): Promise<void>;
  /** Closes its input and gives its status. */
  end(): Promise<number | null>;
}

/** Starts a built tool server and speaks with it through its pipes, line by line. */
export function startToolServer(file: string, env: Record<string, string> = {}): ToolServer {
  const server = spawn(process.execPath, [file], { env: { ...process.env, ...env } });
  const ended = once(server, 'close');
  const answers: Answer[] = [];
  const changes = new Changes();
  let log = '';
  let rest = '';
  let lastId = 0;
  server.stderr.setEncoding('utf8').on('data', (text: string) => {
    log += text;
  });
  server.stdout.setEncoding('utf8').on('data', (text: string) => {
    const lines = (rest + text).split('\n');
    rest = lines.pop() ?? '';
    answers.push(...lines.map(line => JSON.parse(line)));
    changes.changed();
  });

  const limits = { describe: () => `It has answered ${answers.length} times, and logged:\n${log}` };
  const request: ToolServer['request'] = async (method, params) => {
    const id = `own-${++lastId}`;
    server.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', id, method, params })}\n`);
    return changes.until(() => answers.find(answer => answer.id === id), limits);
  };
  return {
    answers,
    get log() {
      return log;
    },
    write: text => server.stdin.write(text),
    request,
    call: async (name, values = {}) => {
      const { result, error } = await request('tools/call', { name, arguments: values });
      const [content] = result?.content ?? [];
      return content?.text ?? content?.data ?? error?.message ?? '';
    },
    waitForAnswers: async count => {
      await changes.until(() => answers.length >= count, limits);
    },
    end: async () => {
      server.stdin.end();
      const [status] = await ended;
      return status;
    },
  };
}
