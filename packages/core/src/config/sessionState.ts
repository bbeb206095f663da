/**
 * Where a feature keeps what it knows of a session: in its own folder, and not on `Config`, where
 * everything else would see it. Nothing here names the type `Config`, so every level may use it.
 *
 * - `keepForWindow`: one state, shared with subagents. It stays when the window goes on with another
 *   session.
 * - `keepForSession`: likewise, but the next session of the window begins with a new one.
 * - `keepForConfig`: a subagent has its own.
 * - `keepInherited`: a subagent has its base's until it is given its own.
 */
import { getSessionConfig } from './derivedConfig.ts';

type StateOf<State> = (config: object) => State;

export function keepForWindow<State extends object>(create: () => State): StateOf<State> {
  const stateOf = keepForConfig(create);
  return config => stateOf(getSessionConfig(config));
}

export function keepForSession<State extends object>(create: () => State): StateOf<State> {
  const states = new WeakMap<object, State>();
  sessionStates.push(states);
  return config => getOrCreate(states, getSessionConfig(config), create);
}

export function keepForConfig<State extends object>(create: () => State): StateOf<State> {
  const states = new WeakMap<object, State>();
  return config => getOrCreate(states, config, create);
}

export interface InheritedState<State> {
  get(config: object): State;
  set(config: object, state: State): void;
  isOwn(config: object): boolean;
}

/** States are replaced and never changed in place: a base and its subagents may hold the same one. */
export function keepInherited<State extends object>(initial: State): InheritedState<State> {
  const states = new WeakMap<object, State>();
  return {
    get(config) {
      let owner: object | null = config;
      while (owner && !states.has(owner)) owner = Object.getPrototypeOf(owner);
      return (owner && states.get(owner)) ?? initial;
    },
    set: (config, state) => void states.set(config, state),
    isOwn: config => states.has(config),
  };
}

/** For a window that goes on with another session. */
export function forgetSessionState(config: object): void {
  for (const states of sessionStates) states.delete(getSessionConfig(config));
}

const sessionStates: Array<WeakMap<object, object>> = [];

function getOrCreate<State>(
  states: WeakMap<object, State>,
  key: object,
  create: () => State,
): State {
  let state = states.get(key);
  if (state === undefined) {
    state = create();
    states.set(key, state);
  }
  return state;
}
