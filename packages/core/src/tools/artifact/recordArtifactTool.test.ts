/*
 * Checks which files can be recorded as artifacts, and under which paths, with real files and
 * links in a temporary folder. The workspace is the folder "work" inside it, so that files next to
 * "work" lie outside the workspace. Most tests write files, run a tool and compare the artifacts
 * or the type of the error. Folder and configuration are made anew for each test and shared
 * through two variables.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { Config } from '../../config/config.ts';
import type { ToolResult } from '../base/toolTypes.ts';
import { WriteFileTool } from '../files/writeFileTool.ts';
import { type RecordArtifactParams, RecordArtifactTool } from './recordArtifactTool.ts';
import { toCanonicalWorkspaceArtifactPath } from './workspaceLocator.ts';

/**
 * Never aborted, so all tests can share it.
 */
const { signal } = new AbortController();
let folder: string;
let config: Config;

beforeEach(() => {
  // The temporary folder can itself be reached through a link, and the tests compare resolved
  // paths with paths built from this one.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'artifacts-')));
  mkdirSync(join(folder, 'work'));
  // Has to be new for each test, because one of them switches the recording off.
  config = new Config({ targetDir: join(folder, 'work'), recordArtifactEnabled: true });
});

afterEach(() => rmSync(folder, { recursive: true }));

// The path is given with a backslash and the name has a capital extension: the recorded path uses
// a slash, the kind is still found, and the title loses its outer spaces.
test('records a file as it can be found again', async () => {
  write('out/Report.PDF', '12345');
  const { artifacts, llmContent } = await record({ path: 'out\\Report.PDF', title: ' Sales ' });
  expect(artifacts).toEqual([
    {
      title: 'Sales',
      kind: 'pdf',
      storage: 'workspace',
      workspacePath: 'out/Report.PDF',
      mimeType: 'application/pdf',
      sizeBytes: 5,
    },
  ]);
  expect(llmContent).toContain('workspacePath: out/Report.PDF');
});

// The folder e is the fifth level below "site" and still counts; f is the sixth. The report
// mentions the depth and the one name with angle brackets, while hidden, temporary, linked and
// installed files are left out without a word.
test('a folder gives its files, without what programs keep there', async () => {
  write('site/index.html', '');
  write('site/a/b/c/d/e/last.txt', '');
  write('site/a/b/c/d/e/f/too-deep.txt', '');
  write('site/<b>.txt', '');
  write('site/.env', '');
  write('site/~$open.docx', '');
  write('site/node_modules/x/readme.md', '');
  write('secret.txt', '');
  // Leads to a file inside the workspace, which shows that a link is left out of a folder's files
  // even then.
  symlinkSync('../secret.txt', at('site/link.txt'));
  const { artifacts = [], llmContent } = await record({ path: 'site' });
  // The order is that of the paths, not the order in which the files were written.
  expect(artifacts.map(artifact => artifact['workspacePath'])).toEqual([
    'site/a/b/c/d/e/last.txt',
    'site/index.html',
  ]);
  expect(artifacts[0]).toMatchObject({ metadata: { expandedFromDirectory: true } });
  expect(llmContent).toBe(
    [
      'Expanded directory "site" into 2 artifacts.',
      'status: available',
      'workspacePath: site',
      `resolvedPath: ${at('site')}`,
      'files:',
      '- site/a/b/c/d/e/last.txt',
      '- site/index.html',
      'Skipped files deeper than 5 directory levels.',
      'Skipped 1 files whose names cannot be recorded as artifact titles.',
    ].join('\n'),
  );
});

test('what lies outside the workspace, or nowhere, is refused', async () => {
  writeFileSync(join(folder, 'outside.txt'), '');
  symlinkSync(join(folder, 'outside.txt'), at('link.txt'));
  symlinkSync('\\\\server\\share', at('away'));
  const paths = ['../outside.txt', join(folder, 'outside.txt'), 'link.txt', 'away/x', 'none.txt'];
  // To the paths above come the workspace itself and two absolute Windows forms.
  const results = await Promise.all(
    [...paths, '.', 'C:\\x', '\\\\s\\x'].map(path => record({ path })),
  );
  // In the order of the paths: four lead out of the workspace, one names nothing, and the last
  // three are refused as parameters.
  expect(results.map(({ error }) => error?.type)).toEqual([
    'path_not_in_workspace',
    'path_not_in_workspace',
    'path_not_in_workspace',
    'path_not_in_workspace',
    'file_not_found',
    'invalid_tool_params',
    'invalid_tool_params',
    'invalid_tool_params',
  ]);
});

test('a written document is listed by itself, source code is not', async () => {
  const tool = new WriteFileTool(config);
  // Writes "é", one character but two bytes, so the expected size of 2 shows that bytes are
  // counted.
  const save = async (file_path: string) =>
    (await tool.build({ file_path, content: 'é' }).execute(signal)).artifacts;
  expect(await save('notes/Plan.md')).toMatchObject([{ kind: 'document', sizeBytes: 2 }]);
  expect(await save('a.ts')).toBeUndefined();
  expect(await save('dist/index.html')).toBeUndefined();
  expect(await save('a\u200b.md')).toBeUndefined();
  expect(await save('../outside.md')).toBeUndefined();
  // The tool exists already at this point, so the setting must be looked up at the time of
  // writing.
  config.recordArtifactEnabled = false;
  expect(await save('notes/Other.md')).toBeUndefined();
});

// A name that begins with two dots is not a way out of the folder, and the folder itself is no
// artifact. In a worktree below .tarn the path is counted from the project above it, also when
// that project is the root of the file system.
test.each([
  ['/repo/a.txt', '/repo', 'a.txt'],
  ['/repo/..notes', '/repo', '..notes'],
  ['/repo', '/repo', undefined],
  ['/other/a.txt', '/repo', undefined],
  ['/repo/.tarn/worktrees/x/a.txt', '/repo/.tarn/worktrees/x', '.tarn/worktrees/x/a.txt'],
  ['/a.txt', '/.tarn/worktrees/x', 'a.txt'],
])('%s in %s is %s', (file, targetDir, workspacePath) => {
  expect(toCanonicalWorkspaceArtifactPath(file, targetDir)).toBe(workspacePath);
});

test('a session that has gone on in a folder still records for its project', async () => {
  mkdirSync(at('docs'));
  write('docs/plan.md', '1');
  const inside = new Config({ targetDir: at('docs'), recordArtifactEnabled: true });
  // The target folder is "docs", but the storage still belongs to the project around it. The
  // expected path therefore begins with docs/ although the call only says plan.md.
  inside.storage = config.storage;
  const tool = new RecordArtifactTool(inside);
  const { artifacts } = await tool.build({ path: 'plan.md' }).execute(signal);
  expect(artifacts).toMatchObject([{ workspacePath: 'docs/plan.md' }]);
});

function record(params: RecordArtifactParams): Promise<ToolResult> {
  return new RecordArtifactTool(config).build({ ...params }).execute(signal);
}

function write(name: string, text: string): void {
  mkdirSync(dirname(at(name)), { recursive: true });
  writeFileSync(at(name), text);
}

function at(name: string): string {
  return join(folder, 'work', name);
}
