/*
 * Lists the tool servers that are in effect for the project and lets the user add, allow, restart,
 * sign in to and remove them. Servers loads the configuration once and again after adding or
 * removing, while each ToolServer asks for its own tools at an interval, since these change as
 * servers start and end. Whether tools are there decides which menu entries a server gets. New
 * servers are saved for the user, while removal goes to the place that holds the entry.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { splitQuotedWords } from '@tarn-code/core/utils/text/quotedWords';
import { useCallback, useState } from 'preact/hooks';
import { sanitizeUrl } from '../../daemonClient/rendering/safeLinks.ts';
import type { WorkspaceDaemonClient } from '../../daemonClient/workspaceDaemonClient.ts';
import { t } from '../../i18n/translate.ts';
import { makeVisibleLine } from '../../text/visibleText.ts';
import { useShell } from '../app/shell.ts';
import { useProject } from '../app/useProject.ts';
import { Dialog } from '../parts/Dialog.tsx';
import { Menu, type MenuEntry } from '../parts/Menu.tsx';
import { useLoaded } from '../parts/useLoaded.ts';
import { TroubleNotice } from './TroubleNotice.tsx';

/** Programs and services that give the agent more tools: the user's own, and those of the project. */
export function ToolServers() {
  const project = useProject();
  return project ? <Servers client={project.workspace} /> : null;
}

interface ClientProps {
  client: WorkspaceDaemonClient;
}

function Servers({ client }: ClientProps) {
  const { value, failure, reload } = useLoaded(
    useCallback(async () => {
      const servers = await client.toolServers();
      // Else they start with the first session. Without an agent, or without trust, they show no tools.
      client.initializeWorkspaceMcp().catch(() => {});
      // Returned without waiting for the start, so the list appears at once. The tools turn up
      // later, when each ToolServer asks again.
      return servers;
    }, [client]),
  );
  const [isAdding, setAdding] = useState(false);
  if (!value) return failure === undefined ? null : <TroubleNotice error={failure} />;
  const { effective, user, hashes, programs } = value;
  // Pairs of name and configuration. Anything but a record counts as no servers.
  const servers = Object.entries(isRecord(effective) ? effective : {});
  return (
    <section>
      <h3>{t('Tool servers')}</h3>
      {servers.length === 0 && <p class="soft">{t('There are none yet.')}</p>}
      <ul class="things">
        {servers.map(([name, config]) => (
          <ToolServer
            key={name}
            client={client}
            name={name}
            // Of what the user may allow he sees all, and allows exactly that.
            address={makeVisibleLine(readText(programs, name) || describeServer(config))}
            hash={readText(hashes, name)}
            scope={isRecord(user) && Object.hasOwn(user, name) ? 'user' : 'workspace'}
            onRemoved={reload}
          />
        ))}
      </ul>
      <div class="buttons">
        <button type="button" onClick={() => setAdding(true)}>
          {t('Add a tool server')}
        </button>
      </div>
      {isAdding && <AddServer onAdded={reload} onClose={() => setAdding(false)} />}
    </section>
  );
}

interface ServerProps extends ClientProps {
  name: string;
  address: string;
  /**
   * Sent back with each action. It comes from the same answer as the address on display, so the
   * daemon can tell which configuration the user saw.
   */
  hash: string | undefined;
  scope: 'user' | 'workspace';
  onRemoved: () => void;
}

