import { Component, type ComponentChildren } from 'preact';

/** One thing that can't be drawn shows its text, and all others go on. */
export class Safely extends Component<
  { text: string; children: ComponentChildren },
  { hasFailed: boolean }
> {
  static override getDerivedStateFromError(): { hasFailed: boolean } {
    return { hasFailed: true };
  }

  override state = { hasFailed: false };

  override render() {
    const { text, children } = this.props;
    return this.state.hasFailed ? <pre class="output">{text}</pre> : children;
  }
}
