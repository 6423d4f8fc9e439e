import type { ReactNode } from 'react';
import './NotYetHere.css';

interface NotYetHereProps {
  icon: ReactNode;
  children: ReactNode;
}

/** Says that a part of the application is still missing, in the place where it will be. */
export function NotYetHere({ icon, children }: NotYetHereProps) {
  return (
    <div className="not-yet-here">
      {icon}
      <p>{children}</p>
    </div>
  );
}
