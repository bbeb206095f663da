/*
 * Lets the user read, accept or drop messages that wait from other sessions, and list or revoke
 * trusted controllers. Reading one message, accepting and denying share `decide`, which finds the
 * meant messages in the gate and hands them to a callback. Controllers live in a registry outside
 * the session, so revoking one changes the registry first and then the gate.
 */
import {
  listPeerControllers,
  removePeerController,
} from '@tarn-code/core/peerMessaging/controllerRegistry';
import type { HeldPeerMessage } from '@tarn-code/core/peerMessaging/inboundGate';
import { getPeerInboxFailure } from '@tarn-code/core/peerMessaging/peerInbox';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { t } from '../../i18n/translate.ts';
import { peerMessagingOf } from '../../peerMessaging/createPeerMessaging.ts';
import type { PeerMessaging } from '../../peerMessaging/peerMessaging.ts';
import { failWith, inform } from '../model/answers.ts';
import type {
  CommandAction,
  CommandCompletion,
  CommandContext,
  SlashCommandResult,
} from '../model/slashCommand.ts';
import {
  type ControllerReading,
  displayHandle,
  formatControllerList,
  formatHeldList,
  formatHeldMessage,
  resolveHeld,
} from './heldMessages.ts';

/** All that waits in short, or one message in full. */
export const showHeld: CommandAction = async (context, typed) => {
  const messaging = getMessaging(context);
  if (!messaging) return failWith(describeOff());
  if (typed.trim()) {
    return decide(context, typed, ({ gate }, chosen) =>
      inform(chosen.map(entry => formatHeldMessage(entry, gate.getHeld())).join('\n\n')),
    );
  }
  const { gate, inbox } = messaging;
  // A failure matters only when there is no inbox. If none is known either, the list is shown as
  // usual.
  const failure = inbox ? undefined : getPeerInboxFailure();
  if (!failure) return inform(formatHeldList(gate.getHeld(), gate.getHeldExpiryMs()));
  const { detail, hint } = failure;
  return failWith(`${t('Other sessions can not write to this one:')} ${detail}.\n${hint}`);
};

export const acceptHeld: CommandAction = async (context, typed) =>
  decide(context, typed, ({ gate }, chosen) => {
    // Each chosen message is tried before the results are looked at. One `full` is enough for the
    // failure text, even if others were delivered.
    const results = chosen.map(({ frame }) => gate.release(frame.msgId));
    if (results.includes('full')) {
      return failWith(
        t('The conversation has no room for more messages now. Those that wait stay here.'),
      );
    }
    const count = results.filter(result => result === 'delivered').length;
    return inform(t('Accepted: {{count}}', { count: String(count) }));
  });

export const denyHeld: CommandAction = async (context, typed) =>
  decide(context, typed, ({ gate }, chosen) => {
    // Counts only those that the gate really dropped, which can be fewer than were chosen.
    const count = chosen.filter(({ frame }) => gate.deny(frame.msgId)).length;
    return inform(t('Dropped: {{count}}. The sender is told.', { count: String(count) }));
  });

export const showControllers: CommandAction = async () =>
  inform(formatControllerList(readControllers()));

export const revokeController: CommandAction = async (context, typed) => {
  const id = typed.trim();
  try {
    const removed = await removePeerController(id);
    if (!removed) return failWith(t('No trusted controller has the id {{id}}.', { id }));
    // This session may already know the controller, so its gate must forget it too. With messaging
    // off there is no gate, and the removal from the registry is enough.
    getMessaging(context)?.gate.forgetControllersWhere(each => each === removed.id);
    return inform(t('{{label}} is not trusted any more.', { label: removed.label }));
  } catch (error) {
    return failWith(getErrorMessage(error));
  }
};

export const completeHeld: CommandCompletion = async (context, typed) => {
  const held = getMessaging(context)?.gate.getHeld() ?? [];
  const handles = held.map(entry => displayHandle(entry, held));
  // `all` is offered even when nothing waits. The typed text is put in lower case, so `AL` finds
  // it too.
  return [...handles, 'all'].filter(each => each.startsWith(typed.toLowerCase()));
};

export const completeController: CommandCompletion = async (_context, typed) => {
  const controllers = readControllers();
  // A completion has no place for an error, so it offers nothing.
  if ('error' in controllers) return [];
  return controllers
    .filter(({ id }) => id.startsWith(typed.toLowerCase()))
    .map(({ id, label }) => ({ value: id, description: label }));
};

type Decide = (messaging: PeerMessaging, chosen: readonly HeldPeerMessage[]) => SlashCommandResult;

function decide(context: CommandContext, typed: string, apply: Decide): SlashCommandResult {
  const messaging = getMessaging(context);
  if (!messaging) return failWith(describeOff());
  const held = messaging.gate.getHeld();
  const id = typed.trim();
  // A missing id shows the list instead of choosing anything, so `/peers deny` alone drops
  // nothing. With nothing waiting, the same call says so, whatever id was typed.
  if (!id || held.length === 0)
    return inform(formatHeldList(held, messaging.gate.getHeldExpiryMs()));
  // Checked before the ids, so `all` is never taken for the beginning of one.
  if (id.toLowerCase() === 'all') return apply(messaging, held);
  const match = resolveHeld(held, id);
  if (match.kind === 'none') return failWith(t('No waiting message has the id {{id}}.', { id }));
  if (match.kind === 'ambiguous') {
    return failWith(t('Several waiting messages have an id that begins with {{id}}.', { id }));
  }
  return apply(
    messaging,
    held.filter(({ frame }) => frame.msgId === match.msgId),
  );
}

function getMessaging({ services: { config } }: CommandContext): PeerMessaging | undefined {
  // A missing config gives `undefined` as well, and the callers then answer as if messaging were
  // off.
  return config && peerMessagingOf(config).messaging;
}

function describeOff(): string {
  return t(
    'Messages between sessions are off. Set agents.crossSessionMessaging to true and start tarn again.',
  );
}

function readControllers(): ControllerReading {
  try {
    // Caught here once for both the list and the completion, which would otherwise each have to
    // handle a throw.
    return listPeerControllers();
  } catch (error) {
    return { error: getErrorMessage(error) };
  }
}
