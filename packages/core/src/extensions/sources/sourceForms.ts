/** How people name the places that extensions come from. */
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { expandTilde } from '../../utils/paths/paths.ts';

export type ExtensionSourceType = 'git' | 'github' | 'http' | 'npm' | 'local';

export function parseExtensionSourceType(source: string): ExtensionSourceType {
  const text = source.trim();
  if (/^(?:git@|sso:\/\/|ssh:\/\/)/i.test(text)) return 'git';
  if (/^https?:\/\//i.test(text)) return parseGitHubRepo(text) ? 'github' : 'http';
  if (/^npm:./i.test(text)) return 'npm';
  if (existsSync(resolve(expandTilde(text)))) return 'local';
  if (/^@[\w.-]+\/[\w.-]+(?:@[\w.+-]+)?$/.test(text)) return 'npm';
  return OWNER_AND_REPO.test(text) ? 'github' : 'local';
}

const OWNER_AND_REPO = /^(?!\.)[\w.-]+\/(?!\.)[\w.-]+$/;

/** The plug-in of a marketplace stands behind the last colon: `owner/repo:tool`. */
export function parseSourceAndPluginName(source: string): { repo: string; pluginName?: string } {
  const text = source.trim();
  if (/^npm:/i.test(text)) return { repo: text };
  const prefix = /^(?:https?:\/\/|git@|sso:\/\/|ssh:\/\/)/i.exec(text)?.[0];
  const colon = text.lastIndexOf(':');
  const pluginName = text.slice(colon + 1);
  const isSeparator = prefix
    ? colon >= prefix.length && /^[^/\d][^/]*$/.test(pluginName)
    : // `C:` is a drive.
      colon >= 2;
  return isSeparator && pluginName ? { repo: text.slice(0, colon), pluginName } : { repo: text };
}

export interface GitHubRepo {
  owner: string;
  repo: string;
}

/** Of `owner/repo` or the address of a repository on GitHub. Nothing for anything else. */
export function parseGitHubRepo(source: string): GitHubRepo | undefined {
  const text = source.trim();
  if (!OWNER_AND_REPO.test(text) && !/^https?:\/\//i.test(text)) return undefined;
  if (!URL.canParse(text, GITHUB)) return undefined;
  const { hostname, port, pathname } = new URL(text, GITHUB);
  if (port || !['github.com', 'www.github.com'].includes(hostname)) return undefined;
  const [owner, repo, ...rest] = pathname.replace(/^\/|\/$/g, '').split('/');
  const name = repo?.replace(/\.git$/, '');
  return owner && name && rest.length === 0 ? { owner, repo: name } : undefined;
}

/**
 * The same place in a form that means it everywhere. A project could hold a folder with the short name,
 * and would then be taken for it.
 */
export function getFullSource(source: string, type = parseExtensionSourceType(source)): string {
  const text = source.trim();
  const repository = type === 'github' ? parseGitHubRepo(text) : undefined;
  if (repository) return `${GITHUB}/${repository.owner}/${repository.repo}`;
  return type === 'npm' && !/^npm:/i.test(text) ? `npm:${text}` : text;
}

const GITHUB = 'https://github.com';
