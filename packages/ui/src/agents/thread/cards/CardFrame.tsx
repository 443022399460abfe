import { type MouseEvent, type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import type { Icon } from '../../../frame/app/index.ts';
import { type ApprovalCard, markCardSeen, usePhoneAnswers } from '../../chat/index.ts';
import { ExactText } from '../ExactText.tsx';
import { noteCard } from '../scrolling.ts';
import './cards.css';

export interface CardProps {
  sessionKey: string;
  card: ApprovalCard;
  /** Shown in the dock, not in its thread. */
  docked?: boolean;
}

/** Per card, the elements that show it at least half: a conversation may be open in two places. */
const showing = new Map<number, Set<Element>>();

function reportVisible(id: number, element: Element, visible: boolean): void {
  const elements = showing.get(id) ?? new Set();
  if (visible) elements.add(element);
  else elements.delete(element);
  if (elements.size > 0) showing.set(id, elements);
  else showing.delete(id);
  markCardSeen(id, elements.size > 0);
}

/** A press on a button leaves the keyboard where it is, so that typing goes on and no later Enter lands on a card. */
const keepFocus = (event: MouseEvent) => {
  if ((event.target as Element).closest('button')) event.preventDefault();
};

/** The second click of a double click would answer the card that has taken the place of the first. */
const ignoreRepeatedClick = (event: MouseEvent) => {
  if (event.detail > 1 && (event.target as Element).closest('.card-actions, .card-options')) event.stopPropagation();
};

interface CardBoxProps {
  id: number | string;
  title: string;
  icon: Icon;
  tag?: string;
  busy?: boolean;
  error?: string;
  /** Shown in a dock, not in its thread. */
  docked?: boolean;
  /** Hears whether the reader can see the card in its thread. */
  onSeen: (element: Element, seen: boolean) => void;
  children: ReactNode;
}

/** So much of a tall card is enough to notice it, in pixels. */
const ENOUGH_SEEN = 120;

/** A card may come under the pointer in the moment of a press that was meant for something else. */
const ARRIVING_MS = 600;

/** The box of something that waits for the user. */
export function CardBox({ id, title, icon: Mark, tag, busy, error, docked, onSeen, children }: CardBoxProps) {
  const box = useRef<HTMLElement>(null);
  const report = useEffectEvent(onSeen);
  const [arriving, setArriving] = useState(true);
  useLayoutEffect(() => noteCard(box.current!), []);
  useEffect(() => {
    const timer = setTimeout(() => setArriving(false), ARRIVING_MS);
    return () => clearTimeout(timer);
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another card begins unseen
  useEffect(() => {
    const element = box.current;
    if (docked || !element) return;
    const watcher = new IntersectionObserver(
      (entries) => {
        const { isIntersecting, intersectionRatio, intersectionRect } = entries.at(-1)!;
        report(element, isIntersecting && (intersectionRatio >= 0.5 || intersectionRect.height >= ENOUGH_SEEN));
      },
      { threshold: [0, 0.1, 0.25, 0.5, 1] },
    );
    watcher.observe(element);
    return () => {
      watcher.disconnect();
      report(element, false);
    };
  }, [id, docked]);

  return (
    <section
      ref={box}
      className="ask-card"
      data-card={id}
      data-arriving={arriving || undefined}
      tabIndex={-1}
      aria-label={title}
      aria-busy={busy}
      inert={busy}
      onMouseDownCapture={keepFocus}
      onClickCapture={ignoreRepeatedClick}
    >
      <header>
        <Mark size={16} aria-hidden />
        <span className="approval-title">
          <ExactText text={title} prose />
        </span>
        {tag && <span className="chat-tag">{tag}</span>}
      </header>
      {children}
      {error && (
        <p className="approval-note" role="alert">
          {error}
        </p>
      )}
    </section>
  );
}

/** The box of a waiting approval. In a thread it tells the dock whether it can be seen. */
export function CardFrame({ card, docked, icon, children }: CardProps & { icon: Icon; children: ReactNode }) {
  const { id, title, worker } = card;
  const sent = usePhoneAnswers((answers) => answers[id]);
  return (
    <CardBox
      id={id}
      title={title}
      icon={icon}
      tag={worker}
      busy={sent?.busy}
      error={sent?.error}
      docked={docked}
      onSeen={(element, seen) => reportVisible(id, element, seen)}
    >
      {children}
    </CardBox>
  );
}
