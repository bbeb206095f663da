import type { CompactionSettings } from '../../config/valueTypes.ts';

/** How compaction behaves beside its token levels. */
export interface CompactionTuning {
  /** Files and images that are put back beside the summary; 0 means none. */
  maxRecentFiles: number;
  maxRecentImages: number;
  enableScreenshotTrigger: boolean;
  screenshotTriggerThreshold: number;
  /** Characters of base64 in all images together. */
  imagePayloadThreshold: number;
}

/** Variables win over settings. Read anew at each call, so that a change counts at once. */
export function resolveCompactionTuning(
  settings: CompactionSettings = {},
  env: NodeJS.ProcessEnv = process.env,
): CompactionTuning {
  const count = { integer: true, minInclusive: 0 };
  const threshold = { integer: true, minInclusive: 1 };
  return {
    maxRecentFiles: resolveNumber(
      env['TARN_COMPACT_MAX_RECENT_FILES'],
      settings.maxRecentFilesToRetain,
      5,
      count,
    ),
    maxRecentImages: resolveNumber(
      env['TARN_COMPACT_MAX_RECENT_IMAGES'],
      settings.maxRecentImagesToRetain,
      3,
      count,
    ),
    enableScreenshotTrigger:
      readSwitch(env['TARN_COMPACT_SCREENSHOT_TRIGGER']) ??
      settings.enableScreenshotTrigger ??
      true,
    screenshotTriggerThreshold: resolveNumber(
      env['TARN_COMPACT_SCREENSHOT_THRESHOLD'],
      settings.screenshotTriggerThreshold,
      20,
      threshold,
    ),
    imagePayloadThreshold: resolveNumber(
      env['TARN_IMAGE_PAYLOAD_THRESHOLD'],
      settings.imagePayloadThreshold,
      12_000_000,
      threshold,
    ),
  };
}

/** The first of variable, setting and default that is a valid number. */
export function resolveNumber(
  envText: string | undefined,
  setting: number | undefined,
  fallback: number,
  { integer = false, minInclusive }: { integer?: boolean; minInclusive: number },
): number {
  const isValid = (value: number | undefined): value is number =>
    Number.isFinite(value) &&
    Number(value) >= minInclusive &&
    (!integer || Number.isSafeInteger(value));
  const text = envText?.trim() ?? '';
  const isReadable = integer ? /^\d+$/.test(text) : text !== '';
  const given = isReadable ? Number(text) : undefined;
  if (isValid(given)) return given;
  return isValid(setting) ? setting : fallback;
}

function readSwitch(text: string | undefined): boolean | undefined {
  const word = text?.trim().toLowerCase() ?? '';
  if (['1', 'true', 'yes', 'on'].includes(word)) return true;
  return ['0', 'false', 'no', 'off'].includes(word) ? false : undefined;
}
