/*
 * Draws the settings page: sections for models, tool servers and projects where the daemon has the
 * feature, and below them a searchable list of single settings. AllSettings loads the list and
 * keeps the entries that a simple control can show. Each OneSetting holds its own value, saves it
 * as soon as Control reports a change, and shows the outcome beneath. The daemon's answers are
 * untyped here, so fields are checked or converted where they are read.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { useCallback, useId, useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { describeTrouble } from '../parts/troubles.ts';
import { useLoaded } from '../parts/useLoaded.ts';
import { Models } from './Models.tsx';
import { Projects } from './Projects.tsx';
import { ToolServers } from './ToolServers.tsx';

/**
 * An entry as the daemon sent it. Nothing about its fields is known before they are checked.
 */
type Setting = Readonly<Record<string, unknown>>;

/** The settings that the daemon offers to pages. What is chosen here holds for the user, in all projects. */
export function SettingsPanel() {
  const { link } = useShell();
  return (
    <>
      {link.has('auth_providers') && <Models />}
      {link.has('mcp_server_config') && <ToolServers />}
      {link.has('workspace_registration') && <Projects />}
      <AllSettings />
    </>
  );
}

function AllSettings() {
  const { client } = useShell().link;
  const { value, failure } = useLoaded(useCallback(() => client.workspaceSettings(), [client]));
  const [search, setSearch] = useState('');
  if (!value) {
    return failure === undefined ? null : <p class="notice bad">{describeTrouble(failure).text}</p>;
  }
  // Anything but a list counts as no settings. The records are picked out first, because
  // canBeDrawn reads fields of its argument.
  const given = value['settings'];
  const settings = Array.isArray(given) ? given.filter(isRecord).filter(canBeDrawn) : [];
  // An empty search keeps all settings, since each text includes the empty one.
  const wanted = search.trim().toLowerCase();
  const shown = settings.filter(({ key, label, description }) =>
    `${key} ${label} ${description}`.toLowerCase().includes(wanted),
  );
  return (
    <section>
      <h3>{t('Settings')}</h3>
      <input
        type="text"
        aria-label={t('Search')}
        placeholder={t('Search')}
        value={search}
        onInput={event => setSearch(event.currentTarget.value)}
      />
      {shown.length === 0 && <p class="soft">{t('Nothing found')}</p>}
      {shown.map(setting => (
        <OneSetting key={readText(setting, 'key')} setting={setting} />
      ))}
    </section>
  );
}

function OneSetting({ setting }: { setting: Setting }) {
  const { client } = useShell().link;
  const key = readText(setting, 'key') ?? '';
  // The loaded value is only the start. From then on this state is what the control shows, and
  // save changes it.
  const [value, setValue] = useState(setting['effective']);
  const id = useId();
  const [outcome, setOutcome] = useState<{ failure?: unknown; needsRestart?: boolean }>({});
  // The new value is shown at once, before the daemon has answered. The former one is kept in
  // last, so that a refused change can be taken back.
  const save = async (next: unknown) => {
    const last = value;
    setValue(next);
    try {
      const answer = await client.setWorkspaceSetting('user', key, next);
      // Replaces the whole outcome, so the message of an earlier failure goes away. The same holds
      // the other way round: a failure removes the note about the restart.
      setOutcome({ needsRestart: answer['requiresRestart'] === true });
    } catch (failure) {
      setValue(last);
      setOutcome({ failure });
    }
  };
  return (
    <div class="setting">
      {/* All of it can be touched. */}
      <label class="choiceLine" htmlFor={id}>
        <span>
          {readText(setting, 'label') || key}
          <small>{readText(setting, 'description')}</small>
        </span>
        <Control id={id} setting={setting} value={value} onSave={next => void save(next)} />
      </label>
      {outcome.needsRestart && <p class="soft">{t('It counts after a restart.')}</p>}
      {outcome.failure !== undefined && (
        <p class="notice bad" role="alert">
          {describeTrouble(outcome.failure).text}
        </p>
      )}
    </div>
  );
}

interface ControlProps {
  id: string;
  setting: Setting;
  value: unknown;
  onSave: (value: unknown) => void;
}

/**
 * The order of the cases matters: a boolean gets a checkbox even if it has options, and a number
 * with options gets the list and not the text field.
 */
function Control({ id, setting, value, onSave }: ControlProps) {
  const { type, options } = setting;
  if (type === 'boolean') {
    return (
      <input
        id={id}
        type="checkbox"
        checked={value === true}
        onChange={event => onSave(event.currentTarget.checked)}
      />
    );
  }
  if (Array.isArray(options)) {
    // The options must be drawn from this same list, in its order, because the chosen one is found
    // again by its index. That way the value keeps its type: a choice of 10 is saved as the number
    // 10, although the option element holds the text '10'.
    const choices = options.filter(isRecord);
    return (
      <select
        id={id}
        value={String(value ?? '')}
        onChange={event => onSave(choices[event.currentTarget.selectedIndex]?.['value'])}
      >
        {choices.map(choice => (
          <option key={String(choice['value'])} value={String(choice['value'])}>
            {readText(choice, 'label') ?? String(choice['value'])}
          </option>
        ))}
      </select>
    );
  }
  // Numbers use a text field too, with a keyboard for decimals. An empty field is caught before
  // the conversion, as Number('') would be 0, and is saved as null; '1.5' is saved as the number
  // 1.5.
  const isNumber = type === 'number';
  return (
    <input
      id={id}
      type="text"
      inputMode={isNumber ? 'decimal' : 'text'}
      value={value === undefined ? '' : String(value)}
      onChange={({ currentTarget: { value: text } }) =>
        onSave(text === '' ? null : isNumber ? Number(text) : text)
      }
    />
  );
}

/** Lists and records are written in the file, or have a place of their own. */
function canBeDrawn({ type, options }: Setting): boolean {
  // These are the cases that Control can handle, so a new kind of control needs a change here as
  // well.
  return Array.isArray(options) || ['boolean', 'string', 'number'].includes(String(type));
}
