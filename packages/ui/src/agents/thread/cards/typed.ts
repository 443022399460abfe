import { create } from 'zustand';
import type { ApprovalCard } from '../../chat/index.ts';

const useTyped = create<Record<number, string>>(() => ({}));

/** What is typed on a waiting card, in the dock as in its thread: an older text must not go out from the other one. */
export function useTypedOn({ id }: ApprovalCard, initial = ''): [string, (text: string) => void] {
  const text = useTyped(({ [id]: typed = initial }) => typed);
  return [text, (next) => useTyped.setState({ [id]: next })];
}