function ToolServer({ client, name, address, hash, scope, onRemoved }: ServerProps) {
  // The function changes only with the client or the name. It is asked again after REFRESH_MS, and
  // act also reloads it by hand.
  const { value, reload } = useLoaded(
    useCallback(() => client.workspaceMcpTools(name), [client, name]),
    REFRESH_MS,
  );
  const [trouble, setTrouble] = useState<unknown>();
  const [signInPage, setSignInPage] = useState<string>();
  const [signInNote, setSignInNote] = useState<string>();
  const [isBusy, setBusy] = useState(false);
  const [isRemoving, setRemoving] = useState(false);
  const { link } = useShell();
  // A server of the user is removed through the client of the link, the same one that AddServer
  // saves with. One of the project is removed through the workspace's client.
  const owner = scope === 'user' ? link.client : client;
  // Empty before the first answer as well, so until then the menu offers 'Switch on'.
  const tools = Array.isArray(value?.['tools']) ? value['tools'] : [];
  // Only the first error is shown, and only while there are no tools.
  const [failure] = Array.isArray(value?.['errors']) ? value['errors'] : [];

  // Catches its own failures, so the menu entries can drop the promise. The page of an earlier
  // sign-in is cleared first; its note may stay, because it is drawn only together with a page.
  const act = async (action: string) => {
    setTrouble(undefined);
    setSignInPage(undefined);
    setBusy(true);
    try {
      // Most actions need only the name and the hash. An answer with an authUrl makes the link to
      // the sign-in page appear.
      const answer = await client.manageMcpServer(name, action, { hash });
      setSignInPage(readText(answer, 'authUrl'));
      setSignInNote(readText(answer, 'note'));
    } catch (error) {
      setTrouble(error);
    }
    // Reached after success and failure alike, since the catch does not throw again. The reload
    // then fetches the tools as they are after the action.
    setBusy(false);
    reload();
  };
  const entries: MenuEntry[] = [
    tools.length > 0
      ? { icon: 'stop', label: t('Switch off'), onChoose: () => void act('disable') }
      : { icon: 'check', label: t('Switch on'), onChoose: () => void act('enable') },
    { icon: 'back', label: t('Connect again'), onChoose: () => void act('restart') },
    { icon: 'trash', label: t('Remove'), isDangerous: true, onChoose: () => setRemoving(true) },
  ];
  // Programs on the own machine know no sign-in.
  if (isAddress(address)) {
    const onChoose = () => void act('authenticate');
    // Inserts before the last entry, so 'Remove' stays at the end: after 'Connect again' comes
    // 'Sign in', then 'Remove'.
    entries.splice(-1, 0, { icon: 'key', label: t('Sign in'), onChoose });
  }
  // A project's server that shows tools is running already, so it needs no permission. Otherwise
  // this entry goes to the top.
  if (scope === 'workspace' && tools.length === 0) {
    // One that a project brings along runs only when the user has allowed it.
    const onChoose = () => void act('approve');
    entries.unshift({ icon: 'check', label: t('Allow for this project'), onChoose });
  }
  return (
    <li>
      <span class="title" title={tools.map(tool => readText(tool, 'serverToolName')).join(', ')}>
        {name}
        <small>{address}</small>
        {tools.length === 0 && failure && <small class="bad">{readText(failure, 'error')}</small>}
        {trouble !== undefined && <TroubleNotice error={trouble} />}
        {signInPage !== undefined && signInNote && <small>{signInNote}</small>}
        {signInPage !== undefined && sanitizeUrl(signInPage) !== '#' && (
          <a href={signInPage} rel="noreferrer noopener" target="_blank">
            {t('Open the page')}
          </a>
        )}
      </span>
      <span class="soft">{isBusy ? t('Please wait…') : describeTools(value, tools.length)}</span>
      <Menu label={t('More about {{name}}', { name })} entries={entries} />
      {isRemoving && (
        <Dialog
          title={t('Remove {{name}}?', { name })}
          action={t('Remove')}
          isDangerous
          onConfirm={() => owner.removeToolServer(name).then(onRemoved)}
          onClose={() => setRemoving(false)}
        >
          <p>{t('The agent loses its tools, in all conversations.')}</p>
        </Dialog>
      )}
    </li>
  );
}

/**
 * No answer yet is not the same as no tools, so it gives an empty text and not 'no tools'.
 */
function describeTools(answer: unknown, count: number): string {
  if (answer === undefined) return '';
  return count > 0 ? t('{{count}} tools', { count: String(count) }) : t('no tools');
}

/** As the user would write it: the command, or the address. */
function describeServer(config: unknown): string {
  // The first address that is set wins, in this order. Without one, the command and its arguments
  // are joined with blanks: 'npx' with ['-y', 'docs-server'] gives 'npx -y docs-server'.
  const address = readText(config, 'httpUrl') ?? readText(config, 'url') ?? readText(config, 'tcp');
  if (address) return address;
  const args = isRecord(config) && Array.isArray(config['args']) ? config['args'] : [];
  return [readText(config, 'command'), ...args].join(' ');
}

function AddServer({ onAdded, onClose }: { onAdded: () => void; onClose: () => void }) {
  const { client } = useShell().link;
  const [name, setName] = useState('');
  const [target, setTarget] = useState('');
  // A target that cannot be read throws before anything is sent. That rejects the promise given to
  // Dialog, just as a failed request does, and the list is reloaded only after success.
  const add = async () => {
    await client.setToolServer(name.trim(), readTarget(target.trim()));
    onAdded();
  };
  return (
    <Dialog title={t('Add a tool server')} action={t('Add')} onConfirm={add} onClose={onClose}>
      <label class="field">
        {t('Name')}
        <input
          type="text"
          required
          placeholder="docs"
          value={name}
          onInput={event => setName(event.currentTarget.value)}
        />
      </label>
      <label class="field">
        {t('Command or address')}
        <input
          type="text"
          required
          placeholder="npx -y docs-server"
          value={target}
          onInput={event => setTarget(event.currentTarget.value)}
        />
      </label>
    </Dialog>
  );
}

/**
 * Used for what the user types and for what is on display. Upper case is accepted, but a tcp
 * address without http in front does not count, so it gets no 'Sign in'.
 */
function isAddress(target: string): boolean {
  return /^https?:\/\//i.test(target);
}

/**
 * An http address is kept whole. Other text is split into words, with quotes holding words
 * together: 'npx -y docs-server' gives the command 'npx' and the arguments '-y' and 'docs-server'.
 */
function readTarget(target: string): object {
  if (isAddress(target)) return { httpUrl: target };
  // If the text cannot be split, there is no command either, and the error below tells the user
  // why.
  const [command, ...args] = splitQuotedWords(target) ?? [];
  if (!command) throw new Error(t('A quotation mark is missing.'));
  return { command, args };
}

/** A server takes a moment to start, and may end at any time. */
const REFRESH_MS = 3_000;
