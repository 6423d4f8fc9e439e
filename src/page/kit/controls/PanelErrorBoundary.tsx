import { Component, type ErrorInfo, type ReactNode } from 'react';
import { RotateCcw } from 'lucide-react';
import { Button } from './Button.tsx';
import { classNames } from '../react/classNames.ts';
import { Icon } from './Icon.tsx';
import { plainErrorText } from '../text/plainErrorText.ts';
import './PanelErrorBoundary.css';

interface PanelErrorBoundaryProps {
  /** Names the panel to its user. */
  label: string;
  /** Puts the error where the panel would be. */
  className?: string;
  /** With another one, it is drawn again: something else is to be shown. */
  content?: string;
  children: ReactNode;
}

/** Keeps the rest of the window working when one panel can't be drawn. */
export class PanelErrorBoundary extends Component<
  PanelErrorBoundaryProps,
  { failure: { error: unknown } | null }
> {
  override state = { failure: null as { error: unknown } | null };

  static getDerivedStateFromError(error: unknown) {
    return { failure: { error } };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error(`[${this.props.label}] ${messageOf(error)}${componentStack ?? ''}`);
  }

  override componentDidUpdate({ content }: PanelErrorBoundaryProps) {
    if (this.state.failure && content !== this.props.content) this.setState({ failure: null });
  }

  override render() {
    const { failure } = this.state;
    if (!failure) return this.props.children;
    return (
      <div className={classNames('panel-error', this.props.className)} role="alert">
        <strong>{this.props.label} stopped responding</strong>
        <p>{plainErrorText(messageOf(failure.error)) || 'An unexpected error occurred.'}</p>
        <Button onClick={() => this.setState({ failure: null })}>
          <Icon of={RotateCcw} />
          Try again
        </Button>
      </div>
    );
  }
}

function messageOf(error: unknown) {
  return error instanceof Error ? error.message : String(error ?? '');
}
