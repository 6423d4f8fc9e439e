import './PluginSkeleton.css';

/** Of the two lines of text in each row, in percent. */
const LINE_WIDTHS = [
  [42, 78],
  [55, 64],
  [36, 82],
  [48, 70],
  [60, 58],
  [40, 74],
] as const;

/** Holds the place of a section that is on its way. */
export function PluginSkeleton() {
  return (
    <>
      <p className="plugin-status" role="status">
        Loading plugins…
      </p>
      <div className="plugin-skeleton" aria-hidden>
        <i className="plugin-skeleton-title" />
        <div className="plugin-cards">
          {LINE_WIDTHS.map(([name, description]) => (
            <div key={name} className="plugin-card">
              <i />
              <div className="plugin-card-text">
                <i style={{ width: `${name}%` }} />
                <i style={{ width: `${description}%` }} />
              </div>
            </div>
          ))}
        </div>
      </div>
    </>
  );
}
