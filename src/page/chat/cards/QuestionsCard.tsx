/*
 * Leads through a list of questions one at a time, collects selections and typed texts by question
 * id, and sends them together at the end. The card owns all answers, while QuestionOptions draws
 * one question and reports presses upwards. Continue goes through goOn and Skip through skip, and
 * both either step on or end in submitting, after which the same card lists the answers. Until
 * then each change is written to sessionStorage, from which a newly mounted card starts. With
 * fixedChoices it is a consent form whose details must be seen before its options can be pressed.
 */
import { Fragment, useEffect, useMemo, useRef, useState, type KeyboardEvent } from 'react';
import { flushSync } from 'react-dom';
import { ChevronDown, ChevronRight, Circle, CircleCheck, Square, SquareCheck } from 'lucide-react';
import type { Question } from '../../../protocol/conversation/prompts.ts';
import { Button, IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { lineOf } from '../../kit/text/lineOf.ts';
import { remember } from '../../kit/storage/remember.ts';
import { storedJson } from '../../kit/storage/storedJson.ts';
import { expectStrayEnter, takeStrayEnter } from '../../keyboard/strayEnter.ts';
import { LongText } from '../markdown/LongText.tsx';
import type { AnswersByQuestion } from '../../rows/types.ts';
import {
  answersOf,
  answerSummary,
  findOtherOption,
  restoreAnswers,
  SKIPPED,
  validQuestions,
  withOtherOption,
  type Selections,
} from './questionAnswers.ts';
import { returnToComposer } from '../../keyboard/returnToComposer.ts';
import { CardActions } from './CardActions.tsx';
import { ConsentText, RevealedText } from './ConsentText.tsx';
import './Card.css';
import './QuestionsCard.css';

/** What isn't sent yet. The card leaves the page when the user scrolls or looks at another conversation, and comes back to a
 *  page that is loaded anew, but never outlives its window. */
interface UnfinishedAnswers {
  selections: Selections;
  typedTexts: Record<string, string>;
  /**
   * The place of the shown question in the list of valid questions, counted from 0.
   */
  index: number;
}

/**
 * All questions stay mounted in a stack and the hidden ones are inert, so without the :not part
 * this would find the first question's option each time.
 */
const FIRST_OPTION = '.chat-card-body:not([inert]) .options button';
const CONTINUE = '.chat-card-actions > [data-primary]';

interface QuestionsCardProps {
  /** Keeps unfinished answers apart from those of other cards. */
  id?: string;
  questions: Question[];
  onSubmit: (answers: AnswersByQuestion) => void;
  submittedAnswers?: AnswersByQuestion | null;
  /** A form of another program: one question, only its own options. */
  fixedChoices?: boolean;
  title?: string;
}

/** Asks one question after the other, and then shows what was answered. */
export function QuestionsCard(props: QuestionsCardProps) {
  const { id, onSubmit, submittedAnswers, fixedChoices = false, title } = props;
  const questions = useMemo(() => validQuestions(props.questions), [props.questions]);
  // The card with id "a" reads and writes "orvanteel.unfinishedAnswers:a", so two cards with the
  // same id would share their answers.
  const key = `orvanteel.unfinishedAnswers:${id}`;
  // Read once, at mounting. Answers already submitted win over stored ones, and if there are
  // neither, the states below start empty at the first question.
  const [restored] = useState(
    () =>
      (submittedAnswers
        ? restoreAnswers(questions, submittedAnswers, fixedChoices)
        : storedJson(sessionStorage.getItem(key))) as Partial<UnfinishedAnswers> | null,
  );
  const [selections, setSelections] = useState<Selections>(restored?.selections ?? {});
  const [typedTexts, setTypedTexts] = useState<Record<string, string>>(restored?.typedTexts ?? {});
  // Turns true as soon as the user sends, without waiting for submittedAnswers to come back
  // through the props.
  const [submitted, setSubmitted] = useState(Boolean(submittedAnswers));
  const [open, setOpen] = useState(true);
  const [index, setIndex] = useState(restored?.index ?? 0);
  // Undefined if there are no valid questions or a restored index lies past the end, which is why
  // skip and the Continue button check for it.
  const question = questions[index];
  // With three questions index 2 is the last. An empty list counts as being at its end too, since
  // 0 >= -1.
  const isLast = index >= questions.length - 1;
  // A question that nobody has touched yields an empty list, so callers can ask for its length
  // without a check.
  const selectedIn = ({ id }: Question) => selections[id] ?? [];
  // Builds on the selections of the current render. A second call before the next render would
  // undo the first, so changes that belong together have to go into one map.
  const select = (id: string, selected: string[]) => setSelections({ ...selections, [id]: selected });

  useEffect(() => {
    // Without an id the key would be the same for all such cards, so nothing is stored.
    if (!id) return;
    const unfinished: UnfinishedAnswers = { selections, typedTexts, index };
    // After submitting, null is passed instead of the answers, as they are no longer unfinished.
    remember(sessionStorage, key, submitted ? null : JSON.stringify(unfinished));
  }, [id, key, submitted, selections, typedTexts, index]);

  const cardRef = useRef<HTMLDivElement>(null);
  /** So that the keyboard leads through all questions. */
  const focusAfter = (change: () => void, next: string) => {
    // The change has to be in the page before the search. Otherwise the old question would still
    // be the one that isn't inert, and Continue would still be disabled and refuse the focus.
    flushSync(change);
    cardRef.current?.querySelector<HTMLElement>(next)?.focus();
  };
  const showNext = () => focusAfter(() => setIndex(index + 1), FIRST_OPTION);

  const goOn = () => {
    if (!isLast) return showNext();
    // A skipped question counts as answered here, since SKIPPED stands in its selection. The check
    // of submitted keeps a second press from sending twice.
    if (!submitted && questions.every(each => selectedIn(each).length > 0)) submit(selections);
  };
  // Takes the selections as an argument because a state just set can't be read before the next
  // render. That is how skip can send its last change along.
  const submit = (chosen: Selections) => {
    setSelections(chosen);
    setSubmitted(true);
    setOpen(true);
    onSubmit(answersOf(questions, chosen, typedTexts, fixedChoices));
  };
  const skip = () => {
    if (!question) return;
    if (fixedChoices) {
      // An empty selection makes summaryOf find no option and fall back to "Canceled", the same
      // label that is sent below.
      select(question.id, []);
      setSubmitted(true);
      onSubmit({ [question.id]: { selected_option_ids: [], selected_labels: ['Canceled'] } });
      return;
    }
    // SKIPPED replaces whatever was chosen for this question, but typedTexts is left alone. On the
    // last question with a typed text, the first press only marks it and moves the focus to
    // Continue. A second press on Skip finds the mark and submits.
    const skipped = { ...selections, [question.id]: [SKIPPED] };
    const markSkipped = () => setSelections(skipped);
    if (!isLast) {
      markSkipped();
      showNext();
    } else if (typedTexts[question.id]?.trim() && !selectedIn(question).includes(SKIPPED)) {
      // One press too many would lose it. It is there again with its option.
      focusAfter(markSkipped, CONTINUE);
    } else {
      submit(skipped);
      // To confirm it, as one does what is chosen. The message has the keyboard now, and may be half written.
      expectStrayEnter();
    }
  };
  // A consent form shows the label of its one chosen option. Other questions may have several
  // options or a typed text, which answerSummary puts into words.
  const summaryOf = (each: Question) =>
    fixedChoices
      ? (each.options.find(({ id }) => id === selectedIn(each)[0])?.label ?? 'Canceled')
      : answerSummary(each, selectedIn(each), typedTexts[each.id]);

  return (
    <div ref={cardRef} className="chat-card questions-card">
      <div className="chat-card-head">
        <span className="chat-card-title">
          {lineOf(title ?? '') || (submitted ? 'Answers' : 'Questions')}
        </span>
        {!submitted && !fixedChoices && question && (
          <span className="quiet">
            {index + 1} of {questions.length}
          </span>
        )}
        <IconButton
          name={open ? 'Collapse' : 'Expand'}
          aria-description={lineOf(title ?? '') || (submitted ? 'Answers' : 'Questions')}
          aria-expanded={open}
          onClick={() => setOpen(!open)}
        >
          <Icon of={open ? ChevronDown : ChevronRight} />
        </IconButton>
      </div>
      {!open && (
        <div className="chat-card-body quiet">{submitted ? 'Answers submitted.' : 'Question hidden.'}</div>
      )}
      {open && submitted && (
        <div className="chat-card-body answers">
          {questions.map(each => {
            // Only a consent form is split, others keep their whole prompt as the heading. "Which
            // one?" then gets just a space before the answer, while "Name" becomes "Name: ".
            const [heading, details] = fixedChoices ? consentParts(each.prompt) : [each.prompt];
            return (
              <Fragment key={each.id}>
                <p>
                  <span>
                    <LongText text={ENDED.test(heading) ? `${heading} ` : `${heading}: `} />
                  </span>
                  <LongText text={summaryOf(each)} />
                </p>
                {details && <ConsentText text={details} />}
              </Fragment>
            );
          })}
        </div>
      )}
      {open && !submitted && (
        <>
          <div ref={returnToComposer} className="question-stack">
            {questions.map((each, place) => (
              <QuestionOptions
                key={place}
                isShown={each === question}
                fixedChoices={fixedChoices}
                question={each}
                selected={selectedIn(each)}
                otherValue={typedTexts[each.id] ?? ''}
                onSelect={selected => select(each.id, selected)}
                onChosen={selected => focusAfter(() => select(each.id, selected), CONTINUE)}
                onOtherChange={text => setTypedTexts({ ...typedTexts, [each.id]: text })}
                onContinue={goOn}
              />
            ))}
          </div>
          <CardActions>
            {/* The second press of a double click on the question before would send the answers. */}
            <Button data-steps={!isLast || undefined} onClick={skip}>
              {fixedChoices ? 'Cancel' : 'Skip'}
            </Button>
            <Button
              data-steps
              primary
              disabled={!question || selectedIn(question).length === 0}
              onClick={goOn}
            >
              {isLast ? 'Continue ↩' : 'Continue'}
            </Button>
          </CardActions>
        </>
      )}
    </div>
  );
}

/** Has a sign at its end that leads to the answer. */
const ENDED = /[?？؟:：]\s*$/;

/** A form of another program asks for consent, to what stands below its question. */
function consentParts(prompt: string): [heading: string, details?: string] {
  // Splits at the first blank line, as the heading takes as little as it can: "A\n\nB\n\nC" gives
  // "A" and "B\n\nC". Without a blank line all of it is heading and the details are undefined. The
  // pattern matches any string, so exec never returns null here.
  const [, heading, details] = /^([^]*?)(?:\n\n([^]*))?$/.exec(prompt)!;
  return [heading!, details];
}

interface QuestionOptionsProps {
  /** Otherwise it only keeps its room, so that the buttons below stay where they are from one question to the next. */
  isShown: boolean;
  fixedChoices: boolean;
  question: Question;
  selected: string[];
  otherValue: string;
  /**
   * Only stores the selection and leaves the focus where it is, unlike onChosen, which also moves
   * it to Continue.
   */
  onSelect: (selected: string[]) => void;
  /** The question is answered. */
  onChosen: (selected: string[]) => void;
  onOtherChange: (text: string) => void;
  onContinue: () => void;
}

/**
 * Draws one question and turns presses into new selections. The selection and the typed text
 * belong to the card. Kept here are only the option last changed and the details that have been
 * seen, which last while the question is hidden, as it stays mounted.
 */
function QuestionOptions(props: QuestionOptionsProps) {
  const { fixedChoices, question, selected, otherValue, onSelect, onChosen, onOtherChange, onContinue } =
    props;
  const options = fixedChoices ? question.options : withOtherOption(question.options);
  // Has to be looked up in this same array, because the options below are compared with it by
  // identity. For fixed choices it is undefined, so none of them turns into a text field.
  const other = fixedChoices ? undefined : findOtherOption(options);
  const multiple = question.allow_multiple === true;

  const [lastChanged, setLastChanged] = useState<string>();
  const [heading, details] = consentParts(question.prompt);
  const [seenDetails, setSeenDetails] = useState('');
  // Compares the text itself instead of keeping a flag, so details that change have to be seen
  // again. While unread the options are disabled, but Cancel isn't. Missing or empty details block
  // nothing.
  const isUnread = fixedChoices && !!details && seenDetails !== details;

  const choose = (id: string) => {
    setLastChanged(id);
    // The other answer is written first.
    if (!multiple) return id === other?.id ? onSelect([id]) : onChosen([id]);
    // Any choice takes back a skip. From [SKIPPED], choosing B gives [B], and from [A, B],
    // choosing A gives [B].
    const others = selected.filter(each => each !== id && each !== SKIPPED);
    onSelect(selected.includes(id) ? others : [...others, id]);
  };
  /** Whoever has just changed this one means "Continue" by Enter, and would take the answer back. */
  const onOptionKey = (event: KeyboardEvent, id: string) => {
    // Applies to multiple choice alone: with a single choice the focus has moved to Continue by
    // then, or to the text field. The space bar still toggles the option.
    if (event.key !== 'Enter' || !multiple || id !== lastChanged) return;
    event.preventDefault();
    // If the last change has left nothing selected, Enter does nothing at all, as the default is
    // already prevented.
    if (selected.length > 0) onContinue();
  };

  return (
    <div className="chat-card-body" inert={!props.isShown}>
      <p className="question" data-fixed={fixedChoices || undefined}>
        {fixedChoices ? <RevealedText text={heading} /> : <LongText text={question.prompt} />}
      </p>
      {fixedChoices && details && (
        <ConsentText
          className="question-details"
          text={details}
          onAllSeen={() => setSeenDetails(details)}
          hint={isUnread ? 'Scroll to the end to answer.' : ''}
        />
      )}
      <div className="options" role="group" aria-label={fixedChoices ? heading : question.prompt}>
        {options.map((option, position) => {
          const isSelected = selected.includes(option.id);
          // Letters last for 26 options: position 0 shows A, 25 shows Z and 26 goes on with the
          // number 27.
          const badge = (
            <span className="option-badge" aria-hidden>
              <Icon of={multiple ? (isSelected ? SquareCheck : Square) : isSelected ? CircleCheck : Circle} />
              {position < 26 ? String.fromCharCode(65 + position) : position + 1}
            </span>
          );
          // Once chosen, this option becomes a row with two controls, since a text field can't
          // stand inside a button. The badge remains a button, with which a multiple choice can be
          // taken back. The text survives that, as it is kept apart from the selection.
          if (option === other && isSelected) {
            return (
              <div key={option.id} className="option" data-selected>
                <button
                  type="button"
                  aria-pressed
                  aria-label={option.label}
                  onClick={() => choose(option.id)}
                  onKeyDown={event => onOptionKey(event, option.id)}
                >
                  {badge}
                </button>
                <input
                  // Not when the card only comes back into view: the user may be writing elsewhere.
                  autoFocus={lastChanged !== undefined}
                  placeholder="Type your answer…"
                  value={otherValue}
                  onChange={event => onOtherChange(event.target.value)}
                  onKeyDown={event => {
                    // An Enter that takeStrayEnter claims was meant for something else, and must
                    // not move the card on.
                    if (event.key !== 'Enter' || takeStrayEnter(event.nativeEvent)) return;
                    // The next question takes the focus, and the same key would choose its first option.
                    event.preventDefault();
                    onContinue();
                  }}
                />
              </div>
            );
          }
          // Only these buttons need to heed unread details, as the row with the text field doesn't
          // occur with fixed choices.
          return (
            <button
              key={option.id}
              type="button"
              className="option"
              disabled={isUnread}
              aria-pressed={isSelected}
              data-selected={isSelected || undefined}
              onClick={() => choose(option.id)}
              onKeyDown={event => onOptionKey(event, option.id)}
            >
              {badge}
              <span>
                <LongText text={option.label} />
              </span>
            </button>
          );
        })}
      </div>
    </div>
  );
}
