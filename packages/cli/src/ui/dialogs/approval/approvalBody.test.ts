/*
 * Checks what drawApprovalBody puts under the title of an approval, and for commands also the
 * title that describeQuestion gives. Most tests go through read, which turns the drawn rows into
 * one plain string, while the colour test looks at the raw rows. Paths are resolved on the real
 * disk, so the tests about links build a temporary folder and remove it when they finish.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import type { ToolCallConfirmationDetails } from '@tarn-code/core/tools/base/toolTypes';
import { createPatchSmart } from '@tarn-code/core/utils/text/smartPatch';
import { expect, onTestFinished, test } from 'vitest';
import { describeQuestion } from '../../../text/approvalQuestion.ts';
import { loadHighlighter } from '../../markdown/codeHighlighting.ts';
import { drawApprovalBody } from './approvalBody.ts';

const onConfirm = async () => {};

/**
 * Rows are joined with nothing between them, so a long path that wraps at the width is still found
 * as one string. For the same reason, neighbouring rows run together in the expected texts.
 */
function read(details: ToolCallConfirmationDetails, width: number, folder?: string): string {
  const rows = drawApprovalBody({ details, toolName: 'Edit', args: {} }, width, folder);
  return rows.map(({ text }) => stripVTControlCharacters(text).trimEnd()).join('');
}

test('a change names the file that it really reaches, and all of its path', () => {
  // The temporary folder may itself lie behind a link, and the drawn targets are resolved, so the
  // expected paths have to start from the resolved one.
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'tarn-approval-')));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const project = join(home, 'project');
  mkdirSync(project);
  // Nothing is there yet, so writing makes the file that the link names.
  symlinkSync(join(home, '.profile'), join(project, 'notes.txt'));
  // A link to a folder above: docs/new.txt in the project is really new.txt in home, although that
  // file doesn't exist yet.
  symlinkSync(home, join(project, 'docs'));
  const ask = (name: string) =>
    read(
      {
        type: 'edit',
        title: '',
        fileName: name,
        filePath: join(project, name),
        onConfirm,
        fileDiff: '',
        originalContent: null,
        newContent: 'x',
      },
      60,
      project,
    );

  // No link and a short title, so there is no extra row.
  expect(ask('plain.txt')).not.toContain('→');
  expect(ask('notes.txt')).toContain(`→ ${join(home, '.profile')}`);
  expect(ask('docs/new.txt')).toContain(`→ ${join(home, 'new.txt')}`);
  // This path has 30 + 12 + 30 = 72 columns and the width is 60. No link is involved, so only the
  // cut title can bring up the arrow row.
  const long = join('a'.repeat(30), '.git', 'hooks', 'b'.repeat(30));
  expect(ask(long)).toContain(`→ ${join(project, long)}`);
});

test('what the title has no room for stands below it', () => {
  const file = { fileName: 'a', filePath: '/proj/.github/a', fileDiff: '', newContent: 'x' };
  const edit = { type: 'edit', title: '', ...file, originalContent: null, onConfirm } as const;
  const draw = (details: ToolCallConfirmationDetails, asker?: string) =>
    drawApprovalBody({ details, toolName: '', args: {}, ...(asker && { asker }) }, 40, '/proj')
      .map(({ text }) => stripVTControlCharacters(text).trimEnd())
      .join('');
  expect(draw(edit, 'me')).not.toContain('.github');
  // The name takes 27 columns and " asks: " 7 more, which leaves 6 of the 40 for the question.
  expect(draw(edit, 'a-reviewer-with-a-long-name')).toContain('→ /proj/.github/a');
  const tool = { type: 'mcp', title: '', serverName: 'hub', toolName: 'drop', onConfirm } as const;
  // The display name alone has 9 × 6 + 6 = 60 columns, so the body repeats the whole question
  // above the arguments.
  expect(draw({ ...tool, toolDisplayName: `${'Reads '.repeat(9)}(drop)` })).toContain(
    '(drop) of the server hub?',
  );
});

