import { createHash } from 'node:crypto';
import type { InstallMetadata } from './extensionRecord.ts';
import { parseGitHubRepo } from './sources/sourceForms.ts';

/**
 * The same for one source, however it is written, and for all of its versions. Ids are stored, so what
 * they are made of must not change.
 */
export function getExtensionId(
  { name }: { name: string },
  metadata: Partial<InstallMetadata> | undefined,
): string {
  const { type, source, pluginName, installId } = metadata ?? {};
  if (installId !== undefined) {
    if (/^[0-9a-f]{64}$/.test(installId)) return installId;
    throw new Error('Stored extension install id is invalid.');
  }
  const isRepository = type === 'git' || type === 'github-release';
  const repository = isRepository && source ? parseGitHubRepo(source) : undefined;
  const text = repository
    ? `https://github.com/${repository.owner}/${repository.repo}`
    : (source ?? name);
  return hashText(pluginName ? `${text}:${pluginName}` : text);
}

export function hashText(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}
