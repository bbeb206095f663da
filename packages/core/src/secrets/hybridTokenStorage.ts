import { BaseTokenStorage, type StoredEntry } from './baseTokenStorage.ts';
import { FileTokenStorage, type FileTokenStorageOptions } from './fileTokenStorage.ts';
import { KeychainTokenStorage } from './keychainTokenStorage.ts';

export type TokenStorageType = 'keychain' | 'file';

/** The keychain where there is a usable one, else a file. */
export class HybridTokenStorage extends BaseTokenStorage {
  private readonly keychain: KeychainTokenStorage;
  private readonly file: FileTokenStorage;

  constructor(serviceName: string, fileOptions: FileTokenStorageOptions) {
    super(serviceName);
    this.keychain = new KeychainTokenStorage(serviceName);
    this.file = new FileTokenStorage(serviceName, fileOptions);
  }

  async getStorageType(): Promise<TokenStorageType> {
    return (await this.keychain.checkKeychainAvailability()) ? 'keychain' : 'file';
  }

  async readEntry(name: string): Promise<string | null> {
    return (await this.choose()).readEntry(name);
  }

  async writeEntry(name: string, text: string): Promise<void> {
    return (await this.choose()).writeEntry(name, text);
  }

  async deleteEntry(name: string): Promise<boolean> {
    return (await this.choose()).deleteEntry(name);
  }

  async listEntries(): Promise<StoredEntry[]> {
    return (await this.choose()).listEntries();
  }

  private async choose(): Promise<BaseTokenStorage> {
    return (await this.getStorageType()) === 'keychain' ? this.keychain : this.file;
  }
}
