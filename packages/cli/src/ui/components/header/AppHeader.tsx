/*
 * Decides whether a banner, a tip, both or neither stand above the conversation. With a screen
 * reader both stay away, whatever the settings say. Otherwise the banner's art and titles are
 * resolved from the settings and go to Header, together with the sign-in, the model and the folder
 * that the config knows.
 */
import type { Config } from '@tarn-code/core/config/config';
import { type ReactNode, useMemo } from 'react';
import type { LoadedSettings } from '../../../config/settings/settings.ts';
import { Box } from '../../renderer/elements.ts';
import { getAuthDisplayType } from './authDisplayType.ts';
import { resolveCustomBanner } from './customBanner.ts';
import { Header } from './Header.tsx';
import { Tips } from './Tips.tsx';

interface AppHeaderProps {
  version: string;
  config: Config;
  settings: LoadedSettings;
  width: number;
  /** The same one each time the header is printed. */
  tip: string;
}

/** What stands above the conversation. */
export function AppHeader({ version, config, settings, width, tip }: AppHeaderProps): ReactNode {
  const { merged } = settings;
  const isForEyes = !config.getScreenReader();
  const showsBanner = isForEyes && !merged.ui?.hideBanner;
  const showsTips = isForEyes && !merged.ui?.hideTips;
  // Resolving can read art from disk, so it is done again only when the switch or the settings
  // object changes, not at each render. The object is compared by identity.
  const banner = useMemo(
    () => (showsBanner ? resolveCustomBanner(settings) : undefined),
    [showsBanner, settings],
  );
  const { baseUrl, apiKeyEnvKey } = config.getModelsConfig().getGenerationConfig();
  return (
    <Box flexDirection="column" width={width} marginY={1} gap={1}>
      {banner && (
        <Header
          version={version}
          authDisplayType={getAuthDisplayType(config.getAuthType(), baseUrl, apiKeyEnvKey)}
          model={config.getModelDisplayName()}
          workingDirectory={config.getTargetDir()}
          width={width}
          customAsciiArt={banner.asciiArt}
          {...(banner.title && { customBannerTitle: banner.title })}
          {...(banner.subtitle && { customBannerSubtitle: banner.subtitle })}
        />
      )}
      {showsTips && <Tips tip={tip} />}
    </Box>
  );
}
