/*
 * Runs modifyWithEditor and its helpers against fake editor programs and a temporary folder of
 * their own. Each test gets a fresh set of both, reached through PATH and TMPDIR, and both are
 * removed afterwards. The tests cover what becomes of the edited text, what happens when the
 * editor fails or is missing, who can reach the temporary files, and how a Windows command line is
 * quoted.
 */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  statSync,
  symlinkSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import {
  createFakePrograms,
  type FakePrograms,
} from '@tarn-code/testkit/programs/createFakePrograms';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { getExternalEditorCommand, openDiff, toStartable } from './externalEditors.ts';
import {
  createTempFilesForModify,
  type ModifyContext,
  modifyWithEditor,
} from './modifyWithEditor.ts';

let programs: FakePrograms;
let temporary: string;

beforeEach(() => {
  programs = createFakePrograms();
  temporary = mkdtempSync(path.join(tmpdir(), 'tarn-modify-'));
  vi.stubEnv('PATH', programs.path);
  // tmpdir() reads this variable on Unix, so the folder under test is created inside the one that
  // is deleted afterwards.
  vi.stubEnv('TMPDIR', temporary);
});
afterEach(() => {
  vi.unstubAllEnvs();
  programs.remove();
  rmSync(temporary, { recursive: true, force: true });
});

/**
 * The name holds an ampersand on purpose: it must turn into an underscore in the temporary file's
 * name but stay in the heading of the patch.
 */
const context: ModifyContext<{ text: string }> = {
  getFilePath: () => '/src/a&b.txt',
  getCurrentContent: async () => 'if x:\n  y\n',
  getProposedContent: async ({ text }) => text,
  createUpdatedParams: (_old, text) => ({ text }),
};
const { signal } = new AbortController();
const modify = (editor: 'vim' | 'vscode', onClose = () => {}) =>
  modifyWithEditor({ text: 'proposed' }, context, editor, signal, onClose);
/**
 * Counts files alone, because the folder for them may remain after a change.
 */
const leftFiles = () =>
  readdirSync(temporary, { recursive: true, withFileTypes: true }).filter(it => it.isFile());

test.each(['vim', 'vscode'] as const)('what %s leaves becomes the proposal', async editor => {
  // The new text differs from the current one in indentation alone, two spaces against four, so a
  // comparison that ignored blanks would show nothing.
  programs.add(editor === 'vim' ? 'vim' : 'code', { writesFile: 'if x:\n    y\n' });
  const { updatedParams, updatedDiff } = await modify(editor);
  expect(updatedParams).toEqual({ text: 'if x:\n    y\n' });
  // A changed indentation is a change.
  expect(updatedDiff).toMatch(
    /--- a&b\.txt\tCurrent\n\+\+\+ a&b\.txt\tProposed\n@@.*\n(?:.*\n)*\+ {4}y/,
  );
  const [call] = programs.calls();
  expect(call?.arguments.at(-1)).toMatch(/tarn-code-modify-a_b-new-\d+\.txt$/);
  expect(leftFiles()).toEqual([]);
});

test('an editor that fails fails the change, and the terminal is given back', async () => {
  programs.add('vim', { exitCode: 1 });
  const onClose = vi.fn();
  await expect(modify('vim', onClose)).rejects.toThrow('vim exited with code 1');
  // Exactly once: the terminal must come back after a failure too, but not twice.
  expect(onClose).toHaveBeenCalledTimes(1);
  expect(leftFiles()).toEqual([]);
});

test('without the editor the proposal stays as it is', async () => {
  vi.stubEnv('PATH', '/nowhere');
  // Resolves rather than throws when the program can't be found. The file with the proposal is
  // then read back untouched.
  await openDiff('/a', '/b', 'vim', () => {});
  expect((await modify('vim')).updatedParams).toEqual({ text: 'proposed' });
});

describe('the folder for the temporary files', () => {
  const usual = () => path.join(temporary, 'tarn-code-tool-modify-diffs');
  // Creates a pair of files on each call and tells where they went.
  const folderOf = () => path.dirname(createTempFilesForModify('a', 'b', 'x.txt').newPath);

  test('is for this user alone, and so are the files', () => {
    const { oldPath } = createTempFilesForModify('a', 'b', 'Makefile');
    expect(path.dirname(oldPath)).toBe(usual());
    // A name without an extension ends with the time, with no dot after it.
    expect(oldPath).toMatch(/tarn-code-modify-Makefile-old-\d+$/);
    expect(statSync(usual()).mode & 0o777).toBe(0o700);
    expect(statSync(oldPath).mode & 0o777).toBe(0o600);
  });

  test('a link or an open folder that somebody has prepared is not used', () => {
    const elsewhere = path.join(temporary, 'elsewhere');
    // The target has the right mode, so being a link is the one thing that can rule it out.
    mkdirSync(elsewhere, { mode: 0o700 });
    symlinkSync(elsewhere, usual());
    expect(folderOf()).not.toBe(usual());
    expect(readdirSync(elsewhere)).toEqual([]);
    // Removes the link, not the folder behind it, and makes room for the second case.
    rmSync(usual());
    mkdirSync(usual());
    // Set separately, because the mode that mkdir gives is reduced by the umask.
    chmodSync(usual(), 0o777);
    expect(folderOf()).not.toBe(usual());
  });
});

test('Windows starts a script through its shell, with every word quoted', () => {
  programs.add('code.cmd');
  vi.stubEnv('PATH', programs.path.split(path.delimiter)[0]);
  const command = getExternalEditorCommand('vscode', 'C:\\a & b\\x.txt', 'win32');
  // The arguments are still plain here; the quotes are added by toStartable, for a command that
  // needs the shell.
  expect(command).toEqual({
    command: 'code.cmd',
    args: ['C:\\a & b\\x.txt', '--wait'],
    needsShell: true,
  });
  expect(command && toStartable(command).command).toBe('"code.cmd" "C:\\a & b\\x.txt" "--wait"');
  expect(getExternalEditorCommand('notepad', 'x')).toBeUndefined();
});
