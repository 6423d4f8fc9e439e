/*
 * Draws sample transcript rows in the application's own list and shows what their controls send.
 * Callbacks from the rows and messages that the window posts to itself both end in tell, which
 * replaces the text in the output.
 */
import { useEffect, useState } from 'react';
import { ReplyFooter } from '../../src/page/chat/transcript/ReplyFooter.tsx';
import { TranscriptList } from '../../src/page/chat/transcript/TranscriptList.tsx';
import type { ReplyRow } from '../../src/page/rows/types.ts';
import { TooltipLayer } from '../../src/page/kit/overlays/TooltipLayer.tsx';
import { copyText } from '../../src/page/kit/text/useCopy.ts';
import { files, rowsBySection } from './transcriptRows.ts';
import '../../src/page/chat/transcript/ChatPane.css';
import './Rows.css';

/**
 * Gives back the missing footer itself for a reply without one, so nothing is drawn there.
 */
const renderReplyFooter = ({ turnFooter }: ReplyRow) =>
  turnFooter && <ReplyFooter footer={turnFooter} onCopy={copyText} />;

/** The transcript's rows, in the section and the theme that the address names: "#rows/edits/light". */
export function Rows() {
  const [, section, theme] = location.hash.split('/');
  // Without a section all of them are shown one after another; an unknown name gives an empty
  // transcript, not an error.
  const rows = section ? (rowsBySection[section] ?? []) : Object.values(rowsBySection).flat();
  const [posted, setPosted] = useState('');

  useEffect(() => {
    if (theme) document.body.dataset.chatTheme = theme;
    else delete document.body.dataset.chatTheme;
    // Lets through messages from this very window and leaves out those from frames or other
    // windows.
    const onMessage = ({ source, data }: MessageEvent) => source === window && tell(data);
    addEventListener('message', onMessage);
    return () => removeEventListener('message', onMessage);
  }, [theme]);
  // Takes any number of arguments, as the callbacks differ in theirs, and sets them side by side:
  // tell('a', { b: 1 }) shows "a" {"b":1}. The effect above may keep an older copy, since it uses
  // nothing but the stable setter.
  const tell = (...said: unknown[]) => setPosted(said.map(part => JSON.stringify(part)).join(' '));

  return (
    <div className="rows-page">
      <div className="transcript" role="log" aria-label="Conversation" tabIndex={0}>
        <TranscriptList
          messages={rows}
          fileList={files}
          renderReplyFooter={renderReplyFooter}
          onCopyAsk={copyText}
          onStartEditAsk={tell}
          onPlanQuestionAnswered={tell}
          onPlanApprovalDecision={tell}
          onDismissLimitCard={tell}
          onSwitchToAuto={tell}
          onDismissAuthCard={tell}
        />
      </div>
      <output>{posted}</output>
      <TooltipLayer />
    </div>
  );
}
