/*
 * Draws a button with an icon, whose label serves as both accessible name and tooltip.
 */
import type { ComponentChildren, JSX } from 'preact';
import { Icon, type IconName } from './Icon.tsx';

type Props = Omit<JSX.IntrinsicElements['button'], 'icon' | 'label'> & {
  icon: IconName;
  /** For screen readers, and for a pointer that rests on it. */
  label: string;
  children?: ComponentChildren;
};

export function IconButton({ icon, label, children, class: classes = '', ...rest }: Props) {
  // `rest` comes last, so a caller's `type` or `title` wins over those set here, while `class` was
  // taken out to be added to `iconButton`.
  return (
    <button
      type="button"
      class={`iconButton ${classes}`}
      aria-label={label}
      title={label}
      {...rest}
    >
      <Icon name={icon} />
      {children}
    </button>
  );
}
