/*
 * Shows the signed-in account in one card and the public plans in another, both read from the
 * screen's state. The buttons only start requests: signing in or out makes the screen read the
 * settings again, which brings the new account here, and every plan button opens the same billing
 * page, whichever plan it belongs to.
 */
import type { PublicPlan } from '../../protocol/settings/backend.ts';
import { Button } from '../kit/controls/Button.tsx';
import { usdText } from '../kit/text/usdText.ts';
import { SettingsCard, SettingsNote, SettingsRow } from './SettingsCard.tsx';
import { SignInButton } from './SignInButton.tsx';
import { useSettings, type SettingsTabProps } from './SettingsScreen.ts';
import './PlanSettings.css';

/** Who is signed in, and what the service has to offer. */
export function PlanSettings({ screen }: SettingsTabProps) {
  const { signedIn, name, email, planName, planStatus } = useSettings(screen, state => state.account);
  // True during a sign-in as well as a sign-out, until the settings have been read again or the
  // request has failed.
  const isChanging = useSettings(screen, state => state.changingAccount);
  const note = useSettings(screen, state => state.accountNote);
  const plans = useSettings(screen, state => state.plans);
  // The service hasn't told who it is, so the plan may be any.
  const isUnknown = signedIn && !email;
  // While the account is unknown, an empty plan and status are shown as "-". Otherwise an empty
  // plan reads "Free Plan" and an empty status "active", also when nobody is signed in.
  return (
    <>
      <SettingsCard
        title="Account"
        note="Your profile and current plan."
        actions={
          signedIn ? (
            <Button pending={isChanging} onClick={() => void screen.signOut()}>
              Log out
            </Button>
          ) : (
            <SignInButton screen={screen} />
          )
        }
      >
        <dl className="account-fields">
          <SettingsInfoField label="Name" value={name || '-'} />
          <SettingsInfoField label="Email" value={email || '-'} />
          <SettingsInfoField label="Current package" value={planName || (isUnknown ? '-' : 'Free Plan')} />
          <SettingsInfoField label="Subscription status" value={planStatus || (isUnknown ? '-' : 'active')} />
        </dl>
        {note && <SettingsNote kind="warning">{note}</SettingsNote>}
      </SettingsCard>
      <SettingsCard
        title="Plan & Package"
        note="Public package data only. No private token or cost limits are exposed."
        actions={
          <Button disabled={!signedIn} onClick={() => void screen.openBilling()}>
            Open billing
          </Button>
        }
      >
        {plans.map(plan => (
          <PlanRow key={plan.id} plan={plan} onOpenBilling={() => void screen.openBilling()} />
        ))}
        {plans.length === 0 && <SettingsNote>No public plan options returned yet.</SettingsNote>}
      </SettingsCard>
    </>
  );
}

/**
 * Has to be placed inside a `dl`, where a `div` may group a term with its description.
 */
function SettingsInfoField({ label, value }: { label: string; value: string }) {
  return (
    <div>
      <dt>{label}</dt>
      <dd>{value}</dd>
    </div>
  );
}

function PlanRow({ plan, onOpenBilling }: { plan: PublicPlan; onOpenBilling: () => void }) {
  // A plan without an included balance counts as 0, and the subtitle then leaves the balance out.
  const { name, badge, action, description, priceUsd, includedBalanceUsd = 0 } = plan;
  // The recommendation takes the place of the plan's description, which is not shown then.
  const isRecommended = badge === 'recommended';
  const subtitle = isRecommended ? '★ Recommended' : description || 'Package option';
  // Only an undefined price is left out; a price of 0 is shown. The user's own plan may be marked
  // by `badge` or by `action`, and either one replaces the button with a mark.
  return (
    <SettingsRow
      highlighted={isRecommended}
      title={priceUsd === undefined ? name : `${name} - ${usdText(priceUsd)}/mo`}
      subtitle={
        includedBalanceUsd > 0 ? `${subtitle} • Included balance ${usdText(includedBalanceUsd)}` : subtitle
      }
    >
      {badge === 'current' || action === 'current' ? (
        <span className="own-plan">✓ Your plan</span>
      ) : (
        <Button primary aria-description={name} onClick={onOpenBilling}>
          {action === 'contact' ? 'Contact' : 'Upgrade'}
        </Button>
      )}
    </SettingsRow>
  );
}
