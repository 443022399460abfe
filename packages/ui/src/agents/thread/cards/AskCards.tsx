/*
 * Shows the questions that an answer carries, as a form while they wait and as short lines once
 * they are settled. The waiting form keeps one entry per question, matched by position, and turns
 * these into an object of answers by question key, while null stands for a cancel. An approval
 * with options shows buttons instead of fields, and each button answers at once. What the user may
 * do, and whether the page is a phone's, decides which buttons are there.
 */
import type { AskAnswers, AskQ } from '@lumivane/core/channels';
import { inOwnLanguage, partsInOwnLanguage, tx } from '@lumivane/core/i18n';
import { Check, MessageCircleQuestion, X } from 'lucide-react';
import { useId, useLayoutEffect, useRef, useState } from 'react';
import { forgetTypedWords, isSendKey, useMayApproveShells, useMayDo, useTypedWords } from '../../../frame/app/index.ts';
import { type AskEntry, answerAsk } from '../../chat/index.ts';
import { ChatMarkdown } from '../ChatMarkdown.tsx';
import { isPhonePage } from '../place.ts';
import { noteCard } from '../scrolling.ts';
import type { MessageSlotProps } from '../slots.ts';
import { noShells, onlyOnce } from './phone-limits.ts';

interface Entered {
  picked: string[];
  own: string;
}

/**
 * The initial value may be a single text or a list. Texts that match an option's label are picked,
 * and the first that matches none goes into the free field: options A and B with initial [A, x]
 * give picked [A] and own x.
 */
function initially({ initial = [], options = [] }: AskQ): Entered {
  const given = [initial].flat();
  const isOption = (text: string) => options.some(({ label }) => label === text);
  return { picked: given.filter(isOption), own: given.find((text) => !isOption(text)) ?? '' };
}

/**
 * Blank texts are dropped and doubles merged: picked [A] with own " A " gives just [A], and an
 * untouched question gives an empty list, which counts as unanswered.
 */
const valuesOf = ({ picked, own }: Entered): string[] => [...new Set([...picked, own.trim()])].filter(Boolean);

interface QuestionProps {
  question: AskQ;
  entered: Entered;
  onChange: (entered: Entered) => void;
  onSubmit: () => void;
}

function Question({
  question: { header, question, options = [], multi, other, optional },
  entered,
  onChange,
  onSubmit,
}: QuestionProps) {
  const group = useId();
  const { picked, own } = entered;
  // With a single choice, an option and the free text exclude each other: picking clears the text,
  // and typing clears the pick. With several choices both are kept.
  const toggle = (label: string) =>
    onChange(
      multi
        ? { own, picked: picked.includes(label) ? picked.filter((each) => each !== label) : [...picked, label] }
        : { own: '', picked: [label] },
    );
  const placeholder = options.length > 0 ? tx('其他回答') : tx('你的回答');
  return (
    <fieldset className="ask-question" dir="auto">
      <legend>
        {header && <span className="chat-tag">{header}</span>} {question}
        {optional && <small>{tx('可以不填')}</small>}
      </legend>
      {options.map(({ label, description }) => (
        <label key={label}>
          <input
            type={multi ? 'checkbox' : 'radio'}
            name={group}
            checked={picked.includes(label)}
            onChange={() => toggle(label)}
          />
          <span dir="auto">
            {label}
            {description && <small>{description}</small>}
          </span>
        </label>
      ))}
      {(other || options.length === 0) && (
        <input
          className="text-input"
          aria-label={placeholder}
          placeholder={placeholder}
          value={own}
          onChange={(event) => onChange({ own: event.target.value, picked: multi ? picked : [] })}
          onKeyDown={(event) => isSendKey(event) && onSubmit()}
        />
      )}
    </fieldset>
  );
}

const titleOf = ({ title }: AskEntry): string => (title ? inOwnLanguage(title) : tx('想问你'));

