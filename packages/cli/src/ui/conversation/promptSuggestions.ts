/** Proposes the next prompt while the user reads an answer. */
import { addTurnStep } from '@tarn-code/core/engine/conversation/turnSteps';
import type { WorkAhead } from '@tarn-code/core/engine/conversation/workAhead';
import { generateSuggestion } from '@tarn-code/core/engine/speculation/promptSuggestion';
import type { Speculation } from '@tarn-code/core/engine/speculation/speculationRunner';
import { findSuggestionFault } from '@tarn-code/core/engine/speculation/suggestionRules';
import { createDebugLogger } from '@tarn-code/core/log/debugLogger';
import { PromptSuggestionEvent } from '@tarn-code/core/telemetry/events/conversationEvents';
import { logPromptSuggestion } from '@tarn-code/core/telemetry/loggers';
import { measureWordSimilarity } from '@tarn-code/core/utils/text/wordSimilarity';
import type { KeypressEvent } from '../input/keypressEvent.ts';
import type { InterfaceSession } from './interfaceSession.ts';
import { showWhenTakenOver } from './speculativeToolDisplays.ts';

/** What stands in grey in the empty input. */
export interface PromptSuggestion {
  readonly text: string;
  /** The user has put it into the input. */
  noteTaken(): void;
  /** The user writes something himself, so that there is nothing to work ahead for. */
  noteOtherText(): void;
  /**
   * The user has sent something, or the session goes on without him. Gives what was done for the prompt
   * already, if it is the proposed one.
   */
  end(sentText?: string): WorkAhead | undefined;
}

export interface SuggestionUser {
  /** Whether the user could type a new prompt, and has not begun to. */
  isInputFree(): boolean;
  /** Whether he looks at this terminal, as far as it tells. */
  hasFocus(): boolean;
}

export class PromptSuggestions {
  private readonly session: InterfaceSession;
  private readonly user: SuggestionUser;
  private readonly stopFollowing: Array<() => void>;
  /** A turn has ended by itself, and nothing was asked since. */
  private isDue = false;
  private rest: NodeJS.Timeout | undefined;
  private request: AbortController | undefined;
  /** Work on the last proposal, which knows what may come after it. */
  private accepted: Speculation | undefined;

  constructor(session: InterfaceSession, user: SuggestionUser) {
    this.session = session;
    this.user = user;
    const { screen } = session.turns;
    this.stopFollowing = [
      addTurnStep(session.starting.config, {
        name: 'prompt suggestions',
        afterPrompt: ({ reason }) => void (this.isDue = reason === 'finished'),
      }),
      screen.state.subscribe(() => {
        if (screen.state.get().streamingState !== 'idle') this.dismiss();
        else if (this.isDue) this.waitForRest();
      }),
    ];
  }

  /** What sessions have left that were killed in the middle of it. */
  async cleanUp(): Promise<void> {
    if (!this.worksAhead()) return;
    const { removeAbandonedOverlays } = await import(
      '@tarn-code/core/engine/speculation/overlayFileSystem'
    );
    await removeAbandonedOverlays();
  }

  /** A user who presses a key needs no proposal that is still to come. */
  readonly noteKey = (key: KeypressEvent): void => {
    this.request?.abort();
    if (isTyped(key)) this.session.suggestion.get()?.noteOtherText();
    if (this.isDue) this.waitForRest();
  };

  dispose(): void {
    for (const stop of this.stopFollowing) stop();
    this.isDue = false;
    this.dismiss();
  }

  private dismiss(): void {
    clearTimeout(this.rest);
    this.request?.abort();
    this.session.endSuggestion();
  }

  private waitForRest(): void {
    clearTimeout(this.rest);
    this.rest = setTimeout(() => void this.suggest(), REST_MS);
  }

  private async suggest(): Promise<void> {
    const { config } = this.session.starting;
    const prompts = this.getPrompts();
    if (!this.isDue || prompts.length < MIN_PROMPTS || !this.isFree()) return;
    this.isDue = false;
    const request = new AbortController();
    this.request = request;
    try {
      const given =
        (await this.takePipelinedSuggestion()) ??
        (await generateSuggestion(config, request.signal));
      const text = given?.trim() ?? '';
      if (request.signal.aborted || !this.isFree()) return;
      const reason = findSuggestionFault(text, prompts.at(-1));
      if (reason) {
        report(this.session, { outcome: 'suppressed', reason });
        return;
      }
      const ahead = await this.runAhead(text).catch(error => {
        logger.warn('There is no work ahead:', error);
        return undefined;
      });
      if (!request.signal.aborted && this.isFree()) {
        this.session.suggestion.set(this.createSuggestion(text, ahead));
      } else ahead?.drop();
    } catch (error) {
      if (!request.signal.aborted) logger.debug('There is no suggestion:', error);
    } finally {
      if (this.request === request) this.request = undefined;
    }
  }

