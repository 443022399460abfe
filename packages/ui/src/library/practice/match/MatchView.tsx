/*
 * Draws the ranked match of one set by following the screen in the match store. Without a match it
 * shows the lobby; a question and its result share one card under the progress bar, and the report
 * stands alone. The views below change the store through its functions, and this one redraws from
 * there. It keeps no state itself, so leaving and returning depends on what the store holds.
 */
import './match.css';
import { tx } from '@lumivane/core/i18n';
import { CORRECT, type PracticeItem, type SetPractice, tierOfItem } from '@lumivane/core/practice';
import { useLayoutEffect } from 'react';
import { MarkdownView } from '../../../text/markdown/index.ts';
import { tierLabel, typeLabel } from '../labels.ts';
import { practiceOf, usePracticeStore } from '../practice-store.ts';
import { takeFocus } from '../use-keys.ts';
import { AnswerForm } from './AnswerForm.tsx';
import { AnswerResult } from './AnswerResult.tsx';
import { endMatch, type Match, resumeMatch, useMatches } from './match-store.ts';
import { Lobby, Report } from './Standing.tsx';

/** The ranked mode: where the user stands, a question, its result, or the match's report. */
export function MatchView({ set }: { set: string }) {
  // A vault must be in the store before this view is drawn; the exclamation mark only quiets the
  // type check.
  const practice = practiceOf(usePracticeStore((store) => store.vault)!, set);
  // The match is looked up by the practice object itself, so practiceOf has to give the same
  // object for the same set from one render to the next.
  const match = useMatches((matches) => matches.get(practice));
  // A layout effect runs before the browser paints, so what resumeMatch changes in the store
  // straight away shows without a flash of the earlier screen.
  useLayoutEffect(() => resumeMatch(practice), [practice]);
  const screen = match?.screen;
  // A new key makes React build the page afresh, which resets local state and refs and calls
  // takeFocus again. Going from 'ask a' to 'ask b' does that, while typing an answer leaves the
  // key alone, so the field keeps its focus.
  const key = screen && 'it' in screen ? `${screen.at} ${screen.it.id}` : screen?.at;
  return (
    <div key={key} ref={takeFocus} className="match" tabIndex={-1}>
      <div className="match-page">
        {!match || !screen ? (
          <Lobby practice={practice} />
        ) : screen.at === 'report' ? (
          <Report practice={practice} match={match} report={screen.report} />
        ) : (
          <>
            <Progress practice={practice} match={match} />
            <section className="match-card">
              <Question item={screen.it} set={set} />
              {screen.at === 'ask' ? (
                <AnswerForm practice={practice} asking={screen} />
              ) : (
                <AnswerResult practice={practice} match={match} result={screen} />
              )}
            </section>
          </>
        )}
      </div>
    </div>
  );
}

function Progress({ practice, match }: { practice: SetPractice; match: Match }) {
  const elo = usePracticeStore((store) => store.state.elo);
  const { answers, length, screen } = match;
  // The open question isn't among the answers yet: with 3 answers, asking shows 4. Once answered
  // it is the fourth answer, so its result still shows 4.
  const n = answers.length + (screen.at === 'ask' ? 1 : 0);
  const steps = Array.from({ length }, (_, place) => {
    const score = answers[place]?.raw;
    // Tested against undefined because a score of 0 is a real, wrong answer. Earlier places have
    // scores, so only the open question can be 'now'; later ones get no mark.
    if (score === undefined) return { place, state: place < n ? 'now' : undefined };
    // Anything above 0 but short of CORRECT is partial.
    return { place, state: score >= CORRECT ? 'correct' : score > 0 ? 'partial' : 'wrong' };
  });
  return (
    <div className="match-progress">
      <span>{tx('第 {n} / {total} 题', { n, total: length })}</span>
      <div aria-hidden>
        {steps.map(({ place, state }) => (
          <i key={place} data-verdict={state} />
        ))}
      </div>
      <span>{tx('积分 {elo}', { elo })}</span>
      <button type="button" className="btn s" onClick={() => endMatch(practice)}>
        {tx('结束这局')}
      </button>
    </div>
  );
}

/**
 * A type without a label or an item without a topic drops out of the tags, and no stray separator
 * is left.
 */
function Question({ item, set }: { item: PracticeItem; set: string }) {
  return (
    <>
      <p className="practice-tags">
        <b>{tierLabel(tierOfItem(item))}</b>
        {[typeLabel(item.type), item.topic].filter(Boolean).join(' · ')}
      </p>
      <MarkdownView className="match-prompt" text={item.prompt} set={set} />
    </>
  );
}
