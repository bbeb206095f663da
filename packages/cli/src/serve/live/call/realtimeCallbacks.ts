/** What the voice model does, as the user sees and hears it. */
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { cutText } from '@tarn-code/core/utils/text/formatters';
import type { LiveHostCoordinator } from '../host/liveHostCoordinator.ts';
import type { TarnRealtimeError } from '../realtime/realtimeErrors.ts';
import type { OutputCaption, RealtimeCallbacks } from '../realtime/realtimeSession.ts';
import type { RealtimeTranscriptEntry } from '../realtime/spokenOrder.ts';
import { openLiveAudioCapture } from './audioCapture.ts';
import type { LiveCallContext } from './callContext.ts';

export interface CallReactions {
  /** Later events belong to a call that is over. */
  isActive: (context: LiveCallContext) => boolean;
  fail: (context: LiveCallContext, message: string, error?: TarnRealtimeError) => void;
  /** A stop may have waited for it. */
  checkStop: (context: LiveCallContext) => void;
  /**
   * Returns nothing, so the implementation has to deal with a failed write itself.
   */
  write: (context: LiveCallContext, entries: readonly RealtimeTranscriptEntry[]) => void;
  delegate: (context: LiveCallContext, callId: string, request: string) => void;
}

/**
 * The flags in `context` follow one turn: speech, commit pending, awaiting a response, response in
 * flight. Each handler sets the next flag in the same step in which it clears the last, so a stop
 * finds no gap between them.
 */
export function createRealtimeCallbacks(
  context: LiveCallContext,
  host: LiveHostCoordinator,
  reactions: CallReactions,
): RealtimeCallbacks {
  const { epoch } = context;
  // Asks at each event, not once at the start, since the call can end while the line still
  // delivers.
  const whileActive =
    <Arguments extends unknown[]>(react: (...args: Arguments) => void) =>
    (...args: Arguments) => {
      if (reactions.isActive(context)) react(...args);
    };
  return {
    onSpeechStarted: whileActive(() => {
      context.speechInProgress = true;
      // What the host has still to play would go on over the user's words.
      host.clearOutput(epoch);
      // During a stop the microphone is off, so the host must not show that it listens.
      if (!context.stopping) host.setCallState(epoch, 'listening');
    }),
    onSpeechStopped: whileActive(() => {
      context.speechInProgress = false;
      context.inputCommitPending = true;
    }),
    onInputCommitted: whileActive(() => {
      context.inputCommitPending = false;
      context.inputAwaitingResponse = true;
    }),
    onResponseCreated: whileActive(responseId => {
      // Closes a recording that is still open, so that two responses don't run into one.
      context.outputCapture?.close('next_response');
      context.outputCapture = openLiveAudioCapture('provider-output', responseId);
      logger.debug('response_created', { responseId });
      // Clears all three, whichever was set: a response that has begun no longer waits for input.
      context.speechInProgress = false;
      context.inputCommitPending = false;
      context.inputAwaitingResponse = false;
      // Stands before the return below, because a stop also has to wait for this response.
      context.responseInFlight = true;
      if (context.stopping) return;
      // The new caption has no `source`, so the first piece of text replaces and doesn't append.
      context.caption = { responseId, text: '' };
      host.setCaption(epoch, '');
      host.setStatusText(epoch);
      host.setCallState(epoch, 'thinking');
    }),
    onOutputAudio: whileActive((responseId, audio) => {
      if (!context.isInteractive) return;
      context.outputCapture?.write(audio);
      // 'speaking' is shown only once the host has taken the audio. A refusal ends the whole call.
      if (host.sendOutputAudio(epoch, audio)) host.setCallState(epoch, 'speaking');
      else {
        logger.debug('output_audio_rejected', { responseId, bytes: audio.length });
        reactions.fail(context, 'Live Host could not accept realtime output audio.');
      }
    }),
    onOutputCaption: whileActive(caption => {
      if (!context.isInteractive || !takeCaption(context, caption)) return;
      // Sends the collected text, not the piece that has just come.
      host.setCaption(epoch, context.caption.text);
    }),
    onTranscript: whileActive(entries => reactions.write(context, entries)),
    onDelegate: whileActive((callId, request) => reactions.delegate(context, callId, request)),
    onResponseDone: whileActive((responseId, status) => {
      logger.debug('response_done', { responseId, status });
      context.outputCapture?.close(status);
      context.outputCapture = undefined;
      context.responseInFlight = false;
      // While the agent still works, the host keeps its state. A response that only delegates ends
      // with `delegatesInFlight` at 1 and doesn't lead to 'listening'.
      if (!context.stopping && context.delegatesInFlight === 0) {
        host.setStatusText(epoch);
        host.setCallState(epoch, 'listening');
      }
      // Comes after the flag is cleared, since `checkStop` asks whether a turn is pending.
      reactions.checkStop(context);
    }),
    onClose: whileActive(error => {
      // Without one, the call itself has closed it.
      if (error) reactions.fail(context, error.message, error);
    }),
  };
}

/** The text of what is spoken wins over text that comes beside it. False when nothing has changed. */
function takeCaption(
  context: LiveCallContext,
  { responseId, source, text, isFinal }: OutputCaption,
): boolean {
  if (context.caption.responseId !== responseId) context.caption = { responseId, text: '' };
  const { caption } = context;
  // Once spoken text has come for a response, its plain text is dropped.
  if (caption.source === 'audio_transcript' && source === 'text') return false;
  // Pieces of one source are joined: "Hel" and "lo" give "Hello". A final text is complete and
  // replaces them, as does the first text of another source.
  const before = caption.source === source && !isFinal ? caption.text : '';
  const shown = cutText(before + text, MAX_LIVE_CAPTION_CHARS);
  // Compared after the cut, so text beyond the limit that changes nothing visible isn't sent
  // again.
  const hasChanged = shown !== caption.text;
  context.caption = { responseId, source, text: shown };
  return hasChanged;
}

const MAX_LIVE_CAPTION_CHARS = 500;
const logger = createDebugLogger('LIVE');
