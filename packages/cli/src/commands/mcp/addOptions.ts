/*
 * Holds the yargs options of `mcp add` as plain data, because two readers share them. The parser
 * in mcpCommand.ts declares them, and serverWords.ts reads the key, `alias` and `type` of each to
 * tell our own options from those of a server's program. There, whatever is not `boolean` counts
 * as taking a value.
 */
import type { Options } from 'yargs';

/**
 * `readScope` takes every word but `user` for the workspace, so `choices` has to turn away a
 * misspelt scope first.
 */
export const SCOPE_OPTION = {
  alias: 's',
  type: 'string',
  choices: ['user', 'workspace'],
  default: 'user',
  description: 'Whose settings: yours, or those of the current project',
} as const satisfies Options;

const text = (description: string) => ({ type: 'string', description }) as const;
/**
 * With `nargs: 1` a flag takes one word only. A yargs array would otherwise go on collecting, and
 * `-e A=b npx` would swallow `npx` as a second variable.
 */
const list = (alias: string, description: string) =>
  ({ alias, type: 'string', array: true, nargs: 1, description }) as const;

/** Of `tarn mcp add`. */
export const ADD_OPTIONS: Readonly<Record<string, Options & { alias?: string }>> = {
  scope: SCOPE_OPTION,
  transport: {
    alias: 't',
    type: 'string',
    choices: ['stdio', 'http', 'sse', 'websocket'],
    description: 'How the server is reached, when that does not follow from its address',
  },
  env: list('e', 'A variable for the program: NAME=value'),
  header: list('H', 'A header for a remote server: "Name: value"'),
  timeout: { type: 'number', description: 'Milliseconds that a call may take' },
  trust: { type: 'boolean', description: 'Run its tools without a question' },
  description: text('What the server is for'),
  'include-tools': text('Only these tools, with commas between them'),
  'exclude-tools': text('All tools but these, with commas between them'),
  'oauth-client-id': text('The id under which this program is known to the server'),
  'oauth-client-secret': text('The secret that belongs to the id'),
  'oauth-scopes': text('What to ask for, with commas between'),
  'oauth-audiences': text('For whom the token is, with commas between'),
  'oauth-authorization-url': text('Where the user signs in'),
  'oauth-token-url': text('Where the tokens come from'),
  'oauth-redirect-uri': text('Where the browser comes back to'),
  'oauth-token-param-name': text('The name of the token in requests over SSE'),
  'oauth-registration-url': text('Where this program can register itself'),
};
