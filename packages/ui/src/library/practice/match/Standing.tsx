/*
 * Shows where the user stands before and after a match. Lobby and Report share Rank for the tier
 * and rating and Figures for the numbers; Rank reads the current values from the practice store,
 * while Report adds what the match changed. Starting, leaving and making new questions go through
 * the match store and generateItems, so these views only read and call.
 */
import { langTag, percentText, tx } from '@lumivane/core/i18n';
import { CORRECT, PLACING_ANSWERS, type SessionReport, type SetPractice, tierOf } from '@lumivane/core/practice';
import { Sparkles } from 'lucide-react';
import { useAppStore } from '../../../frame/app/index.ts';
import { percent, signed, tierLabel } from '../labels.ts';
import { generateItems } from '../making/generate.ts';
import { originOf } from '../origin.ts';
import { usePracticeStore, visibleItems } from '../practice-store.ts';
import { usePracticeKeys } from '../use-keys.ts';
import { leaveMatch, type Match, startMatch } from './match-store.ts';
import { RankEmblem } from './RankEmblem.tsx';

/**
 * The lobby takes this many from the end of the list. slice makes a copy, so the reverse after it
 * leaves the store's own array in order.
 */
const MATCHES_LISTED = 5;

/** The user's tier and rating; after a match, also what it changed. */
function Rank({ formerTier, delta }: { formerTier?: number; delta?: number }) {
  const { elo, answered } = usePracticeStore((store) => store.state);
  // The index is below 0 until enough answers are in, which is why the number answered goes in
  // beside the rating.
  const { index, name } = tierOf(elo, answered);
  // The lobby passes no former tier, so its title is the plain name.
  const moved = formerTier !== undefined && formerTier !== index;
  // A former tier below 0 is tested before the comparison: going from -1 to 2 is a first placing
  // and not a climb, though the index rose. From 2 to 3 reads as a rise and from 3 to 2 as a fall.
  const title = !moved
    ? name
    : formerTier < 0
      ? tx('定级：{name}', { name })
      : index > formerTier
        ? tx('升到{name}', { name })
        : tx('降到{name}', { name });
  // A change of 0 is drawn in the colour of a gain, with ±0. It is compared with undefined so that
  // 0 still shows.
  return (
    <div className="match-rank">
      <RankEmblem index={index} />
      <h2>{title}</h2>
      <p>
        {tx('积分 {elo}', { elo })}
        {delta !== undefined && <b data-verdict={delta < 0 ? 'wrong' : 'correct'}>{signed(delta)}</b>}
      </p>
      {index < 0 && <p>{tx('再答 {left} 题定级', { left: PLACING_ANSWERS - answered })}</p>}
    </div>
  );
}

/**
 * The labels serve as keys, so they must differ within one list.
 */
