import './PluginChip.css';

/** A word that sets a plugin apart from most others. */
export function PluginChip({ children }: { children: string }) {
  return <span className="plugin-chip">{children}</span>;
}
