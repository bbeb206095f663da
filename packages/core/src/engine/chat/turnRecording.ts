/*
 * Passes prompts, reminders, answers and compressions of a chat to a recorder that may be absent
 * or implement just some of its methods. The record methods shape their data and hand a callback
 * to `write`, which does nothing without a recorder and logs whatever the callback throws, so the
 * caller goes on. `settle` bypasses `write`: it awaits the recorder's flush and swallows a
 * failure.
 */
import { createDebugLogger } from '../../log/debugLogger.ts';
import {
  recordDaemonSessionModelFromConfig,
  type SessionModelHost,
} from '../../sessions/recording/sessionModelRecord.ts';
import type { ChatCompressionPayload } from '../../sessions/records/recordKinds.ts';
import type { Content, Part } from '../content/contentTypes.ts';
import type { UsageMetadata } from '../contentGenerator/contentGenerator.ts';
import type { ChatRecorder, SendRequest } from './chatTypes.ts';
import type { ModelRoute } from './modelRoute.ts';
import { redactStructuredOutputArgsForRecording } from './responseValidation.ts';

/** Tells a transcript, if there is one, of all that is said. A conversation goes on without it. */
export class TurnRecording {
  private readonly config: SessionModelHost;
  private readonly recorder: Partial<ChatRecorder> | undefined;

  constructor(config: SessionModelHost, recorder: Partial<ChatRecorder> | undefined) {
    this.config = config;
    this.recorder = recorder;
  }

  recordPrompt(parts: readonly Part[], { goalContext, promptRecord }: SendRequest): void {
    if (!promptRecord) return;
    const { daemonPromptId, promptId, ...payload } = promptRecord;
    // The two ids travel as arguments of their own, so a record that holds nothing else passes
    // `undefined` here instead of an empty payload.
    const hasPayload = Object.values(payload).some(value => value !== undefined);
    this.write(recorder =>
      recorder.recordUserMessage?.(
        parts,
        goalContext,
        hasPayload ? payload : undefined,
        daemonPromptId,
        promptId,
      ),
    );
    // A second `write`, so that a throw while recording the message doesn't keep the model from
    // being recorded.
    this.write(() => void recordDaemonSessionModelFromConfig(this.config));
  }

  recordReminders(reminders: readonly Content[]): void {
    // An absent `text` becomes an empty list, which `flatMap` drops; an empty string stays.
    const texts = reminders.flatMap(({ parts = [] }) => parts.flatMap(({ text }) => text ?? []));
    if (texts.length > 0) this.write(recorder => recorder.recordReminders?.(texts));
  }

  recordAnswer(
    parts: readonly Part[],
    { model, contextWindow: contextWindowSize }: ModelRoute,
    { goalContext }: SendRequest,
    tokens: UsageMetadata | undefined,
  ): void {
    const message = parts.map(toRecordedPart);
    const turn = { model, goalContext, contextWindowSize, message, tokens };
    this.write(recorder => recorder.recordAssistantTurn?.(turn));
  }

  recordCompression(payload: ChatCompressionPayload): void {
    this.write(recorder => recorder.recordChatCompression?.(payload));
  }

  async settle(): Promise<void> {
    try {
      await this.recorder?.flush?.();
    } catch {
      // The session has been told, and begins no further turn.
    }
  }

  private write(write: (recorder: Partial<ChatRecorder>) => void): void {
    if (!this.recorder) return;
    try {
      write(this.recorder);
    } catch (error) {
      logger.error('Recording a turn failed:', error);
    }
  }
}

/** The provider wants its signature back from a resumed session too. */
function toRecordedPart(part: Part): Part {
  // A falsy result means the part is recorded as it is. Otherwise the replacement gets the
  // signature of the original part put back.
  const call = redactStructuredOutputArgsForRecording(part);
  if (!call) return part;
  const { thoughtSignature } = part;
  return thoughtSignature ? { ...call, thoughtSignature } : call;
}

/**
 * Declared below the class, yet set before use: it is read only when `write` runs.
 */
const logger = createDebugLogger('CHAT');
