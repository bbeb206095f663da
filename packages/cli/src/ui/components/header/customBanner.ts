// The logo and the lines that users and administrators put into the header instead of ours.
import { readFileSync, statSync } from 'node:fs';
import { dirname, isAbsolute, resolve } from 'node:path';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { truncateCodePoints } from '@tarn-code/core/utils/text/formatters';
import { stripTerminalControlSequences } from '@tarn-code/core/utils/text/sanitizeText';
import type { LoadedSettings } from '../../../config/settings/settings.ts';
import { takeWidth } from '../../../text/textWidth.ts';

/**
 * A key is present only with a text that is not empty, so a missing one leaves room for the
 * defaults of the header.
 */
export interface ResolvedBanner {
  asciiArt: { small?: string; large?: string };
  title?: string;
  subtitle?: string;
}

type BannerSettings = Pick<
  LoadedSettings,
  'system' | 'workspace' | 'user' | 'systemDefaults' | 'isTrusted' | 'merged'
>;

const logger = createDebugLogger('BANNER');

const MAX_ART_LINES = 30;
const MAX_ART_COLS = 120;
const MAX_ART_FILE_BYTES = 64 * 1024;
const MAX_TITLE_LENGTH = 80;
const MAX_SUBTITLE_LENGTH = 160;

/**
 * Titles come from the merged settings, but art is looked up scope by scope, because a relative
 * path counts from the folder of the settings file that names it.
 */
export function resolveCustomBanner(settings: BannerSettings): ResolvedBanner {
  const { customBannerTitle, customBannerSubtitle } = settings.merged.ui ?? {};
  const title = sanitizeSingleLine(customBannerTitle, MAX_TITLE_LENGTH, 'ui.customBannerTitle');
  const subtitle = sanitizeSingleLine(
    customBannerSubtitle,
    MAX_SUBTITLE_LENGTH,
    'ui.customBannerSubtitle',
  );
  const tiers = collectScopedTiers(settings);
  // Shared by both sizes, so a text or file that serves both is read and cleaned once and its
  // warnings are logged once.
  const cleaned = new Map<string, string>();
  const small = tiers.small && resolveTier(tiers.small, cleaned);
  const large = tiers.large && resolveTier(tiers.large, cleaned);
  return {
    asciiArt: { ...(small && { small }), ...(large && { large }) },
    ...(title && { title }),
    ...(subtitle && { subtitle }),
  };
}

/** The largest art that leaves room for the panel beside it. */
export function pickAsciiArtTier(
  small: string | undefined,
  large: string | undefined,
  availableWidth: number,
  logoGap: number,
  minInfoPanelWidth: number,
  measureWidth: (art: string) => number,
): string | undefined {
  // Large stands first and so wins when both fit. Empty art is passed over, and undefined means
  // that there is no room for a logo.
  return [large, small].find(
    art => art && measureWidth(art) + logoGap + minInfoPanelWidth <= availableWidth,
  );
}

type ArtSource = string | { path: string };
type Size = 'small' | 'large';
type Tiers = Partial<Record<Size, ArtSource | undefined>>;

interface ScopedTier {
  source: ArtSource;
  /** Where the settings file lies; empty for a scope without one. */
  folder: string;
}

/** Each size comes from the first scope that has it. */
function collectScopedTiers(settings: BannerSettings): Partial<Record<Size, ScopedTier>> {
  const { system, workspace, user, systemDefaults, isTrusted } = settings;
  // From the strongest scope to the weakest. An untrusted workspace is left out before its art is
  // looked at, so none of its files is read.
  const scopes = [system, ...(isTrusted ? [workspace] : []), user, systemDefaults];
  const found: Partial<Record<Size, ScopedTier>> = {};
  for (const scope of scopes) {
    if (found.small && found.large) break;
    // An empty path must stay empty: dirname would turn it into '.', and the art would count from
    // the folder of the process.
    const folder = scope.path && dirname(scope.path);
    const tiers = normalizeTiers(scope.settings.ui?.customAsciiArt);
    for (const size of SIZES) {
      const source = tiers[size];
      // Sizes are settled one by one, so small may come from the system and large from the user. A
      // source found here keeps its place even if it later proves empty or unreadable; no weaker
      // scope steps in.
      if (found[size] || source === undefined) continue;
      // Without a folder even an absolute path is refused, but a weaker scope may still fill this
      // size.
      if (typeof source !== 'string' && !folder) {
        logger.warn(
          `Ignoring ui.customAsciiArt.${size}: {path} entry has no owning settings file directory to resolve against.`,
        );
      } else {
        found[size] = { source, folder };
      }
    }
  }
  return found;
}

const SIZES: readonly Size[] = ['small', 'large'];

/**
 * Brings the accepted shapes into one: a string or {path} serves both sizes, while {small, large}
 * gives each its own. Any other shape is logged and counts as no art.
 */
function normalizeTiers(value: unknown): Tiers {
  if (value === undefined || value === null) return {};
  if (typeof value === 'string') return { small: value, large: value };
  if (isRecord(value)) {
    const { path } = value;
    // The presence of a key counts here, not its value.
    const hasSizes = 'small' in value || 'large' in value;
    if (typeof path === 'string' && hasSizes) {
      logger.warn(
        'Ignoring ui.customAsciiArt: object combines `path` with `small` / `large`. Use one shape or the other.',
      );
      return {};
    }
    if (typeof path === 'string') return { small: { path }, large: { path } };
    if (hasSizes)
      return { small: validateSource(value['small']), large: validateSource(value['large']) };
  }
  logger.warn('Ignoring ui.customAsciiArt: expected a string, {path}, or {small,large} object.');
  return {};
}

