import { useEffect } from 'react';
import { forgetTypedWords, useTypedWords } from '../../../frame/app/index.ts';
import type { ApprovalCard } from '../../chat/index.ts';

/** The card's id may be that of another one after a restart, unlike its call and title. */
const idOf = ({ id, call, title }: ApprovalCard): string => `card ${id} ${call ?? title}`;

/** What is typed on a waiting card, in the dock as in its thread: an older text must not go out from the other one. */
export const useTypedOn = (card: ApprovalCard, initial = ''): [string, (text: string) => void] =>
  useTypedWords(idOf(card), initial);

/** Lets go of that once the card is answered, wherever that was done. */
export function useForgottenWhenAnswered(card: ApprovalCard): void {
  const id = idOf(card);
  const isAnswered = card.status !== 'wait';
  useEffect(() => {
    if (isAnswered) forgetTypedWords(id);
  }, [id, isAnswered]);
}
