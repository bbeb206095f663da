/*
 * Shows and changes who may talk to the bots, working straight on the pairing stores on disk.
 * listStores finds a store for each paired channel of each project folder, with the current
 * project first. Listing prints from them all, while approving and revoking go through change,
 * which ends at the first store of that channel where the step succeeds. So with the same channel
 * name in two projects, the current one wins.
 */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { listPairedChannels, PairingStore } from '@tarn-code/channel-base/access/pairingStore';
import {
  getChannelsFolder,
  getWorkspaceScopeDirName,
} from '@tarn-code/channel-base/state/channelPaths';
import { sanitizeChannelCommandValue } from '@tarn-code/channel-base/text/guards';
import { writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { failChannelCommand } from './failCommand.ts';

/** `tarn channel pairing list [channel]` */
export function listPairings(channel: string | undefined): void {
  const stores = listStores().filter(({ name }) => channel === undefined || name === channel);
  const lines = stores.flatMap(({ name, scope, store }) => {
    const waiting = store
      .readActive()
      .map(
        ({ code, subject: { type, id, name: label } }) =>
          `  ${code}  ${type} ${id} (${label ?? id})`,
      );
    const allowed = (['user', 'group'] as const).flatMap(type =>
      store.readAllowlist(type).map(id => `  approved  ${type} ${id}`),
    );
    const found = [...waiting, ...allowed];
    // A store without entries gives no heading either, so the list is empty only when no store has
    // anything to show.
    return found.length > 0 ? [`${name} (${scope})`, ...found] : [];
  });
  if (lines.length === 0) lines.push('Nobody waits, and nobody has been let in.');
  for (const line of lines) {
    // The indent is set apart and put in front again, so it stays whatever the sanitizing does to
    // blanks at the start.
    const indent = line.startsWith('  ') ? '  ' : '';
    writeStdoutLine(indent + sanitizeChannelCommandValue(line));
  }
}

/** `tarn channel pairing approve <channel> <code>` */
export function approvePairing(channel: string, code: string): void {
  change(
    channel,
    store => {
      // Undefined is no error yet: it sends change on to the next store of that name.
      const request = store.approve(code);
      if (!request) return undefined;
      // A subject without a name is shown by its id twice, as in "Approved the user 42 (42)".
      const { type, id, name = id } = request.subject;
      return `Approved the ${type} ${name} (${id})`;
    },
    `No open request of channel "${channel}" has the code ${code}.`,
  );
}

/** `tarn channel pairing revoke <channel> <id>` */
export function revokePairing(channel: string, id: string): void {
  change(
    channel,
    store => (store.revoke(id) ? `${id} is shut out` : undefined),
    `Nobody with the id ${id} had been let in to channel "${channel}".`,
  );
}

/** The operator rarely stands in the right folder. */
function change(
  channel: string,
  run: (store: PairingStore) => string | undefined,
  failure: string,
): void {
  try {
    for (const { name, scope, store } of listStores()) {
      const done = name === channel ? run(store) : undefined;
      if (done === undefined) continue;
      const line = `${done} for channel "${name}" of ${scope}.`;
      writeStdoutLine(sanitizeChannelCommandValue(line));
      return;
    }
    // Thrown only to land in the catch below, so a miss is reported like a store that can't be
    // read, with exit code 1.
    throw new Error(failure);
  } catch (error) {
    failChannelCommand(error);
  }
}

interface FoundStore {
  name: string;
  /** The folder of the project, by its name here. */
  scope: string;
  store: PairingStore;
}

/** That of the current folder first. */
function listStores(): FoundStore[] {
  const folder = getChannelsFolder();
  if (!existsSync(folder)) return [];
  const own = getWorkspaceScopeDirName(process.cwd());
  // The comparison yields 1 or -1 only where one of the two is the current project's folder, which
  // moves it to the front. For other pairs it is 0, and since the sort is stable they keep the
  // order in which they were read.
  const scopes = readdirSync(folder, { withFileTypes: true })
    .filter(entry => entry.isDirectory())
    .map(entry => entry.name)
    .sort((a, b) => Number(b === own) - Number(a === own));
  return scopes.flatMap(scope => {
    const path = join(folder, scope);
    return listPairedChannels(path).map(name => ({
      name,
      scope,
      store: new PairingStore(name, path),
    }));
  });
}
