import { existsSync } from 'node:fs';
import path from 'node:path';
import type { Config } from '@tarn-code/core/config/config';
import { registerSyncCleanup } from '@tarn-code/core/runtime/exitCleanup';
import {
  type ReactNode,
  type Ref,
  useEffect,
  useImperativeHandle,
  useInsertionEffect,
  useState,
  useSyncExternalStore,
} from 'react';
import type { LoadedSettings } from '../../../config/settings/settings.ts';
import type { CommandContext, SlashCommand } from '../../../slashCommands/model/slashCommand.ts';
import type { PromptSuggestion } from '../../conversation/promptSuggestions.ts';
import type { InterruptedWork } from '../../dialogs/parts/useTypingGuard.ts';
import type { TerminalModes } from '../../editors/editorLaunch.ts';
import { editText, useLaunchEditor } from '../../editors/useLaunchEditor.ts';
import { useCommandCompletion } from '../../hooks/completion/useCommandCompletion.ts';
import { useVim } from '../../hooks/vim/useVim.ts';
import type { VimMode } from '../../hooks/vim/vimReducer.ts';
import { useVoiceInput } from '../../hooks/voice/useVoiceInput.ts';
import type { KeypressEvent } from '../../input/keypressEvent.ts';
import { useKeypress } from '../../input/useKeypress.ts';
import type { PhysicalCursorPosition } from '../../prompt/cursorPosition.ts';
import { PromptController } from '../../prompt/promptController.ts';
import type { PromptHost, PromptList } from '../../prompt/promptHost.ts';
import type { QueuedSubmission } from '../../prompt/promptQueue.ts';
import type { RecentCommands } from '../../prompt/recentCommands.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { useTerminalSize } from '../../terminal/terminalSize.ts';
import { looksLikePath } from '../../textBuffer/pastedPaths.ts';
import { useTextBuffer } from '../../textBuffer/useTextBuffer.ts';
import { theme } from '../../themes/semanticColors.ts';
import { getMaxRows, getTextWidth, PromptText } from './PromptText.tsx';
import { QueuedPrompts } from './QueuedPrompts.tsx';
import { SuggestionsDisplay } from './SuggestionsDisplay.tsx';
import { useHistorySearch } from './useHistorySearch.ts';
import { VoiceIndicator } from './VoiceIndicator.tsx';

/** What the interface does with the input from outside. */
export interface PromptHandle {
  getText: () => string;
  /** What a key would be for that comes now, or just behind a question. */
  getWork: () => InterruptedWork;
  /** Throws text and pictures away. False when there were none. */
  clear: () => boolean;
  /** Puts a text back that could not be sent. */
  restore: (text: string) => void;
  /** For a key that was meant for the input while something else had the focus. */
  takeKey: (key: KeypressEvent) => void;
}

export interface PromptInputProps
  extends Omit<PromptHost, 'editExternally' | 'hasQueue' | 'takeSuggestion'> {
  config: Config;
  settings: LoadedSettings;
  slashCommands: readonly SlashCommand[];
  /** For commands that propose their arguments. */
  getCommandContext?: () => CommandContext;
  recentCommands?: RecentCommands;
  approvalMode: string;
  width: number;
  /** Without it the input keeps its text and takes no keys. */
  isFocused: boolean;
  /** Only where the terminal reports the mouse: it neither scrolls nor selects by itself then. */
  takesMouse?: boolean;
  /** Keys that mean something else at the moment. */
  isKeyTaken?: (key: KeypressEvent) => boolean;
  queuedSubmissions: readonly QueuedSubmission[];
  isQueueHeld?: boolean;
  /** Stands in the empty input until the user takes it or types something else. */
  suggestion?: PromptSuggestion | undefined;
  /** Earlier prompts, the newest first; loaded some time after the first drawing. */
  earlierPrompts?: readonly string[];
  /** Given away while the user's editor runs. */
  terminal: TerminalModes;
  onVimModeChange?: (mode: VimMode | undefined) => void;
  /** Told before the list of suggestions is drawn, and before it is taken away. */
  onListChange?: (isOpen: boolean) => void;
  /** Where the terminal's own cursor belongs after each frame. */
  onCursorPosition?: (position: PhysicalCursorPosition | undefined) => void;
  /** For what dictation has to say. */
  notify?: (type: 'info' | 'error', text: string) => void;
  ref?: Ref<PromptHandle>;
}

