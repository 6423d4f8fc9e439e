import { Component, type ReactNode } from 'react';
import { Globe } from 'lucide-react';
import { Icon } from '../../kit/Icon.tsx';

export class BrowserErrorBoundary extends Component<{ children: ReactNode }, { message: string }> {
  override state = { message: '' };

  static getDerivedStateFromError(error: unknown) {
    return { message: (error instanceof Error && error.message) || 'Browser panel failed to render.' };
  }

  override render() {
    const { message } = this.state;
    if (!message) return this.props.children;
    return (
      <div className="browser-note" role="alert">
        <Icon of={Globe} size={24} />
        <h2>Browser failed to load.</h2>
        <p>{message}</p>
      </div>
    );
  }
}
