/** How far the search for a mention has got. */
import type { Suggestion } from '../../../mentions/suggestion.ts';

export interface AtCompletionState {
  status: 'idle' | 'initializing' | 'ready' | 'searching' | 'error';
  isLoading: boolean;
  /** What stands behind the "@". */
  pattern: string | null;
  suggestions: readonly Suggestion[];
}

export type AtCompletionAction =
  | { type: 'INITIALIZE' }
  | { type: 'INITIALIZE_SUCCESS' }
  | { type: 'SEARCH'; payload: string }
  | { type: 'SEARCH_SUCCESS'; payload: readonly Suggestion[] }
  | { type: 'SET_LOADING'; payload: boolean }
  | { type: 'ERROR' }
  | { type: 'RESET' };

export const INITIAL_AT_COMPLETION: AtCompletionState = {
  status: 'idle',
  isLoading: false,
  pattern: null,
  suggestions: [],
};

/** Old rows stay until new ones are there, unless that takes so long that it has to be shown. */
export function atCompletionReducer(
  state: AtCompletionState,
  action: AtCompletionAction,
): AtCompletionState {
  switch (action.type) {
    case 'INITIALIZE':
      return { ...state, status: 'initializing', isLoading: true };
    case 'INITIALIZE_SUCCESS':
      return { ...state, status: 'ready', isLoading: false };
    case 'SEARCH':
      return { ...state, status: 'searching', pattern: action.payload };
    case 'SEARCH_SUCCESS':
      return { ...state, status: 'ready', suggestions: action.payload, isLoading: false };
    case 'SET_LOADING':
      if (state.status !== 'searching') return state;
      return { ...state, isLoading: action.payload, suggestions: [] };
    case 'ERROR':
      return { ...state, status: 'error', isLoading: false, suggestions: [] };
    case 'RESET':
      return INITIAL_AT_COMPLETION;
    default:
      return state;
  }
}
