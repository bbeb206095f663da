/*
 * Lists the tools under a heading, or says that there are none. Names and descriptions go through
 * the makeVisible functions before they are drawn, and markDeferred adds its remark behind each
 * name.
 */
import type { ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { type ListedTool, markDeferred } from '../../../slashCommands/shared/resultTexts.ts';
import { makeVisible, makeVisibleLine } from '../../../text/visibleText.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { theme } from '../../themes/semanticColors.ts';

interface ToolsListMessageProps {
  tools: readonly ListedTool[];
  showDescriptions: boolean;
}

/**
 * With showDescriptions, a tool "read_file" displayed as "ReadFile" reads "- ReadFile
 * (read_file)", with its description below unless that is blank. An empty displayName falls back
 * to the name, which is also the key and so has to be unique.
 */
export function ToolsListMessage({ tools, showDescriptions }: ToolsListMessageProps): ReactNode {
  return (
    <Box flexDirection="column">
      <Text bold>{t('Available Tarn Code CLI tools:')}</Text>
      {tools.length === 0 && <Text> {t('No tools available')}</Text>}
      {tools.map(tool => (
        <Box key={tool.name} flexDirection="column" marginLeft={2}>
          <Text>
            {'- '}
            <Text bold color={theme.text.accent}>
              {makeVisibleLine(tool.displayName || tool.name)}
            </Text>
            {showDescriptions && ` (${makeVisibleLine(tool.name)})`}
            <Text color={theme.text.secondary}>{markDeferred(tool)}</Text>
          </Text>
          {showDescriptions && tool.description.trim() && (
            <Box marginLeft={2}>
              <Text color={theme.text.secondary}>{makeVisible(tool.description.trim())}</Text>
            </Box>
          )}
        </Box>
      ))}
    </Box>
  );
}