/**
 * A size of the wrong shape is dropped alone; the other one stays in use.
 */
function validateSource(value: unknown): ArtSource | undefined {
  if (value === undefined || value === null) return undefined;
  if (typeof value === 'string') return value;
  if (isRecord(value) && typeof value['path'] === 'string') return { path: value['path'] };
  logger.warn('Ignoring ui.customAsciiArt tier: expected a string or {path} object.');
  return undefined;
}

/** `cleaned` holds what was read for the other size. */
function resolveTier({ source, folder }: ScopedTier, cleaned: Map<string, string>): string {
  if (typeof source === 'string') {
    if (!source.trim()) return '';
    // The prefixes keep an inline text apart from a path that reads the same.
    return getOrCompute(`inline:${source}`, () => sanitizeArt(source));
  }
  const path = isAbsolute(source.path) ? source.path : resolve(folder, source.path);
  return getOrCompute(`path:${path}`, () => sanitizeArt(readArtFile(path)));

  function getOrCompute(key: string, compute: () => string): string {
    // With `??` an empty result counts as known, so a file that could not be read is not tried
    // again for the other size.
    const art = cleaned.get(key) ?? compute();
    cleaned.set(key, art);
    return art;
  }
}

/** A pipe or a device would hold up the start. */
function readArtFile(path: string): string {
  try {
    // stat looks at the file without opening it, so kind and size are settled before anything can
    // block. It follows links, so a link to a regular file passes.
    const stats = statSync(path);
    if (stats.isFile() && stats.size <= MAX_ART_FILE_BYTES) return readFileSync(path, 'utf8');
    logger.warn(`Ignoring ${path}: banner art is a regular file of at most 64 KiB.`);
  } catch (error) {
    logger.warn(`Could not read banner art from ${path}:`, error);
  }
  // An empty text makes the caller leave this size out.
  return '';
}

/** Art without anything that the terminal would obey, cut to a size that leaves room for the rest. */
export function sanitizeArt(raw: string): string {
  // The order matters. Line ends are unified first, since a lone \r would otherwise become a
  // space. Whole sequences go before single control characters, because without its ESC the rest
  // of a colour code, `[31m`, would stay as visible text. Each sequence leaves one space, so
  // `\x1b[31m/\` becomes ` /\`.
  const rows = raw
    .replace(/\r\n?/g, '\n')
    .replace(OPERATING_SYSTEM_COMMANDS, ' ')
    .replace(CONTROL_SEQUENCES, ' ')
    .replace(SHORT_SEQUENCES, ' ')
    .replace(/[\x00-\x08\x0b-\x1f\x7f-\x9f]/g, ' ')
    .split('\n');
  // Trimmed before the width is cut, so that blanks at the end of a row neither use up columns nor
  // cause a warning.
  const lines = rows.slice(0, MAX_ART_LINES).map(line => line.replaceAll('\t', '  ').trimEnd());
  const cut = lines.map(line => takeWidth(line, MAX_ART_COLS));
  // Drops empty rows at the end but keeps those at the top. The lookbehind lets a match start only
  // at the first newline of a run.
  const art = cut.join('\n').replace(/(?<!\n)\n+$/, '');
  if (!art) return '';
  if (rows.length > MAX_ART_LINES) {
    logger.warn(`Truncated ui.customAsciiArt to ${MAX_ART_LINES} lines.`);
  }
  if (cut.some((line, index) => line !== lines[index])) {
    logger.warn(`Truncated ui.customAsciiArt to ${MAX_ART_COLS} columns per line.`);
  }
  return art;
}

/**
 * The end mark is optional, and the match stops at a newline or the next ESC. An unfinished
 * sequence can therefore swallow the rest of its row but not the rows below.
 */
const OPERATING_SYSTEM_COMMANDS = /(?:\x1b\]|\x9d)[^\x07\x1b\x9c\n]*(?:\x07|\x1b\\|\x9c)?/g;
/**
 * The last byte is optional, so that a sequence that breaks off is removed too.
 */
const CONTROL_SEQUENCES = /(?:\x1b\[|\x9b)[0-?]*[ -/]*[@-~]?/g;
/** Single shifts, device control strings and their like. */
const SHORT_SEQUENCES =
  /(?:\x1b[PX^_]|[\x90\x98\x9e\x9f])[^\x07\x1b\x9c\n]*(?:\x07|\x1b\\|\x9c)?|\x1b[ -/]*[0-~]?/g;

/**
 * Anything but a string gives undefined without a warning, and so does a text of which nothing is
 * left. `label` only names the setting in the log.
 */
export function sanitizeSingleLine(
  raw: unknown,
  maxLength: number,
  label: string,
): string | undefined {
  if (typeof raw !== 'string') return undefined;
  // Sequences go while their ESC is still there; then each run of blanks and control characters
  // becomes one space, so ` a\n\x1b[1mb ` ends as `a b`.
  const line = stripTerminalControlSequences(raw)
    .replace(/[\s\x00-\x1f\x7f]+/g, ' ')
    .trim();
  // Counts code points, not columns, so no surrogate pair is cut in half, but wide characters can
  // take more room than the limit suggests.
  const cut = truncateCodePoints(line, maxLength);
  if (cut !== line) logger.warn(`Truncated ${label} to ${maxLength} characters.`);
  return cut || undefined;
}
