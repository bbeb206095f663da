/** How `/peers` shows what waits, and finds what the user means. */
import type { PeerControllerRecord } from '@tarn-code/core/peerMessaging/controllerRegistry';
import { getHeldAge, type HeldTimes } from '@tarn-code/core/peerMessaging/heldExpiry';
import type { HeldPeerMessage } from '@tarn-code/core/peerMessaging/inboundGate';
import type { PolicyScope } from '@tarn-code/core/peerMessaging/inboundPolicy';
import { canonicalizeMsgId, SHORT_MSG_ID_LENGTH } from '@tarn-code/core/peerMessaging/peerFrames';
import { flattenPeerLabel } from '@tarn-code/core/peerMessaging/peerLabels';
import { SHOWN_LENGTH, showForeignText } from '../../peerMessaging/foreignText.ts';
import { truncateToWidth } from '../../text/textWidth.ts';
import { makeVisible } from '../../text/visibleText.ts';

type Held = readonly HeldPeerMessage[];

/** `expiryMs` is null when messages wait for ever. */
export function formatHeldList(held: Held, expiryMs: number | null = null): string {
  // Returns early, so the hint about accepting and denying appears only when there is something to
  // decide.
  if (held.length === 0) return 'No messages from other sessions are waiting.';
  return [
    `${held.length} message${held.length === 1 ? '' : 's'} waiting for your review:`,
    ...held.flatMap(entry => [
      `  ${displayHandle(entry, held)}  ${describeSender(entry)}`,
      ...previewContent(entry, held).map(line => `      ${line}`),
      `      held because ${describeCause(entry)}${describeRemaining(entry, expiryMs)}`,
    ]),
    '',
    'Release with /peers accept <id|all>, or drop with /peers deny <id|all>.',
  ].join('\n');
}

/**
 * A width in columns, not a number of characters, and measured after odd characters were made
 * visible.
 */
const PREVIEW_WIDTH = 400;

function previewContent(entry: HeldPeerMessage, held: Held): string[] {
  const { content } = entry.frame.message;
  const text = showForeignText(content);
  const preview = truncateToWidth(text, PREVIEW_WIDTH);
  // Whole means that `truncateToWidth` cut nothing and that the content itself is within
  // `SHOWN_LENGTH`. If either fails, a further line names the command that shows everything.
  const isWhole = preview === text && content.length <= SHOWN_LENGTH;
  return isWhole ? [preview] : [preview, `All of it: /peers ${displayHandle(entry, held)}`];
}

/** A message may begin harmless, and the agent would read it to its end. */
export function formatHeldMessage(entry: HeldPeerMessage, held: Held): string {
  const { content } = entry.frame.message;
  // Unlike the preview this is not shortened, and the line breaks of the message stay.
  return `${displayHandle(entry, held)}  ${describeSender(entry)}\n\n${makeVisible(content)}`;
}

/** The shortest beginning of its id that no other one has. */
export function displayHandle(entry: HeldPeerMessage, held: Held): string {
  const id = canonicalizeMsgId(entry.frame.msgId);
  // Compares objects, not ids: `entry` must come from `held` itself. A copy would meet its own id
  // among the others and get its full length as a handle.
  const others = held
    .filter(other => other !== entry)
    .map(({ frame }) => canonicalizeMsgId(frame.msgId));
  let length = Math.min(SHORT_MSG_ID_LENGTH, id.length);
  // Grows by one character until no other id begins the same way. It stops at the end of the id,
  // even if that is still the beginning of a longer one; `resolveHeld` covers this case by trying
  // exact ids first.
  while (length < id.length && others.some(other => other.startsWith(id.slice(0, length)))) {
    length++;
  }
  return flattenPeerLabel(id.slice(0, length));
}

