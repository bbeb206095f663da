/*
 * Writes settings to one or more scopes and can restore the files as they were. File texts and old
 * values are captured before `setValues` runs, and its callback records what each file holds after
 * the write. Undoing compares that record with the disk: an unchanged file gets its old text back,
 * otherwise only the written keys are reset. The same undo runs when the write fails halfway.
 */
import { rmSync } from 'node:fs';
import { atomicWriteFileSync } from '@tarn-code/core/utils/files/atomicWrite';
import { withFileLockSync } from '@tarn-code/core/utils/files/fileLock';
import { readRegularText } from '@tarn-code/core/utils/files/regularFile';
import { getNestedProperty } from './nestedSettings.ts';
import type { LoadedSettings, SettingScope, SettingsWrite } from './settings.ts';

/** Writes like `setValues`, or not at all, and gives a function that takes it back. */
export function setValuesReversibly(
  settings: LoadedSettings,
  writes: readonly SettingsWrite[],
): () => void {
  // Several writes may share a scope; its file is captured and restored once.
  const scopes = [...new Set(writes.map(({ scope }) => scope))];
  const files = scopes.map(scope => {
    const { path } = settings.forScope(scope);
    return {
      scope,
      path,
      before: readFileIfPresent(path),
      written: undefined as string | undefined,
    };
  });
  // Cloned, so that later changes to the settings in memory can't alter the values kept for
  // undoing.
  const oldValues = writes.map(({ scope, key }) => {
    const { originalSettings } = settings.forScope(scope);
    return { scope, key, value: structuredClone(getNestedProperty(originalSettings, key)) };
  });
  const noteWritten = (scope: SettingScope) => {
    const file = files.find(it => it.scope === scope);
    if (file) file.written = readFileIfPresent(file.path);
  };
  const undo = () => {
    for (const { scope, path, before, written } of files) {
      // This scope's write was never noted, so there is nothing to take back.
      if (written === undefined) continue;
      // The settings in memory still hold the new values after the file is restored, hence the
      // reload. In the other case only this scope's keys go back, and the rest of the file stays.
      if (putBack(path, before, written)) settings.reloadScopeFromDisk(scope);
      else settings.setValues(oldValues.filter(value => value.scope === scope));
    }
  };
  try {
    settings.setValues(writes, noteWritten);
  } catch (error) {
    undo();
    throw error;
  }
  return undo;
}

/** False when another program has written in between, whose changes have to stay. */
function putBack(path: string, before: string | undefined, written: string): boolean {
  // Comparing and restoring happen under one lock, so that no writer using the same lock gets in
  // between.
  return withFileLockSync(path, () => {
    if (readFileIfPresent(path) !== written) return false;
    // There was no text before the write, so the file is removed instead of being left empty.
    if (before === undefined) rmSync(path, { force: true });
    else atomicWriteFileSync(path, before, { flush: true });
    return true;
  });
}

function readFileIfPresent(path: string): string | undefined {
  try {
    return readRegularText(path);
  } catch {
    return undefined;
  }
}
