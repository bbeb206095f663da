import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import type { ToolCallConfirmationDetails } from '@tarn-code/core/tools/base/toolTypes';
import { expect, onTestFinished, test } from 'vitest';
import { drawApprovalBody } from './approvalBody.ts';

const onConfirm = async () => {};

function read(details: ToolCallConfirmationDetails, width: number, folder?: string): string {
  const rows = drawApprovalBody({ details, toolName: 'Edit', args: {} }, width, folder);
  return rows.map(({ text }) => stripVTControlCharacters(text).trimEnd()).join('');
}

test('a change names the file that it really reaches, and all of its path', () => {
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'tarn-approval-')));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const project = join(home, 'project');
  mkdirSync(project);
  // Nothing is there yet, so writing makes the file that the link names.
  symlinkSync(join(home, '.profile'), join(project, 'notes.txt'));
  symlinkSync(home, join(project, 'docs'));
  const ask = (name: string) =>
    read(
      {
        ...{ type: 'edit', title: '', fileName: name, filePath: join(project, name), onConfirm },
        ...{ fileDiff: '', originalContent: null, newContent: 'x' },
      },
      60,
      project,
    );

  expect(ask('plain.txt')).not.toContain('→');
  expect(ask('notes.txt')).toContain(`→ ${join(home, '.profile')}`);
  expect(ask('docs/new.txt')).toContain(`→ ${join(home, 'new.txt')}`);
  const long = join('a'.repeat(30), '.git', 'hooks', 'b'.repeat(30));
  expect(ask(long)).toContain(`→ ${join(project, long)}`);
});

test('letters that nobody can see are written out', () => {
  const command = 'rm a\u{e0041}\u3164\u061c\u2028b';
  expect(read({ type: 'exec', title: '', rootCommand: 'rm', command, onConfirm }, 200)).toContain(
    'rm a\\u{e0041}\\u3164\\u061c\\u2028b',
  );
});
