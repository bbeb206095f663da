import { fileURLToPath } from 'node:url';
import type { ReactNode } from 'react';
import { t } from '../../i18n/translate.ts';
import type {
  InterfaceScreen,
  OpenedScreen,
  OpenScreenOptions,
} from '../renderer/holdTerminal.tsx';
import { NativeTuiDialogMount } from './dialogs/NativeTuiDialogMount.tsx';
import { loadToolkit } from './renderer/loadToolkit.ts';
import { openNativeScreen } from './renderer/openNativeScreen.tsx';
import { ASSET_ROOT, configureNativeTuiAssetRoot } from './startup/rendererAssets.ts';
import { NativeTuiTranscriptView } from './transcript/NativeTuiTranscriptView.tsx';

/** Loads what the second interface needs beyond the first. Fails where that can't be had, and says why. */
export function prepareNativeTui(): Promise<void> {
  preparation ??= prepare();
  return preparation;
}

let preparation: Promise<void> | undefined;

async function prepare(): Promise<void> {
  if (!hasForeignFunctions()) throw new Error(t('it needs Node.js 26.9 or newer'));
  const isChosen = Boolean(process.env[ASSET_ROOT]);
  const folder = fileURLToPath(new URL('.', import.meta.url));
  if (!configureNativeTuiAssetRoot(folder)) throw new Error(t('its files are not installed'));
  try {
    await loadToolkit();
  } finally {
    // Programs that the agent starts may have another version of the same toolkit.
    if (!isChosen) delete process.env[ASSET_ROOT];
  }
}

/** Shows the session on the second interface's screen, or fails and leaves the terminal free. */
export async function startNativeTui(
  draw: (screen: InterfaceScreen) => ReactNode,
  options: OpenScreenOptions,
): Promise<OpenedScreen> {
  await prepareNativeTui();
  return openNativeScreen(draw, { ...options, views: VIEWS });
}

const VIEWS = { ScrollingHistory: NativeTuiTranscriptView, DialogHost: NativeTuiDialogMount };

/** Asking for them makes Node.js print a warning, which nobody can do anything about. */
function hasForeignFunctions(): boolean {
  const { emitWarning } = process;
  process.emitWarning = () => {};
  try {
    return process.getBuiltinModule?.('node:ffi') !== undefined;
  } finally {
    process.emitWarning = emitWarning;
  }
}
