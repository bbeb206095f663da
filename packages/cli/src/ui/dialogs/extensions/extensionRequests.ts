/** What a running installation has to ask. The dialog shows the questions one after the other. */
import type { ExtensionSetting } from '@tarn-code/core/extensions/extensionRecord';
import type { ConsentRequest } from '@tarn-code/core/extensions/install/consentItems';
import type { InstallRequest } from '@tarn-code/core/extensions/install/installExtension';
import type { MarketplaceConfig } from '@tarn-code/core/extensions/sources/marketplace';
import { StateStore } from '../../../utils/stateStore.ts';

export type ExtensionRequest =
  | { kind: 'consent'; consent: ConsentRequest; answer: (isAgreed: boolean) => void }
  | {
      kind: 'setting';
      setting: ExtensionSetting;
      extensionName: string;
      /** Without a text the user has left the question. */
      answer: (value?: string) => void;
    }
  | { kind: 'plugin'; marketplace: MarketplaceConfig; answer: (name?: string) => void };

export class ExtensionRequests {
  /** In the order of their arrival. */
  readonly state = new StateStore<readonly ExtensionRequest[]>([]);

  readonly questions = {
    requestConsent: consent =>
      this.ask<boolean>(answer => ({ kind: 'consent', consent, answer }), false),
    requestSetting: (setting, extensionName) =>
      this.ask<string | undefined>(
        answer => ({ kind: 'setting', setting, extensionName, answer }),
        undefined,
      ),
    choosePlugin: async marketplace => {
      const name = await this.ask<string | undefined>(
        answer => ({ kind: 'plugin', marketplace, answer }),
        undefined,
      );
      if (name === undefined) throw new Error('Plugin selection cancelled.');
      return name;
    },
  } satisfies Pick<InstallRequest, 'requestConsent' | 'requestSetting' | 'choosePlugin'>;

  private readonly cancellers = new Set<() => void>();

  /** Nobody is there to answer any more. */
  cancelAll(): void {
    for (const cancel of [...this.cancellers]) cancel();
  }

  private ask<Answer>(
    create: (answer: (value: Answer) => void) => ExtensionRequest,
    withoutAnswer: Answer,
  ): Promise<Answer> {
    return new Promise(resolve => {
      const answer = (value: Answer) => {
        this.cancellers.delete(cancel);
        // It leaves the list first: the next question may come at once.
        this.state.set(this.state.get().filter(each => each !== request));
        resolve(value);
      };
      const cancel = () => answer(withoutAnswer);
      const request = create(answer);
      this.cancellers.add(cancel);
      this.state.set([...this.state.get(), request]);
    });
  }
}
