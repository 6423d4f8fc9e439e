/*
 * Draws the notice for a usage limit, with optional text, plan tiles and two action buttons. The
 * row's kind decides which two actions appear and which of them is primary. Billing and pricing go
 * out as page actions, while dismissing and switching are handed to the parent with the row's id.
 * The card keeps no state, so it stays until its parent stops rendering it.
 */
import { X } from 'lucide-react';
import { Button, IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { usdText } from '../../kit/text/usdText.ts';
import { carryOut } from '../../kit/requests/pageActions.ts';
import type { LimitCardRow } from '../../rows/types.ts';
import './Card.css';
import './UsageLimitCard.css';

interface UsageLimitCardProps {
  message: LimitCardRow;
  /**
   * Both callbacks are optional: without them the buttons are still drawn, but a click does
   * nothing.
   */
  onDismissLimitCard?: (id: string) => void;
  onSwitchToAuto?: (id: string) => void;
}

/** The service has refused a turn because of the account's plan. */
export function UsageLimitCard({ message, onDismissLimitCard, onSwitchToAuto }: UsageLimitCardProps) {
  const { id = '', kind, title, text, plans = [] } = message;
  const openBilling = () => carryOut({ type: 'openBilling' });
  const openPricing = () => carryOut({ type: 'openPricing' });
  const upgrade = { label: 'Upgrade plans', onClick: openBilling };
  const switchToAuto = { label: 'Switch to Auto', onClick: () => onSwitchToAuto?.(id) };
  // The first two branches offer the same actions in opposite order; any other kind gets billing
  // and pricing, with no switch to Auto. Each branch yields exactly two, which the non-null
  // assertions below rely on.
  const [primary, secondary] =
    kind === 'manual_models_paid_only'
      ? [switchToAuto, upgrade]
      : kind === 'subscription_expired' || kind === 'paid_limit'
        ? [upgrade, switchToAuto]
        : [
            { label: 'Upgrade now', onClick: openBilling },
            { label: 'Compare plans', onClick: openPricing },
          ];

  return (
    <div className="chat-card notice-card">
      <div className="notice-card-head">
        <span className="usage-limit-badge">Usage limit</span>
        <IconButton name="Dismiss limit card" onClick={() => onDismissLimitCard?.(id)}>
          <Icon of={X} />
        </IconButton>
      </div>
      <h3>{title || 'Limit reached'}</h3>
      {text && <p>{text}</p>}
      {plans.length > 0 && (
        <div className="plan-tiles">
          {plans.map((plan, index) => (
            <button key={plan.id || plan.name || index} type="button" onClick={openBilling}>
              {plan.name || 'Plan'}
              <span className="limit-card-price">{planPriceText(plan.priceUsd)}</span>
            </button>
          ))}
        </div>
      )}
      <div className="notice-card-actions">
        <Button primary onClick={primary!.onClick}>
          {primary!.label}
        </Button>
        <Button onClick={secondary!.onClick}>{secondary!.label}</Button>
      </div>
    </div>
  );
}

/**
 * Takes any value: a missing price, a string such as '20', NaN or Infinity gives 'Price
 * unavailable', while 0 is a valid price and gets formatted.
 */
function planPriceText(price: unknown) {
  if (typeof price !== 'number' || !Number.isFinite(price)) return 'Price unavailable';
  return `${usdText(price)}/mo`;
}
