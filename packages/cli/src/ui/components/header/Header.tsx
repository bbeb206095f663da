/*
 * Draws the banner as a logo on the left and a column of text beside it. The available width
 * steers both: it decides which logo fits, if any, and what the logo leaves over is the limit to
 * which the model and folder lines are cut. Without a fitting logo the text gets the whole width.
 */
import { tildeifyPath } from '@tarn-code/core/utils/paths/paths';
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { stringWidth, truncateToWidth } from '../../../text/textWidth.ts';
import { makeVisible } from '../../../text/visibleText.ts';
import { formatVersionLabel } from '../../../utils/version.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';
import { formatAuthDisplayType } from './authDisplayType.ts';
import { pickAsciiArtTier, type ResolvedBanner } from './customBanner.ts';

interface HeaderProps {
  version: string;
  authDisplayType: string;
  model: string;
  workingDirectory: string;
  width: number;
  customAsciiArt?: ResolvedBanner['asciiArt'];
  customBannerTitle?: string;
  customBannerSubtitle?: string;
}

/** A lake below two peaks. */
const LOGO = ['  /\\  /\\ ', ' /  \\/  \\', ' \\~~~~~~/'].join('\n');
/**
 * Counts in the choice of the logo, in the width left for the text and in the margin, so all three
 * must use the same value.
 */
const LOGO_GAP = 2;
/**
 * The logo gives way before the text gets narrower than this. The built-in one has 9 columns and
 * so needs 9 + 2 + 36 = 47.
 */
const MIN_INFO_WIDTH = 36;

/** The banner: which program in which version works where, and with which model. */
export function Header({
  version,
  authDisplayType,
  model,
  workingDirectory,
  width,
  customAsciiArt = {},
  customBannerTitle = 'Tarn Code',
  customBannerSubtitle,
}: HeaderProps): ReactNode {
  // Custom art that has only a large size keeps the built-in logo as its fallback for narrow
  // terminals.
  const { small = LOGO, large } = customAsciiArt;
  const logo = pickAsciiArtTier(small, large, width, LOGO_GAP, MIN_INFO_WIDTH, measureArt);
  // At 80 columns the built-in logo leaves 80 - 9 - 2 = 69 for the text.
  const infoWidth = logo ? width - measureArt(logo) - LOGO_GAP : width;
  const modelLine = model
    ? `${model} · ${formatAuthDisplayType(authDisplayType)}`
    : t('No model is set up.');
  return (
    <Box width={width}>
      {logo && (
        <Box flexShrink={0} marginRight={LOGO_GAP}>
          <Text color={theme.text.accent}>{logo}</Text>
        </Box>
      )}
      <Box flexDirection="column">
        <Text wrap="truncate">
          <Text bold color={theme.text.primary}>
            {customBannerTitle}
          </Text>
          <Text color={theme.text.secondary}>{` ${formatVersionLabel(version)}`}</Text>
        </Text>
        {customBannerSubtitle && (
          <Text color={theme.text.secondary} wrap="truncate">
            {customBannerSubtitle}
          </Text>
        )}
        <Text color={theme.text.secondary}>
          {truncateToWidth(makeVisible(modelLine), infoWidth)}
        </Text>
        <Text color={theme.text.secondary}>
          {truncateToWidth(makeVisible(tildeifyPath(workingDirectory)), infoWidth)}
        </Text>
      </Box>
    </Box>
  );
}

/**
 * The widest row counts. Even an empty text splits into one row, so Math.max never gets an empty
 * list, which would give -Infinity.
 */
function measureArt(art: string): number {
  return Math.max(...art.split('\n').map(stringWidth));
}
