/** The one road by which an extension comes, whoever asks for it. */
import { existsSync } from 'node:fs';
import { copyFile, mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { createDebugLogger } from '../../log/debugLogger.ts';
import { atomicWriteJSON } from '../../utils/files/atomicWrite.ts';
import { assertPackage, convertPackage } from '../convert/detectFormat.ts';
import type { ExtensionManager } from '../extensionManager.ts';
import type {
  ExtensionIdentity,
  ExtensionRecord,
  ExtensionSetting,
  InstallMetadata,
} from '../extensionRecord.ts';
import {
  deleteSettingsSnapshot,
  getSettingsChanges,
  isSettingsFile,
  readSettingsSelector,
  writeSetting,
} from '../extensionSettings.ts';
import { loadExtension } from '../loadExtension.ts';
import { INSTALL_METADATA_FILE, MANIFEST_FILE } from '../manifest.ts';
import { type FetchOptions, fetchPackage } from '../sources/fetchPackage.ts';
import type { ScopeActivation } from '../store/extensionStore.ts';
import { createTransactionId } from '../store/journal.ts';
import { type ConsentRequest, collectConsentItems, findNewItems } from './consentItems.ts';
import { copyDirectory } from './copyPackage.ts';

export interface InstallRequest extends Pick<FetchOptions, 'ref' | 'choosePlugin' | 'signal'> {
  source: string;
  /** Use the extension from its own folder, where it is being written. */
  isLink?: boolean;
  /** The source is a file that is gone afterwards; this is what it was called. */
  snapshotName?: string;
  requestConsent: (request: ConsentRequest) => Promise<boolean>;
  /** Nothing when the user has left the question; an empty text leaves the setting without a value. */
  requestSetting: (setting: ExtensionSetting, extensionName: string) => Promise<string | undefined>;
  initialActivation?: ScopeActivation;
}

/** Everything is fetched, checked and agreed to. Either of the two functions ends it. */
export interface PreparedExtension {
  identity: ExtensionIdentity;
  version: string | undefined;
  /** The one that is replaced. */
  previous: ExtensionRecord | undefined;
  commit(): Promise<void>;
  dispose(): Promise<void>;
}

export async function prepareInstall(
  manager: ExtensionManager,
  request: InstallRequest,
): Promise<PreparedExtension> {
  const { staging } = await manager.store.withLock(async () => manager.store.paths);
  // The files lie here until they take the place of the old ones: in the same file system.
  const stagingDirectory = join(staging, createTransactionId());
  const work = `${stagingDirectory}-fetched`;
  let oldFolder: string | undefined;
  let secrets: string | undefined;
  let isCommitted = false;
  const discard = async () => {
    if (!isCommitted) {
      // Those that the old version has must outlive a failed update.
      const old = oldFolder && (await readSettingsSelector(oldFolder));
      if (secrets && secrets !== old) await deleteSettingsSnapshot(secrets);
    }
    await removeAll(stagingDirectory, work);
  };
  try {
    await bringPackage(manager, request, stagingDirectory, work);
    await removeAll(work);
    const record = await loadStaged(stagingDirectory, manager);
    const identity = { id: record.id, name: record.name };
    const previous = manager.findInstalled(identity);
    oldFolder = previous && manager.getInstallFolder(previous);
    await askForConsent(manager, request, record, oldFolder);

    if (oldFolder) await keepSettings(oldFolder, stagingDirectory);
    const settings = getSettingsChanges(record.config.settings ?? [], previous?.config.settings);
    try {
      for (const setting of settings) {
        const value = await request.requestSetting(setting, record.name);
        if (value === undefined) throw new Error(`"${record.name}" was not installed: cancelled.`);
        if (value !== '') await writeSetting(stagingDirectory, setting, value);
      }
    } finally {
      secrets = await readSettingsSelector(stagingDirectory);
    }
    request.signal?.throwIfAborted();
    return {
      identity,
      version: record.version,
      previous,
      async commit() {
        await manager.store.commitArtifact({
          operation: previous ? 'update' : 'install',
          identity,
          stagingDirectory,
          ...(request.initialActivation && { initialActivation: request.initialActivation }),
        });
        isCommitted = true;
      },
      dispose: discard,
    };
  } catch (error) {
    await discard();
    throw error;
  }
}

/** Fetches, converts and checks. Afterwards the folder holds the extension as it will be installed. */
async function bringPackage(
  { projectFolder }: ExtensionManager,
  { source, ref, isLink = false, snapshotName, choosePlugin, signal }: InstallRequest,
  stagingDirectory: string,
  work: string,
): Promise<void> {
  const options = { folder: join(work, 'package'), ref, choosePlugin, projectFolder, signal };
  const { folder, metadata: found, listed } = await fetchPackage(source, options);
  const metadata: InstallMetadata =
    snapshotName === undefined ? found : { ...found, type: 'snapshot', source: snapshotName };
  if (isLink) {
    if (metadata.type !== 'local') throw new Error('Only a folder can be linked.');
    if (!existsSync(join(folder, MANIFEST_FILE))) {
      throw new Error(`A folder needs a ${MANIFEST_FILE} to be linked. You can install this one.`);
    }
    const linked = { ...metadata, type: 'link' } as const;
    await mkdir(stagingDirectory, { recursive: true });
    return writeMetadata(stagingDirectory, linked);
  }
  // Before a whole home folder is copied, because somebody was in the wrong one.
  if (!listed) assertPackage(folder);
  await copyDirectory(folder, stagingDirectory, signal);
  // A package must not come with values, or with the name of another one's secrets.
  const own = (await readdir(stagingDirectory)).filter(
    name => isSettingsFile(name) || name === INSTALL_METADATA_FILE,
  );
  await removeAll(...own.map(name => join(stagingDirectory, name)));
  const { originSource } = await convertPackage(stagingDirectory, listed);
  await writeMetadata(stagingDirectory, { ...metadata, ...(originSource && { originSource }) });
}

function writeMetadata(folder: string, metadata: InstallMetadata): Promise<void> {
  return atomicWriteJSON(join(folder, INSTALL_METADATA_FILE), metadata, { mode: 0o600 });
}

async function loadStaged(folder: string, manager: ExtensionManager): Promise<ExtensionRecord> {
  const record = await loadExtension(folder, { ...manager.loadOptions, ignoresSettings: true });
  if (!record) throw new Error(`${MANIFEST_FILE} can not be read.`);
  return record;
}

async function askForConsent(
  manager: ExtensionManager,
  { requestConsent }: InstallRequest,
  record: ExtensionRecord,
  oldFolder: string | undefined,
): Promise<void> {
  const items = await collectConsentItems(record);
  const { name, version, installMetadata } = record;
  const old =
    oldFolder &&
    (await loadExtension(oldFolder, { ...manager.loadOptions, ignoresSettings: true }).catch(
      () => undefined,
    ));
  const source = describeSource(installMetadata);
  const formerSource = old ? describeSource(old.installMetadata) : source;
  const hasMoved = formerSource !== source;
  // What another author brings is all new.
  const known = old && !hasMoved ? await collectConsentItems(old) : [];
  const newItems = findNewItems(items, known);
  if (old && !hasMoved && newItems.length === 0) return;
  const isAgreed = await requestConsent({
    name,
    version,
    source,
    ...(hasMoved && { formerSource }),
    isUpdate: Boolean(old),
    items: newItems,
  });
  if (!isAgreed) throw new ConsentRefusedError(name);
}

/** A marketplace may lead to anybody's files, and to other ones from one day to the next. */
function describeSource({
  source,
  pluginName,
  externalContent,
}: Partial<InstallMetadata> = {}): string {
  const place = [source, pluginName].filter(Boolean).join(':');
  return externalContent ? `${place} (${externalContent.source})` : place;
}

export class ConsentRefusedError extends Error {
  override name = 'ConsentRefusedError';

  constructor(extensionName: string) {
    super(`"${extensionName}" was not installed, because you did not agree.`);
  }
}

async function keepSettings(from: string, to: string): Promise<void> {
  for (const name of (await readdir(from)).filter(isSettingsFile)) {
    await copyFile(join(from, name), join(to, name));
  }
}

async function removeAll(...paths: string[]): Promise<void> {
  for (const path of paths) {
    await rm(path, { recursive: true, force: true, maxRetries: 3 }).catch(error =>
      log.warn(`Failed to clean prepared extension files: ${error}`),
    );
  }
}

const log = createDebugLogger('EXTENSIONS');
