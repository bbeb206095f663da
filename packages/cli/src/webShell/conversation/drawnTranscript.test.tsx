// @vitest-environment happy-dom
import { render } from 'preact';
import { act } from 'preact/test-utils';
import { expect, test } from 'vitest';
import {
  type DaemonUiAdapter,
  runAdapterConformanceSuite,
} from '../../daemonClient/conformance/testConformance.ts';
import { DAEMON_UI_CONFORMANCE_FIXTURES as FIXTURES } from '../../daemonClient/conformance/testFixtures.ts';
import { normalizeDaemonEvent } from '../../daemonClient/events/normalizeDaemonEvent.ts';
import type { SessionView } from '../../daemonClient/session/sessionView.ts';
import { reduceDaemonTranscriptEvents } from '../../daemonClient/transcript/reducer.ts';
import {
  createDaemonTranscriptState,
  type DaemonTranscriptState,
} from '../../daemonClient/transcript/transcriptState.ts';
import { type Shell, ShellProvider } from '../app/shell.ts';
import { QuestionBox } from '../questions/QuestionBox.tsx';
import { Items } from './Items.tsx';
import { arrangeTurn, groupTurns } from './turns.ts';

/** The page's own drawing, with all that can be opened. */
const pageAdapter: DaemonUiAdapter<DaemonTranscriptState> = {
  // Each reduction starts from a new state, so no case sees the blocks of another.
  reduce: events => reduceDaemonTranscriptEvents(createDaemonTranscriptState(), events),
  renderToText(state) {
    // `has` says yes to every feature, so that whatever depends on one is drawn and checked, too.
    const shell = { link: { has: () => true }, address: {} } as unknown as Shell;
    const view = {
      state,
      blocks: state.blocks,
      workspaceCwd: '/project',
      // The state doesn't change while it is drawn, so watchers are never called and get an empty
      // function to unsubscribe with.
      onChange: () => () => {},
    } as unknown as SessionView;
    // Each call renders into the same body. Preact replaces what the call before has drawn, so the
    // text read below belongs to this state.
    render(
      <ShellProvider value={shell}>
        {groupTurns(state.blocks).map(turn => (
          <Items key={turn.id} items={arrangeTurn(turn)} view={view} />
        ))}
        <QuestionBox view={view} />
      </ShellProvider>,
      document.body,
    );
    // What is folded may be drawn only when it is opened. The toggle event is sent by hand, and
    // `act` lets the resulting updates finish before the text is read.
    void act(() => {
      for (const fold of document.querySelectorAll('details')) {
        fold.open = true;
        fold.dispatchEvent(new Event('toggle'));
      }
    });
    return document.body.textContent ?? '';
  },
};

test('the page shows what it has to, and nothing that it must not', () => {
  // The whole result is compared, so a failing case appears in the difference and not merely as a
  // wrong number.
  expect(runAdapterConformanceSuite(pageAdapter, FIXTURES)).toEqual({
    passed: FIXTURES.length,
    failed: [],
    total: FIXTURES.length,
  });
});

test('a question shows warnings, scripts and each argument, and the command once', () => {
  // Takes a raw permission request the whole way through normalizing, reducing and drawing, and
  // returns the text of the page.
  const ask = (toolCall: object) => {
    const options = [{ optionId: 'a', name: 'Allow' }];
    const data = { requestId: 'r', sessionId: 's', toolCall, options };
    const event = { v: 1 as const, type: 'permission_request', data };
    return pageAdapter.renderToText(
      pageAdapter.reduce(normalizeDaemonEvent(event as Parameters<typeof normalizeDaemonEvent>[0])),
    );
  };
  const say = (text: string) => ({ type: 'content', content: { type: 'text', text } });
  const onServer = ask({
    title: 'run',
    rawInput: { command: 'uptime', host: 'production' },
    _meta: { toolName: 'mcp__machines__run' },
  });
  // `[\s\S]*` also spans line breaks. The match needs the command first and the host somewhere
  // after it, so an argument beside the command can't go missing.
  expect(onServer).toMatch(/uptime[\s\S]*production/);
  const script = ask({
    title: 'Workflow',
    content: [say('This leads into a private network.'), say('```\nawait agent()\n```')],
    rawInput: { scriptPath: 'work.js' },
  });
  // Checks the order as well: the warning, then the script, then the path from the raw input.
  expect(script).toMatch(/private network[\s\S]*await agent\(\)[\s\S]*work\.js/);
  const long = ask({
    title: 'ls a',
    content: [say('```\nls a\n```')],
    rawInput: { command: 'ls a' },
    _meta: { toolName: 'run_shell_command' },
  });
  // Splitting gives one piece more than there are matches. Two pieces therefore mean that `ls a`
  // is shown once, though the title, the content and the input all hold it.
  expect(long.split('ls a')).toHaveLength(2);
});
