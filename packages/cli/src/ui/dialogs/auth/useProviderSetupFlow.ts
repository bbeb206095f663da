/*
 * Walks the user through connecting a provider, one visible step after another, and hands the
 * entered values to `install` at the end. `createActions` holds the rules and knows nothing of
 * React: it reads the state through `read` and merges partial updates through `change`.
 * `useProviderSetupFlow` supplies both from a ref and a React state, and adds the current step and
 * the JSON preview to what it returns. A run begins with `start`; the submit actions check their
 * field and either set its error or move on, and `submit` saves.
 */
import type { AuthType } from '@tarn-code/core/models/authType';
import { getDefaultBaseUrlForProtocol } from '@tarn-code/core/models/providerLookup';
import type {
  ProviderConfig,
  ProviderInstallInputs,
} from '@tarn-code/core/models/providerSetup/providerSetupTypes';
import { getErrorMessage } from '@tarn-code/core/utils/errors/errors';
import { useMemo, useRef, useState } from 'react';
import { t } from '../../../i18n/translate.ts';
import {
  buildPreviewJson,
  findExistingKey,
  IDLE_SETUP,
  normalizeModelIds,
  type ProviderSetupState,
  readInstallInputs,
  type SetupStart,
  type SetupStep,
  startProviderSetup,
} from './providerSetupState.ts';

type InstallProvider = (provider: ProviderConfig, inputs: ProviderInstallInputs) => Promise<void>;

export interface ProviderSetupView extends ProviderSetupState {
  step?: SetupStep;
  previewJson: string;
}

/** The state of the dialog that connects a provider. `install` saves what was entered. */
export function useProviderSetupFlow(install: InstallProvider): {
  state: ProviderSetupView;
} & ReturnType<typeof createActions> {
  const [state, setState] = useState(IDLE_SETUP);
  // An action may follow the last one before the dialog was drawn again.
  const latest = useRef(state);
  const latestInstall = useRef(install);
  // Set at each render, because the actions are made once and would otherwise go on calling the
  // `install` of the first render.
  latestInstall.current = install;
  const actions = useMemo(
    () =>
      createActions(
        () => latest.current,
        changes => {
          // The ref is written at once, so a `read` right after a `change` sees the new values.
          // `changeTarget` relies on that.
          latest.current = { ...latest.current, ...changes };
          setState(latest.current);
        },
        (provider, inputs) => latestInstall.current(provider, inputs),
      ),
    [],
  );
  const view = useMemo(() => {
    const step = state.visibleSteps[state.stepIndex];
    // `step` is left out when no visible step stands at the index, as with an empty list.
    return { ...state, previewJson: buildPreviewJson(state), ...(step && { step }) };
  }, [state]);
  return { state: view, ...actions };
}

type AdvancedSwitch =
  | 'thinkingEnabled'
  | 'modalityEnabled'
  | 'modalityImage'
  | 'modalityVideo'
  | 'modalityAudio'
  | 'modalityPdf';

/**
 * Undefined is allowed for every field because errors are cleared by merging undefined over them.
 */
type Changes = { [Field in keyof ProviderSetupState]?: ProviderSetupState[Field] | undefined };

