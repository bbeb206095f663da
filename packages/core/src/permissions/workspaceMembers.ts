/** Settings of a project that name other folders as parts of it, whose build and install scripts run with its own. */
import { join } from 'node:path';
import { readTextIfPossible } from '../git/gitFolders.ts';
import { createGlobMatcher } from '../utils/globs/globMatcher.ts';
import { readMember } from '../utils/json/members.ts';

export type MemberFile = 'Cargo.toml' | 'package.json' | 'pnpm-workspace.yaml';

/** Whether a path below the folder is a member, or holds one. Settings that can't be read may name any. */
export function isMember(path: string, folder: string, files: readonly MemberFile[]): boolean {
  return files.some(file => {
    try {
      const text = readTextIfPossible(join(folder, file)) ?? '';
      return readPatterns(file, text).some(pattern => mayLeadTo(pattern, path));
    } catch {
      return true;
    }
  });
}

function readPatterns(file: MemberFile, text: string): string[] {
  if (text.trim() === '') return [];
  if (file === 'package.json') {
    const workspaces = readMember(JSON.parse(text), 'workspaces');
    // `{"packages": ["packages/*"]}` is an older form.
    const list = Array.isArray(workspaces) ? workspaces : readMember(workspaces, 'packages');
    return Array.isArray(list) ? list.filter(it => typeof it === 'string') : [];
  }
  if (file === 'pnpm-workspace.yaml')
    return readAll(text, /(?:^[ \t]*-[ \t]*["']?|[[,]\s*["']?)([^"'\s,\]#]+)/gm);
  return readAll(text, /^[ \t]*(?:workspace\.)?members\s*=\s*\[([^\]]*)/gm).flatMap(list =>
    readAll(list, /["']([^"']+)["']/g),
  );
}

function readAll(text: string, pattern: RegExp): string[] {
  return [...text.matchAll(pattern)].map(([, found = '']) => found);
}

/** `packages/*` names `packages/a`, and so leads to `packages`, too. It does not lead to `packages/a/b`. */
function mayLeadTo(pattern: string, path: string): boolean {
  const steps = pattern.split('/').filter(step => step !== '' && step !== '.');
  const names = path.split('/');
  const anyDepth = steps.indexOf('**');
  if (anyDepth < 0 && names.length > steps.length) return false;
  return names
    .slice(0, anyDepth < 0 ? undefined : anyDepth)
    .every((name, index) => createGlobMatcher(steps[index]!, { dot: true })(name));
}
