/*
 * Wraps a function component in a class, because `shouldComponentUpdate` can skip a drawing when
 * the props count as the same.
 */
import { Component, type ComponentChild, type FunctionComponent, h } from 'preact';

type Compare<Props> = (last: Props, next: Props) => boolean;

/** A component that is drawn anew only when it gets something else. */
export function keep<Props extends object>(
  Inner: FunctionComponent<Props>,
  isSame: Compare<Props> = isSameShallow,
): new (
  props: Props,
) => Component<Props> {
  return class Kept extends Component<Props> {
    override shouldComponentUpdate(next: Props): boolean {
      return !isSame(this.props, next);
    }

    override render(): ComponentChild {
      return h(Inner, this.props);
    }
  };
}

/**
 * Compares values by identity, so a function or array made anew in each drawing of the parent
 * defeats it. Comparing the number of names notices a prop that was dropped.
 */
function isSameShallow(last: object, next: object): boolean {
  const names = Object.keys(next);
  return (
    names.length === Object.keys(last).length &&
    names.every(name => Object.is(Reflect.get(last, name), Reflect.get(next, name)))
  );
}
