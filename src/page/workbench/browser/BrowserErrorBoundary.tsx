import { Component, type ReactNode } from 'react';
import { Globe } from 'lucide-react';
import { Icon } from '../../kit/controls/Icon.tsx';
import { PanelNote } from '../../kit/controls/PanelNote.tsx';

export class BrowserErrorBoundary extends Component<{ children: ReactNode }, { message: string }> {
  override state = { message: '' };

  static getDerivedStateFromError(error: unknown) {
    return { message: (error instanceof Error && error.message) || 'Browser panel failed to render.' };
  }

  override render() {
    const { message } = this.state;
    if (!message) return this.props.children;
    return (
      <PanelNote icon={<Icon of={Globe} size={24} />} title="Browser failed to load." role="alert">
        <p>{message}</p>
      </PanelNote>
    );
  }
}
