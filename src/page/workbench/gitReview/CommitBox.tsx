/*
 * Draws the form in which a commit message is written and sent, from the state that the caller
 * hands in. Typing goes out through `setCommitMessage` and comes back as `commitMessage`, while
 * the button and the key chord both end in `review.commit()`. The label on the button tells
 * beforehand what will be taken, from the counts of staged files and whether a merge is under way.
 * The error of the last commit is hidden while another one runs, and notes about the snapshot
 * stand below the buttons.
 */
import { useLayoutEffect, useRef } from 'react';
import { stagedEntries } from '../../../protocol/workspace/git.ts';
import { Button } from '../../kit/controls/Button.tsx';
import { nameInWords } from '../../kit/text/revealHidden.ts';
import { PRIMARY_SHORTCUT_PREFIX } from '../../keyboard/shortcutLabels.ts';
import { commitNotes } from './commitNotes.ts';
import { ErrorLine } from './ErrorLine.tsx';
import type { GitReview, GitReviewState } from './GitReview.ts';
import './CommitBox.css';

const COMMIT_KEY = `${PRIMARY_SHORTCUT_PREFIX}Enter`;

interface CommitBoxProps {
  review: GitReview;
  state: GitReviewState;
  /** Files in the scope that is shown. */
  fileCount: number;
  unsavedPaths: readonly string[];
}

export function CommitBox({ review, state, fileCount, unsavedPaths }: CommitBoxProps) {
  const { snapshot, busy, commitMessage, commitError } = state;
  const branch = snapshot?.currentBranch;
  const entries = snapshot?.entries ?? [];
  const stagedCount = stagedEntries(entries).length;
  const elsewhere = snapshot?.stagedElsewhere ?? 0;
  const isCommitting = busy.has('committing');
  const hint = `Message (${COMMIT_KEY} to commit${branch ? ` on “${nameInWords(branch)}”` : ''})`;
  const fieldRef = useRef<HTMLTextAreaElement>(null);
  // The setup runs when a commit begins and the cleanup when it ends, so the focus from before can
  // be given back afterwards. The check in the next frame leaves it alone if the user has
  // meanwhile moved to something else that is enabled.
  useLayoutEffect(() => {
    if (!isCommitting) return;
    const field = fieldRef.current!;
    const hadFocus = field.form!.contains(document.activeElement);
    return () => {
      // The browser takes the focus from the button, which is disabled once nothing is written any more.
      if (hadFocus) requestAnimationFrame(() => hasNoFocus() && field.focus());
    };
  }, [isCommitting]);
  return (
    <form
      className="commit-box"
      onSubmit={event => {
        event.preventDefault();
        void review.commit();
      }}
    >
      <div className="commit-message" data-hint={hint}>
        <textarea
          ref={fieldRef}
          rows={2}
          spellCheck={false}
          aria-label="Commit message"
          placeholder={hint}
          value={commitMessage}
          // It keeps the keyboard: the next words would go to the agent.
          readOnly={isCommitting}
          onChange={event => review.setCommitMessage(event.target.value)}
          onKeyDown={event => {
            // Enter alone passes through and starts a new line in the message.
            if (event.key !== 'Enter' || !(event.metaKey || event.ctrlKey)) return;
            event.preventDefault();
            void review.commit();
          }}
        />
      </div>
      <div className="commit-actions">
        <Button
          type="submit"
          primary
          title={`Commit (${COMMIT_KEY})${elsewhere ? `\n${elsewhere} of them outside of this folder` : ''}`}
          disabled={!commitMessage.trim() && !isCommitting}
          pending={isCommitting}
        >
          {commitLabel(stagedCount, elsewhere, fileCount, snapshot?.operation === 'merge')}
        </Button>
        {isCommitting && (
          <Button className="review-stop" onClick={() => review.stop('commit')}>
            Stop
          </Button>
        )}
      </div>
      {!isCommitting && <ErrorLine text={commitError} />}
      {snapshot &&
        commitNotes(snapshot, state.scope, unsavedPaths).map(note => (
          <p key={note} className="commit-note">
            {note}
          </p>
        ))}
    </form>
  );
}

const hasNoFocus = () =>
  document.activeElement === document.body || document.activeElement?.matches(':disabled');

/** Without a staged file in the folder, all of its files are taken, except by a merge; what is staged elsewhere comes along
 *  in any case. */
function commitLabel(stagedCount: number, elsewhere: number, fileCount: number, isMerge: boolean): string {
  // With 3 files shown, none of them staged, and 2 staged elsewhere, it reads “Commit all 5”.
  if (stagedCount === 0 && !isMerge) return `Commit all ${fileCount + elsewhere}`;
  const count = stagedCount + elsewhere;
  // Reached only in a merge, since a count of zero has otherwise returned above.
  if (count === 0) return 'Finish the merge';
  return `Commit ${count} ${count === 1 ? 'file' : 'files'}`;
}