function WaitingAsk({ sessionKey, ask }: { sessionKey: string; ask: AskEntry }) {
  const { id, questions, detail, kind } = ask;
  const title = titleOf(ask);
  // Names the entered words in useTypedWords and again in forgetTypedWords, so both must get the
  // very same id.
  const typedId = `ask ${sessionKey} ${id} ${questions[0]?.question}`;
  const [entries, setEntries] = useTypedWords(typedId, questions.map(initially));
  const [busy, setBusy] = useState(false);
  const box = useRef<HTMLElement>(null);
  useLayoutEffect(() => noteCard(box.current!), []);
  const mayAnswer = useMayDo('operate');
  const mayAllow = useMayApproveShells();
  const isPhone = isPhonePage();
  const isComplete = entries.every((entered, at) => questions[at]!.optional || valuesOf(entered).length > 0);
  // One answer at a time: while one is on its way, further calls return at once. The entered words
  // are forgotten only if answerAsk reports success; otherwise they stay for another try.
  async function answer(answers: AskAnswers | null): Promise<void> {
    if (busy) return;
    setBusy(true);
    if (await answerAsk(sessionKey, id, answers)) forgetTypedWords(typedId);
    setBusy(false);
  }
  function submit(): void {
    // Blank optional questions are left out altogether. For picks a and b under key k, a multiple
    // choice sends k: [a, b], while a single choice sends the bare first value.
    const given = questions.flatMap(({ key, multi }, at) => {
      const values = valuesOf(entries[at]!);
      return values.length > 0 ? [[key, multi ? values : values[0]]] : [];
    });
    // Checked here too, since Enter in a text field gets here without the disabled button.
    if (isComplete) void answer(Object.fromEntries(given));
  }
  const [first] = questions;
  // A phone may at most allow this one call.
  const refused = [!mayAllow, isPhone];
  // Options are refused by position, so their order matters: the first goes if shells may not be
  // approved here, the second goes on a phone, and later ones always stay. Of three options, a
  // phone that may approve shows the first and the third. Without options this is undefined, and
  // the ordinary form is shown.
  const buttons = kind === 'approval' ? first?.options?.filter((_, at) => !refused[at]) : undefined;
  return (
    <section
      ref={box}
      className="ask-card"
      data-card={id}
      tabIndex={-1}
      aria-label={title}
      aria-busy={busy}
      inert={busy}
    >
      <header>
        <MessageCircleQuestion size={16} aria-hidden />
        <span className="approval-title">{title}</span>
      </header>
      {detail && <ChatMarkdown text={partsInOwnLanguage(detail)} />}
      {buttons
        ? inOwnLanguage(first!.question)
        : questions.map((question, at) => (
            <Question
              key={question.key}
              question={question}
              entered={entries[at]!}
              onChange={(entered) => setEntries(entries.with(at, entered))}
              onSubmit={submit}
            />
          ))}
      <div className="card-actions end" hidden={!mayAnswer}>
        <button type="button" className="btn s" onClick={() => answer(null)}>
          {tx('取消')}
        </button>
        {buttons?.map(({ label, description }) => (
          <button
            key={label}
            type="button"
            className="btn s"
            title={description && inOwnLanguage(description)}
            onClick={() => answer({ [first!.key]: label })}
          >
            {inOwnLanguage(label)}
          </button>
        )) ?? (
          <button type="button" className="btn p" disabled={!isComplete} onClick={submit}>
            {tx('提交')}
          </button>
        )}
      </div>
      {buttons && mayAnswer && isPhone && <p className="chat-note">{mayAllow ? onlyOnce() : noShells()}</p>}
      {!mayAnswer && <p className="chat-note">{tx('这台设备只能看：请在电脑上回答，或者用「能操作」的设备。')}</p>}
    </section>
  );
}

/** More answers than these would push away what the agent has said since. */
const MOST_ANSWERS = 4;

/**
 * Settled questions become one line each, with the answer or, if no answers are known, the
 * outcome.
 */
function SettledAsk({ ask }: { ask: AskEntry }) {
  const { questions, status, answers } = ask;
  const title = titleOf(ask);
  const Mark = status === 'answered' ? Check : X;
  const outcome = status === 'answered' ? tx('已回答') : tx('已取消');
  const line = (key: string, about: string, answer: string) => (
    <p key={key} className="ask-answered">
      <Mark size={14} aria-hidden />
      <span>
        {about} <b>{answer}</b>
      </span>
    </p>
  );
  // An empty answers object counts as unknown, like a missing one, so that the questions are still
  // listed with their outcome.
  const isKnown = answers && Object.keys(answers).length > 0;
  // What was left blank is no answer.
  const lines = questions
    .filter(({ key }) => !isKnown || answers[key] !== undefined)
    .map(({ key, question }) => line(key, question, [answers?.[key] ?? outcome].flat().join(tx('、'))));
  // Counts the lines left after the filter, not the questions: six questions with three answers
  // still stand open.
  if (lines.length <= MOST_ANSWERS) return lines;
  // Five or more lines that would all repeat the same outcome shrink to one under the title. With
  // real answers they are folded away below instead.
  if (!isKnown) return line(title, title, outcome);
  return (
    <details className="ask-answers">
      <summary>
        {title} <b>{outcome}</b>
      </summary>
      {lines}
    </details>
  );
}

/** The questions of a shell or of an MCP server in an answer. */
export const AskCards = ({ sessionKey, message }: MessageSlotProps) =>
  message.asks?.map((ask) =>
    ask.status === 'wait' ? (
      <WaitingAsk key={ask.id} sessionKey={sessionKey} ask={ask} />
    ) : (
      <SettledAsk key={ask.id} ask={ask} />
    ),
  );
