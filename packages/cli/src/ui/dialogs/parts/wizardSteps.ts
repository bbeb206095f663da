import { StateStore } from '../../../utils/stateStore.ts';

export interface WizardState<Step extends string, Values> {
  step: Step;
  values: Values;
}

/** Steps that are left out for some values, such as a choice among one. */
export type IsStepNeeded<Step extends string, Values> = (step: Step, values: Values) => boolean;

/** A way through several steps, without React: what was entered stays, whichever way one goes. */
export class WizardSteps<Step extends string, Values extends object> {
  readonly state: StateStore<WizardState<Step, Values>>;
  private readonly steps: readonly [Step, ...Step[]];
  private readonly isNeeded: IsStepNeeded<Step, Values>;

  constructor(
    steps: readonly [Step, ...Step[]],
    values: Values,
    isNeeded: IsStepNeeded<Step, Values> = () => true,
  ) {
    this.steps = steps;
    this.isNeeded = isNeeded;
    const first = steps.find(step => isNeeded(step, values)) ?? steps[0];
    this.state = new StateStore({ step: first, values });
  }

  readonly change = (values: Partial<Values>): void => {
    const { step, values: before } = this.state.get();
    this.state.set({ step, values: { ...before, ...values } });
  };

  /** Takes what the step has brought. False behind the last one. */
  readonly next = (values: Partial<Values> = {}): boolean => {
    this.change(values);
    return this.move(1);
  };

  /** False at the first step, where a dialog closes instead. */
  readonly back = (): boolean => this.move(-1);

  private move(direction: 1 | -1): boolean {
    const { step, values } = this.state.get();
    const from = this.steps.indexOf(step);
    const others = direction > 0 ? this.steps.slice(from + 1) : this.steps.slice(0, from).reverse();
    const target = others.find(each => this.isNeeded(each, values));
    if (target !== undefined) this.state.set({ step: target, values });
    return target !== undefined;
  }
}
