/*
 * Shows buttons, tooltips, dialogs and failures, each to be tried by hand or by a test. A click on
 * a dialog's button puts its question into state, which opens the one dialog; the answer closes it
 * and goes to the parent as a word. Failures come in two sizes: one inside a panel's error
 * boundary here, and one left to the parent.
 */
import { useState, type ComponentProps } from 'react';
import { Plus } from 'lucide-react';
import { Button, IconButton } from '../../src/page/kit/controls/Button.tsx';
import { ConfirmDialog } from '../../src/page/kit/overlays/ConfirmDialog.tsx';
import { Icon } from '../../src/page/kit/controls/Icon.tsx';
import { PanelErrorBoundary } from '../../src/page/kit/controls/PanelErrorBoundary.tsx';
import { Spinner } from '../../src/page/kit/controls/Spinner.tsx';

/**
 * Partial, so a question gives only what it needs; the dialog's empty title, description and label
 * stand before the spread and fill in the rest.
 */
type Question = Partial<ComponentProps<typeof ConfirmDialog>>;

const questions: Record<string, Question> = {
  'Delete…': {
    title: 'Delete “Retry uploads after a lost connection”?',
    description: 'This side chat will be permanently deleted. The main conversation will be kept.',
    confirmLabel: 'Delete',
    danger: true,
  },
  'Save…': {
    title: 'Save changes to 2 files?',
    description: 'Your changes will be lost if you don’t save them.',
    confirmLabel: 'Save All',
    alternateLabel: 'Don’t Save',
    alternateDanger: true,
  },
};

/**
 * `onMessage` gets "cancelled", "alternate" or "confirmed", once a dialog has been answered.
 */
export function Controls({
  onMessage,
  onBreak,
}: {
  onMessage: (message: string) => void;
  onBreak: () => void;
}) {
  const [question, setQuestion] = useState<Question | null>(null);
  const [pending, setPending] = useState(false);
  const [fails, setFails] = useState(false);
  // Resets `pending` too, or the next question would open as if already confirmed.
  const answer = (text: string) => {
    setQuestion(null);
    setPending(false);
    onMessage(text);
  };

  return (
    <>
      <h2>Buttons</h2>
      <p>
        <Button primary>Primary</Button>
        <Button>Plain</Button>
        <Button danger>Danger</Button>
        <Button disabled>Disabled</Button>
        <Button pending>Pending</Button>
        <IconButton name="Add" tooltip="Add a conversation">
          <Icon of={Plus} />
        </IconButton>
        <Spinner label="Loading" />
      </p>
      <h2>Tooltips</h2>
      <p>
        <Button title="Readable">Readable</Button>
        <Button title="A name that is much longer than the room for it" className="narrow">
          <span>A name that is much longer than the room for it</span>
        </Button>
      </p>
      <h2>Dialogs</h2>
      <p>
        {Object.entries(questions).map(([name, shown]) => (
          <Button key={name} onClick={() => setQuestion(shown)}>
            {name}
          </Button>
        ))}
      </p>
      <h2>Failures</h2>
      <p>
        <Button onClick={() => setFails(true)}>Break panel</Button>
        <Button onClick={onBreak}>Break everything</Button>
      </p>
      {fails && (
        <PanelErrorBoundary label="This tab">
          <FailsOnce />
        </PanelErrorBoundary>
      )}
      {question && (
        <ConfirmDialog
          title=""
          description=""
          confirmLabel=""
          {...question}
          pending={pending}
          onCancel={() => answer('cancelled')}
          onAlternate={() => answer('alternate')}
          onConfirm={() => {
            // The question stays set, so the dialog remains open and pending for a second. The
            // timer then passes its third argument on, which calls answer('confirmed').
            setPending(true);
            setTimeout(answer, 1000, 'confirmed');
          }}
        />
      )}
    </>
  );
}

/** Whole as soon as its failure has been told. */
function FailsOnce() {
  // Looks at the document instead of counting its renders, as React may render a failing component
  // again before its boundary takes over, and a count would be used up by that. It throws until an
  // element with the class panel-error is on the page, so a render after that succeeds.
  if (!document.querySelector('.panel-error')) throw new Error();
  return <p>Whole again</p>;
}
