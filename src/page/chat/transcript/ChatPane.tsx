import type { Key, ReactNode, RefObject } from 'react';
import { ChatComposer, type ChatComposerProps } from '../composer/ChatComposer.tsx';
import { JumpToLatestButton } from './JumpToLatestButton.tsx';
import { TranscriptList, type TranscriptListProps } from './TranscriptList.tsx';
import './ChatPane.css';

interface ChatPaneProps {
  /** With another key, such as that of another conversation, the list begins anew; so does the composer with its. */
  chatViewKey: Key;
  chatViewProps: TranscriptListProps;
  chatBoxKey: Key;
  chatBoxProps: ChatComposerProps;
  /** The element that scrolls. */
  scrollContainerRef: RefObject<HTMLElement | null>;
  /** An empty element after the last row. */
  chatEndRef?: RefObject<HTMLDivElement | null>;
  jumpToBottom?: { visible: boolean; onClick: () => void; label?: string; working?: boolean };
  transcriptAs?: 'div' | 'section';
  transcriptClassName?: string;
  composerClassName?: string;
  /** It is only looked at. */
  inert?: boolean;
  errorMessage?: string;
  errorRetryable?: boolean;
  onRetryError?: () => void;
  onDismissError?: () => void;
  renderError?: (error: ShownError) => ReactNode;
}

export interface ShownError {
  message: string;
  retryable: boolean;
  onRetry?: () => void;
  onDismiss?: () => void;
}

/** One conversation: what was said, what went wrong, and where the user writes. */
export function ChatPane(props: ChatPaneProps) {
  const { chatViewKey, chatViewProps, chatBoxKey, chatBoxProps, jumpToBottom, errorMessage = '' } = props;
  const { transcriptAs: Transcript = 'div', transcriptClassName = 'chat-transcript' } = props;
  const {
    scrollContainerRef,
    chatEndRef,
    composerClassName = 'chat-composer-area',
    renderError,
    inert,
  } = props;
  return (
    <>
      <Transcript
        ref={scrollContainerRef as RefObject<HTMLDivElement>}
        className={transcriptClassName}
        role="log"
        aria-label="Conversation"
        tabIndex={0}
        inert={inert}
      >
        <TranscriptList key={chatViewKey} {...chatViewProps} />
        {chatEndRef && <div ref={chatEndRef} />}
        {jumpToBottom?.visible && <JumpToLatestButton {...jumpToBottom} />}
      </Transcript>
      {errorMessage &&
        renderError?.({
          message: errorMessage,
          retryable: props.errorRetryable ?? false,
          onRetry: props.onRetryError,
          onDismiss: props.onDismissError,
        })}
      <div className={composerClassName} inert={inert}>
        <ChatComposer key={chatBoxKey} {...chatBoxProps} />
      </div>
    </>
  );
}
