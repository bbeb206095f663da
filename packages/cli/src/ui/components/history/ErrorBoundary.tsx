/*
 * Catches what is thrown while the children are drawn and draws a replacement. React first turns
 * the thrown value into state, which sends render down the error path, and then calls the hook
 * that reports the error. Clearing that state brings the children back.
 */
import { normalizeError } from '@tarn-code/core/utils/errors/errors';
import { sanitizeTerminalText } from '@tarn-code/core/utils/text/sanitizeText';
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { t } from '../../../i18n/translate.ts';
import { Box, Text } from '../../renderer/elements.ts';
import { recordLastRenderError } from '../../renderer/lastRenderError.ts';
import { theme } from '../../themes/semanticColors.ts';

interface ErrorBoundaryProps {
  children: ReactNode;
  /** Draws the error in its own way. `reset` tries the children again. */
  fallback?: (error: Error, reset: () => void) => ReactNode;
  onError?: (error: Error, info: ErrorInfo) => void;
  /** The error is printed again when the interface has ended. */
  recordForExitEcho?: boolean;
}

/** Keeps an entry that can't be drawn from taking the interface down. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { error: Error | undefined }> {
  override state: { error: Error | undefined } = { error: undefined };

  /**
   * Runs while React is still rendering, so it must do nothing but compute the state. A thrown
   * value need not be an Error, hence the normalizing.
   */
  static getDerivedStateFromError(thrown: unknown): { error: Error } {
    return { error: normalizeError(thrown) };
  }

  /**
   * Runs once the replacement has been committed, which makes it the place for side effects.
   */
  override componentDidCatch(thrown: unknown, info: ErrorInfo): void {
    const error = normalizeError(thrown);
    if (this.props.recordForExitEcho) recordLastRenderError(error);
    this.props.onError?.(error, info);
  }

  override render(): ReactNode {
    const { error } = this.state;
    const { children, fallback } = this.props;
    if (!error) return children;
    // After a reset that fails again, the new error is caught in the same way and the fallback is
    // drawn once more.
    if (fallback) return fallback(error, () => this.setState({ error: undefined }));
    // The message may carry control characters from whatever threw it, so it is sanitized here. A
    // fallback gets the error as it is and has to do this itself.
    return (
      <Box flexDirection="column">
        <Text bold color={theme.status.error}>
          {t('Something went wrong while rendering.')}
        </Text>
        <Text color={theme.text.secondary}>{sanitizeTerminalText(error.message)}</Text>
      </Box>
    );
  }
}
