/*
 * Lets the user type model ids while the endpoint is asked which models it has. The answer is
 * listed below the field, and it also fills the field if that is still blank. The typed text lives
 * in the flow, whereas the answer and the progress of the request are kept here. A change of
 * address or key aborts the request and starts another.
 */
import { discoverProviderModels } from '@tarn-code/core/models/providerSetup/modelDiscovery';
import type { ProviderModelSpec } from '@tarn-code/core/models/providerSetup/providerSetupTypes';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import { drawPlainText } from '../mcp/drawServer.ts';
import { LineField } from '../parts/LineField.tsx';
import { ScrolledRows } from '../parts/ScrolledRows.tsx';
import { getUsedKey } from './providerSetupState.ts';
import type { SetupStepProps } from './SetupSteps.tsx';
import { formatModelOptionLabel } from './setupTexts.ts';

/** The ids of the models, separated by commas. What the endpoint serves is filled in, and listed below. */
export function ModelIdsStep({ provider, flow, width, height }: SetupStepProps): ReactNode {
  const { state, changeModelIds, submitModelIds, leave } = flow;
  const { baseUrl } = state;
  const apiKey = getUsedKey(state);
  // A shared constant is needed here: a new empty array in each render would count as a changed
  // dependency, and every render would abort the request and send it again.
  const { models: staticModels = NO_MODELS } = provider;
  const [served, setServed] = useState<readonly ProviderModelSpec[]>();
  const [isAsking, setIsAsking] = useState(true);
  const [isKeyRefused, setIsKeyRefused] = useState(false);
  // Serves as the key of the field. Raising it mounts the field anew, so that it starts from the
  // ids just filled in.
  const [fillCount, setFillCount] = useState(0);
  // The request may outlast many renders, so its answer has to look at the ids as they are then,
  // not as they were when it was sent.
  const latest = useRef(flow);
  latest.current = flow;
  useEffect(() => {
    const abort = new AbortController();
    const request = {
      baseUrl,
      apiKey,
      staticModels,
      signal: abort.signal,
      onKeyRefused: () => setIsKeyRefused(true),
    };
    void discoverProviderModels(request).then(found => {
      // An aborted request belongs to an earlier address or key, or to a step already left, so its
      // answer is dropped.
      if (abort.signal.aborted) return;
      setIsAsking(false);
      setServed(found);
      // What the user has typed meanwhile is his choice.
      if (!found || latest.current.state.modelIds.trim()) return;
      // Two models "a" and "b" fill the field with "a, b".
      latest.current.changeModelIds(found.map(({ id }) => id).join(', '));
      setFillCount(count => count + 1);
    });
    return () => abort.abort();
  }, [baseUrl, apiKey, staticModels]);

  const lines = served
    ? [t('This endpoint serves:'), ...served.map(formatModelOptionLabel)]
    : [
        isAsking
          ? t('Asking the endpoint for its models…')
          : isKeyRefused
            ? t('The endpoint refuses this key. {{key}} goes back to it.', { key: 'Esc' })
            : t('The endpoint does not tell which models it has.'),
      ];
  // The error is wrapped with the same function and width, to learn how many rows it takes. At
  // height 10, an error of two rows and one row for the field leave 7 for the list; with nothing
  // left, the list is not drawn.
  const errorRows = state.modelIdsError ? drawPlainText(state.modelIdsError, width).length : 0;
  const listHeight = height - 1 - errorRows;
  return (
    <>
      <LineField
        key={fillCount}
        width={width}
        initialText={state.modelIds}
        placeholder={t('The ID of a model')}
        error={state.modelIdsError}
        onChange={changeModelIds}
        onSubmit={() => submitModelIds(served?.map(({ id }) => id))}
        onEscape={leave}
      />
      {listHeight > 0 && (
        <ScrolledRows
          rows={lines.flatMap(line => drawPlainText(line, width))}
          height={listHeight}
          isFocused
        />
      )}
    </>
  );
}

const NO_MODELS: readonly ProviderModelSpec[] = [];