  private isFree(): boolean {
    const { turns, prompts } = this.session;
    return turns.isIdle() && !prompts.state.get().isWorking && this.user.isInputFree();
  }

  private getPrompts(): string[] {
    return this.session.history.items
      .get()
      .flatMap(item => (item.type === 'user' && item.sentToModel !== false ? [item.text] : []));
  }

  private async takePipelinedSuggestion(): Promise<string | undefined> {
    const { accepted } = this;
    this.accepted = undefined;
    if (accepted?.status !== 'completed') return undefined;
    await accepted.next;
    return accepted.pipelinedSuggestion;
  }

  /** Nothing unless the user wants it, and what he has set up allows it. */
  private async runAhead(prompt: string): Promise<AheadOfUser | undefined> {
    const { config } = this.session.starting;
    // Files that a prompt names are read when it is sent.
    if (!this.worksAhead() || prompt.includes('@')) return undefined;
    const [{ canRunAhead, Speculation }, acceptance] = await Promise.all([
      import('@tarn-code/core/engine/speculation/speculationRunner'),
      import('@tarn-code/core/engine/speculation/acceptSpeculation'),
    ]);
    if (!canRunAhead(config)) return undefined;
    const speculation = new Speculation(config, prompt);
    return {
      accept: () => {
        this.accepted = speculation;
        const { screen } = this.session.turns;
        return showWhenTakenOver(acceptance.offerWork(config, speculation), screen);
      },
      drop: () => void acceptance.dropSpeculation(config, speculation),
    };
  }

  private worksAhead(): boolean {
    return this.session.starting.settings.merged.ui?.speculation === true;
  }

  private createSuggestion(text: string, work: AheadOfUser | undefined): PromptSuggestion {
    let ahead = work;
    const { session } = this;
    const shownAt = Date.now();
    const wasFocused = this.user.hasFocus();
    let isTaken = false;
    let firstKeyAt: number | undefined;
    return {
      text,
      noteTaken: () => {
        firstKeyAt ??= Date.now();
        isTaken = true;
      },
      noteOtherText: () => {
        firstKeyAt ??= Date.now();
        ahead?.drop();
        ahead = undefined;
      },
      end: sentText => {
        const elapsed = Date.now() - shownAt;
        const isAccepted = sentText === text;
        const fields = {
          suggestion_length: text.length,
          was_focused_when_shown: wasFocused,
          ...(firstKeyAt !== undefined && { time_to_first_keystroke_ms: firstKeyAt - shownAt }),
          ...(sentText !== undefined && { similarity: measureWordSimilarity(text, sentText) }),
        };
        if (isAccepted || (isTaken && sentText !== undefined)) {
          const outcome = isAccepted ? 'accepted' : 'edited';
          const how = { accept_method: isTaken ? 'key' : 'typed', accept_source: 'terminal' };
          report(session, { ...fields, ...how, outcome, time_to_accept_ms: elapsed });
        } else report(session, { ...fields, outcome: 'ignored', time_to_ignore_ms: elapsed });
        if (isAccepted) return ahead?.accept();
        ahead?.drop();
        return undefined;
      },
    };
  }
}

function isTyped({ sequence, ctrl, meta }: KeypressEvent): boolean {
  return !ctrl && !meta && sequence !== '' && !/\p{Cc}/u.test(sequence);
}

interface AheadOfUser {
  accept(): WorkAhead;
  drop(): void;
}

const REST_MS = 1_000;
const MIN_PROMPTS = 2;

/** What was proposed stays out of it. */
function report(
  { starting: { config } }: InterfaceSession,
  fields: ConstructorParameters<typeof PromptSuggestionEvent>[0],
): void {
  logPromptSuggestion(config, new PromptSuggestionEvent(fields));
}

const logger = createDebugLogger('SUGGESTIONS');
