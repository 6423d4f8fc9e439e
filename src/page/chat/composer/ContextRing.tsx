/*
 * Draws a button whose ring fills with the share of the context window in use, and puts the
 * figures into its label and tooltip. The window is taken from the usage first, then from the
 * prop; where it isn't above 0, no arc is drawn and the texts say what is known instead.
 */
import { memo } from 'react';
import type { ContextUsage } from '../../../protocol/conversation/conversation.ts';

const RADIUS = 6;

interface ContextRingProps {
  usage: ContextUsage | null | undefined;
  /** What the model can hold, where the usage doesn't say. */
  maxTokens: number | undefined;
  /** The service chooses the model for each message. */
  isAuto: boolean;
}

/** How much of the model's context the conversation fills. */
export const ContextRing = memo(function ContextRing({ usage, maxTokens, isAuto }: ContextRingProps) {
  const used = usage?.usedTokens ?? 0;
  const window = usage?.maxTokens ?? maxTokens ?? 0;
  // Null means there is no window to measure by, which differs from 0 percent. 50,000 of 200,000
  // gives 25, and 250,000 of 200,000 stops at 100.
  const share = window > 0 ? Math.min(100, (used / window) * 100) : null;
  const name = describeUsage(used, share, isAuto);
  return (
    <button
      type="button"
      className="icon-button context-ring"
      aria-label={name}
      title={[name, describeWindow(used, window, isAuto)].filter(Boolean).join('\n')}
    >
      <svg viewBox="0 0 16 16" width="16" height="16" aria-hidden>
        <circle cx="8" cy="8" r={RADIUS} />
        {share !== null && (
          <circle
            className="context-ring-share"
            cx="8"
            cy="8"
            r={RADIUS}
            pathLength="100"
            strokeDasharray={`${share} 100`}
          />
        )}
      </svg>
    </button>
  );
});

function describeUsage(used: number, share: number | null, isAuto: boolean) {
  if (share !== null) return `${Math.round(share)}% context used`;
  return isAuto || used <= 0 ? 'Context usage unavailable' : `${grouped(used)} tokens in context`;
}

/**
 * The tooltip's second line. It is empty for an automatic model with a known window, and the
 * tooltip then has the name alone.
 */
function describeWindow(used: number, window: number, isAuto: boolean) {
  if (window <= 0) {
    return isAuto ? 'Auto max context varies by the resolved model.' : 'Max context missing for this model.';
  }
  return isAuto ? '' : `${grouped(used)} / ${grouped(window)} tokens`;
}

function grouped(count: number) {
  return count.toLocaleString('en-US');
}
