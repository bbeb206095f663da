import { basename } from 'node:path';
import type { Config } from '@tarn-code/core/config/config';
import { type FolderOwner, isInOwnFolder } from '@tarn-code/core/files/ownFolders';
import { resolvePath } from '@tarn-code/core/utils/paths/paths';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { Text } from 'ink';
import { type ReactNode, useEffect, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { type RenderedTerminalImage, renderTerminalImage } from '../../images/inlineImage.ts';
import { TerminalImage } from '../../images/TerminalImage.tsx';
import { theme } from '../../themes/semanticColors.ts';

export interface ImageRecord {
  filePath: string;
  mimeType: string;
}

export type ImageHost = FolderOwner & Pick<Config, 'getWorkingDir' | 'getWorkspaceContext'>;

interface TerminalImageMessageProps {
  image: ImageRecord;
  config: ImageHost;
  contentWidth: number;
  availableHeight?: number;
}

/** A picture from a file of the workspace, or one that the agent keeps. Others are not even read. */
export function TerminalImageMessage({
  image: { filePath, mimeType },
  config,
  contentWidth,
  availableHeight,
}: TerminalImageMessageProps): ReactNode {
  const path = resolvePath(config.getWorkingDir(), filePath);
  const isAllowed =
    config.getWorkspaceContext().isPathWithinWorkspace(path) || isInOwnFolder(config, path);
  const [image, setImage] = useState<RenderedTerminalImage>();
  useEffect(() => {
    if (!isAllowed) return undefined;
    const abortController = new AbortController();
    const { signal } = abortController;
    renderTerminalImage(
      { type: 'terminal_image', filePath: path, mimeType },
      {
        contentWidth,
        signal,
        ...(availableHeight !== undefined && { availableTerminalHeight: availableHeight }),
      },
    ).then(result => {
      if (!signal.aborted) setImage(result);
    });
    return () => abortController.abort();
  }, [isAllowed, path, mimeType, contentWidth, availableHeight]);

  if (!isAllowed) {
    return (
      <Text color={theme.status.error}>
        {t('Refusing to display an image outside the current workspace.')}
      </Text>
    );
  }
  if (!image) return null;
  if (image.kind === 'unavailable') {
    return <Text>{`${sanitizeLine(basename(path))}: ${sanitizeLine(image.reason)}`}</Text>;
  }
  return <TerminalImage image={image} />;
}
