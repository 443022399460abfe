import { tx } from '@lumivane/core/i18n';
import { plainText } from '@lumivane/core/text';
import { useEffect, useEffectEvent, useRef } from 'react';
import { isPhoneShell } from '../../frame/app/index.ts';
import { speak } from '../../kit/controls/index.ts';

/** So much of what a card shows is said with its title. */
const MOST_SAID = 200;

export interface SpokenCard {
  id: string | number;
  title: string;
  detail?: string;
}

const wordsOf = ({ title, detail = '' }: SpokenCard): string =>
  [title, detail.slice(0, MOST_SAID)].filter(Boolean).join(tx('：'));

const lastParagraph = (markdown: string): string =>
  plainText(
    markdown
      .trim()
      .split(/\n\s*\n/)
      .at(-1)!,
  );

interface SpokenThread {
  running: boolean;
  /** The latest answer, in Markdown; null where an alert says what has become of it. */
  answer(): string | null;
  /** What waits for the user. */
  card: SpokenCard | undefined;
}

/** Tells who doesn't see a conversation that it has an answer, or that something there waits for them. */
export function useSpokenThread({ running, answer, card }: SpokenThread): void {
  const ran = useRef(running);
  const end = useEffectEvent(() => {
    // A bot's work stops while it waits for an answer.
    const text = card ? null : answer();
    if (text !== null) speak(lastParagraph(text) || tx('回答好了'));
  });
  const ask = useEffectEvent(() => {
    if (!card) return;
    speak(isPhoneShell() ? wordsOf(card) : tx('{card}。按 ↑ 再按 Tab 去回答', { card: wordsOf(card) }));
  });
  useEffect(() => {
    if (ran.current && !running) end();
    ran.current = running;
  }, [running]);
  const id = card?.id;
  useEffect(() => {
    if (id !== undefined) ask();
  }, [id]);
}

/** The same for a card that floats over the page, unless its conversation is there and says it. */
export function useSpokenDock(card: SpokenCard | undefined, from: string): void {
  const ask = useEffectEvent(() => {
    if (!card) return;
    const isSaid = document.querySelector(`.chat-thread [data-card="${CSS.escape(String(card.id))}"]`);
    if (!isSaid) speak([from, wordsOf(card)].join(tx('：')));
  });
  const id = card?.id;
  useEffect(() => {
    if (id !== undefined) ask();
  }, [id]);
}
