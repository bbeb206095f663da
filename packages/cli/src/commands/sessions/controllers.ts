/** Programs that may write to running sessions. */
import {
  addPeerController,
  getPeerControllerRegistryPath,
  listPeerControllers,
  PeerControllerError,
  removePeerController,
} from '@tarn-code/core/peerMessaging/controllerRegistry';
import { buildPeerAuthLine } from '@tarn-code/core/peerMessaging/peerFrames';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { writeStderrLine, writeStdoutLine } from '@tarn-code/core/utils/process/standardStreams';
import { sanitizeLine } from '@tarn-code/core/utils/text/sanitizeText';
import { truncateToWidth } from '../../text/textWidth.ts';
import { padToWidth } from './tableText.ts';

/**
 * The token reaches the user only through this output, so both forms print it: JSON as a field,
 * the text form by itself and again inside the line a controller has to send.
 */
export async function handleAdd({ label = '', json = false }): Promise<void> {
  let added: Awaited<ReturnType<typeof addPeerController>>;
  try {
    added = await addPeerController(label);
  } catch (error) {
    return reportFailure(error, 'write');
  }
  const { record, token } = added;
  const { id, createdAt } = record;
  // The label goes out as it is, since JSON escapes line breaks. The text form below sanitizes it
  // first.
  if (json) {
    return writeStdoutLine(JSON.stringify({ id, label: record.label, token, createdAt }));
  }
  for (const line of [
    `Controller "${sanitizeLine(record.label)}" added (${id}).`,
    '',
    "Token — shown once and never stored, so put it in the controller's own configuration now:",
    `  ${token}`,
    '',
    'The controller presents it on the first line of every connection to a session inbox:',
    `  ${buildPeerAuthLine(token)}`,
    'The target session must have agents.crossSessionMessaging enabled and be restarted after enabling it.',
    'Messages it sends are delivered without per-message review, unless agents.crossSessionInbound is "hold" or "refuse".',
  ]) {
    writeStdoutLine(line);
  }
}

export function handleControllerList({ json = false }): void {
  let controllers: ReturnType<typeof listPeerControllers>;
  try {
    controllers = listPeerControllers();
  } catch (error) {
    reportFailure(error, 'read');
    return;
  }
  if (json) {
    // One object to a line and no array around them, so an empty registry prints nothing at all in
    // this mode.
    for (const { id, label, createdAt } of controllers) {
      writeStdoutLine(JSON.stringify({ id, label, createdAt }));
    }
    return;
  }
  if (controllers.length === 0) {
    writeStdoutLine(
      'No trusted controllers. Add one with: tarn sessions controllers add --label <name>',
    );
    return;
  }
  // Both widths are constants declared further down. That works because the function runs only
  // after the whole module has been evaluated.
  const toRow = (id: string, label: string, created: string) =>
    padToWidth(id, ID_COL) + padToWidth(label, LABEL_COL) + created;
  writeStdoutLine(toRow('ID', 'LABEL', 'CREATED'));
  for (const { id, label, createdAt } of controllers) {
    // Sanitized first, so that the width is measured on the text that is shown. Cutting to 34 - 2
    // = 32 columns keeps two spaces before the date.
    const shown = truncateToWidth(sanitizeLine(label), LABEL_COL - 2);
    writeStdoutLine(toRow(id, shown, new Date(createdAt).toLocaleString()));
  }
}

const ID_COL = 10;
const LABEL_COL = 34;

export async function handleRemove({ id = '' }): Promise<void> {
  let removed: Awaited<ReturnType<typeof removePeerController>>;
  try {
    removed = await removePeerController(id);
  } catch (error) {
    return reportFailure(error, 'write');
  }
  // An unknown id is a result and not an exception, so it gets its own message, but the exit code
  // is 1 as for a failure.
  if (!removed) {
    writeStderrLine(
      `Error: no controller has the id "${sanitizeLine(id)}". Run "tarn sessions controllers list" to see them.`,
    );
    process.exitCode = 1;
    return;
  }
  writeStdoutLine(`Removed controller "${sanitizeLine(removed.label)}" (${removed.id}).`);
  writeStdoutLine('Running sessions stop accepting its token on the next connection.');
}

/**
 * A PeerControllerError explains itself and is printed alone. Other errors, such as one from the
 * file system, get the attempt and the path of the registry in front: "could not read <path>:
 * <message>".
 */
function reportFailure(error: unknown, attempt: 'read' | 'write'): void {
  const message = getErrorMessage(error);
  const isKnown = error instanceof PeerControllerError;
  const text = isKnown
    ? message
    : `could not ${attempt} ${getPeerControllerRegistryPath()}: ${message}`;
  writeStderrLine(`Error: ${sanitizeLine(text)}`);
  // Setting the code instead of exiting lets output that is still pending be written.
  process.exitCode = 1;
}
