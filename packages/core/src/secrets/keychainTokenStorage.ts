import { randomBytes } from 'node:crypto';
import { createDebugLogger } from '../log/debugLogger.ts';
import { getErrorMessage } from '../utils/errors/errors.ts';
import { BaseTokenStorage, PROBE_PREFIX, type StoredEntry } from './baseTokenStorage.ts';

type KeychainLibrary = typeof import('@napi-rs/keyring');

/** Keeps its entries in the keychain of the operating system. */
export class KeychainTokenStorage extends BaseTokenStorage {
  private library: Promise<KeychainLibrary | undefined> | undefined;
  private availability: Promise<boolean> | undefined;

  /** Writes, reads and deletes a trial entry; the answer holds for the life of this object. */
  checkKeychainAvailability(): Promise<boolean> {
    this.availability ??= this.probe();
    return this.availability;
  }

  async readEntry(name: string): Promise<string | null> {
    return (await this.open(name)).getPassword();
  }

  async writeEntry(name: string, text: string): Promise<void> {
    await (await this.open(name)).setPassword(text);
  }

  async deleteEntry(name: string): Promise<boolean> {
    return (await this.open(name)).deleteCredential();
  }

  async listEntries(): Promise<StoredEntry[]> {
    await this.assertAvailable();
    const library = await this.requireLibrary();
    const found = await library.findCredentialsAsync(this.serviceName);
    return found.map(({ account, password }) => ({ name: account, text: password }));
  }

  private async open(name: string) {
    await this.assertAvailable();
    return this.createEntry(await this.requireLibrary(), name);
  }

  private async assertAvailable(): Promise<void> {
    if (!(await this.checkKeychainAvailability())) throw new Error('Keychain is not available');
  }

  private async requireLibrary(): Promise<KeychainLibrary> {
    const library = await this.loadLibrary();
    if (!library) throw new Error('The keychain library is not available');
    return library;
  }

  private createEntry({ AsyncEntry }: KeychainLibrary, name: string) {
    // Otherwise Linux may choose the keyring of the kernel, which forgets all at a restart.
    return new AsyncEntry(this.serviceName, name, { linux: { store: 'secret-service' } });
  }

  /** It is optional: some platforms have none. */
  private loadLibrary(): Promise<KeychainLibrary | undefined> {
    this.library ??= import('@napi-rs/keyring').catch(error => {
      log.debug('There is no library for the keychain:', getErrorMessage(error));
      return undefined;
    });
    return this.library;
  }

  private async probe(): Promise<boolean> {
    const library = await this.loadLibrary();
    if (!library) return false;
    const name = PROBE_PREFIX + randomBytes(8).toString('hex');
    const trial = async () => {
      const entry = this.createEntry(library, name);
      await entry.setPassword(PROBE_TEXT);
      const text = await entry.getPassword();
      return (await entry.deleteCredential()) && text === PROBE_TEXT;
    };
    let timer: NodeJS.Timeout | undefined;
    // A locked keychain may ask somebody who isn't there.
    const giveUp = new Promise<boolean>(resolve => {
      timer = setTimeout(() => resolve(false), PROBE_LIMIT_MS);
    });
    try {
      return await Promise.race([trial(), giveUp]);
    } catch (error) {
      log.debug('The keychain can not be used:', getErrorMessage(error));
      return false;
    } finally {
      clearTimeout(timer);
    }
  }
}

const PROBE_TEXT = 'probe';
const PROBE_LIMIT_MS = 10_000;

const log = createDebugLogger('SECRETS');
