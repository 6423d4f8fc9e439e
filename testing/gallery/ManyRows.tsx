/*
 * Fills the transcript list with generated rows, whose number can be changed from outside through
 * the global setCount. The global ask puts a question above them, and its answers go into state,
 * back into the question's row and into the output below.
 */
import { useEffect, useState } from 'react';
import { TranscriptList } from '../../src/page/chat/transcript/TranscriptList.tsx';
import type { AnswersByQuestion, TranscriptRow } from '../../src/page/rows/types.ts';
import '../../src/page/chat/transcript/ChatPane.css';
import './Rows.css';

/**
 * Allows several choices, so that an answer can hold more than one id.
 */
const question: TranscriptRow = {
  type: 'plan_question',
  id: 'question',
  questions: [
    {
      id: 'which',
      prompt: 'Which ones?',
      options: [
        { id: 'a', label: 'A' },
        { id: 'b', label: 'B' },
      ],
      allow_multiple: true,
    },
  ],
  submittedAnswers: null,
};
/**
 * Uses the same id pattern as row, so an index keeps its id whichever of the two kinds it gets.
 */
const message = (index: number): TranscriptRow => ({
  type: 'ask',
  id: `row-${index}`,
  text: `Question ${index}`,
  mentions: [],
  images: [],
});
const row = (index: number): TranscriptRow => ({
  type: 'file_edit_progress',
  id: `row-${index}`,
  kind: 'write_file',
  status: 'completed',
  provisional: false,
  receptionStarted: true,
  filePath: `src/file-${index}.ts`,
  label: '',
  lines: [],
});

/** A question and as many rows of one height as the address names: "#many/200". With "#many/200/10" every tenth is a
 *  message of the user's. */
export function ManyRows() {
  // The word before the first stroke becomes NaN and is skipped. "#many/200/10" gives 200 and 10,
  // so that rows 0, 10, 20 and so on up to 190 are messages, 20 in all. Without the last number
  // there are none.
  const [, firstCount, messageEvery] = location.hash.split('/').map(Number);
  const [count, setCount] = useState(firstCount!);
  const [answers, setAnswers] = useState<AnswersByQuestion | null>(null);
  const [asks, setAsks] = useState(false);
  useEffect(() => {
    Object.assign(globalThis, { setCount, ask: () => setAsks(true) });
  }, []);
  const rows = Array.from({ length: count }, (_, index) =>
    messageEvery && index % messageEvery === 0 ? message(index) : row(index),
  );
  // The question goes in front, so asking moves all the other rows down by one place while their
  // ids stay.
  const messages = asks ? [{ ...question, submittedAnswers: answers }, ...rows] : rows;
  return (
    <div className="rows-page">
      <div className="transcript many-rows" role="log" aria-label="Conversation" tabIndex={0}>
        <TranscriptList messages={messages} onPlanQuestionAnswered={(_, answers) => setAnswers(answers)} />
      </div>
      <output>{JSON.stringify(answers)}</output>
    </div>
  );
}
