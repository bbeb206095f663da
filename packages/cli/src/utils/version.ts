import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

// The build puts both values in; they are missing when the sources run as they are, as in tests.
declare const TARN_BUILD_VERSION: string | undefined;
declare const TARN_BUILD_COMMIT: string | undefined;

export const CLI_VERSION: string =
  typeof TARN_BUILD_VERSION === 'string' ? TARN_BUILD_VERSION : '0.0.0';

/** The commit the program was built from, ten hexadecimal digits; empty outside of a repository. */
export const GIT_COMMIT_INFO: string =
  typeof TARN_BUILD_COMMIT === 'string' ? TARN_BUILD_COMMIT : '';

export function getCliVersion(): string {
  return CLI_VERSION;
}

/** "v1.2.3" for "1.2.3"; a label such as "nightly" stays as it is. */
export function formatVersionLabel(version: string): string {
  return /^\d/.test(version) ? `v${version}` : version;
}

export type ReleaseChannel = 'latest' | 'nightly';

export interface PackageJson {
  name?: string;
  version?: string;
  config?: {
    sandboxImageUri?: string;
    /** Only what was published has one. */
    releaseChannel?: ReleaseChannel;
    /** Who signs the companion program for spoken calls. */
    liveHostIdentity?: string;
  };
}

/** The manifest of the package that this code was installed with. */
export function getPackageJson(): PackageJson | undefined {
  packageJson ??= findPackageJson(dirname(fileURLToPath(import.meta.url)));
  return packageJson;
}

let packageJson: PackageJson | undefined;

function findPackageJson(folder: string): PackageJson | undefined {
  try {
    return JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
  } catch {
    const parent = dirname(folder);
    return parent === folder ? undefined : findPackageJson(parent);
  }
}
