import type { Key, KeyboardEvent, ReactNode, RefObject } from 'react';
import { isEditable } from '../../keyboard/textFields.ts';
import { comesUnasked } from '../../keyboard/pressOnce.ts';
import { isMacPlatform } from '../../keyboard/shortcutLabels.ts';
import { useReturnToText } from '../../keyboard/useReturnToText.ts';
import { ChatComposer, type ChatComposerProps } from '../composer/ChatComposer.tsx';
import { JumpToLatestButton } from './JumpToLatestButton.tsx';
import { Narration } from './Narration.tsx';
import { TranscriptList, type TranscriptListProps } from './TranscriptList.tsx';
import './ChatPane.css';

interface ChatPaneProps {
  /** A response is running. */
  isRunning: boolean;
  /** With another key, such as that of another conversation, the list begins anew; so does the composer with its. */
  chatViewKey: Key;
  chatViewProps: TranscriptListProps;
  chatBoxKey: Key;
  chatBoxProps: ChatComposerProps;
  /** The element that scrolls. */
  scrollContainerRef: RefObject<HTMLElement | null>;
  jumpToBottom?: { visible: boolean; onClick: () => void; working?: boolean };
  /** It is only looked at. */
  inert?: boolean;
  /** What stands there as long as nothing has been said. */
  note?: ReactNode;
  /** What went wrong last, if anything. */
  error?: ReactNode;
}

/** The browser would also select what stands around it. */
function selectAllOfIt(event: KeyboardEvent<HTMLElement>) {
  const { key, ctrlKey, metaKey, altKey, target, currentTarget } = event;
  if (key.toLowerCase() !== 'a' || !(isMacPlatform ? metaKey : ctrlKey) || altKey || isEditable(target))
    return;
  event.preventDefault();
  getSelection()!.selectAllChildren(currentTarget);
}

/** One conversation: what was said, what went wrong, and where the user writes. */
export function ChatPane(props: ChatPaneProps) {
  const { isRunning, chatViewKey, chatViewProps, chatBoxKey, chatBoxProps, jumpToBottom, inert, error } =
    props;
  useReturnToText(chatViewKey, props.scrollContainerRef);
  return (
    <>
      <section
        ref={props.scrollContainerRef}
        className="transcript webview-transcript"
        role="log"
        aria-live="off"
        aria-label="Conversation"
        tabIndex={0}
        inert={inert}
        onKeyDown={selectAllOfIt}
      >
        {(chatViewProps.messages.length === 0 && props.note) || (
          <TranscriptList key={chatViewKey} {...chatViewProps} />
        )}
        {jumpToBottom?.visible && <JumpToLatestButton {...jumpToBottom} />}
      </section>
      <Narration
        key={chatViewKey}
        rows={chatViewProps.messages}
        isRunning={isRunning}
        hasFailed={Boolean(error)}
      />
      {error && (
        <div className="chat-error-column" inert={inert}>
          {error}
        </div>
      )}
      <div
        className="webview-composer"
        inert={inert}
        // In a low window its height waits until the mouse's button is up, and then another button may lie below the mouse.
        onTransitionCancel={({ target, currentTarget }) => {
          if (target !== currentTarget) return;
          const answers = currentTarget.parentElement!.querySelectorAll<HTMLElement>('.chat-card-actions');
          answers.forEach(comesUnasked);
        }}
      >
        <ChatComposer key={chatBoxKey} {...chatBoxProps} />
      </div>
    </>
  );
}
