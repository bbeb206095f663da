import { ServeError, WorkspaceDrainingError } from '@tarn-code/acp-bridge/errors/serveErrors';
import { readMember } from '@tarn-code/core/utils/json/members';
import express, { type Request, type Response } from 'express';
import { AUDIO_TYPES, type VoiceClip } from '../../voice/serviceProtocol/batchRecognition.ts';
import type { VoiceLease } from './voiceLeaseCoordinator.ts';

/** Reads a recording as it comes, while the place for it is held. */
export async function readAudioBody(
  request: Request,
  response: Response,
  { signal: revoked }: Pick<VoiceLease, 'signal'>,
  workspaceCwd: string,
): Promise<VoiceClip> {
  const mimeType = readMediaType(request);
  if (!isSupportedAudioContentType(mimeType)) {
    throw new ServeError(`Send a recording as one of: ${[...AUDIO_TYPES.keys()].join(', ')}`, {
      status: 415,
      code: 'unsupported_audio_type',
    });
  }
  if (revoked.aborted) throw new WorkspaceDrainingError(workspaceCwd);
  await new Promise<void>((resolve, reject) => {
    const refuse = () => {
      // Nobody waits for the rest of the recording.
      response.once('close', () => request.destroy());
      reject(new WorkspaceDrainingError(workspaceCwd));
    };
    revoked.addEventListener('abort', refuse, { once: true });
    parseAudio(request, response, error => {
      revoked.removeEventListener('abort', refuse);
      if (error) reject(describeBodyError(error));
      else resolve();
    });
  });
  const body: unknown = request.body;
  return { data: body instanceof Uint8Array ? body : new Uint8Array(), mimeType };
}

/** The library marks what was wrong with the body. It also tells when the client has gone in the middle. */
function describeBodyError(error: unknown): unknown {
  const status = Number(readMember(error, 'status'));
  if (status === 413) {
    const message = 'The recording is larger than 10 MB.';
    return new ServeError(message, { status, code: 'recording_too_large' });
  }
  return status >= 400 && status < 500
    ? new ServeError('The recording could not be read.', { status, code: 'invalid_recording' })
    : error;
}

export function isSupportedAudioContentType(mimeType: string): boolean {
  return AUDIO_TYPES.has(mimeType);
}

function readMediaType({ headers }: Pick<Request, 'headers'>): string {
  return (headers['content-type'] ?? '').split(';')[0]?.trim().toLowerCase() ?? '';
}

const parseAudio = express.raw({ type: () => true, limit: 10 * 1024 * 1024 });
