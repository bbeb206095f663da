/*
 * Reports on the connection to an editor and opens or closes it. The actions fetch the client
 * through getClient, act on it, and then ask it for its state, which getIdeStatusMessage turns
 * into text. Only the status action also adds the open files, taken from the context store.
 * Installing is a fixed text that needs no client.
 */
import path from 'node:path';
import type { IdeConnectionState } from '@tarn-code/core/ide/ideClient';
import { type IdeContext, ideContextStore } from '@tarn-code/core/ide/ideContextStore';
import { IdeConnectionEvent } from '@tarn-code/core/telemetry/events/interfaceEvents';
import { logIdeConnection } from '@tarn-code/core/telemetry/loggers';
import type { CommandAction } from '../model/slashCommand.ts';

interface StatusMessage {
  type: 'message';
  messageType: 'info' | 'error';
  content: string;
}

export const ideStatus: CommandAction = async () => {
  const client = await getClient();
  return getIdeStatusMessageWithFiles(
    client.getConnectionStatus(),
    client.getDetectedIdeDisplayName(),
    ideContextStore.get(),
  );
};

export const ideEnable: CommandAction = async ({ services: { config } }) => {
  const client = await getClient();
  await client.connect();
  // The state is read after the attempt, because the result of connect is not used. Only a
  // connection that stands is logged, and only with a config.
  const { status } = client.getConnectionStatus();
  if (config && status === 'connected') {
    logIdeConnection(config, new IdeConnectionEvent('command'));
  }
  return getIdeStatusMessage(client.getConnectionStatus(), client.getDetectedIdeDisplayName());
};

export const ideDisable: CommandAction = async () => {
  const client = await getClient();
  await client.disconnect();
  return getIdeStatusMessage(client.getConnectionStatus(), client.getDetectedIdeDisplayName());
};

export const ideInstall: CommandAction = async () => ({
  type: 'message',
  messageType: 'info',
  content:
    'There is no companion to install yet. What one has to do is described in docs/users/editor-companion.md.',
});

/**
 * Connected and connecting are information; any other state is reported as an error, with the
 * details if there are some. The default name is used only when `editor` is undefined.
 */
export function getIdeStatusMessage(
  { status, details }: IdeConnectionState,
  editor = 'the editor',
): StatusMessage {
  if (status === 'connected') {
    return { type: 'message', messageType: 'info', content: `✓ Connected to ${editor}` };
  }
  if (status === 'connecting') {
    return { type: 'message', messageType: 'info', content: '◐ Connecting...' };
  }
  const reason = details ? `: ${details}` : '';
  return { type: 'message', messageType: 'error', content: `✗ Disconnected${reason}` };
}

export function getIdeStatusMessageWithFiles(
  state: IdeConnectionState,
  editor: string | undefined,
  context: IdeContext | undefined,
): StatusMessage {
  const message = getIdeStatusMessage(state, editor);
  const files = context?.workspaceState?.openFiles ?? [];
  // Files are listed only while connected, even if the context still holds some.
  if (state.status !== 'connected' || files.length === 0) return message;
  const lines = formatOpenFiles(files).join('\n');
  // The spread keeps the type and level of the status message and replaces only its content.
  return { ...message, content: `${message.content}\n\nOpen files:\n${lines}\n${FILES_NOTE}` };
}

/** Files of the same name are told apart by their folders. */
function formatOpenFiles(files: ReadonlyArray<{ path: string; isActive?: boolean }>): string[] {
  // Names are collected first, since whether a name is shared can only be told with the whole list
  // at hand.
  const names = files.map(file => path.basename(file.path));
  return files.map(({ path: file, isActive }) => {
    const name = path.basename(file);
    // Each file finds itself once, so more than one hit means that another file has the same name.
    const isShared = names.filter(it => it === name).length > 1;
    // Only the nearest folder is shown: /docs/a/readme.md gets "(/a)" when a second readme.md is
    // open.
    const folder = isShared ? ` (/${path.basename(path.dirname(file))})` : '';
    return `  - ${name}${folder}${isActive ? ' (active)' : ''}`;
  });
}

async function getClient() {
  // Loaded when a command first needs it; the import at the top brings in only a type and so does
  // not load the client.
  const { IdeClient } = await import('@tarn-code/core/ide/ideClient');
  return await IdeClient.getInstance();
}

/**
 * Begins with a line break, which leaves a blank line between the last file and the note.
 */
const FILES_NOTE =
  '\n(Note: The file list is limited to a number of recently accessed files within your workspace and only includes local files on disk)';
