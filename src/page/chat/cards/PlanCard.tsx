/*
 * Shows a plan as rich text, with a way to open its file and, while the decision is pending, the
 * buttons that make it. A tall plan starts clipped, and the arrow in the head, the button over the
 * fade and keyboard focus on a clipped link can each expand it. All three end in the same expanded
 * state, of which clipped is derived. The decision goes to the parent by onDecide, and the card
 * shows its outcome once approvalStatus changes.
 */
import { useMemo, useRef, useState, type FocusEvent } from 'react';
import { flushSync } from 'react-dom';
import { ChevronDown, ChevronRight, CircleCheck, CircleX } from 'lucide-react';
import type { PlanArtifact } from '../../../protocol/conversation/plans.ts';
import { Button, IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { RevealedName } from '../../kit/text/RevealedName.tsx';
import { RichText } from '../markdown/RichText.tsx';
import type { PlanDecision, PlanRow } from '../../rows/types.ts';
import { CardActions } from './CardActions.tsx';
import { isTall, planDocument } from './planDocument.ts';
import './Card.css';
import './PlanCard.css';

interface PlanCardProps {
  /**
   * May be incomplete, so the path can be missing. The text is left to planDocument, which takes
   * the artifact as it is.
   */
  artifact: Partial<PlanArtifact>;
  /**
   * Also serves as the key of the row of actions, so a new status mounts that row afresh instead
   * of updating it.
   */
  approvalStatus: PlanRow['approvalStatus'];
  /**
   * Shown only for a rejected plan, in place of the sentence "Plan kept in planning mode."
   */
  approvalError?: string;
  fileList: readonly string[];
  onOpen: (path: string) => void;
  onDecide: (decision: PlanDecision) => void;
}

/** A plan that waits for the user's decision, or has got one. */
export function PlanCard(props: PlanCardProps) {
  const { artifact, approvalStatus, approvalError, fileList, onOpen, onDecide } = props;
  const text = useMemo(() => planDocument(artifact), [artifact]);
  const tall = isTall(text);
  const [expanded, setExpanded] = useState(false);
  // A short plan is never clipped, whatever expanded says. Expanded isn't reset when the artifact
  // changes, so a plan opened once stays open.
  const clipped = tall && !expanded;
  const toggle = useRef<HTMLButtonElement>(null);
  // An empty path disables the Open button and hides the line with the path.
  const { path = '' } = artifact;
  /** The keyboard can reach links that are clipped off. */
  const showFocused = ({ target }: FocusEvent) => {
    // A focus that comes from a mouse press on a link usually doesn't match :focus-visible, so the
    // plan doesn't grow under the pointer. Being clipped implies being tall, so the toggle used
    // below is mounted.
    if (!clipped || !target.matches(':focus-visible')) return;
    // By a click, so that the view stays here instead of following the end.
    flushSync(() => toggle.current!.click());
    // Works only after the flush above: the plan must have its full height in the page before the
    // link's place is measured. With "nearest" a link already in view doesn't move.
    target.scrollIntoView({ block: 'nearest' });
  };

  return (
    <div className="chat-card plan-card">
      <div className="chat-card-head">
        <span className="chat-card-title">Plan</span>
        <Button disabled={!path} onClick={() => onOpen(path)}>
          Open
        </Button>
        {tall && (
          <IconButton
            ref={toggle}
            name={expanded ? 'Collapse' : 'Expand'}
            aria-description="Plan"
            aria-expanded={expanded}
            onClick={() => setExpanded(!expanded)}
          >
            <Icon of={expanded ? ChevronDown : ChevronRight} />
          </IconButton>
        )}
      </div>
      {path && (
        <code className="plan-path">
          <RevealedName name={path} />
        </code>
      )}
      <div className="plan-document" data-clipped={clipped || undefined}>
        <div className="prose" onFocus={showFocused}>
          <RichText text={text} fileList={fileList} />
        </div>
        {clipped && (
          <div className="plan-card-fade">
            <Button
              aria-expanded={false}
              onClick={({ detail }) => {
                // This ends the clipping and takes the pressed button out of the page. A click
                // made by keyboard has a detail of 0 and one by mouse at least 1, so only the
                // keyboard's focus is moved, to the toggle, which stays.
                setExpanded(true);
                // By keyboard the next press would otherwise decide on the plan, as the button is gone.
                if (detail === 0) toggle.current!.focus({ preventScroll: true });
              }}
            >
              Expand plan
            </Button>
          </div>
        )}
      </div>
      <CardActions key={approvalStatus}>
        {approvalStatus === 'pending' && (
          <>
            <Button onClick={() => onDecide('revise')}>Keep planning</Button>
            <Button primary onClick={() => onDecide('implement')}>
              Implement
            </Button>
          </>
        )}
        {approvalStatus === 'approved' && (
          <span className="mark-good">
            <Icon of={CircleCheck} />
            Plan approved. Starting implementation.
          </span>
        )}
        {approvalStatus === 'rejected' && (
          <span>
            <span className="mark-bad">
              <Icon of={CircleX} />
            </span>
            {approvalError || 'Plan kept in planning mode.'}
          </span>
        )}
      </CardActions>
    </div>
  );
}