/** The actions without React. */
export function createActions(
  read: () => ProviderSetupState,
  change: (changes: Changes) => void,
  install: InstallProvider,
) {
  const goTo = (stepIndex: number) => {
    // Kept within the visible steps: with three of them, going on from index 2 stays at 2. With
    // none the upper limit is -1, and the outer `Math.max` makes it 0.
    change({ stepIndex: Math.max(0, Math.min(stepIndex, read().visibleSteps.length - 1)) });
  };
  const goOn = () => goTo(read().stepIndex + 1);
  /** A key that nobody has typed here must not go along to another host. */
  const changeTarget = (changes: Pick<Changes, 'protocol' | 'baseUrl' | 'baseUrlPlaceholder'>) => {
    // Must be found out before the change. Afterwards `findExistingKey` looks with the new target,
    // and a stored key of the old one could pass for a typed key.
    const isTyped = read().apiKey !== findExistingKey(read());
    change({ ...changes, baseUrlError: undefined });
    if (!isTyped) change({ apiKey: findExistingKey(read()) });
  };

  return {
    start(provider: ProviderConfig, start?: SetupStart): void {
      change({ ...NO_ERRORS, ...startProviderSetup(provider, start) });
    },
    goBack: () => goTo(read().stepIndex - 1),

    selectProtocol(protocol: AuthType): void {
      // The default address is offered only while none is entered. `submitBaseUrl` takes it when
      // the field is left blank.
      const placeholder = read().baseUrl ? '' : getDefaultBaseUrlForProtocol(protocol);
      changeTarget({ protocol, baseUrlPlaceholder: placeholder });
      goOn();
    },
    highlightBaseUrl: (baseUrlOptionIndex: number) => change({ baseUrlOptionIndex }),
    selectBaseUrl(baseUrl: string): void {
      changeTarget({ baseUrl });
      goOn();
    },
    changeBaseUrl: (baseUrl: string) => changeTarget({ baseUrl }),
    submitBaseUrl(): void {
      const baseUrl = read().baseUrl.trim() || read().baseUrlPlaceholder;
      if (!/^https?:\/\//i.test(baseUrl) || !URL.canParse(baseUrl)) {
        change({ baseUrlError: t('Enter an address that begins with http:// or https://.') });
        return;
      }
      changeTarget({ baseUrl });
      goOn();
    },

    changeApiKey: (apiKey: string) => change({ apiKey, apiKeyError: undefined }),
    submitApiKey(): void {
      const { apiKey, provider } = read();
      // A blank key passes for the group `custom` alone. Without a provider it is refused, too.
      if (!apiKey.trim() && provider?.uiGroup !== 'custom') {
        change({ apiKeyError: t('Enter an API key.') });
        return;
      }
      goOn();
    },

    changeModelIds: (modelIds: string) => change({ modelIds, modelIdsError: undefined }),
    /** `served` is what the endpoint lists. Some serve more than that, so a second Return goes on. */
    submitModelIds(served?: readonly string[]): void {
      const { modelIds, modelIdsError } = read();
      const ids = normalizeModelIds(modelIds);
      const unlisted = served ? ids.filter(id => !served.includes(id)) : [];
      // The message doubles as the memory of the first Return. With `a` served and `a`, `x`
      // entered, the first Return stores the doubt about `x`, and the second finds the same text
      // and goes on. Other unlisted IDs make another text, and an edit clears it, so the question
      // comes again.
      const doubt = t('The endpoint does not list {{ids}}. Enter takes it all the same.', {
        ids: unlisted.join(', '),
      });
      if (ids.length === 0) change({ modelIdsError: t('Enter at least one model ID.') });
      else if (unlisted.length > 0 && modelIdsError !== doubt) change({ modelIdsError: doubt });
      else goOn();
    },

    toggleAdvanced: (field: AdvancedSwitch) => change({ [field]: !read()[field] }),
    changeContextWindowSize: (contextWindowSize: string) =>
      change({ contextWindowSize, contextWindowSizeError: undefined }),
    submitAdvancedConfig(): void {
      if (checkContextWindowSize()) goOn();
    },

    /** False when nothing was saved; the state then says why. */
    async submit(): Promise<boolean> {
      const state = read();
      // Checked here as well, since `submit` does not depend on `submitAdvancedConfig` having run
      // before.
      if (!state.provider || !checkContextWindowSize()) return false;
      try {
        // The inputs come from the state read at the beginning, so what is typed while this waits
        // does not get into them.
        await install(state.provider, readInstallInputs(state));
        change({ submitError: undefined });
        return true;
      } catch (error) {
        change({ submitError: getErrorMessage(error) });
        return false;
      }
    },
  };

  /** "128k" would be read as a window of 128 tokens, with which a model is of no use. */
  function checkContextWindowSize(): boolean {
    // Blank passes, too, as the pattern allows no digits at all.
    if (/^\d*$/.test(read().contextWindowSize.trim())) return true;
    change({ contextWindowSizeError: t('Enter the number of tokens in digits, such as 131072.') });
    return false;
  }
}

/**
 * Names each error field, since a merge leaves alone what is not mentioned.
 */
const NO_ERRORS = {
  baseUrlError: undefined,
  apiKeyError: undefined,
  modelIdsError: undefined,
  contextWindowSizeError: undefined,
  submitError: undefined,
} satisfies Changes;
