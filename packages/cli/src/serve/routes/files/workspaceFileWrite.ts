/*
 * Serves the two routes that change text files, one for the whole content and one for a passage in
 * it. Each reads and checks all fields of the body before the path is resolved, so a malformed
 * request fails before any file is touched.
 */
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import { FsError } from '../../files/fsError.ts';
import { readExpectedHash, validateWriteTextAtomicOptions } from '../../files/textWrites.ts';
import type { ParsedBody } from '../../http/requestParsing.ts';
import { onFiles, workspaceRelative } from './fileRequests.ts';

const OPTIONS = { isStrict: true, needsTrust: true };

export function registerWorkspaceFileWrites(routes: ServeRoutes): void {
  onFiles(routes, 'post', '/file/write', OPTIONS, async ({ files, runtime, body }) => {
    const content = requireText(body, 'content');
    const options = validateWriteTextAtomicOptions(body);
    const path = await files.resolve(requirePath(body), 'write');
    const written = await files.writeTextAtomic(path, content, options);
    return { kind: 'write', path: workspaceRelative(runtime, path), ...written };
  });

  onFiles(routes, 'post', '/file/edit', OPTIONS, async ({ files, runtime, body }) => {
    const oldText = requireText(body, 'oldText');
    // An empty text would be found at every position, so it cannot say which passage is meant.
    // `newText` may be empty.
    if (oldText === '') throw new FsError('parse_error', 'oldText must not be empty');
    const edit = {
      oldText,
      newText: requireText(body, 'newText'),
      expectedHash: readExpectedHash(body['expectedHash']),
    };
    const path = await files.resolve(requirePath(body), 'edit');
    const written = await files.editText(path, edit);
    return { kind: 'edit', path: workspaceRelative(runtime, path), ...written };
  });
}

function requirePath(body: ParsedBody): string {
  const path = requireText(body, 'path');
  if (path === '') throw new FsError('parse_error', 'path must not be empty');
  return path;
}

/**
 * Lets the empty string pass and trims nothing, because blanks count in the content of a file.
 * Callers that need more, such as `requirePath`, check it themselves.
 */
function requireText(body: ParsedBody, name: string): string {
  const text = body[name];
  if (typeof text === 'string') return text;
  throw new FsError('parse_error', `${name} must be a string`);
}
