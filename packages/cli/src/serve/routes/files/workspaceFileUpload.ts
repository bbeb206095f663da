/*
 * Stores the raw body of one request as a new file in the workspace, never in place of a file that
 * is there. A request first takes one of a few places counted for its runtime, then has its body
 * read whole into memory, and then tries one name after another until a write succeeds. The place
 * is given back in a `finally`, so a failed upload or a client that has left frees it as well.
 */
import { basename, dirname, extname, join } from 'node:path';
import { ServeError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { readMember } from '@tarn-code/core/utils/json/members';
import express, { type Request, type Response } from 'express';
import type { ServeRoutes } from '../../app/serveRoutes.ts';
import type { PublishedFile } from '../../files/atomicPublish.ts';
import { FsError } from '../../files/fsError.ts';
import type { WorkspaceFileSystem } from '../../files/workspaceFileSystem.ts';
import { hostedService } from '../../services/hostedService.ts';
import type { WorkspaceRuntime } from '../../workspaces/workspaceRuntime.ts';
import { onFiles, workspaceRelative } from './fileRequests.ts';
import { fitFilenameToByteCap } from './fitFilename.ts';

/** Takes the bytes of a file as they come. A place is taken until all of them lie on the disk. */
export function registerWorkspaceFileUpload(routes: ServeRoutes): void {
  const options = { isStrict: true, needsTrust: true };
  onFiles(routes, 'post', '/file/upload', options, async call => {
    const { files, runtime, request, response, requireQuery, assertOpen } = call;
    const given = requireQuery('path');
    const uploads = runningUploads(runtime);
    // No `await` stands between this check and the increment, so two requests cannot both take the
    // last place.
    if (uploads.count >= MAX_UPLOADS) throw new UploadBusyError();
    uploads.count++;
    try {
      const bytes = await readBody(request, response);
      // The client has gone, and no file must tell of it.
      if (!bytes) {
        response.destroy();
        return undefined;
      }
      // Receiving the body can take long, so the workspace is checked once more before anything is
      // written to it.
      assertOpen();
      const { path, ...written } = await writeUnderFreeName(files, given, bytes);
      response.status(201);
      return { kind: 'upload', path: workspaceRelative(runtime, path), ...written };
    } finally {
      uploads.count--;
    }
  });
}

const runningUploads = hostedService('uploads', (_runtime: WorkspaceRuntime) => ({ count: 0 }));

class UploadBusyError extends ServeError {
  override readonly name = 'UploadBusyError';

  constructor() {
    super('Too many uploads in progress', {
      status: 429,
      code: 'upload_busy',
      fields: { errorKind: 'upload_busy', status: 429, retryAfterSeconds: 1 },
      retryAfterSeconds: 1,
    });
  }
}

/** What is there stays: the new file gets a number. */
async function writeUnderFreeName(
  files: WorkspaceFileSystem,
  given: string,
  bytes: Uint8Array,
): Promise<PublishedFile & { path: string }> {
  // `basename` ignores a slash at the end, so `docs/` would otherwise be stored as a file named
  // `docs`.
  if (/[\\/]$/.test(given)) throw new FsError('parse_error', 'path must name a file');
  const extension = extname(given);
  const stem = basename(given, extension);
  // Number 0 is the plain name: `report.pdf` is followed by `report (1).pdf` and so on up to 1000,
  // which makes 1001 attempts. Only the last extension is split off, so `a.tar.gz` leads to `a.tar
  // (1).gz`.
  for (let number = 0; number <= MAX_NUMBER; number++) {
    const suffix = number === 0 ? '' : ` (${number})`;
    const name = fitFilenameToByteCap(stem, suffix, extension, MAX_NAME_BYTES);
    if (name === undefined) throw new FsError('parse_error', 'the name of the file is too long');
    try {
      const path = await files.resolve(join(dirname(given), name), 'write');
      return { path, ...(await files.writeBytesAtomic(path, bytes)) };
    } catch (error) {
      // Only a taken name leads to the next number; any other failure ends the upload. The attempt
      // itself reports the collision, so no separate check can be outdated by the time of the
      // write.
      if (!(error instanceof FsError) || error.kind !== 'file_already_exists') throw error;
    }
  }
  throw new FsError('file_already_exists', `too many files have this name: ${given}`);
}

const readRaw = express.raw({
  type: 'application/octet-stream',
  limit: '50mb',
  // The file is what was sent, whatever a header says about it.
  inflate: false,
});

/** Nothing when the client has gone in the middle. */
async function readBody(request: Request, response: Response): Promise<Buffer | undefined> {
  // The parser is called by hand with `resolve` as its `next`: success gives undefined and a
  // failure gives the error as a value, to be sorted below.
  const error = await new Promise<unknown>(resolve => void readRaw(request, response, resolve));
  const { body } = request;
  if (error === undefined && Buffer.isBuffer(body)) return body;
  if (readMember(error, 'type') === 'request.aborted' || response.destroyed) return undefined;
  const status = readMember(error, 'status');
  if (status === 413) {
    throw new FsError('file_too_large', 'Uploads may have up to 50 MB', {
      hint: 'copy the file to the machine of the daemon by another way',
    });
  }
  // Two cases get past this line. A 415 from the parser means an encoded body, as `inflate` is
  // off; no error at all means that the parser skipped a body of another type.
  if (error !== undefined && status !== 415) throw error;
  const message = error
    ? 'File uploads do not support encoded request bodies'
    : 'File uploads need the type application/octet-stream';
  const errorKind = 'unsupported_media_type';
  throw new ServeError(message, {
    status: 415,
    code: errorKind,
    fields: { errorKind, status: 415 },
  });
}

/**
 * Each body is held in memory, so three of 50 MB can take about 150 MB for one runtime.
 */
const MAX_UPLOADS = 3;
const MAX_NAME_BYTES = 255;
const MAX_NUMBER = 1_000;
