/*
 * Lists the models that the daemon's providers offer, marks the one in use and lets the user
 * remove one after a question. The providers are asked for once or twice, depending on whether the
 * agent already runs. Their nested lists are flattened into one, and a removal sends a model's
 * identifying members back to the daemon. After that the list is loaded again and the conversation
 * is told.
 */
import { isRecord } from '@tarn-code/core/utils/json/isRecord';
import { readText } from '@tarn-code/core/utils/json/members';
import { useCallback, useState } from 'preact/hooks';
import { t } from '../../i18n/translate.ts';
import { useShell } from '../app/shell.ts';
import { Dialog } from '../parts/Dialog.tsx';
import { IconButton } from '../parts/IconButton.tsx';
import { useLoaded } from '../parts/useLoaded.ts';
import { TroubleNotice } from './TroubleNotice.tsx';

/**
 * The way of signing in, the id and the address together make up the key of a row, so one model id
 * offered at two addresses gives two rows.
 */
interface Model {
  authType: string;
  modelId: string;
  baseUrl?: string;
  name: string;
}

/** Those that can be chosen beside the prompt box, and the way to more of them. */
export function Models() {
  const { link, address, conversation } = useShell();
  const { client } = link;
  const { value, failure, reload } = useLoaded(
    useCallback(async () => {
      // Anything but an explicit true leads to the preheat below.
      const answer = await client.workspaceProviders();
      if (answer['acpChannelLive'] === true) return answer;
      // Only the agent knows them, and it starts with the first session.
      await client.workspaceAcpPreheat();
      // The first answer was given before the agent was started, so it cannot serve here and the
      // question is put again.
      return client.workspaceProviders();
    }, [client]),
  );
  // Holds the model that the user is asked about. The dialog stands as long as this is set, and
  // closing it means setting it back to undefined.
  const [removed, setRemoved] = useState<Model>();
  if (!value) return failure === undefined ? null : <TroubleNotice error={failure} />;
  const providers = Array.isArray(value['providers']) ? value['providers'] : [];
  const models = providers.flatMap(readModels);
  // The name is only for display and is taken off before the request. An answer that does not
  // confirm the removal becomes an error, which rejects the promise that onConfirm hands to the
  // dialog, and the list is then left alone.
  const remove = async (model: Model) => {
    const { name: _, ...target } = model;
    const answer = await client.deleteModel(target);
    // Some come with the program or from the environment.
    if (answer['removed'] !== true) throw new Error(t('This one does not stand in your settings.'));
    reload();
    // Not awaited, so the confirmation does not wait until the conversation has dealt with the
    // change.
    void conversation.noteModelsChanged();
  };
  return (
    <section>
      <h3>{t('Models')}</h3>
      <ul class="things">
        {models.map(model => (
          <li key={`${model.authType} ${model.modelId} ${model.baseUrl}`}>
            <span class="title">
              {model.name}
              <small>{model.baseUrl ?? model.authType}</small>
            </span>
            {model.modelId === readText(value['current'], 'modelId') && (
              <span class="soft">{t('in use')}</span>
            )}
            <IconButton
              icon="trash"
              label={t('Remove {{name}}', { name: model.name })}
              onClick={() => setRemoved(model)}
            />
          </li>
        ))}
      </ul>
      <div class="buttons">
        <button type="button" onClick={() => address.toggle('signIn')}>
          {t('Connect a provider')}
        </button>
      </div>
      {removed && (
        <Dialog
          title={t('Remove {{name}}?', { name: removed.name })}
          action={t('Remove')}
          isDangerous
          onConfirm={() => remove(removed)}
          onClose={() => setRemoved(undefined)}
        >
          <p>{t('It can no longer be chosen. The key stays where it is.')}</p>
        </Dialog>
      )}
    </section>
  );
}

/**
 * A provider without authType or a model without an id yields nothing, since neither could be
 * named in a removal. A model with the id "m1" and a missing or empty name is shown as "m1". An
 * empty baseUrl is left out altogether, so the row falls back to authType and the removal request
 * carries no address.
 */
function readModels(provider: unknown): Model[] {
  const authType = readText(provider, 'authType');
  const models = isRecord(provider) && Array.isArray(provider['models']) ? provider['models'] : [];
  return models.flatMap(model => {
    const modelId = readText(model, 'id');
    const baseUrl = readText(model, 'baseUrl');
    if (!authType || !modelId) return [];
    const name = readText(model, 'name') || modelId;
    return [{ authType, modelId, name, ...(baseUrl && { baseUrl }) }];
  });
}
