/*
 * Mounts the whole interface with do-nothing terminal callbacks and checks that each entry of
 * APP_EFFECTS gets called and that onRedrawReady fires. The spies sit in the table itself, which
 * works because AppEffects reads the table's values at every drawing.
 */
import { Config } from '@tarn-code/core/config/config';
import { useTestHome } from '@tarn-code/testkit/homes/useTestHome';
import { expect, test, vi } from 'vitest';
import { loadSettings } from '../config/settings/settingsLoader.ts';
import { openSideChannel } from '../sideChannel/openSideChannel.ts';
import { AppContainer } from './AppContainer.tsx';
import { APP_EFFECTS } from './appEffects.ts';
import { InterfaceSession } from './conversation/interfaceSession.ts';
import { OutputStage } from './renderer/outputStage.ts';
import { showView } from './testView.tsx';

const home = useTestHome();

test('the interface mounts everything that has to live as long as it does', async () => {
  // The spies have to be in place before the view is mounted. They still call the real functions,
  // so the hooks behind them run as usual.
  const effects = Object.keys(APP_EFFECTS).map(name => vi.spyOn(APP_EFFECTS, name));
  const config = new Config({ sessionId: 's', targetDir: home.project, interactive: true });
  // The window is that of whoever runs the tests.
  home.write(home.userFile, { ui: { hideWindowTitle: true } });
  const settings = loadSettings(home.project);
  const stage = new OutputStage(process.stdout, () => {});
  const onRedrawReady = vi.fn();
  const view = showView(
    <AppContainer
      session={
        new InterfaceSession({ config, settings, args: {} }, { enter: () => {}, leave: () => {} })
      }
      screen={{
        stage,
        suspend: () => {},
        close: () => {},
        terminal: { enter: () => {}, leave: () => {} },
      }}
      sideChannel={openSideChannel({}, config, () => {})}
      onRedrawReady={onRedrawReady}
    />,
  );
  await view.see('Type a prompt');
  // The names come from the table, so a new row is covered without a change here. This proves that
  // a row was called, not what its effect did.
  for (const effect of effects) expect(effect).toHaveBeenCalled();
  expect(onRedrawReady).toHaveBeenCalled();
  // The interface loads them behind its first frame, and can't when the test has ended.
  await import('./lateViewModules.ts');
});
