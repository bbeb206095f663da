/*
 * Shows an image file in the terminal if its path is allowed, and a line with path, size and any
 * reason for failure while there is no picture. An effect renders the image asynchronously and
 * puts the result into a cache, and each drawing looks only there. A new result therefore has to
 * cause another drawing: by the component itself while it is mounted, through reportLateDrawing
 * afterwards.
 */
import { statSync } from 'node:fs';
import type { Config } from '@tarn-code/core/config/config';
import { formatByteSize } from '@tarn-code/core/files/content/downloadedContent';
import { type FolderOwner, isInOwnFolder } from '@tarn-code/core/files/ownFolders';
import { formatDisplayPath, resolvePath } from '@tarn-code/core/utils/paths/paths';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { type ReactNode, useEffect, useReducer } from 'react';
import { t } from '../../../i18n/translate.ts';
import { renderTerminalImage } from '../../images/inlineImage.ts';
import { findRenderResult, rememberRenderResult } from '../../images/renderCaches.ts';
import { TerminalImage } from '../../images/TerminalImage.tsx';
import { reportLateDrawing, useIsUnmounted } from '../../markdown/lateDrawings.ts';
import { Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';

export interface ImageRecord {
  filePath: string;
  mimeType: string;
}

export type ImageHost = FolderOwner & Pick<Config, 'getTargetDir' | 'getWorkspaceContext'>;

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
  const path = resolvePath(config.getTargetDir(), filePath);
  const isAllowed =
    config.getWorkspaceContext().isPathWithinWorkspace(path) || isInOwnFolder(config, path);
  // A path that is not allowed is not looked up on disk. A missing file gives undefined instead of
  // an exception, and the line below then has no size.
  const file = isAllowed ? statSync(path, { throwIfNoEntry: false }) : undefined;
  // The time of change is part of the key, so an edited file is rendered anew, as is one that gets
  // another width or height. A path cannot contain the NUL between the parts, so two keys do not
  // run together.
  const key = [path, file?.mtimeMs, contentWidth, availableHeight].join('\0');
  // The count itself is not read. Raising it makes the component draw again and find the new
  // result in the cache.
  const [, drawAgain] = useReducer((count: number) => count + 1, 0);
  const isPrinted = useIsUnmounted();
  useEffect(() => {
    // Any cached result ends the effect here, one of the kind 'unavailable' included, so a failure
    // is not tried again while it is cached.
    if (!isAllowed || findRenderResult(key)) return;
    const room = {
      contentWidth,
      ...(availableHeight && { availableTerminalHeight: availableHeight }),
    };
    renderTerminalImage({ type: 'terminal_image', filePath: path, mimeType }, room).then(result => {
      rememberRenderResult(key, result);
      // Many large pictures push each other out. That must not have the screen drawn again and again.
      const isFirst = !reported.has(key);
      // Has to come after isFirst was read, which would otherwise be false each time.
      reported.add(key);
      if (!isPrinted.current) drawAgain();
      else if (isFirst) reportLateDrawing();
    });
  }, [isAllowed, key, path, mimeType, contentWidth, availableHeight, isPrinted]);

  if (!isAllowed) {
    return (
      <Text color={theme.status.error}>
        {t('Refusing to display an image outside the current workspace.')}
      </Text>
    );
  }
  const image = findRenderResult(key);
  if (image && image.kind !== 'unavailable') return <TerminalImage image={image} />;
  const size = file ? ` (${formatByteSize(file.size)})` : '';
  const reason = image ? `: ${image.reason}` : '';
  const place = formatDisplayPath(path, config.getTargetDir());
  return <Text>{sanitizeLine(`${place}${size}${reason}`)}</Text>;
}

/** An entry that is printed already is drawn once more when its picture is there. */
const reported = new Set<string>();
