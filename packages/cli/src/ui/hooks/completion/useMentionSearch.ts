import type { Config } from '@tarn-code/core/config/config';
import { escapeMentionTarget } from '@tarn-code/core/engine/mentions/mentionSyntax';
import type { FileSearch } from '@tarn-code/core/files/search/fileSearch';
import { getGitIndexSize } from '@tarn-code/core/git/repository';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { useEffect, useReducer, useRef, useState } from 'react';
import {
  getExtensionSuggestions,
  getGlobalMcpResourceSuggestions,
  getMcpResourceSuggestions,
  getMcpServerMentionSuggestions,
  getMcpServerSuggestions,
} from '../../../mentions/mentionSources.ts';
import type { Suggestion } from '../../../mentions/suggestion.ts';
import {
  type AtCompletionState,
  atCompletionReducer,
  INITIAL_AT_COMPLETION,
} from './atCompletion.ts';
import { getSessionSuggestions } from './sessionSuggestions.ts';

/** Looks for what the text behind an "@" may mean; `null` while there is none. */
export function useMentionSearch(
  config: Config,
  pattern: string | null,
  isWriting: boolean,
): AtCompletionState {
  const [state, dispatch] = useReducer(atCompletionReducer, INITIAL_AT_COMPLETION);
  const files = useRef<() => Promise<FileSearch>>(undefined);
  // A command can lead into another folder.
  const targetDir = config.getTargetDir();
  const [listCount, setListCount] = useState(0);
  const hasFound = useRef(false);
  hasFound.current = state.suggestions.length > 0;

  useEffect(() => {
    let search: Promise<FileSearch> | undefined;
    const getSearch = () => {
      search ??= createFileSearch(config, targetDir, () => {
        // A file that was just made is looked for again. Rows that are there stay where they are.
        if (!hasFound.current) setListCount(count => count + 1);
      });
      return search;
    };
    files.current = getSearch;
    return () => void search?.then(created => created.dispose());
  }, [config, targetDir]);

  // The list is made before the first "@", but behind the first frame. Where that takes no time, a session in
  // which nothing is written does without.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another folder has a list of its own.
  useEffect(() => {
    if (!isWriting && isSmallRepository(targetDir)) return undefined;
    const timer = setTimeout(() => {
      files
        .current?.()
        .then(created => created.initialize())
        .catch(error => logger.debug('There is no file list:', error));
    }, INDEX_DELAY_MS);
    return () => clearTimeout(timer);
  }, [config, targetDir, isWriting]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: other files and folders are a reason to search again.
  useEffect(() => {
    if (pattern === null) {
      dispatch({ type: 'RESET' });
      return undefined;
    }
    const controller = new AbortController();
    const { signal } = controller;
    dispatch({ type: 'SEARCH', payload: pattern });
    const slow = setTimeout(() => dispatch({ type: 'SET_LOADING', payload: true }), LOADING_MS);
    findSuggestions(config, files.current, pattern, signal)
      .then(suggestions => {
        if (!signal.aborted) dispatch({ type: 'SEARCH_SUCCESS', payload: suggestions });
      })
      .catch(error => {
        if (signal.aborted) return;
        logger.debug('The search for a mention failed:', error);
        dispatch({ type: 'ERROR' });
      })
      .finally(() => clearTimeout(slow));
    return () => {
      controller.abort();
      clearTimeout(slow);
    };
  }, [config, targetDir, pattern, listCount]);

  return state;
}

/** A short answer or a pasted prompt is sent by then. */
const INDEX_DELAY_MS = 300;
/** Some thousand files, which git lists in a few milliseconds. */
const SMALL_INDEX_BYTES = 200_000;
const LOADING_MS = 200;
const MAX_FILES = 50;

function isSmallRepository(folder: string): boolean {
  const size = getGitIndexSize(folder);
  return size !== undefined && size < SMALL_INDEX_BYTES;
}

async function createFileSearch(
  config: Config,
  projectRoot: string,
  onListChanged: () => void,
): Promise<FileSearch> {
  const { FileSearch } = await import('@tarn-code/core/files/search/fileSearch');
  const { respectGitIgnore, respectTarnIgnore, customIgnoreFiles } =
    config.getFileFilteringOptions() ?? {};
  return new FileSearch({
    projectRoot,
    onListChanged,
    ...(respectGitIgnore !== undefined && { useGitignore: respectGitIgnore }),
    ...(respectTarnIgnore !== undefined && { useTarnignore: respectTarnIgnore }),
    ...(customIgnoreFiles && { customIgnoreFiles }),
  });
}

async function findSuggestions(
  config: Config,
  getFiles: (() => Promise<FileSearch>) | undefined,
  pattern: string,
  signal: AbortSignal,
): Promise<Suggestion[]> {
  // Beside files only who has typed something looks for the others.
  const [rows = [], sessions] = await Promise.all([
    getFiles?.().then(files => files.search(pattern, { signal, maxResults: MAX_FILES })),
    pattern ? getSessionSuggestions(config.getTargetDir(), pattern) : [],
  ]);
  const named = [
    ...getMcpResourceSuggestions(config, pattern),
    ...getMcpServerSuggestions(config, pattern),
    ...getMcpServerMentionSuggestions(config, pattern),
    ...getExtensionSuggestions(config, pattern),
  ];
  const found = [
    ...rows.filter(row => row !== '.').map(toFileSuggestion),
    ...named,
    ...getGlobalMcpResourceSuggestions(config, pattern),
    ...sessions,
  ];
  return [...new Map(found.map(row => [row.value, row])).values()];
}

function toFileSuggestion(row: string): Suggestion {
  return {
    label: row,
    value: escapeMentionTarget(row),
    isDirectory: row.endsWith('/'),
    category: 'file',
  };
}

const logger = createDebugLogger('COMPLETION');
