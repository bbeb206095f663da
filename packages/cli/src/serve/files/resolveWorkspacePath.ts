import { realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { isSubpath } from '@tarn-code/core/utils/paths/paths';
import { FsError } from './fsError.ts';
import { type FsIntent, findExistingAncestor, hasSuspiciousPathPattern } from './pathPolicy.ts';

/**
 * The real path behind what a client has named. A link within the workspace is followed, so that its
 * target is read and changed; one that leads out of it is refused.
 */
export async function resolveWithinWorkspace(
  root: string,
  given: string,
  intent: FsIntent,
): Promise<string> {
  if (given.includes('\0') || hasSuspiciousPathPattern(given)) {
    throw new FsError(
      'parse_error',
      `path has a form that is not allowed: ${JSON.stringify(given)}`,
      {
        hint: 'use a plain path, relative to the workspace',
      },
    );
  }
  const absolute = resolve(root, given);
  // Whoever asks what something is wants to hear that it is a link.
  const isAboutEntry = intent === 'stat' && absolute !== root;
  const followed = isAboutEntry ? dirname(absolute) : absolute;
  const { ancestor, tail } = await findExistingAncestor(followed);
  const real = join(await realpath(ancestor), tail, isAboutEntry ? basename(absolute) : '');
  if (isSubpath(root, real)) return real;
  if (isSubpath(root, absolute)) {
    throw new FsError('symlink_escape', `path leads out of the workspace by a symlink: ${given}`, {
      hint: 'name a file whose real path lies in the workspace',
    });
  }
  throw new FsError('path_outside_workspace', `path resolved outside workspace: ${given}`, {
    hint: 'name a file of the workspace',
  });
}
