import type { ComponentChildren } from 'preact';
import { useState } from 'preact/hooks';

interface Props {
  class: string;
  /** The line that is always there. */
  summary: ComponentChildren;
  /** Drawn for as long as it is open. */
  children: () => ComponentChildren;
}

/** A line that opens what it stands for. */
export function Fold({ class: classes, summary, children }: Props) {
  const [isOpen, setOpen] = useState(false);
  return (
    <details class={classes} onToggle={event => setOpen(event.currentTarget.open)}>
      <summary>{summary}</summary>
      {isOpen && children()}
    </details>
  );
}
