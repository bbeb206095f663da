/*
 * Lets the user choose a provider and sends the key, address and models for it to the daemon. The
 * outer component loads the providers and keeps the choice; the inner one holds what is typed and
 * is built from the chosen provider's record. That record decides which fields appear and what
 * they start with. After a success the conversation is told that the models have changed, and a
 * sentence takes the place of the form.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { useCallback, useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { describeTrouble } from '../parts/troubles.ts';
import { useLoaded } from '../parts/useLoaded.ts';

/** Connects a provider of models with the user's key. */
export function ProviderForm() {
  const { client } = useShell().link;
  const { value, failure } = useLoaded(useCallback(() => client.getAuthProviders(), [client]));
  // The empty string stands for no choice yet and matches the disabled first option.
  const [chosen, setChosen] = useState('');
  if (!value) {
    return failure === undefined ? null : <p class="notice bad">{describeTrouble(failure).text}</p>;
  }
  const given = value['providers'];
  const providers = Array.isArray(given) ? given.filter(isRecord) : [];
  // Stays undefined until something is chosen, which keeps the inputs away. They carry the choice
  // as their key below, so another provider starts with fresh fields and a key typed for one is
  // not carried over to the next.
  const provider = providers.find(({ id }) => id === chosen);
  return (
    <>
      <label class="field">
        {t('Provider')}
        <select value={chosen} onChange={event => setChosen(event.currentTarget.value)}>
          <option value="" disabled>
            {t('Choose one')}
          </option>
          {providers.map(each => (
            <option key={readText(each, 'id')} value={readText(each, 'id')}>
              {readText(each, 'label')}
            </option>
          ))}
        </select>
      </label>
      {provider && <Inputs key={chosen} provider={provider} />}
    </>
  );
}

/**
 * The shape of baseUrl decides how the address is asked for. A list of records gives a choice, a
 * missing one gives a text field, and a plain string gives no field at all: url then stays empty
 * and the request leaves the address out.
 */
function Inputs({ provider }: { provider: Readonly<Record<string, unknown>> }) {
  const { link, conversation } = useShell();
  const { baseUrl, defaultModelIds: ids } = provider;
  const addresses = Array.isArray(baseUrl) ? baseUrl.filter(isRecord) : [];
  // The first address of the list is chosen from the start. This and the models below are only
  // initial values, read when the component is mounted.
  const [url, setUrl] = useState(readText(addresses[0], 'url') ?? '');
  // Default ids become editable text: "a" and "b" turn into "a, b", and connecting splits that at
  // the commas and trims it back into two ids.
  const [models, setModels] = useState(Array.isArray(ids) ? ids.join(', ') : '');
  const [apiKey, setApiKey] = useState('');
  const [outcome, setOutcome] = useState<{ isDone?: boolean; failure?: unknown }>({});
  const [isWorking, setWorking] = useState(false);
  const connect = async (event: Event) => {
    // Without this the browser would submit the form itself and leave the page.
    event.preventDefault();
    // Disables the button while the request runs, so that a second click does not send it again.
    // The old outcome is cleared along with it.
    setWorking(true);
    setOutcome({});
    try {
      // The key is sent even when it is empty, but a blank address or list of models is left out
      // of the request entirely.
      await link.client.installAuthProvider({
        providerId: provider['id'],
        apiKey: apiKey.trim(),
        ...(url.trim() && { baseUrl: url.trim() }),
        ...(models.trim() && { modelIds: models.split(',').map(id => id.trim()) }),
      });
      // Set before the conversation is told, so the message of success does not wait for that
      // step.
      setOutcome({ isDone: true });
      await conversation.noteModelsChanged();
    } catch (failure) {
      setOutcome({ failure });
    }
    // Reached after success and failure alike, because the catch does not throw on. After a
    // failure the form is still there with its input and can be sent again.
    setWorking(false);
  };
  if (outcome.isDone) return <p>{t('It is connected. Send your message again.')}</p>;
  return (
    <form class="fields" onSubmit={connect}>
      {addresses.length > 0 && (
        <label class="field">
          {t('Address')}
          <select value={url} onChange={event => setUrl(event.currentTarget.value)}>
            {addresses.map(address => (
              <option key={readText(address, 'url')} value={readText(address, 'url')}>
                {readText(address, 'label')}
              </option>
            ))}
          </select>
        </label>
      )}
      {!baseUrl && (
        <label class="field">
          {t('Address')}
          <input
            type="text"
            inputMode="url"
            required
            placeholder={readText(provider, 'baseUrlPlaceholder')}
            value={url}
            onInput={event => setUrl(event.currentTarget.value)}
          />
        </label>
      )}
      <label class="field">
        {t('Key')}
        <input
          type="password"
          autocomplete="off"
          placeholder={readText(provider, 'apiKeyPlaceholder')}
          value={apiKey}
          onInput={event => setApiKey(event.currentTarget.value)}
        />
      </label>
      {provider['modelsEditable'] === true && (
        <label class="field">
          {t('Models, with commas between them')}
          <input
            type="text"
            required
            value={models}
            onInput={event => setModels(event.currentTarget.value)}
          />
        </label>
      )}
      {outcome.failure !== undefined && (
        <p class="notice bad" role="alert">
          {describeTrouble(outcome.failure).text}
        </p>
      )}
      <div class="buttons">
        <button type="submit" class="main" disabled={isWorking}>
          {t('Connect')}
        </button>
      </div>
    </form>
  );
}
