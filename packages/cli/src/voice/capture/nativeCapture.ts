/*
 * Offers the microphone library as a recorder that runs in a Node process of its own. Each start
 * first checks that the capture package can be found, then hands the worker's command to
 * createProcessRecorder, which spawns it and passes on its audio. If the check fails, a
 * missing-package error is swapped for one with advice on reinstalling, and other errors go on
 * unchanged.
 */
import { createRequire } from 'node:module';
import { PUBLIC_REGISTRY } from '@tarn-code/core/extensions/sources/npmRegistry';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { findWorkerFile } from '@tarn-code/core/runtime/workerFiles';
import { getErrorMessage, hasErrorCode } from '@tarn-code/core/utils/errors/errors';
import { createProcessRecorder, type VoiceRecorder } from './recorderProcess.ts';

/** Hears the microphone without any program that the user would have to install. */
export function createNativeAudioRecorder(): VoiceRecorder {
  return createProcessRecorder(async () => {
    try {
      // This finds the package without loading it. The worker's standard error is ignored, so a
      // missing package must be noticed here to be explained.
      createRequire(import.meta.url).resolve(CAPTURE_PACKAGE);
    } catch (error) {
      throw explainMissingNativePackage(error);
    }
    // `node` may not be on the search path.
    return { program: process.execPath, args: [await findWorkerFile('voiceCapture')] };
  });
}

export function explainMissingNativePackage(error: unknown): unknown {
  if (!isMissingNativePackageError(error)) return error;
  const message = getErrorMessage(error);
  const code = error instanceof Error && 'code' in error ? error.code : undefined;
  debugLogger.warn('[voice] native package missing:', message, code);
  return new Error(
    `Native voice capture package '${CAPTURE_PACKAGE}' is missing. If Tarn Code was installed from a mirror or private registry, the registry may not have synced this optional package. Reinstall from ${PUBLIC_REGISTRY}/ or make sure the configured registry provides ${CAPTURE_PACKAGE}. (${message})`,
    { cause: error },
  );
}

export function isMissingNativePackageError(error: unknown): boolean {
  const message = getErrorMessage(error);
  if (!message.includes(CAPTURE_PACKAGE)) return false;
  // An error without either code still counts when its message begins like Node's own.
  return (
    hasErrorCode(error, 'ERR_MODULE_NOT_FOUND', 'MODULE_NOT_FOUND') ||
    /^Cannot find (?:package|module)/.test(message)
  );
}

const CAPTURE_PACKAGE = '@picovoice/pvrecorder-node';
const debugLogger = createDebugLogger('VOICE');