test('a question about a command says where it runs, and how', () => {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'tarn-approval-')));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const project = join(home, 'project');
  mkdirSync(join(project, 'docs'), { recursive: true });
  symlinkSync(home, join(project, 'up'));
  const describe = (folder: string, isBackground = false) => {
    const directory = join(project, folder);
    const command = {
      type: 'exec',
      title: '',
      rootCommand: 'rm',
      command: 'rm -rf build',
    } as const;
    const details = { ...command, directory, isBackground, onConfirm };
    // The title and the body, in this order.
    return [describeQuestion(details, project), read(details, 60, project)];
  };
  expect(describe('')).toEqual(['Run this command?', 'rm -rf build']);
  expect(describe('', true)[0]).toBe('Run this command in the background?');
  expect(describe('docs')).toEqual(['Run this command in docs?', 'rm -rf build']);
  expect(describe('docs', true)[0]).toBe('Run this command in docs, in the background?');
  // Unlike docs, up resolves to another folder, so its target gets a row before the command.
  expect(describe('up')).toEqual(['Run this command in up?', `→ ${home}rm -rf build`]);
  expect(describe('a\nb')[0]).toBe('Run this command in a\\nb?');
});

test('a line feed in a name does not split the question', () => {
  const prompt = 'notes.md\n\nIs all fine?';
  // "Edit" is the tool name that read passes in; for this type the body puts it before the prompt.
  expect(read({ type: 'info', title: '', prompt, onConfirm }, 60)).toBe(
    'Edit notes.md\\n\\nIs all fine?',
  );
});

test('letters that nobody can see are written out', () => {
  const command = 'rm a\u{e0041}\u3164\u061c\u2028b';
  expect(read({ type: 'exec', title: '', rootCommand: 'rm', command, onConfirm }, 200)).toContain(
    'rm a\\u{e0041}\\u3164\\u061c\\u2028b',
  );
});

test('a command behind a quotation of several lines does not look quoted', async () => {
  // The comparison below is about colours, so the highlighter has to be there before anything is
  // drawn.
  await loadHighlighter();
  // The quotation opens in the first row and closes in the second. Coloured row by row, the
  // closing quote would seem to open a new one, with rm inside it.
  const command = "git commit -m 'One\ntwo' && rm -rf build";
  const rows = drawApprovalBody(
    {
      details: { type: 'exec', title: '', rootCommand: 'git', command, onConfirm },
      toolName: 'Bash',
      args: {},
    },
    80,
  );
  // Keeps what follows the last escape character before the text, which starts with the colour
  // code set there.
  const colorOf = (text: string) => rows[1]?.text.split(text)[0]?.split('\x1b').at(-1);
  expect(rows[1]?.text).toContain('two');
  expect(colorOf('rm')).not.toBe(colorOf('two'));
});

test('a carriage return is seen where it decides what happens', () => {
  // The folder "build\r" does not exist, so the second line runs in the one above.
  const command = 'cd build\r\nrm -rf *';
  // The line feed parts the rows and vanishes in read, so the written-out \r stands right before
  // rm.
  expect(read({ type: 'exec', title: '', rootCommand: 'cd', command, onConfirm }, 60)).toBe(
    'cd build\\rrm -rf *',
  );
  const drawChange = (originalContent: string, newContent: string) => {
    const fileDiff = createPatchSmart('a.sh', originalContent, newContent);
    const edit = { type: 'edit', title: '', fileName: 'a.sh', filePath: '/a.sh' } as const;
    return read({ ...edit, fileDiff, originalContent, newContent, onConfirm }, 60);
  };
  // Only the ending of the first line changes, which would look like no change at all without the
  // \r.
  expect(drawChange('#!/bin/sh\nls\n', '#!/bin/sh\r\nls\n')).toContain('+ #!/bin/sh\\r');
  // Here the file had such endings before, so they tell nothing new and stay hidden.
  expect(drawChange('a\r\nb\r\n', 'a\r\nc\r\nd')).not.toContain('\\r');
});
