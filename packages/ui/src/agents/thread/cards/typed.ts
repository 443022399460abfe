import { useTypedWords } from '../../../frame/app/index.ts';
import type { ApprovalCard } from '../../chat/index.ts';

/** What is typed on a waiting card. Its id may be that of another card after a restart, unlike its call and title. */
export const useTypedOn = ({ id, call, title }: ApprovalCard, initial = ''): [string, (text: string) => void] =>
  useTypedWords(`card ${id} ${call ?? title}`, initial);