function describeSender({ frame, selfSent, controller }: HeldPeerMessage): string {
  const tag = controller ? '[controller]' : selfSent ? '[own process]' : '[peer]';
  const unknown = selfSent ? 'this session' : 'unknown session';
  // The label of a known controller goes before the name that the sender gives itself, and the
  // bare address comes after both.
  const label = controller?.label ?? frame.fromName ?? frame.from ?? unknown;
  return `${tag} ${showForeignText(flattenPeerLabel(label))}`;
}

function describeCause({ cause, policyScope }: HeldPeerMessage): string {
  if (cause === 'not-reviewed') return 'nobody has looked at it on the other side';
  // The scope is named only if it is known; the setting is named either way.
  const scope = policyScope ? ` in the ${SCOPES[policyScope]}` : '';
  return `agents.crossSessionInbound is "hold"${scope}`;
}

const SCOPES: Record<PolicyScope, string> = {
  system: 'system settings',
  user: 'user settings',
  workspace: 'settings of this project',
};

export function describeRemaining(entry: HeldTimes, expiryMs: number | null): string {
  if (expiryMs === null) return '';
  // The age comes from `getHeldAge` and not from `heldAt` directly, so that a changed system clock
  // does not shift the rest.
  const remaining = expiryMs - getHeldAge(entry);
  if (remaining <= 0) return ', expiring now';
  if (remaining < MINUTE_MS) return ', less than a minute left';
  // Rounded up, so the last full minute reads as 1: 150,000 ms left are 2.5 minutes and are shown
  // as 3.
  const minutes = Math.ceil(remaining / MINUTE_MS);
  return `, ${minutes} minute${minutes === 1 ? '' : 's'} left`;
}

const MINUTE_MS = 60_000;

export type HeldMatch = { kind: 'one'; msgId: string } | { kind: 'none' } | { kind: 'ambiguous' };

export function resolveHeld(held: Held, typed: string): HeldMatch {
  const wanted = typed.toLowerCase();
  const ids = held.map(({ frame: { msgId } }) => msgId);
  // Two ids can share one canonical form, for instance when they differ only in case. Then neither
  // counts as exact, and the search by beginnings below finds both and reports them as ambiguous.
  const [exact, second] = ids.filter(id => canonicalizeMsgId(id) === wanted);
  if (exact !== undefined && second === undefined) return { kind: 'one', msgId: exact };
  // The id as it was sent is compared too, so a beginning copied from it is found even where the
  // canonical form differs. An empty text would match every id; callers have to sort it out
  // before.
  const matches = ids.filter(
    id => canonicalizeMsgId(id).startsWith(wanted) || id.toLowerCase().startsWith(wanted),
  );
  const [msgId] = matches;
  if (msgId === undefined) return { kind: 'none' };
  return matches.length > 1 ? { kind: 'ambiguous' } : { kind: 'one', msgId };
}

/**
 * A failed reading is passed on as a value, so the list can show the reason and the completion can
 * ignore it.
 */
export type ControllerReading = readonly PeerControllerRecord[] | { error: string };

export function formatControllerList(controllers: ControllerReading): string {
  if ('error' in controllers) {
    return `Could not read the trusted controllers: ${controllers.error}`;
  }
  if (controllers.length === 0) {
    return [
      'No trusted controllers. Without an explicit "accept" setting, a message that asserts no review class is held for your review, except one from a process this session started, which is always accepted. A sender\'s own review-class claim is not authenticated; set agents.crossSessionInbound to "hold" to review every inbound message.',
      'Add one with: tarn sessions controllers add --label <name>',
    ].join('\n');
  }
  const { length } = controllers;
  return [
    `${length} trusted controller${length === 1 ? '' : 's'}. Messages presenting one of these tokens are delivered without per-message review unless crossSessionInbound is "hold" or "refuse". A process this session started is always accepted; other senders' review-class claims are not authenticated, so set crossSessionInbound to "hold" to review every inbound message:`,
    ...controllers.map(
      ({ id, label, createdAt }) =>
        `  ${id}  ${flattenPeerLabel(label)}  added ${new Date(createdAt).toLocaleString()}`,
    ),
    '',
    'Revoke with /peers revoke <id>.',
  ].join('\n');
}
