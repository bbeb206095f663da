/*
 * Shows a ShellScreen inside the page, with its state and the buttons around it. An effect creates
 * the screen for the project and lets it draw into the element at place; after that, the panel
 * follows the screen's state through useWatched and calls press, end and restart on it. The styles
 * are text imports that are added to the document when the panel first needs them.
 */
import xtermStyle from '@xterm/xterm/css/xterm.css' with { type: 'text' };
import { useEffect, useRef, useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { isAtThisMachine } from '../app/daemonLink.ts';
import { useShell } from '../app/shell.ts';
import { useProject } from '../app/useProject.ts';
import { describeTrouble } from '../parts/troubles.ts';
import { useWatched } from '../parts/useWatched.ts';
import { ShellScreen } from './shellScreen.ts';
import panelStyle from './terminal.css' with { type: 'text' };

/** A shell in the project, on the daemon's machine. */
export function TerminalPanel() {
  const { link } = useShell();
  const project = useProject();
  const place = useRef<HTMLDivElement>(null);
  const [shell, setShell] = useState<ShellScreen>();
  const [trouble, setTrouble] = useState<unknown>();

  // Runs after the render, when place holds its element. What show returns is handed on as the
  // cleanup, so it is called when the project changes or the panel closes, before another screen
  // is made.
  useEffect(() => {
    addStyle();
    const { current } = place;
    // Without a project no screen is made. The effect runs again when there is one.
    if (!current || !project) return undefined;
    const opened = new ShellScreen(project);
    setShell(opened);
    return opened.show(current);
  }, [project]);

  // Until the effect has stored a screen, shell is undefined and so are both values; then no
  // message is shown.
  const state = useWatched(shell, () => shell?.state);
  const isFull = useWatched(shell, () => shell?.isFull);
  // Its failure is kept in trouble, apart from the screen's own. If both are there, the notice
  // shows this one.
  const openFolder = () => {
    setTrouble(undefined);
    if (project) link.client.openLocalPath(project.cwd).catch(setTrouble);
  };
  return (
    <div class="terminalPanel">
      <div class="shellScreen" ref={place} />
      <div role="status">
        {state === 'lost' && <p class="soft">{t('The connection is lost. The shell goes on.')}</p>}
        {isFull && <p class="soft">{t('The program takes no more input at the moment.')}</p>}
        {state === 'ended' && (
          <p>{t('The shell has ended ({{code}}).', { code: `${shell?.exitCode}` })}</p>
        )}
      </div>
      {(state === 'failed' || trouble !== undefined) && (
        <p class="notice bad" role="alert">
          {describeTrouble(trouble ?? shell?.failure).text}
        </p>
      )}
      <div class="buttons missingKeys">
        {MISSING_KEYS.map(([name, text]) => (
          <button key={name} type="button" onClick={() => shell?.press(text)}>
            {name}
          </button>
        ))}
      </div>
      <div class="buttons">
        {state === 'ended' || state === 'failed' ? (
          <button type="button" onClick={() => shell?.restart()}>
            {t('New terminal')}
          </button>
        ) : (
          <button type="button" onClick={() => shell?.end()}>
            {t('End the shell')}
          </button>
        )}
        {link.has('open_path') && isAtThisMachine() && (
          <button type="button" onClick={openFolder}>
            {t('Show the folder')}
          </button>
        )}
        <small>{t('Ctrl+F6 leaves the terminal.')}</small>
      </div>
    </div>
  );
}

/** On phones. */
const MISSING_KEYS = [
  ['Ctrl+C', '\x03'],
  ['Esc', '\x1b'],
  ['Tab', '\t'],
  ['↑', '\x1b[A'],
] as const;

/**
 * Belongs to the module and not to the component, so it outlasts the panel.
 */
let style: CSSStyleSheet | undefined;

function addStyle(): void {
  // Without this, each run of the effect would add the same rules again.
  if (style) return;
  style = new CSSStyleSheet();
  // The panel's rules come second, so they win over those of xterm where both are equally
  // specific.
  style.replaceSync(xtermStyle + panelStyle);
  document.adoptedStyleSheets.push(style);
}
