import type { ReactNode } from 'react';
import { ChevronDown, ChevronRight } from 'lucide-react';
import { Icon } from '../../kit/controls/Icon.tsx';
import './FoldHeader.css';

interface FoldHeaderProps {
  open: boolean;
  onToggle: () => void;
  title?: string;
  children: ReactNode;
}

/** A quiet line that shows or hides what stands below it. While that is hidden, its arrow shows under the pointer. */
export function FoldHeader({ open, onToggle, title, children }: FoldHeaderProps) {
  return (
    <button type="button" className="fold-header" aria-expanded={open} title={title} onClick={onToggle}>
      <span className="fold-title">{children}</span>
      <Icon of={open ? ChevronDown : ChevronRight} size={14} />
    </button>
  );
}