function Figures({ figures }: { figures: [label: string, value: string | number][] }) {
  return (
    <dl className="match-figures">
      {figures.map(([label, value]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}

/** Before a match. */
export function Lobby({ practice }: { practice: SetPractice }) {
  // Takes the whole store, since questions, answers and a running generation all change what the
  // lobby offers.
  const { pool, state, generating } = usePracticeStore();
  const canGenerate = useAppStore((app) => app.platform?.ai !== undefined);
  const questions = visibleItems({ pool, state }, 'question');
  const now = Date.now();
  // Mastery can hold cards that the pool doesn't have; those aren't counted. A card due at this
  // very moment is.
  const due = [...state.mastery].filter(([key, { due }]) => due <= now && practice.pool.cards.has(key));
  // With questions at hand a running generation doesn't stand in the way. Without them a match
  // needs the model, and the model must not be busy with another run.
  const canStart = questions.length > 0 || (canGenerate && !generating);
  // The check is repeated here because the Enter key doesn't go through the disabled button.
  const start = () => canStart && void startMatch(practice);
  usePracticeKeys({ enter: start });
  const when = new Intl.DateTimeFormat(langTag(), { dateStyle: 'medium', timeStyle: 'short' });
  // A question counts as not yet done while state.items has no entry for its id. The button for
  // new questions shows only when some exist, as starting a match covers the empty case.
  return (
    <>
      <Rank />
      {questions.length > 0 ? (
        <Figures
          figures={[
            [tx('题库'), questions.length],
            [tx('没做过的'), questions.filter(({ id }) => !state.items.has(id)).length],
            [tx('该复习的卡片'), due.length],
            [tx('已答'), state.answered],
          ]}
        />
      ) : (
        <p className="practice-note">
          {canGenerate
            ? tx('还没有题目。开始后，模型会先根据这个集合的卡片和原文出题。')
            : tx('还没有题目，这里也用不了模型来出题。')}
        </p>
      )}
      <div className="practice-buttons">
        <button type="button" className="btn p" disabled={!canStart} onClick={start}>
          {tx('开始一局')}
          <kbd aria-hidden>↵</kbd>
        </button>
        {canGenerate && questions.length > 0 && (
          <button
            type="button"
            className="btn s"
            disabled={generating !== null}
            onClick={() => void generateItems(practice, 'question')}
          >
            <Sparkles size={15} aria-hidden />
            {tx('出新题')}
          </button>
        )}
      </div>
      {state.matches.length > 0 && (
        <section className="match-list">
          <h3>{tx('最近几局')}</h3>
          <ul>
            {state.matches
              .slice(-MATCHES_LISTED)
              .reverse()
              .map(({ t, id, n, score, elo }) => (
                <li key={`${id} ${t}`}>
                  <span>{when.format(t)}</span>
                  <small>{tx('答了 {n} 题，得分 {score}%', { n, score: percent(score) })}</small>
                  <b>{elo}</b>
                </li>
              ))}
          </ul>
        </section>
      )}
    </>
  );
}

/** After a match. */
export function Report({ practice, match, report }: { practice: SetPractice; match: Match; report: SessionReport }) {
  // Enter and the main button both start another match straight away, without going through the
  // lobby.
  const again = () => void startMatch(practice);
  usePracticeKeys({ enter: again });
  // Each entry is a pair, and tiers whose second number is 0 are left out: [0, 0] isn't listed,
  // while [2, 3] shows as 2 / 3.
  const tiers = (['Q', 'P', 'Z'] as const).filter((tier) => report.tiers[tier][1] > 0);
  // match.before holds the tier from before the match, which Rank compares with the current one to
  // choose its title. The score is a share, so 0.756 is shown as 76 percent.
  return (
    <>
      <Rank formerTier={match.before.tier} delta={report.delta} />
      <Figures
        figures={[
          [tx('本局得分'), percentText(percent(report.score))],
          ...tiers.map((tier): [string, string] => [tierLabel(tier), report.tiers[tier].join(' / ')]),
        ]}
      />
      <div className="practice-buttons">
        <button type="button" className="btn p" onClick={again}>
          {tx('再来一局')}
          <kbd aria-hidden>↵</kbd>
        </button>
        <button type="button" className="btn s" onClick={() => leaveMatch(practice)}>
          {tx('完成')}
        </button>
      </div>
      <section className="match-list">
        <h3>{tx('掌握得怎么样')}</h3>
        <ul>
          {report.cards.map(({ card, topic, score, level }) => {
            // originOf only needs the list of cards here, so a single card stands in for an item.
            // A card without an origin gets no button.
            const origin = originOf({ cards: [card] }, practice.set);
            // The middle band starts at 0.4 here: a card at 0.3 is marked wrong, whereas the
            // progress bar calls any answer above 0 partial.
            return (
              <li key={card}>
                <span>{topic}</span>
                {origin && (
                  <button type="button" className="practice-link" onClick={origin.open}>
                    {tx('看出处')}
                  </button>
                )}
                <b data-verdict={score >= CORRECT ? 'correct' : score >= 0.4 ? 'partial' : 'wrong'}>{level}</b>
              </li>
            );
          })}
        </ul>
      </section>
    </>
  );
}
