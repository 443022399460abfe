import { messageHead, type PermAction } from '../../guard/index.ts';
import { cutText, oneLine } from '../texts/index.ts';

const LENGTH = 300;
/** Arguments by which people know what a call was about. None of them holds a whole text. */
const NAMES = ['title', 'name', 'bot', 'query', 'task'];

/** What the record tells of a call beside its target: of a message to whom it went, else what was made or looked for. */
export function callSubject({ target, about }: PermAction, args: Record<string, unknown>): string {
  const { to, subject } = target?.mcp ? messageHead(args) : { to: [] };
  const named = NAMES.map((name) => args[name]).find((value) => typeof value === 'string');
  const words = to.length > 0 || subject !== undefined ? [to.join(', '), subject] : [about ?? named];
  return cutText(oneLine(words.filter(Boolean).join(' · ')), LENGTH);
}
