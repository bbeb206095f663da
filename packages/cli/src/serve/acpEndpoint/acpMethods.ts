/*
 * Maps the name of a JSON-RPC method to its handler and the kind of call it is. Callers go through
 * findAcpMethod and get undefined for a name that the table lacks. The table joins the methods
 * written out here with those of two other modules, and adapts a few handlers that need more than
 * the call itself.
 */
import type { AcpMethod } from './acpCall.ts';
import { requireSessionId } from './acpParams.ts';
import { AGENT_METHODS } from './agentMethods.ts';
import { authenticate } from './authentication.ts';
import { EXT_METHODS } from './extMethods.ts';
import { deleteSession } from './sessionCatalog.ts';
import * as sessions from './sessionMethods.ts';
import * as turns from './turnMethods.ts';

export function findAcpMethod(method: string): AcpMethod | undefined {
  // The name comes from the client. A plain lookup would also find what objects inherit, such as
  // `constructor`, and take it for a method.
  return Object.hasOwn(METHODS, method) ? METHODS[method] : undefined;
}

const METHODS: Readonly<Record<string, AcpMethod>> = {
  authenticate: { kind: 'connection', handle: authenticate },
  'session/new': { kind: 'connection', handle: sessions.newSession },
  'session/load': { kind: 'connection', handle: call => sessions.restoreSession(call, 'load') },
  'session/resume': { kind: 'connection', handle: call => sessions.restoreSession(call, 'resume') },
  'session/list': { kind: 'connection', handle: sessions.listSessions },
  'session/delete': {
    kind: 'connection',
    // The id is checked before deleteSession starts, so a missing one throws a RequestError and
    // nothing is deleted.
    handle: call => deleteSession(call, requireSessionId(call.params)),
  },
  'session/fork': { kind: 'session', handle: sessions.forkSession },
  'session/close': { kind: 'session', handle: sessions.closeSession },
  'session/prompt': { kind: 'session', handle: turns.prompt },
  'session/cancel': { kind: 'session', isNotification: true, handle: turns.cancel },
  'session/set_mode': { kind: 'session', handle: turns.setMode },
  'session/set_model': { kind: 'session', handle: turns.setModel },
  'session/set_config_option': { kind: 'session', handle: turns.setConfigOption },
  ...EXT_METHODS,
  ...AGENT_METHODS,
};