/** The box in which prompts are written. */
export function PromptInput(props: PromptInputProps): ReactNode {
  const { config, settings, width, isFocused, queuedSubmissions, terminal } = props;
  const targetDir = config.getTargetDir();
  const maxRows = getMaxRows(useTerminalSize().rows);
  const [holder] = useState<{ controller?: PromptController }>({});
  const shellModeActive = holder.controller?.state.get().shellModeActive ?? false;
  const buffer = useTextBuffer({
    viewportWidth: getTextWidth(width),
    viewportHeight: maxRows,
    isValidPath: text =>
      looksLikePath(text) && isMentionable(path.resolve(targetDir, text), config),
    shellModeActive,
  });
  const vim = useVim(buffer, settings.merged.general?.vimMode === true);
  const launchEditor = useLaunchEditor(settings, terminal);

  const notify = props.notify ?? ignore;
  const voice = useVoiceInput({ config, settings, buffer, isFocused, notify });

  const host: PromptHost = {
    ...props,
    hasQueue: () => props.queuedSubmissions.length > 0,
    takeSuggestion: () => {
      props.suggestion?.noteTaken();
      return props.suggestion?.text;
    },
    editExternally: text => editText(text, launchEditor),
  };
  holder.controller ??= new PromptController({
    buffer,
    targetDir,
    vim,
    host,
    list: CLOSED_LIST,
  });
  const { controller } = holder;
  const state = useSyncExternalStore(controller.state.subscribe, controller.state.get);

  const completion = useCommandCompletion({
    buffer,
    config,
    shellModeActive: state.shellModeActive,
    slashCommands: props.slashCommands,
    recentCommands: props.recentCommands,
    getCommandContext: props.getCommandContext,
    isActive: isFocused && !state.isSearchingHistory,
  });
  const search = useHistorySearch(controller, state.isSearchingHistory);
  const shown = state.isSearchingHistory ? search : completion;
  const drawnText = buffer.text;
  const list: PromptList = {
    // Rows that were made for another text would be written into the wrong place.
    isOpen: () =>
      buffer.text === drawnText && (state.isSearchingHistory || completion.suggestions.length > 0),
    takesReturn: shown.takesReturn,
    select: shown.select,
    close: shown.close,
    accept: () => shown.accept()?.submitOnAccept === true,
    acceptWhenFound: (done, submit) =>
      !state.isSearchingHistory && completion.acceptWhenFound(done, submit),
  };
  controller.options = { buffer, targetDir, vim, host, list };

  useKeypress(
    key => {
      if (!voice.handleKey(key) && !props.isKeyTaken?.(key)) controller.handleKey(key);
    },
    { isActive: isFocused },
  );
  useDraft(controller);
  useEffect(() => {
    if (props.earlierPrompts) controller.earlier.prompts.addOlder(props.earlierPrompts);
  }, [controller, props.earlierPrompts]);
  const { onVimModeChange } = props;
  useEffect(() => onVimModeChange?.(vim.mode), [onVimModeChange, vim.mode]);
  const { onListChange } = props;
  const isListOpen = isFocused && (shown.suggestions.length > 0 || completion.isLoading);
  useInsertionEffect(() => onListChange?.(isListOpen), [onListChange, isListOpen]);
  useImperativeHandle(props.ref, () => ({
    getText: () => controller.getMarkedDraft(),
    getWork: () => {
      const { isSearchingHistory, attachments } = controller.state.get();
      if (isSearchingHistory) return 'elsewhere';
      if (controller.getMarkedDraft() || attachments.length > 0) return 'prompt';
      // Return alone would send what waits.
      return props.isQueueHeld && queuedSubmissions.length > 0 ? 'elsewhere' : undefined;
    },
    clear: controller.discard,
    restore: controller.restore,
    takeKey: controller.handleKey,
  }));

  return (
    <Box flexDirection="column" width={width}>
      <QueuedPrompts
        submissions={queuedSubmissions}
        areHeld={props.isQueueHeld ?? false}
        width={width}
      />
      {state.attachments.length > 0 && (
        <Text wrap="truncate" color={theme.text.secondary}>
          {state.attachments.map(({ id, filename }, index) => (
            <Text key={id} inverse={index === state.attachmentIndex}>{`[${filename}] `}</Text>
          ))}
        </Text>
      )}
      <PromptText
        {...props}
        maxRows={maxRows}
        buffer={buffer}
        shellModeActive={state.shellModeActive}
        isSearchingHistory={state.isSearchingHistory}
        suggestion={state.attachments.length === 0 ? props.suggestion?.text : undefined}
        takesMouse={props.takesMouse === true}
      />
      <VoiceIndicator {...voice.state} />
      <SuggestionsDisplay
        suggestions={shown.suggestions}
        activeIndex={shown.activeIndex}
        isLoading={!state.isSearchingHistory && completion.isLoading}
        isSearch={state.isSearchingHistory}
        width={width}
        {...(!state.isSearchingHistory && {
          categories: completion.categories,
          activeCategory: completion.activeCategory,
          ...(props.takesMouse && { onSelectCategory: completion.selectCategory }),
        })}
      />
    </Box>
  );
}

/** Other files stay paths: a mention of them would be refused. */
function isMentionable(file: string, config: Config): boolean {
  return existsSync(file) && config.getWorkspaceContext().isPathWithinWorkspace(file);
}

const ignore = () => {};

const CLOSED_LIST: PromptList = {
  isOpen: () => false,
  takesReturn: () => false,
  select: () => {},
  accept: () => false,
  acceptWhenFound: () => false,
  close: () => {},
};

/** An unsent text is there again at the next start, in the folder where the session has ended. */
function useDraft(controller: PromptController): void {
  useEffect(() => {
    controller.restoreStash();
    const save = () => controller.saveStash();
    const forget = registerSyncCleanup(save);
    // The interface may be gone before the process ends.
    return () => {
      forget();
      save();
    };
  }, [controller]);
}
