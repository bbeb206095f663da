/*
 * Checks whether an adapter's text holds the phrases it must and none that it must not. The choice
 * narrows the fixtures; the envelopes of each one left are normalized to UI events, which the
 * adapter reduces to a state and renders. Phrases are matched as plain substrings, case included.
 * A fixture yields at most one failure, so passed and failed add up to the total.
 */
import type { DaemonEventEnvelope } from '@tarn-code/acp-bridge/events/eventTypes';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import type { NormalizeOptions } from '../events/baseFields.ts';
import { normalizeDaemonEvent } from '../events/normalizeDaemonEvent.ts';
import type { DaemonUiEvent } from '../events/uiEvents.ts';

/** One way to show a session: a page, a terminal, a chat. */
export interface DaemonUiAdapter<State> {
  /** Begins with nothing each time. */
  reduce(events: readonly DaemonUiEvent[]): State;
  renderToText(state: State): string;
}

export interface ConformanceFixture {
  name: string;
  envelopes: readonly DaemonEventEnvelope[];
  normalizeOptions?: NormalizeOptions;
  expectedContains: readonly string[];
  expectedAbsent?: readonly string[];
}

export interface ConformanceFailure {
  fixture: string;
  missingPhrases: readonly string[];
  leakedPhrases: readonly string[];
  renderedExcerpt: string;
}

export interface FixtureChoice {
  only?: readonly string[];
  skip?: readonly string[];
}

/** Whether an adapter shows what it has to, and nothing that it must not. */
export function runAdapterConformanceSuite<State>(
  adapter: DaemonUiAdapter<State>,
  fixtures: readonly ConformanceFixture[],
  choice: FixtureChoice = {},
): { passed: number; failed: ConformanceFailure[]; total: number } {
  const selected = filterFixtures(fixtures, choice);
  // A fixture that passes gives undefined, which becomes an empty list and so vanishes from the
  // result.
  const failed = selected.flatMap(fixture => checkFixture(adapter, fixture) ?? []);
  return { passed: selected.length - failed.length, failed, total: selected.length };
}

export function filterFixtures(
  fixtures: readonly ConformanceFixture[],
  { only = [], skip = [] }: FixtureChoice,
): ConformanceFixture[] {
  // An empty list in only means no restriction, not an empty selection.
  return fixtures.filter(
    ({ name }) => (only.length === 0 || only.includes(name)) && !skip.includes(name),
  );
}

function checkFixture<State>(
  adapter: DaemonUiAdapter<State>,
  fixture: ConformanceFixture,
): ConformanceFailure | undefined {
  const { name, envelopes, normalizeOptions, expectedContains, expectedAbsent = [] } = fixture;
  // This stands outside the try, so an error in normalizing ends the whole run instead of being
  // blamed on the adapter.
  const events = envelopes.flatMap(each => normalizeDaemonEvent(each, normalizeOptions));
  let text: string;
  try {
    text = adapter.renderToText(adapter.reduce(events));
  } catch (error) {
    // Without a text, all expected phrases count as missing and none as leaked.
    return {
      fixture: name,
      missingPhrases: expectedContains,
      leakedPhrases: [],
      renderedExcerpt: `[adapter threw: ${getErrorMessage(error).slice(0, 360)}]`,
    };
  }
  const missingPhrases = expectedContains.filter(phrase => !text.includes(phrase));
  const leakedPhrases = expectedAbsent.filter(phrase => text.includes(phrase));
  if (missingPhrases.length === 0 && leakedPhrases.length === 0) return undefined;
  // A text of 401 characters is cut to 400 and gets an ellipsis; one of 400 stays whole.
  const renderedExcerpt = text.length > 400 ? `${text.slice(0, 400)}…` : text;
  return { fixture: name, missingPhrases, leakedPhrases, renderedExcerpt };
}
