/*
 * Draws cards that ask the owner one or more questions, either from a bot or from a connector in
 * the middle of a call. Answers are one list of strings for each step; a change in a step travels
 * up as a whole new list, and the trimmed form decides whether the card may be submitted and is
 * what gets sent. The two cards differ in where they keep the raw answers, in whether a step may
 * stay blank, and in that a connector may ask for plain consent without any steps.
 */
import type { QuestionStep } from '@lumivane/core/bots';
import { tx } from '@lumivane/core/i18n';
import { useId } from 'react';
import { create } from 'zustand';
import { CardDetail, ExactText } from '../../agents/thread/index.ts';
import { isSendKey, useTypedWords } from '../../frame/app/index.ts';
import { useCardAnswer } from './answering.ts';
import { Main, Plain, useBotName, type ViewProps, Waiting } from './Waiting.tsx';

/**
 * Drops blank texts but keeps a list for each step, so positions still match the steps: [[' a ',
 * ''], ['  ']] becomes [['a'], []].
 */
const written = (answers: string[][]) => answers.map((texts) => texts.map((text) => text.trim()).filter(Boolean));

interface StepProps {
  step: QuestionStep;
  /**
   * Picked options and the owner's own text share this list; a text that equals none of the
   * options counts as the own one.
   */
  given: string[];
  onChange: (given: string[]) => void;
  /**
   * Also called by the send key in the text field, whether or not the answers are complete, so
   * whoever passes it must check that.
   */
  onSubmit: () => void;
}

function Step({ step: { text, options, multi, own: mayWrite, optional }, given, onChange, onSubmit }: StepProps) {
  // Radios with the same name form one group across the page. A name of its own for each mounted
  // step keeps a pick here from clearing one in another step or in a second copy of the card.
  const group = useId();
  const own = given.find((one) => !options.includes(one)) ?? '';
  const picked = given.filter((one) => options.includes(one));
  const toggle = (option: string) => {
    // With a single choice, picking an option replaces the whole list, typed text included; typing
    // in turn drops the picked option.
    if (!multi) return onChange([option]);
    // `rest` keeps the typed text as well as the other options. From ['A', 'mine'], ticking B
    // gives ['A', 'mine', 'B'], and unticking A then gives ['mine', 'B'].
    const rest = given.filter((one) => one !== option);
    onChange(picked.includes(option) ? rest : [...rest, option]);
  };
  return (
    <fieldset className="ask-question" dir="auto">
      <legend>
        <ExactText text={text} prose /> {optional && <small>{tx('可以不填')}</small>}
      </legend>
      {options.map((option) => (
        <label key={option}>
          <input
            type={multi ? 'checkbox' : 'radio'}
            name={group}
            checked={picked.includes(option)}
            onChange={() => toggle(option)}
          />
          <span dir="auto">
            <ExactText text={option} prose />
          </span>
        </label>
      ))}
      {mayWrite && (
        <input
          className="text-input"
          aria-label={tx('你的回答')}
          placeholder={options.length > 0 ? tx('其他回答') : tx('你的回答')}
          value={own}
          onChange={({ currentTarget: { value } }) => onChange([...(multi ? picked : []), ...(value ? [value] : [])])}
          onKeyDown={(event) => isSendKey(event) && onSubmit()}
        />
      )}
    </fieldset>
  );
}

interface StepsProps {
  steps: QuestionStep[];
  answers: string[][];
  onChange: (answers: string[][]) => void;
  onSubmit: () => void;
}

/**
 * The position ties a step to its answers, so `answers` needs an entry for each step: `with`
 * throws a RangeError for an index past the end. It returns a copy, leaving the stored list
 * untouched.
 */
const Steps = ({ steps, answers, onChange, onSubmit }: StepsProps) =>
  steps.map((step, at) => (
    <Step
      key={at}
      step={step}
      given={answers[at] ?? []}
      onChange={(texts) => onChange(answers.with(at, texts))}
      onSubmit={onSubmit}
    />
  ));

export function Question({ botId, card, docked }: ViewProps<'question'>) {
  const [busy, answer] = useCardAnswer(card);
  const [answers, setAnswers] = useTypedWords<string[][]>(
    card.id,
    card.steps.map(() => []),
  );
  const name = useBotName(botId);
  const given = written(answers);
  const isComplete = given.every((texts) => texts.length > 0);
  // The send key gets here even while the button is disabled, hence the check.
  const submit = () => isComplete && answer('answer', { answers: given });
  return (
    <Waiting
      card={card}
      title={tx('{name} 想问你', { name })}
      busy={busy}
      docked={docked}
      actions={
        <>
          <Plain label={tx('不回答')} run={() => answer('skip')} />
          <Main label={tx('提交')} disabled={!isComplete} run={submit} />
        </>
      }
    >
      <Steps steps={card.steps} answers={answers} onChange={setAnswers} onSubmit={submit} />
    </Waiting>
  );
}

/** By card. They outlive a look elsewhere, but are in no storage: a connector may have asked for something secret. */
const useConnectorAnswers = create<Record<string, string[][] | undefined>>(() => ({}));

/**
 * setState merges, so the entries of other cards stay. The key remains with undefined, and a card
 * that reads it starts again from empty answers.
 */
export const forgetConnectorAnswers = (id: string): void => useConnectorAnswers.setState({ [id]: undefined });

/** What a connector wants to know in the middle of a call. The words are its own, and the card says so. */
export function ConnectorQuestion({ card, docked }: ViewProps<'question'>) {
  const { steps, from: server = '', detail, error } = card;
  const [busy, answer] = useCardAnswer(card);
  // The fallback stands outside the selector on purpose: a new array made inside it would look
  // like a changed state at each read and could make the component render without end.
  const answers = useConnectorAnswers((all) => all[card.id]) ?? steps.map(() => []);
  const setAnswers = (texts: string[][]) => useConnectorAnswers.setState({ [card.id]: texts });
  const given = written(answers);
  // Optional steps may stay blank. With no steps at all `every` is true, so a card that wants only
  // consent can be accepted at once.
  const isComplete = steps.every(({ optional }, at) => optional || given[at]!.length > 0);
  const submit = () => isComplete && answer('answer', { answers: given });
  // Without steps the buttons read as refuse and agree, and agreeing sends an empty list of
  // answers.
  const isForm = steps.length > 0;
  return (
    <Waiting
      card={card}
      title={tx('连接器「{server}」想问你', { server })}
      busy={busy}
      docked={docked}
      error={error}
      actions={
        <>
          <Plain label={isForm ? tx('不回答') : tx('拒绝')} run={() => answer('skip')} />
          <Main label={isForm ? tx('提交') : tx('同意')} disabled={!isComplete} run={submit} />
        </>
      }
    >
      <p className="chat-note">{tx('下面是连接器自己写的话。你的回答只交给它。')}</p>
      {detail && <CardDetail tool="" detail={detail} />}
      <Steps steps={steps} answers={answers} onChange={setAnswers} onSubmit={submit} />
    </Waiting>
  );
}
