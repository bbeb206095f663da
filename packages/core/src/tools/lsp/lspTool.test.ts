import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { createServerEntry, readReceived } from '@tarn-code/testkit/lsp/languageServer';
import { afterEach, expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import { deriveWorktreeConfig } from '../../config/derivedConfig.ts';
import { NativeLspClient } from '../../lsp/nativeLspClient.ts';
import { PermissionManager } from '../../permissions/permissionManager.ts';
import { LspTool, type LspToolParams } from './lspTool.ts';

const home = useTestHome();
let config: Config;

afterEach(() => config.getLspClient()?.stop());

async function start(answers: Record<string, unknown>): Promise<InstanceType<typeof LspTool>> {
  const log = join(home.home, 'server.jsonl');
  // Announces that diagnostics can be asked for, since one test scripts an answer to
  // textDocument/diagnostic.
  const server = createServerEntry({ answers, log, capabilities: { diagnosticProvider: {} } });
  home.write('.lsp.json', { go: server });
  config = new Config({
    sessionId: 'lsp',
    targetDir: home.project,
    readFolderTrust: () => true,
    permissionsDeny: ['Read(secret/**)'],
  });
  // The manager and the client both take the config, so they can only be set once it exists.
  config.permissionManager = new PermissionManager(config);
  config.lspClient = new NativeLspClient(config);
  return new LspTool(config);
}

async function ask(tool: InstanceType<typeof LspTool>, params: LspToolParams): Promise<string> {
  // The time limit ends a call whose server never answers, so the test fails instead of hanging.
  const result = await tool.build({ ...params }).execute(AbortSignal.timeout(20_000));
  // The server goes by the path of the Node executable, which differs between machines, so it is
  // taken out before texts are compared.
  return String(result.llmContent).replaceAll(` [${process.execPath}]`, '');
}

const uri = (name: string) => pathToFileURL(join(home.project, name)).href;
/**
 * An empty range, counted from 0 as in the protocol; the expected texts count from 1.
 */
const rangeAt = (line: number, character = 0) => {
  const position = { line, character };
  return { start: position, end: position };
};

test('shows places as people count, up to a limit, and none from closed files', async () => {
  home.write('a.go', 'x');
  // Ten more than the 50 lines expected, so the cut and the count of the rest both show.
  const many = Array.from({ length: 60 }, (_, line) => ({
    uri: uri('a.go'),
    range: rangeAt(line),
  }));
  const tool = await start({
    'textDocument/definition': { uri: uri('../b.go'), range: rangeAt(1, 2) },
    'textDocument/references': [{ uri: uri('secret/k.go'), range: rangeAt(0) }, ...many],
    'textDocument/implementation': [],
  });
  // The fraction is cut off: column 2.7 is shown as 2 and sent as 1.
  const place = { filePath: 'a.go', line: 3, character: 2.7 };
  expect(await ask(tool, { operation: 'goToDefinition', ...place })).toBe(
    'Definitions for a.go:3:2:\n1. ../b.go:2:3',
  );
  const references = (await ask(tool, { operation: 'findReferences', ...place })).split('\n');
  // The heading, 50 places and the line about the rest. The closed place comes first in the
  // answer, so the next check also shows that it takes no number.
  expect(references).toHaveLength(52);
  expect(references[1]).toBe('1. a.go:1:1');
  expect(references.at(-1)).toBe('... and 10 more. Set limit to see them.');
  // A line below 1 is taken as the first line.
  expect(await ask(tool, { operation: 'goToImplementation', ...place, line: -1 })).toBe(
    'No implementations found for a.go:1:2.',
  );
  const sent = readReceived(join(home.home, 'server.jsonl'));
  expect(sent.find(({ method }) => method === 'textDocument/references')?.params).toMatchObject({
    position: { line: 2, character: 1 },
    context: { includeDeclaration: false },
  });
});

test('tells nothing of a name that is defined in a closed file', async () => {
  home.write('a.go', 'x');
  // The hover is scripted with the value in it, so the test fails if the place of the definition
  // isn't checked.
  const tool = await start({
    'textDocument/definition': { uri: uri('secret/k.go'), range: rangeAt(0) },
    'textDocument/hover': { contents: 'const Key = "hunter2"' },
  });
  const answer = await ask(tool, { operation: 'hover', filePath: 'a.go', line: 1, character: 1 });
  expect(answer).toBe(
    'What stands at a.go:1:1 is defined in a file that a rule of the user closes.',
  );
});

test('shows no value that only stands in a closed file', async () => {
  home.write('a.go', 'x');
  home.write('secret/k.go', "const Key = 'correct horse 7'");
  // Two texts stand in quotes, and neither is in a.go. Just the one found in the closed file is
  // expected to go; "Customer" stays, so that messages remain readable.
  const item = { range: rangeAt(0), message: `Type '"correct horse 7"' is no "Customer"` };
  const tool = await start({
    'textDocument/diagnostic': { items: [item] },
    'textDocument/codeAction': [{ title: 'Write "correct horse 7"', kind: 'quickfix' }],
  });
  expect(await ask(tool, { operation: 'diagnostics', filePath: 'a.go' })).toContain(
    `Type '"…"' is no "Customer"`,
  );
  // Without endLine and endCharacter the end comes from the file itself.
  const place = { filePath: 'a.go', line: 1 };
  expect(await ask(tool, { operation: 'codeActions', ...place })).toContain('Write "…"');
  // The line "x" ends at column 2 as people count, which is character 1 in the request.
  const sent = readReceived(join(home.home, 'server.jsonl'));
  const asked = sent.find(({ method }) => method === 'textDocument/codeAction');
  // Some servers fail for a place behind the end of the line.
  expect(asked?.params).toMatchObject({ range: { end: { line: 0, character: 1 } } });
});

test('shows symbols, calls, errors and fixes in lines of their own', async () => {
  home.write('a.go', 'one\ntwo bad\n');
  // Serves both as an item of the call hierarchy and as the location of the symbol, since it has a
  // uri and a range.
  const item = {
    name: 'f',
    kind: 12,
    uri: uri('a.go'),
    range: rangeAt(0),
    selectionRange: rangeAt(0),
  };
  // An empty range makes this an insertion before the first line.
  const edit = { changes: { [uri('a.go')]: [{ range: rangeAt(0), newText: 'zero\n' }] } };
  const tool = await start({
    'workspace/symbol': [{ name: 'f', kind: 12, containerName: 'C', location: item }],
    'textDocument/prepareCallHierarchy': [{ ...item, data: 7 }],
    'callHierarchy/incomingCalls': [
      {
        from: { ...item, name: 'g', detail: 'd' },
        fromRanges: [1, 2, 3, 4, 5].map(it => rangeAt(it)),
      },
    ],
    'textDocument/codeAction': [
      { title: 'Begin with zero', kind: 'quickfix', edit },
      {
        title: 'Twice',
        edit: {
          documentChanges: ['1', '2'].map(newText => ({
            textDocument: { uri: uri('a.go'), version: null },
            edits: [{ range: { ...rangeAt(0), end: rangeAt(0).start }, newText }],
          })),
        },
      },
      {
        title: 'Elsewhere',
        edit: { changes: { 'file:///etc/hosts': [{ range: rangeAt(0), newText: '' }] } },
      },
    ],
  });
  expect(await ask(tool, { operation: 'workspaceSymbol', query: 'f' })).toBe(
    'Symbols for "f":\n1. f (function) C - a.go:1:1',
  );
  // No character is given, so the name is looked for at the start of the line.
  const prepared = await ask(tool, {
    operation: 'prepareCallHierarchy',
    filePath: 'a.go',
    line: 1,
  });
  // The last line of the answer holds the items as JSON. They must keep the server's own data and
  // the server's name, because the item is handed back in the next call.
  const [callHierarchyItem] = JSON.parse(prepared.split('\n').at(-1) ?? '');
  expect(callHierarchyItem).toMatchObject({ data: 7, serverName: process.execPath });
  const calls =
    'Incoming calls for f at a.go:1:1:\n1. g (function) d - a.go:1:1 (calls at 2:1, 3:1, 4:1, +2 more)';
  // An item and a position must lead to the same answer; with a position the item has to be
  // prepared first.
  expect(await ask(tool, { operation: 'incomingCalls', callHierarchyItem })).toBe(calls);
  expect(await ask(tool, { operation: 'incomingCalls', filePath: 'a.go', line: 1 })).toBe(calls);
  expect(await ask(tool, { operation: 'diagnostics', filePath: 'a.go' })).toBe(
    'Diagnostics for a.go:\na.go:2:5 error bad in line 2',
  );
  expect(await ask(tool, { operation: 'workspaceDiagnostics' })).toContain('a.go:2:5 error');
  const actions = await ask(tool, { operation: 'codeActions', filePath: 'a.go', line: 2 });
  // Two lines become three, and the file names that begin a patch are gone.
  expect(actions).toContain('1. Begin with zero (quickfix)\na.go\n@@ -1,2 +1,3 @@\n+zero\n one');
  // Both entries insert at the same place, the second into the result of the first, and one diff
  // shows them together.
  expect(actions).toContain('2. Twice\na.go\n@@ -1,2 +1,2 @@\n-one\n+21one');
  // The path is told relative to the project, whose folder varies, so just its end is compared.
  expect(actions).toMatch(/3\. Elsewhere\nIt changes .*hosts, which can't be shown/);
  // Listing the actions must leave the file on disk as it was.
  expect(home.read('a.go')).toBe('one\ntwo bad\n');
});

// Each row pairs a call with its exact answer, against a server without scripted answers. The
// blank path differs from the missing one: it passes the first check and fails when it is
// resolved.
test.each([
  [{ operation: 'hover' }, 'filePath is required for this operation.'],
  [{ operation: 'hover', filePath: 'a.go' }, 'line is required for this operation.'],
  [
    { operation: 'hover', filePath: ' ', line: 1 },
    'A valid filePath is required when specifying a line/character.',
  ],
  [
    { operation: 'hover', filePath: 'a.go', line: 1 },
    'No hover information found for a.go:1:1. Give the character at which the name begins.',
  ],
  [{ operation: 'diagnostics', filePath: '/no/b.go' }, 'There is no file /no/b.go.'],
  [{ operation: 'incomingCalls' }, 'callHierarchyItem is required for this operation.'],
  [
    { operation: 'hover', filePath: 'a.md', line: 1 },
    `LSP hover failed: no language server is configured for files like a.md. There are: ${process.execPath} (.go)`,
  ],
])('%j: %s', async (params, message) => {
  // The file exists, so the last row fails for its language and not for a missing file.
  home.write('a.md', '');
  home.write('a.go', '');
  expect(await ask(await start({}), params)).toBe(message);
});

test('describes a call, and treats a file as reading it would', async () => {
  const tool = await start({});
  // Nothing is executed here; the description comes from the parameters alone, and a missing query
  // reads as an empty one.
  const describe = (params: LspToolParams) => tool.build({ ...params }).getDescription();
  expect([
    describe({ operation: 'workspaceSymbol' }),
    describe({ operation: 'documentSymbol', filePath: 'a.go' }),
    describe({ operation: 'hover', filePath: 'a.go', line: 3 }),
    describe({ operation: 'workspaceDiagnostics' }),
  ]).toEqual([
    'LSP workspace symbol search for ""',
    'LSP document symbols for a.go',
    'LSP hover at a.go:3:1',
    'LSP workspace diagnostics',
  ]);
  // This call has no filePath, so the decision has to come from the uri of the item.
  const item = { name: 'f', uri: uri('secret/a.go'), selectionRange: rangeAt(0) };
  const judge = (params: LspToolParams) => tool.build({ ...params }).getDefaultPermission();
  expect(await judge({ operation: 'hover', filePath: 'a.go', line: 1 })).toBe('allow');
  expect(await judge({ operation: 'hover', filePath: '/etc/passwd', line: 1 })).toBe('ask');
  // The path lies inside the project, yet the expected answer is to ask, unlike for a.go above.
  const foreign = '.tarn/tmp/review-pr-7/a.go';
  home.write(foreign, '');
  expect(await judge({ operation: 'hover', filePath: foreign, line: 1 })).toBe('ask');
  // Where the tree is the place of an agent, too.
  const reviewer = new LspTool(deriveWorktreeConfig(config, join(home.project, dirname(foreign))));
  // Here a.go is the same file as before, reached from a config whose folder is that tree, so a
  // relative path must not change the decision.
  const call = reviewer.build({ operation: 'hover', filePath: 'a.go', line: 1 });
  expect(await call.getDefaultPermission()).toBe('ask');
  // Just the server's command changes. The same file is then allowed, so the decision depends on
  // which server would run as well as on the path.
  const known = { ...createServerEntry({}), command: '/usr/bin/gopls' };
  home.write('.lsp.json', { go: known });
  // A new client is needed after the entry has been rewritten.
  config.lspClient = new NativeLspClient(config);
  expect(await judge({ operation: 'hover', filePath: foreign, line: 1 })).toBe('allow');
  // A file given as a uri must meet the same rule as one given as a path.
  expect(await judge({ operation: 'hover', filePath: uri('secret/a.go'), line: 1 })).toBe('deny');
  expect(await judge({ operation: 'incomingCalls', callHierarchyItem: item })).toBe('deny');
});
