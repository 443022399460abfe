import { type BotChat, type BotEvent, type BotId, GROUP_OWNER } from '@lumivane/core/bots';
import { cutText, oneLine } from '../texts/index.ts';

const TITLE = 24;
const PREVIEW = 200;

type Saying = Extract<BotEvent, { t: 'user' | 'text' }>;

const isSaying = (line: BotEvent): line is Saying => line.t === 'text' || (line.t === 'user' && !line.auto);
const shorten = (line: Saying | undefined, length: number) => cutText(oneLine(line?.text), length);

/** What a chat's lines still tell of it when its record is lost. */
export function recordFromLines(botId: BotId, id: string, stored: readonly BotEvent[]): BotChat | undefined {
  const lines = stored.filter(({ at, seq }) => Number.isFinite(at) && Number.isFinite(seq));
  const [first] = lines;
  const last = lines.at(-1);
  if (!first || !last) return undefined;
  const opening = lines.find((line) => line.t === 'user');
  const said = lines.filter(isSaying);
  const isGroup = botId === GROUP_OWNER;
  const isRoutine = opening?.auto === 'routine';
  const asker = opening?.auto === 'bot' && opening.open;
  return {
    id,
    botId,
    kind: isGroup ? 'group' : isRoutine ? 'routine-run' : 'chat',
    title: shorten(said.find(({ t }) => t === 'user') ?? said[0], TITLE),
    preview: shorten(said.at(-1), PREVIEW),
    created: new Date(first.at).toISOString(),
    updated: new Date(last.at).toISOString(),
    lastSeq: last.seq,
    ...(isGroup && { members: [...new Set(lines.flatMap(({ bot }) => bot ?? []))] }),
    ...(asker && { asker }),
    // Nobody can tell any more whether they came from a file, and then they are not the owner's words.
    importSeq: last.seq,
  };
}
