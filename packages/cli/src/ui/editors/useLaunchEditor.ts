import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { useCallback, useMemo } from 'react';
import type { LoadedSettings } from '../../config/settings/settings.ts';
import { buildEditorCommand, runEditor, type TerminalModes } from './editorLaunch.ts';
import { readPreferredEditor } from './preferredEditor.ts';

/** Gives a function that opens a file and completes when the user has closed it. */
export function useLaunchEditor(
  settings: LoadedSettings,
  terminal: TerminalModes,
): (file: string) => Promise<void> {
  const { preferredEditor: name } = settings.merged.general ?? {};
  const preferredEditor = useMemo(() => readPreferredEditor(name), [name]);
  return useCallback(
    async file => runEditor(buildEditorCommand(file, preferredEditor), terminal),
    [preferredEditor, terminal],
  );
}

/** Lets the user edit a text in his editor and gives what he has made of it. */
export async function editText(
  text: string,
  launchEditor: (file: string) => Promise<void>,
): Promise<string> {
  // Nobody else may read the draft, not even while it is written.
  const folder = mkdtempSync(path.join(tmpdir(), 'tarn-prompt-'));
  try {
    const file = path.join(folder, 'prompt.md');
    writeFileSync(file, text, { mode: 0o600, flag: 'wx' });
    await launchEditor(file);
    // Editors end the last line, which is no part of the prompt.
    const edited = readFileSync(file, 'utf8').replace(/\r\n/g, '\n');
    return text.endsWith('\n') ? edited : edited.replace(/\n$/, '');
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
