/** What vim mode remembers between two keys. */
import type { TextBuffer } from '../../textBuffer/useTextBuffer.ts';

export type VimMode = 'INSERT' | 'NORMAL';
export type VimOperator = 'd' | 'c' | 'y';
export type FindType = 'f' | 'F' | 't' | 'T';
export type CharRead = FindType | 'r';

export interface VimFind {
  type: FindType;
  /**
   * A single code point, since the search compares it with the code points of a line one by one.
   */
  char: string;
}

/**
 * The literal types tell the members of VimCommand apart, so a check of the type narrows the other
 * fields.
 */
export const CMD_TYPES = {
  REPLACE_CHAR: 'replace_char',
  /** An operator with its motion. */
  OPERATE: 'operate',
  /** Going into insert mode, with what was typed there. */
  INSERT: 'insert',
  PASTE: 'paste',
} as const;

/** A command that "." can repeat. */
export type VimCommand =
  | { type: typeof CMD_TYPES.REPLACE_CHAR; count: number; char: string }
  | {
      type: typeof CMD_TYPES.OPERATE;
      operator: VimOperator;
      motion: string;
      /**
       * Both typed counts multiplied, or 0 when there were none, just as operate received it.
       */
      count: number;
      /**
       * Not there yet when operate stores the command. Of the operators only "c" goes into insert
       * mode.
       */
      insertedText?: string;
    }
  | { type: typeof CMD_TYPES.INSERT; key: string; insertedText?: string }
  | { type: typeof CMD_TYPES.PASTE; key: string; count: number };

/**
 * Holds two kinds of things: what waits for the next key, which is cleared after a motion, and
 * what outlasts a command, namely the mode, the last command, the last find and the register.
 */
export interface VimState {
  mode: VimMode;
  /** 0 while none was typed. */
  count: number;
  pendingOperator: VimOperator | null;
  /** What was typed before the operator: "2d3w" means six words. */
  operatorCount: number;
  pendingCharRead: CharRead | null;
  /** A first "g" waits for the second. */
  pendingPrefix: boolean;
  /**
   * Set by operate for "d" and "c", but not for "y".
   */
  lastCommand: VimCommand | null;
  /**
   * Keeps the direction as typed. "," turns it round only for its own search, so a later ";" still
   * goes the first way.
   */
  lastFind: VimFind | null;
  yankRegister: string;
  /**
   * Tells whole rows from characters, which the text alone can't: rows are joined without a line
   * break at the end.
   */
  yankLinewise: boolean;
}

export const INITIAL_VIM_STATE: VimState = {
  mode: 'INSERT',
  count: 0,
  pendingOperator: null,
  operatorCount: 0,
  pendingCharRead: null,
  pendingPrefix: false,
  lastCommand: null,
  lastFind: null,
  yankRegister: '',
  yankLinewise: false,
};

export type VimAction =
  | { type: 'SET_MODE'; mode: VimMode }
  | { type: 'SET_COUNT'; count: number }
  | { type: 'INCREMENT_COUNT'; digit: number }
  | { type: 'CLEAR_COUNT' }
  | { type: 'SET_PENDING_OPERATOR'; operator: VimOperator | null }
  | { type: 'SET_OPERATOR_COUNT'; count: number }
  | { type: 'SET_PENDING_PREFIX' }
  | { type: 'SET_LAST_COMMAND'; command: VimCommand }
  | { type: 'CLEAR_PENDING_STATES' }
  | { type: 'ESCAPE_TO_NORMAL' }
  | { type: 'SET_PENDING_CHAR_READ'; value: CharRead | null }
  | { type: 'SET_LAST_FIND'; find: VimFind }
  | { type: 'SET_YANK_REGISTER'; text: string; linewise: boolean };

/** What a command works on. */
export interface VimContext {
  buffer: TextBuffer;
  /**
   * A function and not a value, because one key may dispatch and then read again, as runMotion
   * does after handleCharRead has dispatched.
   */
  getState: () => VimState;
  dispatch: (action: VimAction) => void;
}

/** The base in which typed digits make a count. */
export const DIGIT_MULTIPLIER = 10;
/**
 * Bounds the loops that take one step per count. It holds for typed digits and again for the
 * product of two counts.
 */
export const MAX_COUNT = 9_999;

/**
 * Gives a new object for each known action and never writes to the old one, so INITIAL_VIM_STATE
 * can be shared.
 */
export function vimReducer(state: VimState, action: VimAction): VimState {
  switch (action.type) {
    case 'SET_MODE':
      return { ...state, mode: action.mode };
    case 'SET_COUNT':
      return { ...state, count: action.count };
    case 'INCREMENT_COUNT':
      // "12" comes in as 0 * 10 + 1 = 1, then 1 * 10 + 2 = 12. A digit behind 9,999 leaves it at
      // 9,999.
      return {
        ...state,
        count: Math.min(state.count * DIGIT_MULTIPLIER + action.digit, MAX_COUNT),
      };
    case 'CLEAR_COUNT':
      return { ...state, count: 0 };
    case 'SET_PENDING_OPERATOR':
      return { ...state, pendingOperator: action.operator };
    case 'SET_OPERATOR_COUNT':
      return { ...state, operatorCount: action.count };
    case 'SET_PENDING_PREFIX':
      return { ...state, pendingPrefix: true };
    case 'SET_LAST_COMMAND':
      return { ...state, lastCommand: action.command };
    // Both reset the same five fields. Neither touches the mode, which takes a SET_MODE of its
    // own.
    case 'CLEAR_PENDING_STATES':
    case 'ESCAPE_TO_NORMAL':
      return {
        ...state,
        count: 0,
        pendingOperator: null,
        operatorCount: 0,
        pendingCharRead: null,
        pendingPrefix: false,
      };
    case 'SET_PENDING_CHAR_READ':
      return { ...state, pendingCharRead: action.value };
    case 'SET_LAST_FIND':
      return { ...state, lastFind: action.find };
    case 'SET_YANK_REGISTER':
      return { ...state, yankRegister: action.text, yankLinewise: action.linewise };
    default:
      return state;
  }
}
