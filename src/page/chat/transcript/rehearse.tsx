import { createRoot } from 'react-dom/client';
import type { TranscriptRow } from '../../rows/types.ts';
import { TranscriptList } from './TranscriptList.tsx';

/** Of every kind that most conversations have. */
const rows: TranscriptRow[] = [
  { type: 'ask', id: 'ask', text: 'Why?', mentions: [], images: [] },
  {
    type: 'tool_activity',
    id: 'step',
    status: 'completed',
    group: 'explore',
    items: [{ kind: 'read_file', label: 'Read a.ts', group: 'explore', streaming: false }],
  },
  {
    type: 'llm_message',
    id: 'reply',
    text: '# One\n\nSee `a.ts`, **two** things:\n\n- [a](a.ts)\n- b\n\n1. c\n\n| d |\n| - |\n| e |',
    streaming: false,
  },
];

/**
 * Draws a short transcript out of sight, once there is nothing else to do. The browser prepares code when it first runs,
 * and for the first conversation that takes longer than drawing it.
 */
export function rehearseTranscript() {
  requestIdleCallback(() => {
    // Where the application begins with a conversation, that was the rehearsal.
    if (document.querySelector('.transcript-row')) return;
    const root = createRoot(document.createElement('div'));
    root.render(<TranscriptList messages={rows} />);
    requestIdleCallback(() => root.unmount());
  });
}
